import { SelectorUtils } from '#components/inputs/selector-utils'
import { h, type FunctionalComponent } from 'vue'

/** A text in which the words that were searched for are underlined. */
export const MarkedText: FunctionalComponent<{ text: string; words: string }> = ({ text, words }) => {
  // The longest first: "mail" is underlined whole, also after "ma".
  const wanted = words.split(/\s+/).filter(Boolean).sort((a, b) => b.length - a.length)
  if (!wanted.length) return text
  // Split by a pattern in brackets: every second piece is a match.
  const pieces = text.split(new RegExp(`(${wanted.map(SelectorUtils.escapeRegExp).join('|')})`, 'gi'))
  return pieces.map((piece, at) => (at % 2 ? h('u', piece) : piece))
}
MarkedText.props = ['text', 'words']
