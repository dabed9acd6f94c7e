import { expect, it } from 'vitest'
import type { BlockView, Outputs } from './block'
import { VALUES } from './values'

const world = { now: () => 1_700_000_000, setting: () => 'Europe/Amsterdam', scopes: ['orders_view'] }
const second = (condition: boolean, value: string) => ({
  condition_extended_0000_condition: condition,
  value_extended_0000_value: value,
})
const fields = (...names: string[]) => ({ bp_fields: names.map((field) => ({ field })) })

it.each<[type: string, pins: Outputs, fields: object, outputs: Outputs]>([
  ['value_join', { separator: '-', value_extended_0001: 2, value_extended_0000: 'a' }, {}, { value: 'a-2' }],
  ['value_join', { value_extended_0000: null, value_extended_0001: { a: 1 } }, {}, { value: '{"a":1}' }],
  ['value_elseif', { condition: false, value: 'a', ...second(true, 'b') }, {}, { value: 'b' }],
  ['value_elseif', { condition: false, value: 'a', ...second(false, 'b') }, {}, { value: null }],
  ['number_default', {}, { default_value: '12,5' }, { number: 12.5 }],
  ['number_add', { number_extended_0000: '2', number_extended_0001: 3.5 }, {}, { number: 5.5 }],
  ['number_multiply', { first: 6, second: '7' }, {}, { number: 42 }],
  ['number_round', { float: 2.345, decimals: 1 }, {}, { number: 2.3 }],
  ['condition_equals', { first: 5, second: '5' }, {}, { condition: true }],
  ['condition_equals', { second: '' }, {}, { condition: true }],
  ['condition_higher', { first: '10', second: 9 }, {}, { condition: true }],
  ['condition_lower', { first: null, second: 9 }, {}, { condition: false }],
  ['condition_and', { condition_extended_0000: true, condition_extended_0001: 'false' }, {}, { condition: false }],
  ['condition_or', { condition_extended_0000: true, condition_extended_0001: 'false' }, {}, { condition: true }],
  ['date_add', { date: 1000, days: -1 }, {}, { date: 1000 - 86_400 }],
  ['date_format', { date: 1_700_000_000, format: 'DD MM HH:mm' }, {}, { value: '14 11 23:13' }],
  ['array_length', { array: '[1,2,3]' }, {}, { number: 3 }],
  ['array_get_values_from_bp_field', { array: [{ a: { b: 1 } }, {}] }, fields('a.b'), { array: [1, null] }],
  ['object_field_getter_multiple', { object: { a: 1, b: { c: 2 } } }, fields('b.c', 'd'), { 'b.c': 2, d: null }],
  ['object_new_fields', { 'b.c': 2, a: 1 }, {}, { object: { a: 1, b: { c: 2 } } }],
  ['object_update_fields', { object: { a: 1, b: { c: 2 } }, 'b.d': 3 }, {}, { object: { a: 1, b: { c: 2, d: 3 } } }],
  ['query_bool_term', { value: 7 }, fields('number'), { query: { term: { number: '7' } } }],
  ['httpconnection_get_parameter', { connection: { query: { a: '1' } }, name: 'a' }, {}, { value: '1' }],
  ['user_has_scopes', {}, { scopes: ['orders_view', 'orders_edit'] }, { condition: true }],
])('%s of %j with %j is %j', (type, pins, settings, outputs) => {
  const names = Object.keys(pins).toSorted()
  const view = {
    unit: { fields: settings, inputs: new Map(names.map((pin) => [pin, {}])) },
    world,
    read: (pin: string) => pins[pin],
    more: (name: string) => names.filter((pin) => pin.startsWith(`${name}_extended_`)).map((pin) => pins[pin]),
    inputs: () => pins,
  }
  expect(VALUES[type]!(view as unknown as BlockView)).toEqual(outputs)
})
