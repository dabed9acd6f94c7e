import { textOf } from '#libs/values'

/**
 * An address out of a record as far as it may be opened, else the empty text. Whoever may edit records writes them: only
 * pages of the web, then, and none of the studio, where an address can lead to another cluster or sign somebody else in.
 */
export function recordAddress(text: unknown): string {
  const url = URL.parse(textOf(text))
  return url && /^https?:$/.test(url.protocol) && url.origin !== location.origin ? url.href : ''
}

/** False: it may not be opened. `name` and `features` are those of `window.open`. */
export function openRecordAddress(text: unknown, name = '_blank', features = 'noopener'): boolean {
  const address = recordAddress(text)
  if (address) window.open(address, name, features)
  return address !== ''
}
