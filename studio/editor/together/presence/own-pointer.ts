import type { Canvas } from '../../canvas/canvas'
import type { Lifetime } from '#core/events/lifetime'
import type { Wiring } from '../../canvas/wiring/wiring'
import type { Channel } from './channel'
import { createPace } from './pace'

export interface OwnPointerOptions {
  canvas: Pick<Canvas, 'band' | 'camera' | 'gestures' | 'pointer' | 'stage'>
  wiring: Pick<Wiring, 'dragged'>
  channel: Pick<Channel, 'tellOthers' | 'hasCompany'>
  lifetime: Lifetime
  /** Tells what goes along with the pointer. */
  tellHeld(): void
}

const PACE_MS = 50

/** Tells the others where this window's pointer is, and whether it drags something. */
export function createOwnPointer({ canvas, wiring, channel, lifetime, tellHeld }: OwnPointerOptions) {
  const { band, camera, gestures, pointer, stage } = canvas
  let agent = false
  /** Whether the last press was on the head of a block. */
  let isOnHead = false

  gestures.unshift(({ event, head }) => {
    isOnHead = head !== null && event.button === 0
    return null
  })

  const pace = createPace(PACE_MS, () => {
    const mouse = pointer.last?.point
    if (!mouse || !channel.hasCompany()) return
    const { x: left, y: top } = camera.toCanvas({ x: 0, y: 0 })
    const { zoom } = camera.view
    channel.tellOthers('user-position-update', {
      left,
      top,
      width: stage.size.width / zoom,
      height: stage.size.height / zoom,
      position: camera.getPosition(),
      mouse,
      agent,
      dragging: pointer.isHeld && !wiring.dragged.value && !band.value,
    })
    tellHeld()
  })
  lifetime.own(pointer.onMove(pace.ask))
  lifetime.own(pace.rest)

  return {
    get agent(): boolean {
      return agent
    },
    drivenByAgent(isDriven: boolean): void {
      agent = isDriven
      pace.now()
    },
    /** Whether something is being dragged: a block, a wire or a rubber band. */
    isCarrying: (): boolean => pointer.isHeld && (isOnHead || wiring.dragged.value !== null || band.value !== null),
  }
}
