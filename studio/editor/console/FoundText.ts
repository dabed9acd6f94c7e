import { SelectorUtils } from '#components/inputs/selector-utils'
import { h, type FunctionalComponent } from 'vue'

/** A text in which every place that holds the search text is marked. */
export const FoundText: FunctionalComponent<{ text: string; searchText: string }> = ({ text, searchText }) => {
  if (!searchText) return text
  // Split by a pattern in brackets: every second piece is a match.
  const pieces = text.split(new RegExp(`(${SelectorUtils.escapeRegExp(searchText)})`, 'gi'))
  return pieces.map((piece, at) => (at % 2 ? h('mark', piece) : piece))
}
FoundText.props = ['text', 'searchText']
