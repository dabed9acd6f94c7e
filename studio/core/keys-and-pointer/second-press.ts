import type { Router } from 'vue-router'

/** The second press of a double click comes no later than this after the first, and this near to it. */
const SOON_MS = 500
const NEAR = 4

/** Whether a press is the second one of a double click. */
export const isSecondPress = (first: PointerEvent | null, { timeStamp, x, y }: PointerEvent): boolean =>
  first !== null &&
  timeStamp - first.timeStamp < SOON_MS &&
  Math.max(Math.abs(x - first.x), Math.abs(y - first.y)) <= NEAR

let latest: PointerEvent | null = null
/** Whether the latest press came quickly after another one at the same place. */
let isSeries = false
/** Whether a key has ended the series, as Escape, which closes what the first press has opened. */
let isEnded = false

/** Follows the presses for `isFurtherPress`. */
export function followPresses(page: Pick<Window, 'addEventListener'>): void {
  let hasKey = false
  const press = (event: PointerEvent) => {
    const isSecond = isSecondPress(latest, event)
    isSeries = isSecond && !hasKey
    isEnded = isSecond && hasKey
    latest = event
    hasKey = false
  }
  page.addEventListener('pointerdown', press, true)
  // One that is held down, as Shift, is no new key.
  page.addEventListener('keydown', ({ repeat }) => void (hasKey ||= !repeat), true)
}

/**
 * Whether a press follows others that came quickly at the same place, as the second one of a double click. The browser
 * begins again at one after three, or where the hand has moved a little, and counts on after a key. A press by keyboard
 * has the count zero and is never a further one.
 */
export const isFurtherPress = ({ detail }: MouseEvent): boolean =>
  !isEnded && (detail > 1 || (detail === 1 && isSeries))

/** The last press that counted. */
let last: PointerEvent | null = null
/** The last press before the page or dialog came, and then each one that still belongs to it. */
let opener: PointerEvent | null = null

/** Called as a page or dialog comes up: the further presses of the click that has opened it aren't meant for it. */
export const dropFurtherPresses = (): void => void (opener = last)

/** Lets a double click open only one page or dialog, and drops its second press. */
export function openOnce(page: Pick<Window, 'addEventListener'>, router: Pick<Router, 'afterEach'>): void {
  let isStray = false
  router.afterEach((to, from) => void (to.path !== from.path && dropFurtherPresses()))

  function press(event: PointerEvent): void {
    isStray = isSecondPress(opener, event)
    if (!isStray) return void (last = event)
    opener = event
    event.stopPropagation()
  }
  function drop(event: MouseEvent): void {
    if (!isStray || !isFurtherPress(event)) return
    event.preventDefault()
    event.stopPropagation()
  }
  page.addEventListener('pointerdown', press, true)
  for (const type of ['mousedown', 'click', 'dblclick'] as const) page.addEventListener(type, drop, true)
}
