import { expect, it } from 'vitest'
import { block } from '../test-blocks'
import { bodyButtons } from './body-buttons'
import type { ActionTypeDefinition } from './records'

it('offers to take content away again as soon as some was added, of whatever type', () => {
  const offered = (extended_pins?: number, definition: ActionTypeDefinition = {}) => {
    const content_pins = [
      { content: 'icon', type: 'uicomponent' },
      { content: 'label', type: 'value', extended_pins },
    ]
    const context = { block: block('a', { type: 'component_button', content_pins }), definition }
    return bodyButtons(context).inButtons.map(({ icon, text }) => `${icon} ${text}`)
  }
  expect([offered(), offered(1)]).toEqual([['plus content'], ['plus content', 'minus content']])
  // A component may show a fixed number of things.
  expect(offered(1, { inpin_type_selector: false })).toEqual([])
})
