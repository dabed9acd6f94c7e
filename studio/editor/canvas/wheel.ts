import type { Lifetime } from '#core/events/lifetime'
import type { Camera } from './camera'

/** Elements that scroll by themselves, and those that keep the canvas still while they are open. */
const SCROLLS =
  '.bp-menu, .action-header-modal, .scrolling-area, .console-scroll, .foreach-selector-wrapper, .search-modal, .assistant-dock'
const BACKDROPS = '.scrim, .modal-backdrop, .action-header-modal-backdrop'
/** A backdrop that covers the canvas and leaves it in use. */
const CLEAR = '.finder-backdrop'

const scrollsItself = (target: Element): boolean =>
  Boolean(target.closest(SCROLLS)) || (target.matches('input, textarea') && target.scrollHeight > target.clientHeight)

export function listenToWheel(
  main: HTMLElement,
  camera: Pick<Camera, 'view' | 'zoomTo' | 'zoomBy'>,
  isStill: () => boolean,
  lifetime: Lifetime,
): void {
  const zoom = (event: WheelEvent) => {
    const target = event.target as Element
    const isOnCanvas = main.contains(target) || target.matches(CLEAR)
    if (!isOnCanvas || isStill() || scrollsItself(target) || document.querySelector(BACKDROPS)) return
    event.preventDefault()
    const { left, top } = main.getBoundingClientRect()
    const anchor = { x: event.clientX - left, y: event.clientY - top }
    if (event.ctrlKey && event.deltaY) camera.zoomTo(camera.view.zoom * Math.exp(event.deltaY * -0.012), anchor)
    else if (event.deltaY)
      camera.zoomBy((Math.abs(event.deltaY) <= 9 ? -0.02 : -0.05) * Math.sign(event.deltaY), anchor)
  }
  lifetime.listen(window, 'wheel', zoom, { capture: true, passive: false })
}
