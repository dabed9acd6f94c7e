import { textOf } from '#libs/values'

/** The desktop studio has several names, and shows the same pages under each. */
const STUDIO = /(^|\.)kelm-studio\.localhost\.?$/

/**
 * The address in a record if it may be opened, else an empty text. Anybody who may edit records can write one. So only
 * web pages are allowed, and none of the studio, which could lead to another cluster or sign somebody else in.
 */
export function recordAddress(text: unknown): string {
  const url = URL.parse(textOf(text))
  const isStudio = url?.origin === location.origin || STUDIO.test(url?.hostname ?? '')
  return url && /^https?:$/.test(url.protocol) && !isStudio ? url.href : ''
}

/** Opens the address in a record, or answers false if that isn't allowed. The rest is as for `window.open`. */
export function openRecordAddress(text: unknown, name = '_blank', features = 'noopener'): boolean {
  const address = recordAddress(text)
  if (address) window.open(address, name, features)
  return address !== ''
}
