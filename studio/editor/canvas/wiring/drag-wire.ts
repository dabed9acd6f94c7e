import { shallowRef } from 'vue'
import type { Brush } from '../paint'
import type { Moment, Release } from '../pointer'
import type { DrawnBlock, Scene } from '../scene'
import type { Foundation } from '../../ground/foundation'
import { pinColor } from '../../model/colors'
import type { PinEnd } from '../../model/records'
import { far, traceWire, type Point } from '../../model/wire-path'
import { isRemovedFor } from '../../model/wire-rules'
import type { ChainPins } from './chain-pins'
import type { EndAt } from './pin-press'
import { getSnapablePin, nearestBlock, placeOf } from './snap'

export interface DragWireOptions extends Pick<Foundation, 'colors' | 'username'> {
  scene: Pick<Scene, 'blocks'>
  redraw(): void
  endAt: EndAt
  chainPins: ChainPins
  /** Called when a wire is let go on the new pin that a block offers. */
  offered(dragged: PinEnd, guid: string): void
  /** Called when a wire is let go where there is no pin. It stays in sight until somebody resets the drag. */
  missed(dragged: PinEnd, at: Moment): void
}

/** A wire that is let go this near to its beginning was not meant. In canvas pixels. */
const UNINTENDED = 50

/** Draws a wire from a pin to the pointer. */
export function createDragWire(options: DragWireOptions) {
  const { scene, colors, username, redraw, endAt, chainPins, offered, missed } = options
  const dragged = shallowRef<PinEnd | null>(null)
  /** The block beside the pointer, which may offer a new pin for the wire. */
  const dragNearestActionGuid = shallowRef<string | null>(null)
  let pressed: Point = { x: 0, y: 0 }
  let to = pressed

  function* standing(): Generator<DrawnBlock> {
    for (const block of scene.blocks.values()) if (!isRemovedFor(username(), block.record)) yield block
  }

  function resetDragging(): void {
    dragged.value = null
    dragNearestActionGuid.value = null
    redraw()
  }

  /** Paints a wire whose other end is at no pin. */
  function paintLoose(brush: Brush, end: PinEnd, to: Point): void {
    const block = scene.blocks.get(end.action._meta.guid)
    if (!block) return
    const from = placeOf(block, end)
    brush.strokeStyle = `rgba(${pinColor(end.pin.type, colors())}, 0.8)`
    brush.lineWidth = end.pin.type === 'flow' ? 6 : 2
    brush.beginPath()
    if (end.method === 'out') traceWire(brush, from, to)
    else traceWire(brush, to, from)
    brush.stroke()
  }

  function isUnintended(end: PinEnd, point: Point): boolean {
    const block = scene.blocks.get(end.action._meta.guid)
    return [pressed, ...(block ? [placeOf(block, end)] : [])].some((begin) => far(point, begin) <= UNINTENDED)
  }

  return {
    dragged,
    dragNearestActionGuid,
    resetDragging,

    start(end: PinEnd, from: Point): void {
      pressed = to = from
      dragged.value = end
      redraw()
    },

    follow({ point }: Moment): void {
      to = point
      if (dragged.value) dragNearestActionGuid.value = nearestBlock(dragged.value, point, standing())
      redraw()
    },

    drop(at: Release): void {
      const end = dragged.value
      if (!end) return
      const mark = at.pin
      const target = endAt(mark) ?? (mark ? null : getSnapablePin(end, at.point, standing()))
      if (!mark && !target && !isUnintended(end, at.point)) return missed(end, at)
      resetDragging()
      // A wire that ends at a neighbouring pin of the same block, close to its beginning, is a slip of the hand.
      const isSlip = target?.action._meta.guid === end.action._meta.guid && isUnintended(end, at.point)
      if (target && !isSlip) chainPins(end, target)
      else if (mark?.id === GHOST && mark.method !== end.method) offered(end, mark.guid)
    },

    paintLoose,
    paint: (brush: Brush): void => void (dragged.value && paintLoose(brush, dragged.value, to)),
  }
}

/** The id of the pin that a block offers while a wire is dragged beside it. */
const GHOST = '__ghost__'

export type DragWire = ReturnType<typeof createDragWire>
