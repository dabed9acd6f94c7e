/** The width of the panel at the right edge of the window, which the panel itself notes on the root element. */
export function panelWidth(): number {
  const width = parseFloat(document.documentElement.style.getPropertyValue('--assistant-dock-space'))
  return width > 0 && Number.isFinite(width) ? width : 0
}

/** The width that the panel leaves for the pages. */
export const roomWidth = (): number => innerWidth - panelWidth()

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
