import { describe, expect, it, vi } from 'vitest'
import { block } from '../../ground/test-blocks'
import { withFields } from '../block-change'
import { rowsOf } from '../choice/rows-of'
import { fileTypePicks } from './file-types'
import { isValidRedisKey, redisKeyFields, redisKeyPicks } from './redis-keys'
import { definingTypes, isReferenceTaken, referencesOf } from './references'
import { scopePicks, scopesOf } from './scopes'
import { settingPicks } from './system-settings'
import { filterFields } from './table-filter'
import { variableNames, variablePicks } from './variables'

const nothing = () => {}

describe('cache keys', () => {
  it.each([
    ['user', true],
    ['user-{id:number}', true],
    ['{:number}', true],
    ['{ id:NUMBER }', true],
    ['user-{id: number}', false],
    ['user-{id}', false],
    ['user-{id:text}', false],
    ['{a:value}-{b}', false],
  ])('%s is valid: %s', (key, isValid) => expect(isValidRedisKey(key)).toBe(isValid))

  it.each([
    ['', ['> cart', 'user-{id:number}']],
    ['Cart', ['> cart', 'user-{id:number}']],
    ['Order Cache', ['Order Cache', '> cart', 'user-{id:number}']],
    ['a-{b}', ['Invalid Key', '> cart', 'user-{id:number}']],
  ])('typing "%s" offers %j', (text, rows) => {
    const found = [{ key: 'cart' }, { key: 'user-{id:number}' }]
    const steps = { pick: nothing, offer: nothing }
    expect(rowsOf(redisKeyPicks(found, text, { current: '', mayCreate: true }, steps))).toEqual(rows)
  })

  it('its pins take the place of those of the former key only', () => {
    const custom_pins = [
      { id: 'redis-pin-old', type: 'value' },
      { id: 'mine', type: 'value' },
    ]
    const fields = redisKeyFields(block('a', { custom_pins }), { key: 'k', pins: [{ id: 'id', type: 'number' }] })
    expect(fields.custom_pins).toEqual([custom_pins[1], { id: 'redis-pin-id', type: 'number', state: 'id' }])
    expect(withFields(block('a'), redisKeyFields(block('a'), { key: 'k' }))).toEqual({ ...block('a'), redis_key: 'k' })
  })
})

describe('references', () => {
  it.each([
    ['value_use_reference', 'value_define_reference'],
    ['geo_point_use_reference', 'geo_point_define_reference'],
    ['mysqlconnection_use_reference', 'mysqlconnection_define_reference'],
    ['execute_function_use_reference', 'execute_function_define_reference'],
    ['function_custom_execute_from_trigger', 'execute_function_define_reference'],
  ])('%s uses those of %s', (type, defining) => expect(definingTypes(type)).toBe(defining))

  it('offers the names of drafts, and compares with the saved ones', () => {
    const blocks = [block('a', { value: 'Old', unsaved: { value: 'new' } }), block('b', { value: 'other' }), block('c')]
    expect(referencesOf(blocks)).toEqual(['new', 'other'])
    expect(['old', 'new', 'other'].map((name) => isReferenceTaken(blocks, name, 'b'))).toEqual([true, false, false])
  })
})

describe('scopes', () => {
  const own = ['admin']
  it.each([
    ['', ['admin ✓', '> *loggedin', '*public', '*', 'sales', 'sales_lead']],
    ['Sales', ['admin ✓', '> sales', 'sales_lead']],
    ['Sales Team', ['admin ✓', '> Sales Team', 'sales', 'sales_lead']],
  ])('typing "%s": %j', (text, rows) => {
    const found = scopesOf([{ scopes: ['sales', null] }, { scopes: ['sales_lead', 'sales'] }], text)
    expect(rowsOf(scopePicks(found, text, own, { add: nothing, remove: nothing }), 'nothing')).toEqual(rows)
  })
})

describe('file types', () => {
  it.each([
    ['text/c', ['> text/c', 'text/css ✓', 'text/calendar', 'text/csv']],
    ['text/csv', ['> text/csv']],
    ['x/own', ['x/own ✓']],
    ['PDF', ['> PDF']],
  ])('typing "%s": %j', (text, rows) => {
    const own = ['x/own', 'text/css']
    expect(rowsOf(fileTypePicks(text, own, { add: nothing, remove: nothing }), 'nothing')).toEqual(rows)
  })
})

it('a secure setting keeps its value to itself', () => {
  const found = [
    { label: 'mail_sender', value: 'Ada' },
    { label: 'key', value: 'hidden', is_secure: true },
  ]
  const show = (text: string) =>
    settingPicks(found, text, { current: 'key', color: '' }, { pick: nothing, offer: nothing })
  expect(JSON.stringify(show(''))).not.toContain('hidden')
  expect(rowsOf(show('Mail Sender'))).toEqual(['> mail_sender', 'key ✓'])
  expect(rowsOf(show('Mail'))).toEqual(['Mail', '> mail_sender', 'key ✓'])
})

it.each([
  ['between', 'number', ['gte number', 'lte number']],
  ['equal', 'float', ['equal value']],
  ['exists', 'number', []],
  [undefined, 'number', []],
])('a filter "%s" of a %s compares with %j', (operator, type, pins) => {
  const fields = filterFields(block('a', { bp_fields: [{ field: 'f', type }] }), operator)
  expect(fields.value).toBe(operator)
  expect((fields.custom_pins as { id: string; type: string }[]).map((pin) => `${pin.id} ${pin.type}`)).toEqual(pins)
})

it('variables are those of the same family, the own one first', () => {
  const wired = (value: unknown) => ({ in_pins: [{ in_id: 'variable', ...(value as object) }] })
  const typed = (guid: string, type: string, fields = {}) => ({ ...block(guid, fields), type })
  const own = typed('own', 'mutations_variable', { label: 'total' })
  const blocks = [
    own,
    typed('b', 'mutations_variable', { label: 'Order' }),
    typed('c', 'value_variable', { label: 'foreign' }),
    typed('d', 'mutations_create_variable_from_value', wired({ action_guid: 'name' })),
    typed('e', 'value_variable_name', wired({ value: 'typed in' })),
    typed('name', 'value_text', { value: 'order_id' }),
  ]
  const names = variableNames(new Map(blocks.map((entry) => [entry._meta.guid, entry])), own)
  expect(names).toEqual(['total', 'Order', 'order_id'])
  const choose = vi.fn()
  expect(rowsOf(variablePicks(names, 'ord', 'total', choose))).toEqual(['ord', '> order_id'])
  expect(rowsOf(variablePicks(names, 'new one', 'total', choose))).toEqual(['> new one'])
})
