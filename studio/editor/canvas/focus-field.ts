import { roomWidth } from '#core/window/room'

/** A field closer to the window's edge than this counts as outside, in window pixels. */
const EDGE = 10
/** A popup that opens near the edge is panned into view first, so the field is looked at again after this time. */
const LOOK_AGAIN_MS = 150

/** Gives a field the keyboard, unless it lies off screen: the browser would scroll the page to show it. */
export function preFocusElementCheck(element: HTMLElement | null | undefined, isRetry = false): void {
  requestAnimationFrame(() => {
    if (!element?.isConnected) return
    const { left, top, right, bottom } = element.getBoundingClientRect()
    if (left >= 0 && top >= 0 && right <= roomWidth() - EDGE && bottom <= innerHeight - EDGE) element.focus()
    else if (!isRetry) setTimeout(preFocusElementCheck, LOOK_AGAIN_MS, element, true)
  })
}
