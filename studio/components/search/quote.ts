import type { SearchToken } from './query'

// A value that needs no quotes. Others would be read as an operator, a quoted text, a list or another word.
const PLAIN = /^(?![!=<>~+'-])[^\s",]+$/
const CLOSED = /^(["'])(?:\\[^]|(?!\1)[^\\])*\1$/

/** Writes a value so that it is read as exactly itself behind `field:`. */
export const quoteSearchValue = (value: string): string =>
  PLAIN.test(value) ? value : `"${value.replace(/["\\]/g, '\\$&')}"`

/** The part of a filter before its value. */
export const filterHead = ({ field = '', sep = '', op = '' }: SearchToken): string => field + sep + op

export const isQuoted = (token: SearchToken): boolean => /^["']/.test(token.text.slice(filterHead(token).length))

/** The text of a filter with its quote closed. A quote left open would swallow the filters that follow. */
export function closedText(token: SearchToken): string {
  const head = filterHead(token)
  const isOpen = isQuoted(token) && !CLOSED.test(token.text.slice(head.length))
  return isOpen ? head + quoteSearchValue(token.value) : token.text
}
