import { h, type VNodeChild } from 'vue'
import { SelectorUtils } from '../inputs/selector-utils'

/** Splits a text so that each place with one of the words is an element of its own. */
export function markWords(text: string, words: readonly string[], tag = 'mark'): VNodeChild[] {
  // The longest first: "mail" is marked whole, also after "ma".
  const wanted = words.filter(Boolean).sort((a, b) => b.length - a.length)
  if (!wanted.length) return [text]
  // Split by a pattern in brackets: every second piece is a match.
  const pieces = text.split(new RegExp(`(${wanted.map(SelectorUtils.escapeRegExp).join('|')})`, 'gi'))
  return pieces.map((piece, at) => (at % 2 ? h(tag, piece) : piece))
}
