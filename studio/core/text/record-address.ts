import { textOf } from '#libs/values'

/** The desktop studio has several names, and shows the same pages under each. */
const STUDIO = /(^|\.)kelm-studio\.localhost\.?$/

/**
 * An address out of a record as far as it may be opened, else the empty text. Whoever may edit records writes them: only
 * pages of the web, then, and none of the studio, where an address can lead to another cluster or sign somebody else in.
 */
export function recordAddress(text: unknown): string {
  const url = URL.parse(textOf(text))
  const isStudio = url?.origin === location.origin || STUDIO.test(url?.hostname ?? '')
  return url && /^https?:$/.test(url.protocol) && !isStudio ? url.href : ''
}

/** False: it may not be opened. `name` and `features` are those of `window.open`. */
export function openRecordAddress(text: unknown, name = '_blank', features = 'noopener'): boolean {
  const address = recordAddress(text)
  if (address) window.open(address, name, features)
  return address !== ''
}
