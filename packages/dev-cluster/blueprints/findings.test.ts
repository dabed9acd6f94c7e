import { expect, it } from 'vitest'
import { indexed } from '../seed/blueprints/notation'
import { LOGIC_TYPES } from '../seed/blueprints/types'
import { mappingConflict, shapeFindings, wiringFindings } from './findings'
import type { BlockFields } from './records'

const types = new Map(LOGIC_TYPES.map((type) => [type.type, indexed(type)]))
const wire = (in_id: string, action_guid = 'other') => ({ action_guid, type: 'value', out_id: 'value', in_id })

const shapes: [string, BlockFields, object[]][] = [
  ['a sound block', { type: 'condition_equals', in_pins: [wire('first'), { in_id: 'second', value: 1 }] }, []],
  ['an old type', { type: 'function_document_get' }, [{ path: 'type', code: 'deprecated_type' }]],
  [
    'settings of earlier versions, on the block and on a wire',
    { type: 'date_add', display_label: 'x', out_pins: [{ ...wire('date'), out_id: 'date', wire_color: 'red' }] },
    [
      { path: 'display_label', code: 'unknown_field', did_you_mean: 'label' },
      { path: 'out_pins[0].wire_color', code: 'unknown_field', did_you_mean: undefined },
    ],
  ],
  [
    'what is left of a wire',
    { type: 'date_add', in_pins: [{ in_id: 'date' }, { in_id: 'date', dragging: true }] },
    [{ path: 'in_pins[0]', code: 'invalid_pin' }],
  ],
  ['a wrong kind of value', { type: 'date_add', width: '1' }, [{ path: 'width', code: 'invalid_field_type' }]],
  [
    'a wire to a pin by its label, and one to no pin at all',
    {
      type: 'function_search',
      in_pins: [wire('query'), wire('gone')],
      out_pins: [{ ...wire('flow'), out_id: 'Not found' }],
    },
    [
      { path: 'in_pins[1].in_id', code: 'unknown_pin', allowed: ['flow', 'storage', 'query'] },
      {
        path: 'out_pins[0].out_id',
        code: 'unknown_pin',
        did_you_mean: 'not_found',
        message: expect.stringContaining('display state'),
      },
    ],
  ],
  ['pins that only the canvas knows', { type: 'object_new_fields', in_pins: [wire('any')] }, []],
  ['nothing chosen', { type: 'storage' }, [{ path: 'storages', code: 'missing_selector' }]],
  [
    'a cache key with parts that nothing fills',
    { type: 'value_cached', redis_key: 'a:{b}:{c:value}:{d:value}', custom_pins: [{ id: 'redis-pin-d' }] },
    [
      { path: 'redis_key', code: 'dynamic_template_no_type' },
      { path: 'redis_key', code: 'dynamic_template_unbound' },
    ],
  ],
  [
    'an event that never comes',
    { type: 'storage_event', storages: ['x'], event: 'document_read' },
    [{ path: 'event', code: 'unknown_storage_event' }],
  ],
]
it.each(shapes)('finds in %s what there is', (_, block, found) => {
  expect(shapeFindings(block, (type) => types.get(type))).toEqual(found.map((one) => expect.objectContaining(one)))
})

const setting = { type: 'condition_equals', in_pins: [wire('first', 'setting'), wire('second', 'text')] }
const wirings: [string, BlockFields, string[]][] = [
  ['a pin id with a blank', { type: 'x', in_pins: [wire('a b', 'text')] }, ['whitespace_in_pin_id']],
  ['an id made of an id', { type: 'value_guid', in_pins: [wire('seed', 'id')] }, ['value_guid_output_into_guid_seed']],
  ['an id made of a text', { type: 'value_guid', in_pins: [wire('seed', 'text')] }, []],
  ['a setting that may be empty, as the text may', setting, ['setting_equal_without_empty_guard']],
  ['the same beside another condition', { ...setting, out_pins: [wire('condition', 'and')] }, []],
  ['a setting and a constant', { ...setting, in_pins: [setting.in_pins[0]!, { in_id: 'second', value: 'EUR' }] }, []],
]
it.each(wirings)('looks at the wires of %s', (_, block, reasons) => {
  const others: Record<string, string> = { setting: 'value_system_setting', id: 'value_guid', and: 'condition_and' }
  const copies = [{ ...block, _meta: { guid: 'a' } }]
  const found = wiringFindings(copies, (guid) => ({ type: others[guid] ?? 'value_default' }))
  expect(found.map(({ reason }) => reason)).toEqual(reasons)
})

it('says why a block cannot be stored in words that the studio takes apart', () => {
  expect(mappingConflict({ type: 'x', label: 'text' })).toBeNull()
  expect(mappingConflict({ type: 'x', label: ['text'] })).toMatch(
    /^message=FIELD_MAPPING_CONFLICT: \S+ is mapped as \w+ in storage "[^"]+", but the document has .+? at \S+?\.$/,
  )
})
