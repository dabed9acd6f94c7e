import { expect, test } from 'vitest'
import { block, type, wire } from '../ground/test-blocks'
import { pinText } from './body-shape'
import { incomingText, labelledBy } from './pin-labels'
import { getPinsAtAction } from './pins'
import type { ActionRecord, ActionTypeDefinition } from './records'

const taking = { id: 'i', type: 'number', take_over_incoming_state: true }

test.each<[string, Partial<ActionRecord>, ActionTypeDefinition]>([
  ['setting timeout', { type: 'value_system_setting', system_setting_key: 'timeout' }, { choose_system_setting: true }],
  ['25', { type: 'number_default', default_value: '25' }, {}],
  ['0', { type: 'number_default', default_value: 0 }, {}],
  ['orders', { type: 'storage', storages: ['orders'] }, {}],
  ['Or', { type: 'condition_or', in_pins: [wire('x', 'o', 'i')] }, {}],
  ['a type', { type: 'condition_or' }, type([], [])],
  ['field Total', { type: 'object', bp_fields: [{ field: 'o', type: 'number', state: 'Total' }] }, {}],
  ['(orders) sum', { type: 'query', storages: ['orders'] }, { out_pins: [{ id: 'o', type: 'number', state: 'sum' }] }],
  ['Sum', { type: 'run', function: { function_return_pins: [{ id: 'o', type: 'number', state: 'Sum' }] } }, {}],
  ['a value of 25 charac...', { type: 'value_default', value: 'a value of 25 characters!' }, {}],
  ['', { type: 'value_default' }, {}],
])('a pin says "%s" of its source', (text, source, definition) => {
  const neighbours = () => ({ block: block('s', source), definition })
  expect(incomingText(taking, wire('s', 'o', 'i'), neighbours)).toBe(text)
})

test('a comparison is written out, with the names of what it compares', () => {
  const equals = type(['first', 'second'], ['condition'], { base_group: 'condition', text: '=' })
  const stand: Record<string, [ActionRecord, ActionTypeDefinition]> = {
    equals: [block('equals', { type: 'condition_equals', in_pins: [wire('total', 'sum', 'first')] }), equals],
    total: [block('total', { type: 'number_add' }), { out_pins: [{ id: 'sum', type: 'number', state: 'sum' }] }],
  }
  const neighbours = (guid: string) => stand[guid] && { block: stand[guid][0], definition: stand[guid][1] }
  expect(incomingText(taking, wire('equals', 'condition', 'i'), neighbours)).toBe('sum = second')
})

test.each([
  [
    { id: 'i', type: 'number', state: 'limit' },
    { label: 'Limit', lead: 'field ', strong: 'Total' },
  ],
  [
    { id: 'i', type: 'value', state: 'limit', take_over_incoming_state: true },
    { label: '', lead: '', strong: 'field Total' },
  ],
])('the source stands behind the name of a pin, or in its place', (pin, text) => {
  const context = {
    block: block('a', { in_pins: [{ ...wire('gone', 'o', 'i'), out_state: 'field Total' }] }),
    definition: { in_pins: [pin] },
    coreVersion: 0,
    active: false,
  }
  expect(pinText(getPinsAtAction('in', context)[0]!)).toEqual(text)
})

test('who is named after a block is drawn again when it changes, and not when it moves', () => {
  const before = block('a', { value: 'old', out_pins: [wire('equals', 'o', 'i')] })
  const records = new Map([['equals', block('equals', { out_pins: [wire('if', 'o', 'i')] })]])
  expect(labelledBy({ before, after: { ...before, value: 'new' } }, records)).toEqual(['equals', 'if'])
  expect(labelledBy({ before, after: { ...before, position: [5, 5] } }, records)).toEqual([])
})
