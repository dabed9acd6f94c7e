const SPACE = '--assistant-dock-space'
const pagesStyle = () => document.getElementById('app')?.style

/**
 * Has the pages end where the panel at the right edge of the window begins. Its width is noted on the root element, but
 * not while the edge moves: with each step the browser would go through the styles of everything.
 */
export function leaveForPanel(width: number, isMoving = false): void {
  pagesStyle()?.setProperty('margin-right', isMoving ? `${width}px` : '')
  if (!isMoving) document.documentElement.style.setProperty(SPACE, `${width}px`)
}

export function panelWidth(): number {
  const width = parseFloat(pagesStyle()?.marginRight || document.documentElement.style.getPropertyValue(SPACE))
  return width > 0 && Number.isFinite(width) ? width : 0
}

/** The width that the panel leaves for the pages. */
export const roomWidth = (): number => innerWidth - panelWidth()

/** The share of the window's width in which nothing of the panel is seen. One that is closed fades away first. */
export function shareBesidePanel(): number {
  const panel = document.querySelector('.side-panel')
  if (!panel || getComputedStyle(panel).visibility === 'hidden') return 1
  return Math.max(0, Math.min(panel.getBoundingClientRect().left, roomWidth())) / innerWidth
}

/** Announces another width of the panel as a resize of the window, since pages get more or less room either way. */
export function followPanel(page: Element): () => void {
  let known = panelWidth()
  const size = new ResizeObserver(() => {
    if (known === panelWidth()) return
    known = panelWidth()
    window.dispatchEvent(new Event('resize'))
  })
  size.observe(page)
  return () => size.disconnect()
}
