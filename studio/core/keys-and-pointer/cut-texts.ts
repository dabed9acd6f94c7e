const isCut = (box: Element): boolean =>
  box.scrollWidth > box.clientWidth && getComputedStyle(box).textOverflow === 'ellipsis'

/** Shows a text that is cut off by "…" whole in a tip, unless its place has a tip of its own. */
export function showCutTexts(page: Pick<Document, 'addEventListener'>): void {
  const told = new WeakSet<Element>()
  page.addEventListener('pointerover', ({ target }) => {
    if (!(target instanceof Element)) return
    for (const box of [target.closest('.cut, .row-title'), target.closest('td, dd')]) {
      // The row may show another record by now.
      if (box && told.delete(box)) box.removeAttribute('title')
      if (!box || box.closest('[title], [data-tip]') || !isCut(box)) continue
      box.setAttribute('title', box.textContent.trim())
      told.add(box)
      return
    }
  })
}
