/** Pixels above the end at which the next rows are asked for. */
const NEAR_END = 200
const IDLE_AFTER_MS = 150

export interface ScrollArea {
  /** The area's upper edge in the window. */
  top(): number
  height(): number
  scrollBy(pixels: number): void
  /** Does the visible part end near the end of all there is? */
  isNearEnd(): boolean
  stop(): void
}

/** The part of the page that scrolls around a table. */
export function createScrollArea(table: Element, onScroll: () => void): ScrollArea {
  // A page without the side menu scrolls in the application itself.
  const content =
    table.closest('.content') ?? document.querySelector('.content') ?? document.querySelector('#app > .app')
  const element = content ?? document.documentElement
  const source = content ?? window
  const page = document.documentElement
  let idle: ReturnType<typeof setTimeout> | undefined

  function onScrolled(): void {
    // The class lets the style sheet leave out effects that every row under the pointer would cause.
    page.classList.add('is-scrolling')
    clearTimeout(idle)
    idle = setTimeout(() => page.classList.remove('is-scrolling'), IDLE_AFTER_MS)
    onScroll()
  }
  source.addEventListener('scroll', onScrolled, { passive: true })

  return {
    top: () => content?.getBoundingClientRect().top ?? 0,
    height: () => element.clientHeight || innerHeight,
    scrollBy: (pixels) => void (element.scrollTop += pixels),
    isNearEnd: () =>
      element.clientHeight > 0 && element.scrollTop + element.clientHeight >= element.scrollHeight - NEAR_END,
    stop() {
      clearTimeout(idle)
      page.classList.remove('is-scrolling')
      source.removeEventListener('scroll', onScrolled)
    },
  }
}
