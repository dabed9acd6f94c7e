/**
 * The browser cannot navigate to the studio's own scheme. Host modules speak of "kelm-studio://app/..." only; in the
 * browser the same pages stand under names below ".localhost", which count as secure and are answered by this runtime.
 */
const DOMAIN = 'kelm-studio.localhost'
const STUDIO = 'kelm-studio://app'

export const originOf = (name: string) => `http://${name}.${DOMAIN}`
/** The page around a window's frames: menu bar and message boxes. It never shows anything of a cluster. */
export const SHELL_ORIGIN = originOf('shell')
/** Short texts of the host process, such as why a page can't be shown. */
const DATA_ORIGIN = originOf('data')
const PAGE_ORIGIN = /^http:\/\/(?:app|card|a[0-9a-f]+)\.kelm-studio\.localhost$/

export const originIn = (url: string) => (URL.canParse(url) ? new URL(url).origin : '')
export const isShell = (url: string) => originIn(url) === SHELL_ORIGIN
export const isData = (url: string) => originIn(url) === DATA_ORIGIN
/** True for every address that this runtime answers itself. */
export const isOwn = (url: string) => isShell(url) || isData(url) || PAGE_ORIGIN.test(originIn(url))

/** `name`: views have origins of their own, so that they cannot reach one another. */
export function toBrowser(url: string, name = 'app'): string {
  if (url.startsWith('data:')) return `${DATA_ORIGIN}/${encodeURIComponent(url.slice('data:'.length))}`
  if (url === STUDIO || url.startsWith(`${STUDIO}/`)) return originOf(name) + (url.slice(STUDIO.length) || '/')
  return url
}

/**
 * Where an address leads, in the words of host modules. Anybody can write one, so this says nothing about who stands
 * there: for that see `documentAddress`.
 */
export function toHost(url: string): string {
  if (isData(url)) return `data:${decoded(new URL(url).pathname.slice(1))}`
  if (!PAGE_ORIGIN.test(originIn(url))) return url
  const { pathname, search, hash } = new URL(url)
  return STUDIO + pathname + search + hash
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
