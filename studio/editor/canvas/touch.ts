import type { Lifetime } from '#core/events/lifetime'
import type { Point } from '../model/wire-path'
import type { Camera } from './camera'

/** Fingers that move less than this on the screen only tremble. */
const LEAST = 1.5
const STEP = 0.04

/** Zooms with two fingers, about the point where they began. One finger is a pointer like any other. */
export function listenToPinch(main: HTMLElement, camera: Pick<Camera, 'zoomBy'>, lifetime: Lifetime): void {
  const fingers = new Map<number, Point>()
  let middle: Point | null = null
  let far = 0
  let steppedAt = 0

  const placeOf = ({ clientX, clientY }: PointerEvent): Point => ({ x: clientX, y: clientY })
  const distance = ([one, other]: Point[]) => Math.hypot(one!.x - other!.x, one!.y - other!.y)

  function press(event: PointerEvent): void {
    if (event.pointerType !== 'touch') return
    if (event.isPrimary) fingers.clear()
    fingers.set(event.pointerId, placeOf(event))
    if (fingers.size < 2) return
    event.stopImmediatePropagation()
    // The second finger gives up what the first had begun.
    if (fingers.size === 2) main.dispatchEvent(new PointerEvent('pointercancel'))
    const [one, other] = [...fingers.values()] as [Point, Point]
    const { left, top } = main.getBoundingClientRect()
    middle = { x: (one.x + other.x) / 2 - left, y: (one.y + other.y) / 2 - top }
    far = distance([one, other])
  }

  function move(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return
    fingers.set(event.pointerId, placeOf(event))
    if (!middle) return
    event.stopImmediatePropagation()
    // Each finger sends an event for the same moment: one step is enough.
    if (fingers.size !== 2 || event.timeStamp === steppedAt) return
    const now = distance([...fingers.values()])
    if (Math.abs(now - far) <= LEAST) return
    camera.zoomBy(now > far ? STEP : -STEP, middle)
    far = now
    steppedAt = event.timeStamp
  }

  function release(event: PointerEvent): void {
    fingers.delete(event.pointerId)
    if (fingers.size < 2) middle = null
  }

  lifetime.listen(main, 'pointerdown', press, { capture: true })
  lifetime.listen(main, 'pointermove', move, { capture: true })
  lifetime.listen(main, 'pointerup', release, { capture: true })
  lifetime.listen(main, 'pointercancel', release, { capture: true })
}
