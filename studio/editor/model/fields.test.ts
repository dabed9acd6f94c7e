import { expect, test } from 'vitest'
import { block } from '../ground/test-blocks'
import {
  addValue,
  dropEntry,
  getNearbyFieldBlocks,
  mergeBpFields,
  moveEntry,
  removeMultipleBPField,
  updateFieldfunctions,
} from './fields'

const field = (name: string) => ({ field: name, type: 'value', guid: `g-${name}` })

test.each([
  [0, 2, 'bcad'],
  [3, 0, 'dabc'],
  [1, 1, 'abcd'],
])('an entry dropped from %i on %i stands there', (from, to, expected) => {
  expect(dropEntry([...'abcd'], from, to).join('')).toBe(expected)
})

test('the first entry has none before it, and the last none behind', () => {
  expect([moveEntry(['a', 'b'], 0, -1), moveEntry(['a', 'b'], 1, 1), moveEntry(['a', 'b'], 0, 1)]).toEqual([
    null,
    null,
    ['b', 'a'],
  ])
})

test('a list of numbers takes what reads as one, as it was typed', () => {
  const numbers = block('a', { type: 'array_values_numbers', fields: ['1'] })
  expect([addValue(numbers, 'abc'), addValue(numbers, '1e3')?.fields]).toEqual([null, ['1', '1e3']])
})

test('fields come from the twelve nearest blocks that have some', () => {
  const fields = [...'abcde'].map(field)
  const around = Array.from({ length: 13 }, (_, i) =>
    block(`near ${i}`, { position: [0, 100 * (13 - i)], bp_fields: fields }),
  )
  const edge = [
    block('edge', { position: [1500, 2000], bp_fields: [field('x')] }),
    block('far', { position: [2500.5, 0], bp_fields: fields }),
  ]
  const own = block('own', { bp_fields: fields })
  const found = getNearbyFieldBlocks(own, [own, block('empty', { bp_fields: [] }), ...around], () => undefined)
  expect(found.map(({ guid }) => guid)).toEqual(
    around
      .slice(1)
      .toReversed()
      .map(({ _meta }) => _meta.guid),
  )
  expect(found[0]).toMatchObject({ distance: 100, title: 'value default', preview: 'a, b, c, d…' })
  expect(getNearbyFieldBlocks(own, edge, () => undefined).map(({ guid }) => guid)).toEqual(['edge'])
})

test('fields that a block has, by guid or by name, are not added again', () => {
  const own = block('a', { bp_fields: [field('a'), field('b')] })
  const offered = [
    { field: 'b' },
    { field: 'renamed', _meta: { guid: 'g-a' } },
    { field: 'c', type: 'array', type_subtype: 'value' },
  ]
  const { added, block: merged } = mergeBpFields(own, offered, () => undefined)
  expect([added, merged.bp_fields?.at(-1)]).toEqual([1, { field: 'c', type: 'array', type_subtype: 'value' }])
})

test('with the last field go the settings of a single one', () => {
  const own = block('a', {
    bp_fields: [field('a')],
    bp_field: 'a',
    bp_field_guid: 'g-a',
    bp_field_type: 'value',
    value: 1,
  })
  const { bp_fields, bp_field, bp_field_guid, bp_field_type, ...left } = removeMultipleBPField(own, 0, () => undefined)
  expect([bp_fields, bp_field, bp_field_guid, bp_field_type]).toEqual([undefined, undefined, undefined, undefined])
  expect(left).toMatchObject({ value: 1, position: [28, 0] })
})

test('a function for each field gets what its component hands over', () => {
  const own = block('a', { type: 'fieldfunctions_get_multiple', bp_fields: [{ field: 'total', type: 'number' }] })
  const pins = (user: string) => updateFieldfunctions(own, () => block('b', { type: user })).custom_pins
  expect(pins('component_table_fields')).toMatchObject([
    {
      id: 'total',
      type: 'inpinfunction',
      custom_in_pins: [{ state: 'Replace Column' }],
      custom_function_required_pins: [{ state: 'Row' }],
    },
  ])
  expect(pins('component_datatable')?.[0]?.custom_function_required_pins).toMatchObject([
    { type: 'number' },
    { type: 'object' },
  ])
})
