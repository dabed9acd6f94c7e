import type { SearchToken } from './query'

// Anything else would be read as an operator, a quoted text, a list or the start of the next word.
const PLAIN = /^(?![!=<>~+'-])[^\s",]+$/
const CLOSED = /^(["'])(?:\\[^]|(?!\1)[^\\])*\1$/

/** A value as it has to stand behind `field:` to be read as exactly itself. */
export const quoteSearchValue = (value: string): string =>
  PLAIN.test(value) ? value : `"${value.replace(/["\\]/g, '\\$&')}"`

/** What stands before the value of a filter. */
export const filterHead = ({ field = '', sep = '', op = '' }: SearchToken): string => field + sep + op

export const isQuoted = (token: SearchToken): boolean => /^["']/.test(token.text.slice(filterHead(token).length))

/** The text of a filter that others may follow: a quote left open at the end would swallow them. */
export function closedText(token: SearchToken): string {
  const head = filterHead(token)
  const isOpen = isQuoted(token) && !CLOSED.test(token.text.slice(head.length))
  return isOpen ? head + quoteSearchValue(token.value) : token.text
}
