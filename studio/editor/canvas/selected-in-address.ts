import { blockInAddress } from '#core/blueprints/short-ids'

/** Puts the selected block into the page's address, so that a copied address leads to it. */
export function nameInAddress(guid: string): void {
  const query = new URLSearchParams(location.search)
  query.set('a', blockInAddress(guid))
  const route = `${location.pathname}?${query}`
  // The router writes the address that it keeps in the state back when the page is left.
  const state: unknown = history.state && { ...history.state, current: route }
  history.replaceState(state, '', route)
}
