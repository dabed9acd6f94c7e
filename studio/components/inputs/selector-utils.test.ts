import { expect, test } from 'vitest'
import { SelectorUtils } from './selector-utils'

const { matcher, returnSearchQuery, sortByField, typedFirst } = SelectorUtils

test.each<[words: string | undefined, text: string | undefined, markup: string | undefined]>([
  ['ab  cd', 'cd ab', '[cd] [ab]'],
  ['ORD order', 'Orders', '[Ord]ers'],
  ['a.c (', 'abc a.c (', 'abc [a.c] [(]'],
  ['<b>', 'x <b>"bold"</b>', 'x [&lt;b&gt;]&quot;bold&quot;&lt;/b&gt;'],
  ['amp lt', 'a & <', 'a &amp; &lt;'],
  ['', "it's", 'it&#39;s'],
  [undefined, 'a', 'a'],
  ['a', '', undefined],
])('matcher marks %j in %j', (words, text, markup) => {
  const marked = matcher(words, text)?.replaceAll('<span class="blue-600 match">', '[').replaceAll('</span>', ']')
  expect(marked).toBe(markup)
})

test('the preferred entries come first, each part in order', () => {
  const rows = ['c', 'a', 'b'].map((name) => ({ name, of: { rank: -name.charCodeAt(0) }, _score: 0 }))
  const names = (...rest: [string?, unknown?, string?]) =>
    sortByField(rows, ...rest)
      .map(({ name }) => name)
      .join('')
  expect(names()).toBe('cab')
  expect(names('name')).toBe('abc')
  expect(names('name', 'b')).toBe('bac')
  expect(names('name', ['c', 'a'])).toBe('acb')
  expect(names('name', 'a', 'of.rank')).toBe('acb')
  const scored = { a: 9, _score: 0.5 }
  expect(sortByField([{ a: 2 }, {}, { a: 1 }, scored], 'a')).toEqual([scored, { a: 1 }, { a: 2 }, {}])
})

test.each([
  ['lines', 'lines LINES a-lines'],
  ['Lines', 'LINES lines a-lines'],
  ['', 'a-lines LINES lines'],
])('what is called "%s" stands where Enter takes it', (typed, order) => {
  const rows = ['a-lines', 'LINES', 'lines'].map((name) => ({ name }))
  expect(
    typedFirst(rows, 'name', typed)
      .map(({ name }) => name)
      .join(' '),
  ).toBe(order)
})

test('a picker searches for the exact value, for its words and for words that go on', () => {
  const words = { fields: ['_all'], default_operator: 'and' }
  expect(returnSearchQuery({ value: 'order' })).toEqual({
    limit: 20,
    bool: {
      minimum_should_match: 1,
      should: [
        { term: { '_all.keyword': { value: 'order', boost: 5 } } },
        { simple_query_string: { query: 'order', ...words, boost: 2 } },
        { simple_query_string: { query: 'order*', analyze_wildcard: true, ...words, boost: 1 } },
      ],
    },
  })
  const named = returnSearchQuery({ value: 'a', fields: ['name', 'type'], limit: 5 })
  expect(named).toMatchObject({ limit: 5, bool: { should: [{ term: { 'name.keyword': {} } }, {}, {}] } })
})
