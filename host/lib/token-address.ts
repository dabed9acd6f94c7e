/** The address with its encoded letters decoded, so that no way of writing hides a word. */
const readable = (address: string): string =>
  address.replace(/%([2-7][0-9a-f])/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

const TOKEN_PART = /(?:^|[/?&#])access_token\b|^\/+(?:[^/]+\/+)?oauth(?:[/?#]|$)/i

/** Does this route hand a page a token or a sign-in code? Such a route is neither remembered nor opened. */
export function carriesToken(route: string): boolean {
  try {
    const { pathname, search, hash } = new URL(route, 'http://app')
    return TOKEN_PART.test(readable(pathname + search + hash))
  } catch {
    return true
  }
}

/** The same text with every token that stands in an address taken out, fit for a log line. */
export const hideToken = (text: string): string =>
  text.replace(/(access_token(?:\/|=|%2f|%3d))[^\s/?&#"')]+/gi, '$1…').replace(/(\/oauth\?)[^\s"')]+/gi, '$1…')
