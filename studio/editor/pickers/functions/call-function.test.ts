import { expect, test } from 'vitest'
import type { ActionRecord, PinDef } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { callFunction } from './call-function'

const pins = (ids: string): PinDef[] => ids.split(' ').map((id) => ({ id, type: 'value' }))
const idsOf = ({ custom_pins = [] }: ActionRecord) => custom_pins.map(({ id }) => id).join(' ')
const called = (guid: string, ids: string) => ({ _meta: { guid }, custom_out_pins: pins(ids) })
const typeOf = () => ({ in_pins: pins('own') })

test('a function brings its pins of today: wires to those that it lost go, on both blocks', () => {
  const caller = block('caller', {
    function: called('sum', 'own old x'),
    custom_pins: pins('own old x'),
    in_pins: ['own', 'old', 'x'].map((id) => wire('source', 'value', id)),
  })
  const source = block('source', { out_pins: ['own', 'old', 'x'].map((id) => wire('caller', 'value', id)) })
  const trigger = block('sum', { pre_custom_out_pins: pins('item index'), custom_out_pins: pins('x') })
  const records = new Map([caller, source, trigger].map((one) => [one._meta.guid, one]))
  const [after, other] = callFunction(caller, trigger, { records, typeOf })
  expect(idsOf(after!)).toBe('index item x')
  expect([after!.in_pins, other!.out_pins].map((ends) => ends.map(({ in_id }) => in_id).join(' '))).toEqual([
    'own x',
    'own x',
  ])
})

test.each([
  [2, [called('one', 'a b')], 'f1_a f1_b f2_c'],
  [1, [called('one', 'a b'), called('two', 'd')], 'f1_c f2_d'],
  // The stored list has a gap, which the block doesn't show.
  [1, [null, called('one', 'a b')], 'f2_c'],
])('slot %i of a block that calls several functions', (slot, selected_functions, expected) => {
  const caller = block('caller', { selected_functions })
  const trigger = block('new', { custom_out_pins: pins('c') })
  const [after] = callFunction(caller, trigger, { records: new Map(), typeOf }, slot)
  expect(idsOf(after!)).toBe(expected)
})
