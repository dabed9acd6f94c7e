import { markProductionTitle } from './window-title'

export interface TitleMarker {
  /** The production cluster whose name in the window title gets the marker, or null. */
  mark(productionHost: string | null): void
  stop(): void
}

/** Pages set their own titles at any time, so the marker follows every change of the document's head. */
export function createTitleMarker(page: Document): TitleMarker {
  let host: string | null = null
  const apply = () => {
    if (!host) return
    const marked = markProductionTitle(page.title, host)
    if (marked !== page.title) page.title = marked
  }
  const observer = new MutationObserver(apply)
  observer.observe(page.head, { childList: true, subtree: true, characterData: true })
  return {
    mark(productionHost) {
      host = productionHost
      apply()
    },
    stop: () => observer.disconnect(),
  }
}
