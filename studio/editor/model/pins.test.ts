import { expect, test } from 'vitest'
import { block, type, wire } from '../ground/test-blocks'
import { blockShape, pinPlace } from './block-shape'
import { getPinsAtAction, removedType } from './pins'
import type { ActionRecord, ActionTypeDefinition, Side } from './records'

const OLD = { _meta: { guid: 'a', created: 1_542_099_234 } }
const fields = [
  { field: 'b', type: 'value' },
  { field: 'a', type: 'number' },
]

test.each<[string, Side, Partial<ActionRecord>, ActionTypeDefinition, string[]]>([
  ['its type has', 'in', {}, type(['flow', 'value'], []), ['flow', 'value']],
  [
    'grow by number',
    'in',
    { extended_pins: 2 },
    type(['value'], [], { create_more_pins: 'value' }),
    ['value', 'value_extended_0000', 'value_extended_0001'],
  ],
  [
    'had no zeros in 2018',
    'in',
    { ...OLD, extended_pins: 1 },
    type([], [], { create_more_pins: 'value' }),
    ['value_extended_0'],
  ],
  [
    'an old wire still names',
    'out',
    { extended_pins: 1, out_pins: [wire('b', 'flow_extended_0002', 'flow', 'flow')] },
    type(['flow', 'condition'], ['flow'], { add_elseif_pins: true }),
    ['flow', 'flow_extended_0000', 'flow_extended_0001', 'flow_extended_0002'],
  ],
  [
    'belong to the cases of a switch',
    'out',
    { type: 'switch', options: ['new', 'paid'] },
    type([], ['flow']),
    ['flow', 'flow_new', 'flow_paid'],
  ],
  [
    'belong to its fields, by name',
    'out',
    { bp_fields: fields },
    type([], [], { field_selector_type: 'out', field_allow_multiple: true }),
    ['a', 'b'],
  ],
  [
    'a function returns',
    'out',
    { function: { function_return_pins: [{ id: 'sum', type: 'number' }] } },
    type([], ['flow']),
    ['flow', 'sum'],
  ],
  [
    'parallel functions return',
    'out',
    { selected_functions: [{ event: 'one' }, null, {}] },
    type([], [], { choose_functions_max: 3 }),
    ['result_1', 'result_2'],
  ],
  [
    'a function handed on leaves',
    'in',
    {
      type: 'function_custom_execute_from_trigger',
      out_pins: [wire('b', 'execute_function', 'then', 'execute_function')],
    },
    type(['execute_function', 'value'], ['execute_function']),
    ['value'],
  ],
  [
    'follow from the chosen type',
    'out',
    { bp_field_type: 'date' },
    type([], ['flow'], { field_selector_type: 'both', field_selector_type_top: true }),
    ['date', 'flow'],
  ],
  [
    'are deprecated only show while wired',
    'in',
    { in_pins: [wire('b', 'o', 'old')] },
    {
      in_pins: [
        { id: 'old', type: 'value', deprecated: true },
        { id: 'older', type: 'value', deprecated: true },
      ],
    },
    ['old'],
  ],
  [
    'a newer core deprecates show as ever',
    'in',
    {},
    { in_pins: [{ id: 'soon', type: 'value', deprecated: true, deprecated_from_version: 200_000 }] },
    ['soon'],
  ],
  [
    'hide when another is filled',
    'in',
    { in_pins: [{ in_id: 'gt', value: 1 }] },
    {
      in_pins: [
        { id: 'gt', type: 'number' },
        { id: 'eq', type: 'number', hide_when_filled: ['gt', 'lt'] },
      ],
    },
    ['gt'],
  ],
  [
    'a storage replaces go',
    'in',
    { storages: ['orders'] },
    type(['flow', 'storage'], [], { require_storage_selector: true }),
    ['flow'],
  ],
  [
    'hand a chosen storage on',
    'out',
    { storages: ['orders'] },
    type([], ['storage'], { require_storage_selector: true }),
    ['storage'],
  ],
  [
    'suit the kind of its field',
    'in',
    { field: { format: 'date' } },
    {
      in_pins: [
        { id: 'day', type: 'date', choose_field_formats: ['date'] },
        { id: 'sum', type: 'number', choose_field_formats: ['number'] },
      ],
    },
    ['day'],
  ],
  [
    'suit what its first wired pin suits',
    'in',
    { in_pins: [wire('b', 'o', 'day')] },
    {
      in_pins: [
        { id: 'day', type: 'date', choose_field_formats: ['date'] },
        { id: 'like it', type: 'date', choose_field_formats: ['date'] },
      ],
    },
    ['day'],
  ],
  [
    'describe the fields of a schema',
    'in',
    { type: 'anthropicconnection_build_schema', bp_fields: [{ field: 'rows', type: 'array', type_subtype: 'object' }] },
    type([], [], { field_selector_type: 'in', field_allow_multiple: true }),
    ['rows_description', 'rows_options', 'rows_items'],
  ],
  [
    'style a form field, where they are wired',
    'in',
    {
      type: 'state_form_fields',
      bp_fields: [{ field: 'name', type: 'value' }],
      in_pins: [wire('b', 'o', 'name_class')],
    },
    type([], [], { field_selector_type: 'in', field_allow_multiple: true }),
    ['name', 'name_class'],
  ],
])('a block shows the pins that %s', (_, side, record, definition, ids) => {
  const context = { block: block('a', record), definition, coreVersion: 110_000, active: false }
  expect(getPinsAtAction(side, context).map(({ id }) => id)).toEqual(ids)
})

test('a block of a type that is gone still shows its wires', () => {
  const gone = block('a', { in_pins: [wire('b', 'x', 'flow', 'flow')], out_pins: [wire('c', 'sum', 'y')] })
  const context = { block: gone, definition: removedType(gone), coreVersion: 0, active: false }
  expect([...getPinsAtAction('in', context), ...getPinsAtAction('out', context)].map(({ id }) => id)).toEqual([
    'flow',
    'sum',
  ])
})

test('wires end where the style sheet draws the pins', () => {
  const definition = type(['flow', 'value', 'number'], ['flow'], {
    choose_function: true,
    require_storage_selector: true,
  })
  const context = { block: block('a'), definition, coreVersion: 0, active: false }
  const shape = blockShape(context, (text) => text.length * 10)
  expect(shape.settings.map(({ text }) => text)).toEqual(['Select Storage', 'Select Function'])
  expect(pinPlace(shape, 'in', 'flow')).toEqual({ x: 30, y: 90 + 2 * 32 })
  expect(pinPlace(shape, 'in', 'number')).toEqual({ x: 30, y: 90 + 2 * 32 + 2 * 33 })
  expect(pinPlace(shape, 'out', 'gone')).toEqual({ x: shape.width - 30, y: 90 + 2 * 32 })
})
