/** How wide the panel at the right edge of the window is. It says so itself, on the root element. */
export function panelWidth(): number {
  const width = parseFloat(document.documentElement.style.getPropertyValue('--assistant-dock-space'))
  return width > 0 && Number.isFinite(width) ? width : 0
}

/** Pages have the window as far as that panel. */
export const roomWidth = (): number => innerWidth - panelWidth()

/** For pages a wider panel is a narrower window: whoever waits for the one hears of the other. */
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
