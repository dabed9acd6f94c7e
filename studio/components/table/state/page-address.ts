/** The number of rows if the address names none (`absent`), or one that makes no sense (`odd`). */
const LIMITS = { absent: 100, odd: 50 }

/** Reads the search, and the number of rows, from the window's address. */
export function readAddress(address = location.search, limits = LIMITS): { text: string; limit: number } {
  const query = new URLSearchParams(address)
  const limit = Number(query.get('limit') ?? limits.absent)
  return {
    text: (query.get('search') ?? '').trim(),
    limit: Number.isInteger(limit) && limit > 0 ? limit : limits.odd,
  }
}

/** Keeps the search in the address, so that a reload, a bookmark or the way back brings it again. */
export function writeAddress(text: string, limit: number): void {
  const query = [text && `search=${encodeURIComponent(text.toWellFormed())}`, `limit=${limit}`]
    .filter(Boolean)
    .join('&')
  const route = `${location.pathname}?${query}`
  // The router writes the address that it keeps in the state back when the page is left.
  const state: unknown = history.state && { ...history.state, current: route }
  history.replaceState(state, '', location.origin + route)
}
