import { describe, expect, it } from 'vitest'
import { block, type } from '../ground/test-blocks'
import { headShape } from './head-shape'
import { invalidReason } from './invalid-reason'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { settingLines, type SettingLine } from './setting-lines'

const linesOf = (kind: string, fields: Partial<ActionRecord> = {}, definition: Partial<ActionTypeDefinition> = {}) =>
  settingLines({ block: block('a', { type: kind, ...fields }), definition: type([], [], definition) })

/** A line as the operator reads it: "-" stands before a text in italics, "!" behind one that is needed. */
const read = ({ text, value = '', isEmpty, isNeeded, buttons = [] }: SettingLine) =>
  [isEmpty && '-', text, value, isNeeded && '!', ...buttons.map(({ icon }) => `[${icon}]`)].filter(Boolean).join(' ')

const chosen = (event: string, blueprint_guid = 'other') => ({ event, blueprint_guid })

describe('settings lines', () => {
  const endpoint = ['- no url given', '- v1', '- No rate limit', '- No throttle (lock & wait)', 'copy url']
  it.each<[kind: string, fields: Partial<ActionRecord>, definition: Partial<ActionTypeDefinition>, lines: string[]]>([
    ['value_join', {}, {}, []],
    ['email_event', {}, {}, ['Provide e-mail !']],
    ['on_startup_register_uri_get', {}, {}, endpoint],
    ['on_startup_register_uri_file', { event: '/a', version: 2 }, {}, ['/a', '2', 'copy url']],
    [
      'on_startup_register_uri_put',
      {
        enable_rate_limit: true,
        rate_limit_max_requests: 60,
        rate_limit_timeframe: 5,
        enable_throttle: true,
        throttle_type: 'ip',
      },
      {},
      ['- no url given', '- v1', '60 in 5 seconds', 'Throttle / lock with type ip', 'copy url'],
    ],
    ['state_page', { l10n: [{}, {}] }, {}, ['- no url given', '2 localizations', 'View']],
    ['web_render', {}, {}, ['Write template', '- Set Layout']],
    ['template_document', {}, {}, ['- Set Template']],
    ['storage_event', { storages: ['orders', 'stock'] }, {}, ['orders, stock', 'View triggering actions']],
    ['any', {}, { scope_selector: true }, ['select scopes']],
    ['any', { scopes: ['a'] }, { scope_selector: true }, ['1 scope', 'a']],
    ['any', { scopes: ['a', 'b', 'c'] }, { scope_selector: true }, ['3 scopes', 'a', 'b', 'c']],
    ['file_custom', { assets: [{ name: 'a.pdf' }, { name: 'b.png' }] }, {}, ['Upload file', 'a.pdf', 'b.png']],
    ['uistyle_custom', { styling: [{ key: 'color', value: 'red' }] }, {}, ['color red']],
    ['any', { oauth_access_token: 'x' }, {}, ['Connected']],
    ['any', { oauth_access_token: 'x', bridge_info: {} }, {}, []],
    ['any', { redis_key: 'User:{Id:number}:{x}' }, { require_redis_key_selector: true }, ['user:{id}:{x}']],
    ['any', { device: { name: 'Zebra' } }, { require_device_selector: true }, ['- Select device']],
    ['any', { device: { id: 7, room: 'Hall' } }, { require_device_selector: true }, ['7 · Hall']],
    ['component_modal', { outlet: 'main' }, {}, ['main']],
    ['any', {}, { requires_outlet: true }, ['no outlet given !']],
    ['value_translate_text', {}, {}, []],
    ['value_translate_key', { value: 'home.title' }, {}, ['home.title']],
    [
      'any',
      { bp_field_type: 'array', bp_field_type_subtype: 'number' },
      { type_selector: true },
      ['array with numbers'],
    ],
    ['clickevent_bind_keys', { binding: ['Control', 'Shift', 'ArrowUp'] }, {}, ['Ctrl + Shift + Up']],
    ['clickevent_bind_keys', { binding: [' '] }, {}, ['Space']],
    ['clickevent_bind_keys', {}, {}, ['Empty']],
    [
      'component_text',
      {
        attributes: [
          { key: 'alt', value: 'x', element: 'main' },
          { key: 'id', exposed: true },
        ],
        styling: [{ key: 'color', value: 'red', element: 'BUTTON_duplicate_0003' }],
      },
      {},
      ['alt x', 'color red (Button 3)'],
    ],
  ])('%s %o', (kind, fields, definition, lines) => {
    expect(linesOf(kind, fields, definition).map(read)).toEqual(lines)
  })

  it('offers one more function until there are as many as may run side by side', () => {
    const slots = (...selected_functions: ActionRecord['selected_functions'] & object) =>
      linesOf('function_parallel', { selected_functions }, { choose_functions_max: 3 }).map(read)
    expect(slots()).toEqual(['Select Function !'])
    expect(slots(chosen('a'), null)).toEqual(['a', 'Select Function !'])
    expect(slots(chosen('a'), chosen('b'))).toEqual(['a [minus]', 'b [minus]', 'Select Function !'])
    expect(slots(chosen('a'), chosen('b'), chosen('c'))).toEqual(['a [minus]', 'b [minus]', 'c [minus]'])
  })

  it('tells a function of this blueprint from others, by its newest name', () => {
    const called = { ...chosen('old'), unsaved: { event: 'new', blueprint_guid: 'here' } }
    const [line] = linesOf('x', { blueprint_guid: 'here', function: called }, { choose_function: true })
    expect(line).toMatchObject({ icon: 'function-here', text: 'new' })
  })

  it('shows nothing strange for settings of a strange form', () => {
    const strange = { scopes: 'all', storages: {}, page: 'x', validation: 3, assets: null, l10n: 0 }
    const all = { scope_selector: true, require_page_selector: true, validation_selector: true }
    expect(linesOf('storage', strange as object, all).map(read)).toEqual([
      'Select Storage !',
      'Select page !',
      '- Select Validation',
      'select scopes',
    ])
  })
})

it('makes room for the widest line, and cuts off very long ones', () => {
  const widthWith = (event: string) =>
    headShape({ block: block('a', { type: 'web_action', event }), definition: type([], []) }, (text) => text.length * 8)
      .width
  expect(widthWith('a'.repeat(40))).toBeGreaterThan(320)
  expect(widthWith('a'.repeat(400))).toBeLessThan(340)
})

it.each<[kind: string, fields: Partial<ActionRecord>, definition: Partial<ActionTypeDefinition>, reason: string]>([
  ['any', {}, {}, ''],
  ['any', { outlet: 'a', outlet_fallback: 'b' }, { event: true }, 'Outlet fallback can not be combined with an outlet'],
  ['storage_event', {}, {}, 'Select a storage'],
  ['storage_event', {}, { event: true }, 'Select an event'],
  ['any', {}, { field_selector: true }, 'Select a field'],
  ['any', { in_pins: [{ in_id: 'o', type: 'object' }] }, { field_selector: true }, ''],
  ['any', { bp_field: 'a' }, { field_selector: true, field_allow_multiple: true }, 'Select a field'],
  ['any', {}, { field_selector: true, bp_field_required: false }, ''],
  ['clickevent_page', {}, { choose_function: true }, 'Select a function'],
  ['any', { label: 'form_name' }, { variable_selector: true }, 'Invalid form variable'],
  ['function_search', {}, {}, 'Select a storage'],
  ['function_search', { in_pins: [{ in_id: 's', type: 'storage' }] }, {}, ''],
])('a %s block with %o needs: %4$s', (kind, fields, definition, reason) => {
  expect(invalidReason({ block: block('a', { type: kind, ...fields }), definition })).toBe(reason)
})
