import { markWords } from '#components/format/mark-words'
import type { FunctionalComponent } from 'vue'

/** A text in which all matches of the search are marked. */
export const FoundText: FunctionalComponent<{ text: string; searchText: string }> = ({ text, searchText }) =>
  markWords(text, [searchText])
FoundText.props = ['text', 'searchText']
