import { h, type FunctionalComponent } from 'vue'
import type { Words } from '../../model/words'

/** Shows a sentence with its names. Everything in it is shown as text, never as markup. */
export const ValidationWords: FunctionalComponent<{ segments?: Words }> = ({ segments = [] }) =>
  segments.map((part) => {
    if (typeof part === 'string') return part
    return 'code' in part ? h('code', part.code) : h('b', part.name)
  })
ValidationWords.props = ['segments']
