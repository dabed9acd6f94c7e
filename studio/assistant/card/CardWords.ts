import type { CardText } from '#libs/assistant/card'
import { h, type FunctionalComponent } from 'vue'

/** A sentence of the studio, in which names from elsewhere stand in tags. */
export const CardWords: FunctionalComponent<{ text: CardText }> = ({ text }) =>
  h(
    'span',
    text.map((part) => {
      if (typeof part === 'string') return part
      return 'name' in part ? h('span', { class: 'name' }, part.name) : h('b', part.strong)
    }),
  )
CardWords.props = ['text']
