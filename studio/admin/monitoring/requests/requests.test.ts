import { expect, it } from 'vitest'
import { hasParameters, indentJson } from './json-text'
import { visibleFields } from './modals/user-fields'
import { firstPeriod } from './periods'
import * as facts from './request-facts'

it.each([
  ['{"id":12345678901234567890,"id":1.0}', '{\n  "id": 12345678901234567890,\n  "id": 1.0\n}'],
  [String.raw`[{"a,b":"{\"x\": [1, 2]}\\"}]`, '[\n  {\n    "a,b": "{\\"x\\": [1, 2]}\\\\"\n  }\n]'],
  ['{ "a" : [ ],\n"b":{ } }', '{\n  "a": [],\n  "b": {}\n}'],
  ['"two words"', '"two words"'],
  ['null', '{}'],
  ['<h1>Bad Gateway</h1>', undefined],
])('puts %s on lines without changing a value', (json, lines) => {
  expect(indentJson(json, 2)).toBe(lines)
})

it('reads a body of many megabytes', () => {
  const text = JSON.stringify({ file: 'a\\"'.repeat(1_000_000) })
  expect(indentJson(text, 2)).toHaveLength(text.length + 5)
})

it('a small body cannot ask for endless blanks', () => {
  const depth = 20_000
  const text = '['.repeat(depth) + ']'.repeat(depth)
  const lines = indentJson(text, 4)!
  expect(lines.length).toBeLessThan(5_000_000)
  expect(lines.replaceAll(/\s/g, '')).toBe(text)
})

it('looks as far back as the page did when it was left, or as its link says', () => {
  const cases = [
    [null, undefined],
    [{}, 'all'],
    [{ period: '7d' }, 'all'],
    [{ period: 'constructor' }, '90d'],
  ]
  expect(cases.map(([state, link]) => firstPeriod(state, link))).toEqual(['1h', 'all', '7d', '1h'])
})

it('knows query data that holds something', () => {
  const cases = ['{"a":1}', '["a"]', '{}', '[]', '', '{"a":', 'null', '5']
  expect(cases.filter(hasParameters)).toEqual(['{"a":1}', '["a"]'])
})

it.each([
  [{ duration: 1000 }, '1000ms'],
  [{ duration: 1001, duration_us: 1_001_400 }, '1.001s'],
  [{ duration: 0, duration_us: 1500 }, '1.5ms'],
  [{ duration_us: 5000 }, '5ms'],
  [{ duration_us: 999 }, '999µs'],
  [{}, ''],
])('%o took %s', (row, text) => expect(facts.formatDuration(row)).toBe(text))

it('writes sizes as short as they can be', () => {
  expect([undefined, 0, 1023, 1024, 1536, 1_048_576].map(facts.formatBytes)).toEqual([
    '',
    '0 B',
    '1023 B',
    '1 KB',
    '1.5 KB',
    '1 MB',
  ])
})

it('colours methods and answers', () => {
  expect(['GET', 'patch', 'options', ''].map(facts.methodBadge)).toEqual(['info', 'purple', 'warn', 'warn'])
  expect([199, 200, 399, 404, '—'].map(facts.statusBadge)).toEqual(['warn', 'ok', 'purple', 'bad', 'warn'])
})

it.each([
  [{ is_bot: true, is_mobile: true }, 'Bot', ['Bot', 'Mobile']],
  [{ is_ai: true, ai_type: 'crawler' }, 'AI · crawler', ['AI · crawler']],
  [{ is_desktop: true, is_tablet: true }, 'Tablet', ['Desktop', 'Tablet']],
  [{ is_bot: false }, 'Server / Other', []],
])('%o is one device with all its flags', (row, label, flags) => {
  expect([facts.deviceLabel(row), facts.deviceFlags(row).map((flag) => flag.label)]).toEqual([label, flags])
})

it('tells who a user is, and no secret', () => {
  const user = {
    username: 'ines',
    salt: 'x',
    password: 'x',
    email: '',
    is_active: false,
    last_activity_date: 0,
    customer_scopes: ['orders', '*'],
    settings: [
      { key: 'setting_edit_blueprints', value: 'on' },
      { key: 'is_root_user', value: 'off' },
      { key: 'allow_login', value: 'on' },
    ],
    _meta: { guid: 'g' },
  }
  expect(visibleFields(user).map(({ label, text }) => [label, text])).toEqual([
    ['GUID', 'g'],
    ['Admin Scopes', 'orders, *'],
    ['Is Active', 'No'],
    ['Last Activity Date', 'N/A'],
    ['Username', 'ines'],
    ['Enabled Settings', 'Edit Blueprints\nAllow Login'],
  ])
})
