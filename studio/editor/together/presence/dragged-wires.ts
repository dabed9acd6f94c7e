import { isObject, textOf } from '#libs/values'
import { watch } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Brush } from '../../canvas/paint'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import { pinColor } from '../../model/colors'
import { getConnectedCurve } from '../../model/wire-path'
import { placeOf } from '../../canvas/wiring/snap'
import type { Wiring } from '../../canvas/wiring/wiring'
import type { Channel, Handler } from './channel'

export interface DraggedWiresOptions extends Pick<Foundation, 'colors'> {
  canvas: Pick<Canvas, 'overlays'> & {
    pointer: Pick<Canvas['pointer'], 'last'>
    scene: Pick<Canvas['scene'], 'blocks'>
    stage: Pick<Canvas['stage'], 'redraw'>
  }
  wiring: Pick<Wiring, 'dragged'>
  channel: Pick<Channel, 'tellOthers'>
  lifetime: Lifetime
  /** The guid of the operator. */
  userGuid(): string
  /** Whether a picker is open, while the wire waits where it was let go. */
  isChoosing(): boolean
}

interface DraggedWire {
  readonly path: Path2D
  readonly type: string
  readonly user: string
}

/** The longest path that is accepted. Real ones have some hundred characters. */
const LONGEST = 2000

/** Shows wires that are being dragged in all windows. */
export function createDraggedWires(options: DraggedWiresOptions) {
  const { colors, canvas, wiring, channel, lifetime, userGuid, isChoosing } = options
  const { pointer, scene, stage, overlays } = canvas
  const wires = new Map<string, DraggedWire>()

  /** Tells the others of the wire that is being dragged here. */
  function tellWire(): void {
    if (isChoosing()) return
    const [end, to] = [wiring.dragged.value, pointer.last?.point]
    const block = end && scene.blocks.get(end.action._meta.guid)
    if (!block || !to) return
    const from = placeOf(block, end)
    const { id, type } = end.pin
    const path = end.method === 'out' ? getConnectedCurve(from, to) : getConnectedCurve(to, from)
    const user = userGuid()
    channel.tellOthers('draggingline', { user, draw: { path, dragging: true, pin: { id, type }, user, type } })
  }
  lifetime.own(
    watch(wiring.dragged, (now, before) => {
      if (before && !now) channel.tellOthers('dragginglinereset', { user: userGuid() })
    }),
  )

  function drop(id: string): void {
    if (wires.delete(id)) stage.redraw()
  }

  const broadcastDraggingLine: Handler = ({ user_guid, user, draw }, from) => {
    const { path, type } = isObject(draw) ? draw : {}
    if (typeof path !== 'string' || path.length > LONGEST) return
    const who = textOf(user_guid ?? user)
    // An earlier wire of the same user is removed, since nobody drags two at once.
    for (const [id, wire] of wires) if (wire.user === who) wires.delete(id)
    wires.set(from, { path: new Path2D(path), type: textOf(type), user: who })
    stage.redraw()
  }

  overlays.push((brush: Brush) => {
    for (const { path, type } of wires.values()) {
      brush.strokeStyle = `rgba(${pinColor(type, colors())}, 0.8)`
      brush.lineWidth = type === 'flow' ? 6 : 2
      brush.stroke(path)
    }
  })

  return { broadcastDraggingLine, drop, tellWire }
}
