/** So much of a guid names a block in an address. */
const SHORT = 8

/** A copied address leads to the block that was selected alone. */
export function nameInAddress(guid: string): void {
  const query = new URLSearchParams(location.search)
  query.set('a', guid.slice(0, SHORT))
  const route = `${location.pathname}?${query}`
  // The router writes the address that it keeps in the state back when the page is left.
  const state: unknown = history.state && { ...history.state, current: route }
  history.replaceState(state, '', route)
}
