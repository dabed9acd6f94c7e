import { expect, it } from 'vitest'
import { block } from '../../ground/test-blocks'
import { rowsOf } from '../choice/rows-of'
import { keysOf, templatePins, translationPicks } from './translation-keys'

const found = keysOf([
  { key: 'order.track', language: 'en', value: 'Track' },
  { key: 'order', language: 'en', value: 'Order' },
  { key: 'order.track', language: 'nl', value: 'Volg' },
])

it.each([
  ['', 'order', ['order.track', 'order ✓']],
  ['', 'gone', ['gone', 'order.track', 'order']],
  ['order', 'order', ['order.track', '> order ✓']],
  ['Order', '', ['> Order', 'order.track', 'order']],
])('typing "%s" on a block with "%s" offers %j', (text, current, rows) => {
  const steps = { use() {}, remove() {} }
  expect(rowsOf(translationPicks(found, text, current, steps), 'nothing')).toEqual(rows)
})

it('makes one pin of each placeholder, before the pins of other origin', () => {
  const own = { id: 'mine', type: 'value' }
  const action = block('a', { custom_pins: [{ id: 'template-value:old', type: 'value' }, own] })
  const texts = ['Hi {{ value:name }}', 'Hoi {{ value:name }}, {{ bp-number-count }} {{value:tight}} {{ date:x }}']
  expect(templatePins(action, texts)).toEqual([
    { id: 'template-value:name', type: 'value', state: 'template: name' },
    { id: 'template-number-count', type: 'number', state: 'template: count' },
    own,
  ])
})
