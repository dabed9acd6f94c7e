import { markWords } from '#components/format/mark-words'
import type { FunctionalComponent } from 'vue'

/** A text in which the searched words are underlined. */
export const MarkedText: FunctionalComponent<{ text: string; words: string }> = ({ text, words }) =>
  markWords(text, words.split(/\s+/), 'u')
MarkedText.props = ['text', 'words']
