import { isFurtherPress } from '#core/keys-and-pointer/second-press'

export interface CellClicks {
  host: string
  addSearchToken(field: string, value: string): void
  goTo(route: string): void
}

/**
 * Handles clicks in cells, also in a page's own markup. An element with `data-filter-field` filters the list, and a
 * plain link to a page of the studio is followed without a reload. A cell with a title leads where that does.
 */
export function createCellClicks({ host, addSearchToken, goTo }: CellClicks) {
  return (event: MouseEvent): void => {
    if (event.defaultPrevented || !(event.target instanceof Element)) return
    const link = event.target.closest<HTMLAnchorElement>('a[href]')
    // The second press of a double click may hit a row that the first one has moved there.
    if (isFurtherPress(event)) return void (link && event.preventDefault())
    const filter = event.target.closest<HTMLElement>('[data-filter-field]')
    if (filter) {
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      const { filterField = '', filterValue = filter.textContent.trim() } = filter.dataset
      return addSearchToken(filterField, filterValue)
    }
    if (!link && !event.target.closest('button, input') && getSelection()!.isCollapsed) {
      const title = event.target.closest('td')?.querySelector('a.row-title')
      // The link gets the same click, so that Ctrl and the middle button open another window here, too.
      return void title?.dispatchEvent(new MouseEvent('click', event))
    }
    const asksForMore = event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey
    if (!link || link.target || asksForMore) return
    const { origin, pathname, search, hash } = new URL(link.href)
    if (origin !== location.origin || !pathname.startsWith(`/${host}/`)) return
    event.preventDefault()
    goTo(pathname + search + hash)
  }
}
