import type { Router } from 'vue-router'

/** The second press of a double click comes no later than this after the first, and this near to it. */
const SOON_MS = 500
const NEAR = 4

/** Whether a press is the second one of a double click. */
export const isSecondPress = (first: PointerEvent | null, { timeStamp, x, y }: PointerEvent): boolean =>
  first !== null &&
  timeStamp - first.timeStamp < SOON_MS &&
  Math.max(Math.abs(x - first.x), Math.abs(y - first.y)) <= NEAR

/** Lets a double click open only one page: its second press is not meant for what has come under the pointer there. */
export function openOnce(page: Pick<Window, 'addEventListener'>, router: Pick<Router, 'afterEach'>): void {
  let last: PointerEvent | null = null
  /** The last press before the page came. */
  let opener: PointerEvent | null = null
  let isStray = false
  router.afterEach((to, from) => void (to.path !== from.path && (opener = last)))

  function press(event: PointerEvent): void {
    isStray = isSecondPress(opener, event)
    if (isStray) event.stopPropagation()
    else last = event
  }
  function drop(event: MouseEvent): void {
    if (!isStray || event.detail < 2) return
    event.preventDefault()
    event.stopPropagation()
  }
  page.addEventListener('pointerdown', press, true)
  for (const type of ['mousedown', 'click', 'dblclick'] as const) page.addEventListener(type, drop, true)
}
