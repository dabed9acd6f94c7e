/**
 * The browser cannot navigate to the studio's own scheme. Host modules speak of "kelm-studio://app/..." only; in the
 * browser the same pages stand under names below ".localhost", which count as secure and are answered by this runtime.
 */
const DOMAIN = 'kelm-studio.localhost'
const STUDIO = 'kelm-studio://app'

export const originOf = (name: string) => `http://${name}.${DOMAIN}`
/** The page around a window's frames: menu bar and message boxes. It never shows anything of a cluster. */
export const SHELL_ORIGIN = originOf('shell')
const DATA_ORIGIN = originOf('data')

/** True for every address that this runtime answers itself. */
export const isOwn = (url: string) => {
  if (!URL.canParse(url)) return false
  const { protocol, hostname } = new URL(url)
  return protocol === 'http:' && hostname.endsWith(`.${DOMAIN}`)
}

/** `name`: the views of one window have an origin each, so that they cannot reach one another. */
export function toBrowser(url: string, name = 'app'): string {
  if (url.startsWith('data:')) return `${DATA_ORIGIN}/${encodeURIComponent(url)}`
  if (url === STUDIO || url.startsWith(`${STUDIO}/`)) return originOf(name) + (url.slice(STUDIO.length) || '/')
  return url
}

export function toHost(url: string): string {
  if (!isOwn(url)) return url
  const { origin, pathname, href } = new URL(url)
  return origin === DATA_ORIGIN ? decodeURIComponent(pathname.slice(1)) : STUDIO + href.slice(origin.length)
}
