import { expect, test } from 'vitest'
import { block, wire } from '../ground/test-blocks'
import { chooseBPPinType, withReducedTypes } from './pin-type'
import type { ActionRecord } from './records'

const byGuid = (blocks: readonly ActionRecord[]) => new Map(blocks.map((one) => [one._meta.guid, one]))
const choose = (chosen: ActionRecord, others: ActionRecord[], ...type: [string, string?]) =>
  byGuid(chooseBPPinType(...type)({ block: chosen, definition: {}, records: byGuid([chosen, ...others]) }))

test('a list needs the type of its elements, and any other type has none', () => {
  const list = block('a', { bp_field_type: 'array', bp_field_type_subtype: 'number' })
  expect(choose(list, [], 'array').size).toBe(0)
  expect(choose(list, [], 'date').get('a')).not.toHaveProperty('bp_field_type_subtype')
})

const reduce = block('reduce', {
  type: 'function_reduce',
  in_pins: [wire('a', 'array', 'array', 'array')],
  out_pins: [wire('caller', 'f', 'f', 'execute_function')],
})
const caller = block('caller', { function: { _meta: { guid: 'called' } } })
const called = block('called', {
  type: 'trigger_custom_function',
  pre_custom_out_pins: [
    { id: 'value', type: 'value' },
    { id: 'index', type: 'number' },
  ],
  out_pins: [wire('user', 'value', 'i')],
})
const user = block('user', { in_pins: [wire('called', 'value', 'i')] })

test('elements of a new type reach the function that folds the list, on both ends of its wires', () => {
  const source = block('a', { out_pins: [wire('reduce', 'array', 'array', 'array')] })
  const changed = choose(source, [reduce, caller, called, user], 'date')
  expect(changed.get('a')!.out_pins[0]!.type_subtype).toBe('date')
  expect(changed.get('reduce')!.in_pins[0]!.type_subtype).toBe('date')
  expect(changed.get('caller')!.pre_function).toEqual({ array_type: 'date' })
  expect(changed.get('called')!.pre_custom_out_pins!.map(({ type }) => type)).toEqual(['date', 'number'])
  expect([changed.get('called')!.out_pins[0]!.type, changed.get('user')!.in_pins[0]!.type]).toEqual(['date', 'date'])
})

test('other wires change nothing but their own blocks', () => {
  expect(withReducedTypes([user], byGuid([reduce, caller, called]))).toEqual([user])
})
