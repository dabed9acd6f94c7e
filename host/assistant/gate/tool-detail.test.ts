import { expect, it } from 'vitest'
import { copyableJson, createCleaner, diffDetail, editDiff, inputDetail, outputDetail, subjectOf } from './tool-detail'

const GUID = `${'a1'.repeat(32)}b07`
const KEY = 'x'.repeat(16)

it.each([
  ['/private/var/x/conv/flows/a.blueprint', 'flows/a.blueprint'],
  ['in /var/x/conv and "/Users/op"', 'in . and "~"'],
  ['/Users/op/Desktop', '~/Desktop'],
  ['/Users/operator', '/Users/operator'],
])('cleans %s', (text, clean) => {
  expect(createCleaner({ workspace: '/var/x/conv', home: '/Users/op' })(text)).toBe(clean)
})

it.each([
  ['c:/users/OP/ws/a', 'a'],
  ['"C:\\\\Users\\\\op\\\\ws\\\\a"', '"a"'],
  ['/c/Users/op/ws', '.'],
  ['C:\\Users\\op\\notes', '~\\notes'],
  ['C:\\Users\\operator', 'C:\\Users\\operator'],
])('cleans %s on Windows', (text, clean) => {
  expect(createCleaner({ workspace: 'C:\\Users\\op\\ws', home: 'C:\\Users\\op' })(text)).toBe(clean)
})

it.each([
  ['read_batch', { calls: [1] }, '1 lookup'],
  ['read_batch', { calls: [1, 2] }, '2 lookups'],
  ['call_endpoint', { method: 'post', path: '/orders' }, 'POST /orders'],
  ['x', { guid: GUID, query: 'late\n orders' }, 'Bills, late orders'],
  ['x', { guid: GUID }, 'Bills'],
  ['x', { query: GUID, types: ['a', 'b'] }, 'a, b'],
  ['x', { path: '/home/op/ws/flows/a.blueprint', section: 'code' }, 'a.blueprint, code'],
  ['x', { title: `Bearer ${KEY}` }, 'Bearer [hidden]'],
  ['x', { name: 'y'.repeat(200) }, 'y'.repeat(80)],
  ['x', { query: ' ', other: 'a' }, null],
  ['x', ['query'], null],
])('says what %s %j is about: %s', (name, args, subject) => {
  const clean = createCleaner({ workspace: '/home/op/ws' })
  expect(subjectOf(name, args, { titleOf: () => 'Bills', clean })).toBe(subject)
})

it('hides credentials by their names and their looks', () => {
  const args = { api_key: 1, Authorization: { a: 1 }, maxTokens: 5, note: `Bearer ${KEY}, Bearer ${KEY.slice(1)}` }
  expect(JSON.parse(inputDetail(args)!)).toEqual({
    api_key: '[hidden]',
    Authorization: '[hidden]',
    maxTokens: '[hidden]',
    note: `Bearer [hidden], Bearer ${KEY.slice(1)}`,
  })
  let deep: object = {}
  for (let depth = 0; depth < 13; depth++) deep = { deep }
  expect(inputDetail(deep)).toContain('"deep": "[hidden]"')
  expect(inputDetail({ big: 1n })).toBe(null)
})

it('shows an answer as text, and the JSON of a record laid out', () => {
  const text = (...texts: string[]) => ({
    content: [{ type: 'image' }, ...texts.map((text) => ({ type: 'text', text }))],
  })
  expect(outputDetail(text('{"a":1}'))).toBe('{\n  "a": 1\n}')
  expect(outputDetail(text('7'))).toBe('7')
  expect(outputDetail(text('{"a":1}', 'b'))).toBe('{"a":1}\nb')
  expect([outputDetail(text()), outputDetail(' \n'), outputDetail(null)]).toEqual([null, null, null])
  expect(outputDetail('x'.repeat(8005))).toBe(`${'x'.repeat(8000)}\n… (5 more characters)`)
})

it('goes through no more of an endless answer than it may show', () => {
  const rows = Array.from({ length: 50_000 }, (_, id) => ({ id, token: 'a' }))
  const text = JSON.stringify(rows)
  let isRead = false
  Object.defineProperty(rows, 49_999, { get: () => (isRead = true) })
  const shown = outputDetail({ content: [{ type: 'text', text }] }, undefined, rows)!
  expect(shown).toMatch(/^\[\n {2}\{\n {4}"id": 0,\n {4}"token": "\[hidden\]"/)
  const [, more] = /… \((\d+) more characters\)$/.exec(shown)!
  expect([isRead, Number(more) > text.length / 2]).toEqual([false, true])
})

it('shows a change as far as there is room', () => {
  expect(editDiff('a\nb\n', 'a\nc\n')).toBe('-a\n-b\n+a\n+c')
  const files = [
    { file: `conv/${GUID}/orders.blueprint`, text: 'x'.repeat(13_000) },
    { file: 'b', text: 'b' },
  ]
  expect(diffDetail([null, ...files])).toEqual([
    { file: 'conv/orders.blueprint', text: `${'x'.repeat(12_000)}\n… (1000 more characters)` },
  ])
  // A run of line ends in a text's midst costs no time.
  expect(diffDetail([{ file: GUID, text: `${'\n'.repeat(200_000)}x\n\n` }])[0]!.file).toBe(GUID)
})

it('copies JSON that reads the way it runs', () => {
  expect(copyableJson({ a: 'b\u202ec' }, 100)).toEqual({ text: '{\n  "a": "bc"\n}', cut: false })
  expect(copyableJson([1], 3)).toEqual({ text: '[\n ', cut: true })
})
