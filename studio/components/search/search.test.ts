import * as fc from 'fast-check'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { compileSearch } from './compile'
import { describeSearchToken } from './describe'
import type { SearchConfig } from './query'
import { closedText, quoteSearchValue } from './quote'
import { suggestSearch } from './suggest'
import { tokenizeSearch } from './tokenize'

const suggestValues = async () => []
const schema: SearchConfig = {
  fields: [
    { name: 'status_code', alias: 'status', label: 'Status', type: 'number', operators: ['=', '>='] },
    { name: 'method', type: 'keyword', values: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'on hold'] },
    { name: 'name', label: 'Name', suggestValues },
    { name: 'verb', caseInsensitive: true },
    { name: 'tags' },
    { name: 'count', type: 'number' },
    { name: 'is_bot' },
    { name: '_meta.created', alias: 'time', type: 'time' },
    { name: 'kind', operators: ['='], values: ['incident', 'decision'] },
  ],
}

const NOW = new Date(2024, 2, 5, 10, 30).getTime()
const MIDNIGHT = new Date(2024, 2, 5).getTime()
const HOUR = 3_600_000
const DAY = 24 * HOUR
beforeEach(() => void vi.useFakeTimers({ now: NOW, toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

describe('tokenizeSearch', () => {
  /** A filter as [field, sep, op, value], a free word as its text. */
  const split = (text: string, names: Parameters<typeof tokenizeSearch>[1] = schema) =>
    tokenizeSearch(text, names).map(({ kind, text, field, sep, op, value }) =>
      kind === 'free' ? text : [field, sep, op, value],
    )

  test.each([
    ['status:>=400 GET', [['status', ':', '>=', '400'], 'GET']],
    ['status>=400', [['status', '', '>=', '400']]],
    ['foo>=400 a-b x+y', ['foo>=400', 'a-b', 'x+y']],
    [
      'foo:bar :x',
      [
        ['foo', ':', '', 'bar'],
        ['', ':', '', 'x'],
      ],
    ],
    [String.raw`name:"John \"JJ\" Smith"next`, [['name', ':', '', 'John "JJ" Smith'], 'next']],
    ["name:'open and  wide ", [['name', ':', '', 'open and  wide ']]],
    ['name:"a\\', [['name', ':', '', 'a\\']]],
    ['tags:+foo', [['tags', ':', '+', ''], 'foo']],
    ['name=https://a.example/?b=c', [['name', '', '=', 'https://a.example/?b=c']]],
    ['name="a: b"', [['name', '', '=', 'a: b']]],
    ['', []],
  ])('%s', (text, tokens) => expect(split(text)).toEqual(tokens))

  test('fields may come as names, as records or as a ready set; without any, only the colon makes a filter', () => {
    const filter = [['a', '', '=', '1']]
    const forms = [['a'], [{ name: 'b', alias: 'a' }], new Set(['a'])]
    for (const names of forms) expect(split('a=1', names)).toEqual(filter)
    expect(split('a=1 a:=1', null)).toEqual(['a=1', ['a', ':', '=', '1']])
  })

  test('every character that is no blank is in exactly one token', () => {
    const typed = fc.string({ unit: fc.constantFrom(...'ab:="\'\\+->!~, \n', 'status', 'name') })
    fc.assert(
      fc.property(typed, (text) => {
        let at = 0
        for (const token of tokenizeSearch(text, schema)) {
          expect(text.slice(at, token.start).trim()).toBe('')
          expect(token.text).toBe(text.slice(token.start, token.end))
          expect(token.end).toBeGreaterThan(token.start)
          at = token.end
        }
        expect(text.slice(at).trim()).toBe('')
      }),
    )
  })
})

describe('compileSearch', () => {
  const range = (name: string, limits: object) => ({ range: { [name]: limits } })
  const today = range('_meta.created', { gte: MIDNIGHT, lt: MIDNIGHT + DAY })

  test.each<[text: string, must: object[], mustNot?: object[], freeText?: string]>([
    ['status:>=400 slow GET', [range('status_code', { gte: 400 })], [], 'slow GET'],
    ['count:>-1.5e1x', [range('count', { gt: -15 })]],
    ['count:>abc', []],
    ['status:400', [{ term: { status_code: '400' } }]],
    ['name:a name:!=b', [{ term: { 'name.keyword': 'a' } }], [{ term: { 'name.keyword': 'b' } }]],
    ['method:GET,,POST', [{ terms: { method: ['GET', 'POST'] } }]],
    ['method:!=GET,POST', [], [{ term: { method: 'GET,POST' } }]],
    ['method:"GET,POST"', [{ term: { method: 'GET,POST' } }]],
    ['verb:get', [{ term: { 'verb.keyword': { value: 'get', case_insensitive: true } } }]],
    [
      'verb:get,post',
      [
        {
          bool: {
            should: ['get', 'post'].map((value) => ({ term: { 'verb.keyword': { value, case_insensitive: true } } })),
            minimum_should_match: 1,
          },
        },
      ],
    ],
    ['is_bot:TRUE is_bot:!=false', [{ term: { is_bot: true } }], [{ term: { is_bot: false } }]],
    ['is_bot:true,false', [{ terms: { 'is_bot.keyword': ['true', 'false'] } }]],
    ['tags:+ name:-', [{ exists: { field: 'tags' } }], [{ exists: { field: 'name' } }]],
    [
      'name:~a*b name:!~c',
      [{ wildcard: { name: { value: '*a*b*', case_insensitive: true } } }],
      [{ wildcard: { name: { value: '*c*', case_insensitive: true } } }],
    ],
    ['time:>24h', [range('_meta.created', { gte: NOW - DAY })]],
    ['time:<=7d', [range('_meta.created', { lt: NOW - 7 * DAY })]],
    ['time:today', [today]],
    ['time:!=today', [], [today]],
    ['time:~yesterday', [range('_meta.created', { gte: MIDNIGHT - DAY, lt: MIDNIGHT })]],
    ['time:+', [{ exists: { field: '_meta.created' } }]],
    ['time:=24h time:>Today time:24H', []],
    ['unknown:x :x a', [], [], 'unknown:x :x a'],
    ['', []],
  ])('%s', (text, must, mustNot = [], freeText = '') => {
    expect(compileSearch(text, schema)).toEqual({ must, mustNot, freeText })
  })

  test.each([
    ['2026-10-25T21:00:00Z', 'today', '2026-10-24T22:00:00Z', '2026-10-25T23:00:00Z'],
    ['2026-03-30T10:00:00Z', 'yesterday', '2026-03-28T23:00:00Z', '2026-03-29T22:00:00Z'],
  ])('at %s the whole of %s is meant, though clocks changed', (now, day, gte, lt) => {
    vi.stubEnv('TZ', 'Europe/Berlin')
    vi.setSystemTime(now)
    const clause = range('_meta.created', { gte: Date.parse(gte), lt: Date.parse(lt) })
    expect(compileSearch(`time:${day}`, schema).must).toEqual([clause])
    vi.unstubAllEnvs()
  })

  test('without a schema every field counts as typed', () => {
    expect(compileSearch('unknown:x').must).toEqual([{ term: { 'unknown.keyword': 'x' } }])
  })
})

describe('a value that was clicked or picked', () => {
  // Mostly characters that have a meaning in the search language.
  const characters = fc.constantFrom(...'"\'\\,:=!~<>+-* \t\n', 'a', 'é', 'true')
  const values = fc
    .string({ unit: characters, size: 'medium' })
    .filter((value) => value !== '' && !/^(true|false)$/i.test(value))

  test('is searched and shown as exactly itself, whatever stands beside it', () => {
    fc.assert(
      fc.property(values, values, (one, two) => {
        const text = `name:${quoteSearchValue(one)} name:!=${quoteSearchValue(two)} slow`
        const tokens = tokenizeSearch(text, schema)
        const chips = tokens.map((token) => describeSearchToken(token, schema).text)
        expect(chips).toEqual([`Name = ${one}`, `Name ≠ ${two}`, 'slow'])
        expect(compileSearch(text, schema)).toEqual({
          must: [{ term: { 'name.keyword': one } }],
          mustNot: [{ term: { 'name.keyword': two } }],
          freeText: 'slow',
        })
      }),
      { numRuns: 1000 },
    )
  })

  test('stays as it is where it needs no quotes', () => {
    const plain = ['200', '/api/orders?a=b', String.raw`C:\orders`, "it's"]
    expect(plain.map(quoteSearchValue)).toEqual(plain)
  })
})

test('a filter whose quote was left open is closed before others follow it, and no other is changed', () => {
  const closed = (text: string) => closedText(tokenizeSearch(text, schema)[0]!)
  expect(closed("name:='on hold")).toBe('name:="on hold"')
  expect(closed(String.raw`name="a\"`)).toBe(String.raw`name="a\""`)
  for (const text of ["name:'GET'", 'name:GET,POST', 'tags:+', String.raw`name:"a\""`]) expect(closed(text)).toBe(text)
})

test.each([
  ['status:>=400', 'field', 'Status ≥ 400'],
  ['status_code:400', 'field', 'Status = 400'],
  ['tags:+', 'field', 'tags exists'],
  ['foo:-', 'field', 'foo missing'],
  ['name:!~"a b"', 'field', 'Name excludes a b'],
  ['slow', 'free', 'slow'],
])('%s reads as a chip', (text, type, words) => {
  expect(describeSearchToken(tokenizeSearch(text, schema)[0]!, schema)).toEqual({ type, text: words })
})

describe('suggestSearch', () => {
  const inserts = (text: string) => suggestSearch(text, text.length, schema).items.map(({ insert }) => insert)

  test.each<[text: string, inserts: string[]]>([
    ['STA', ['status:']],
    ['', ['status:', 'method:', 'name:', 'verb:', 'tags:', 'count:', 'is_bot:', 'time:']],
    ['status:4', ['status:=', 'status:>=']],
    ['tags:', ['tags:=', 'tags:!=', 'tags:~', 'tags:!~', 'tags:+', 'tags:-']],
    ['time:>', ['time:>1h', 'time:>24h', 'time:>7d', 'time:>30d']],
    ['time:=T', ['time:=today']],
    ['method:=p', ['method:=POST', 'method:=PUT', 'method:=PATCH']],
    ['method=o', ['method="on hold"']],
    ['tags:+', []],
    ['foo:b', []],
    ['kind:', ['kind:=']],
    // Its only operator would take the place of what is typed.
    ['kind:inc', ['kind:incident']],
  ])('%s', (text, expected) => expect(inserts(text)).toEqual(expected))

  test('replaces the whole token around the caret, and only a finished filter is final', () => {
    expect(suggestSearch('slow sta fast', 6, schema)).toEqual({
      tokenStart: 5,
      tokenEnd: 8,
      items: [{ insert: 'status:', label: 'status', hint: 'Status' }],
    })
    expect(suggestSearch('time:>2', 7, schema).items).toEqual([
      { insert: 'time:>24h', label: '>24h', hint: 'last 24 hours', final: true },
    ])
    expect(suggestSearch('a  b', 2, schema)).toMatchObject({ tokenStart: 2, tokenEnd: 2 })
  })

  test('names the field whose values have to be fetched', () => {
    expect(suggestSearch('name:=Jo', 8, schema)).toEqual({
      tokenStart: 0,
      tokenEnd: 8,
      items: [],
      valueContext: { field: 'name', op: '=', value: 'Jo', fdef: schema.fields[2] },
    })
    expect(suggestSearch('sta', 3)).toEqual({ tokenStart: 3, tokenEnd: 3, items: [] })
  })
})
