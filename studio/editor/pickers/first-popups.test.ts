import { expect, it } from 'vitest'
import type { ActionTypeDefinition } from '../model/records'
import { block, type as typeOf, wire } from '../ground/test-blocks'
import { firstPopups } from './first-popups'

it.each<[type: string, definition: Partial<ActionTypeDefinition>, fields: object, asked: string[]]>([
  ['storage_event', { require_storage_selector: true }, {}, ['storageEventType', 'storages']],
  ['storage_event', { require_storage_selector: true }, { event: 'created', storages: ['orders'] }, []],
  ['state_form_fields', { field_selector: true }, {}, ['bpfields']],
  ['fieldvalidation_get_single', { field_selector: true }, {}, ['fieldvalidation']],
  ['on_startup_register_uri_get', {}, {}, ['url']],
  ['on_startup_register_uri_get', {}, { in_pins: [wire('b', 'value', 'uri')] }, []],
  ['template_document', {}, {}, ['template']],
  ['template_document', {}, { template_name: 'invoice mail' }, []],
  ['value_text', {}, {}, []],
])('a new %s of %o with %o asks for %o', (type, definition, fields, asked) =>
  expect(firstPopups({ block: block('a', { type, ...fields }), definition: typeOf([], [], definition) })).toEqual(
    asked,
  ),
)
