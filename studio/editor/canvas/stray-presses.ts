import type { Lifetime } from '#core/events/lifetime'
import { isFurtherPress, isSecondPress } from '#core/keys-and-pointer/second-press'

/**
 * The second press of a double click belongs to what the first one pressed. That may have moved meanwhile, to make room
 * for its popup, or have closed, as a dialog above the canvas: whatever lies under the pointer by then is not pressed,
 * and the popup keeps the keyboard.
 */
export function holdStrayPresses(main: HTMLElement, own: string, lifetime: Lifetime): void {
  let first: PointerEvent | null = null
  let pressed: Element | null = null
  let isStray = false

  function press(event: PointerEvent): void {
    const target = event.target as Element
    const isHere = main.contains(target)
    isStray = Boolean(isHere && isSecondPress(first, event) && pressed && !pressed.contains(target))
    if (isStray) return event.stopPropagation()
    first = event
    pressed = isHere ? target.closest(`${own}, [role="dialog"]`) : target
  }

  function drop(event: MouseEvent): void {
    if (!isStray || !isFurtherPress(event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  lifetime.listen(window, 'pointerdown', press, { capture: true })
  for (const type of ['mousedown', 'click', 'dblclick']) lifetime.listen(main, type, drop, { capture: true })
}
