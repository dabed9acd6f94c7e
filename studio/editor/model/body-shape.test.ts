import { expect, test } from 'vitest'
import { block, type, wire } from '../ground/test-blocks'
import { blockShape } from './block-shape'
import { commentsOf, addComment } from './comments'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { isOneLine } from './value-box'

const measure = (fields: Partial<ActionRecord>, definition: ActionTypeDefinition) =>
  blockShape({ block: block('a', fields), definition, coreVersion: 0, active: false }, (text) => text.length * 10)
const ROW = 33

test.each<[string, Partial<ActionRecord>, ActionTypeDefinition, number]>([
  ['one more pin', { type: 'x' }, type(['value', 'value2'], ['flow']), ROW],
  [
    'buttons beside the longer column take no room',
    { type: 'x' },
    type([], ['flow'], { add_custom_out_pins: true }),
    0,
  ],
  ['buttons under it take a row', { type: 'x' }, type(['flow'], [], { add_elseif_pins: true }), ROW],
  ['a box of one line stands in the first row', { type: 'value_default' }, type([], ['value']), 0],
  ['a box of many lines is a higher row', { type: 'value_default', height: 100 }, type([], ['value']), 106 - ROW],
  ['a box over pins stands below them', { type: 'value_default_dynamic' }, type([], ['value']), 27 + 6],
  ['a long list scrolls', { type: 'x', fields: Array(50).fill('a') }, type([], ['array']), 238],
])('%s', (_, fields, definition, more) => {
  expect(measure(fields, definition).height - measure({ type: 'x' }, type(['value'], [])).height).toBe(more)
})

test.each([
  ['Log', 22],
  // This name makes its block wider than the narrowest one, with room for letters of the usual size.
  ['a'.repeat(30), 15],
  // This one leaves room for slightly larger letters.
  ['a'.repeat(15), 17],
])('from afar the name %s stands on its head in letters of %d', (text, size) =>
  expect(measure({ type: 'x' }, { ...type([], ['flow']), text }).fromAfar.size).toBe(size),
)

test.each([
  ['somebody gave it', { type: 'function_log', label: ' Running low ' }, {}, 'Running low'],
  ['is that of its type if it has no other', { type: 'function_log', label: ' ' }, {}, 'Log'],
  ['says what a note does', { type: 'comment_block', value: 'Every night' }, {}, 'Every night'],
  ['is no variable', { type: 'value_variable', label: 'points' }, { variable_selector: true }, 'Log'],
])('from afar a block shows the name that %s', (_, fields, more, name) =>
  expect(measure(fields, { ...type([], ['flow']), text: 'log', ...more }).fromAfar.name).toBe(name),
)

test.each<Partial<ActionRecord>>([
  { type: 'x', label: 'ט'.repeat(1e6) },
  { type: 'function', event: 'ט'.repeat(1e6) },
  { type: 'group', name: 'ט'.repeat(1e6) },
])('of a name of a million letters only the begin is measured and shown', (fields) => {
  const measured: number[] = []
  const { title, fromAfar } = blockShape(
    { block: block('a', fields), definition: type([], ['flow']), coreVersion: 0, active: false },
    ({ length }) => (measured.push(length), length * 10),
  )
  expect(Math.max(title.length, fromAfar.name.length, ...measured)).toBeLessThan(300)
})

test('a block is as wide as its names and what its wires and constants bring', () => {
  const definition = type(['value', 'number'], ['flow'])
  const wide = measure({ type: 'x', in_pins: [{ in_id: 'number', value: 'a'.repeat(16) }] }, definition).width
  const wider = measure(
    { type: 'x', in_pins: [{ ...wire('b', 'o', 'value'), out_state: 'a'.repeat(40) }] },
    definition,
  ).width
  expect([wide, wider > wide]).toEqual([8 + 96 + 60 + 18 + 180 + 40, true])
})

test.each([
  ['a'.repeat(34), true],
  ['a'.repeat(35), false],
  ['a b', false],
  ['a\n', false],
])('%j stays on one line: %s', (text, expected) => {
  expect(isOneLine(text)).toBe(expected)
})

test('the oldest comment makes room for the twenty-first', () => {
  let own = block('a', { type: 'comment_chat' })
  for (let timestamp = 1; timestamp <= 21; timestamp++)
    own = addComment(own, { username: 'joost', text: 'x', timestamp })
  expect([commentsOf(own).length, commentsOf(own)[0]!.timestamp]).toEqual([20, 2])
})
