import { expect, it } from 'vitest'
import { block } from '../ground/test-blocks'
import { bodyButtons } from './body-buttons'

it('offers to take content away again as soon as some was added, of whatever type', () => {
  const offered = (extended_pins?: number) => {
    const content_pins = [
      { content: 'icon', type: 'uicomponent' },
      { content: 'label', type: 'value', extended_pins },
    ]
    const context = { block: block('a', { type: 'component_button', content_pins }), definition: {} }
    return bodyButtons(context).inButtons.map(({ icon, text }) => `${icon} ${text}`)
  }
  expect([offered(), offered(1)]).toEqual([['plus content'], ['plus content', 'minus content']])
})

it.each([
  ['that has some', {}, ['a'], ['plus content']],
  ['only if it has some', {}, [], []],
  ['only if its type takes more of it', { inpin_type_selector: false }, ['a'], []],
])('offers to add content to a component %s', (_, definition, contents, buttons) => {
  const content_pins = contents.map((content) => ({ content }))
  const own = block('a', { type: 'component_button', content_pins })
  expect(bodyButtons({ block: own, definition }).inButtons.map(({ icon, text }) => `${icon} ${text}`)).toEqual(buttons)
})
