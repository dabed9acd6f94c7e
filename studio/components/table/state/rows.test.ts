import { beforeEach, expect, test } from 'vitest'
import { guidOf } from '../../format/row'
import type { Row } from '../types'
import { createRows, type Rows } from './rows'

interface Ask {
  offset: number
  limit: number
  answer(reply: unknown): Promise<void>
  refuse(code: string): Promise<void>
}
let asks: Ask[]
let rows: Rows

const settled = () => new Promise<void>((resolve) => void setTimeout(resolve))
const page = (from: number, count: number): Row[] =>
  Array.from({ length: count }, (_, at) => ({ n: from + at, _meta: { guid: `g${from + at}` } }))
const shown = () => rows.results.map(guidOf)

beforeEach(() => {
  asks = []
  rows = createRows({
    transform: (loaded) => loaded,
    ask: ({ offset, limit }) =>
      new Promise((resolve, reject) => {
        const answer = (reply: unknown) => (resolve(reply), settled())
        asks.push({ offset, limit, answer, refuse: (code) => (reject(new Error(code)), settled()) })
      }),
  })
  rows.limit = 2
})

test('a full page has a next one, which is appended; a shorter one is the last', async () => {
  void rows.load()
  expect(rows.loading).toBe(true)
  await asks[0]!.answer({ hits: 3, results: page(0, 2) })
  expect([rows.hits, rows.hasMore, rows.loading]).toEqual([3, true, false])
  void rows.load(false, true)
  expect(rows.loadingMore).toBe(true)
  await asks[1]!.answer({ hits: 3, results: page(2, 1) })
  expect([asks[1]!.offset, shown(), rows.hasMore]).toEqual([2, ['g0', 'g1', 'g2'], false])
})

test('read again as a whole, the list keeps the pages that were loaded and goes on after them', async () => {
  void rows.load()
  await asks[0]!.answer({ hits: 9, results: page(0, 2) })
  void rows.load(false, true)
  await asks[1]!.answer({ hits: 9, results: page(2, 2) })
  void rows.load(true, false, true, true)
  await asks[2]!.answer({ hits: 9, results: page(1, 4) })
  void rows.load(false, true)
  expect(asks.slice(2).map(({ offset, limit }) => [offset, limit])).toEqual([
    [0, 4],
    [4, 2],
  ])
  expect(shown()).toEqual(['g1', 'g2', 'g3', 'g4'])
})

test('a slow answer never takes the place of that to a later search', async () => {
  void rows.load()
  void rows.load()
  await asks[1]!.answer({ hits: 1, results: page(5, 1) })
  await asks[0]!.answer({ hits: 2, results: page(0, 2) })
  expect([shown(), rows.hits]).toEqual([['g5'], 1])
  // The next page of a list that was replaced doesn't count either, nor does its failure.
  void rows.load(false, true)
  void rows.load()
  await asks[2]!.refuse('TOO_LATE')
  expect([rows.moreFailure, rows.loading]).toEqual(['', true])
})

test('a failed first search is no empty list, and a later one leaves the rows', async () => {
  void rows.load()
  await asks[0]!.refuse('SCOPE_MISSING')
  expect([rows.answered, rows.failure, rows.loading]).toEqual([false, 'SCOPE_MISSING', false])
  void rows.load()
  await asks[1]!.answer({ hits: 1, results: page(0, 1) })
  expect([rows.answered, rows.failure]).toEqual([true, ''])
  void rows.load()
  await asks[2]!.refuse('INTERNAL_ERROR')
  expect([shown(), rows.hits, rows.failure]).toEqual([['g0'], 1, 'INTERNAL_ERROR'])
})

test('after a failed next page the same page is asked again', async () => {
  void rows.load()
  await asks[0]!.answer({ hits: 9, results: page(0, 2) })
  void rows.load(false, true)
  await asks[1]!.refuse('INTERNAL_ERROR')
  expect(rows.moreFailure).toBe('INTERNAL_ERROR')
  void rows.load(false, true)
  await asks[2]!.answer({ hits: 9, results: page(2, 2) })
  expect([asks[2]!.offset, rows.moreFailure, shown().length]).toEqual([2, '', 4])
})

test('a record that was made in between does not bring a row twice', async () => {
  void rows.load()
  await asks[0]!.answer({ hits: 3, results: page(0, 2) })
  void rows.load(false, true)
  await asks[1]!.answer({ hits: 4, results: page(1, 2) })
  expect([shown(), rows.hasMore]).toEqual([['g0', 'g1', 'g2'], true])
})

test('a record that was removed in between does not take another one with it', async () => {
  void rows.load()
  await asks[0]!.answer({ hits: 6, results: page(0, 2) })
  void rows.load(false, true)
  // g0 is gone: g2 now belongs to the first page.
  await asks[1]!.answer({ hits: 5, results: page(3, 2) })
  await asks[2]!.answer({ hits: 5, results: page(1, 4) })
  expect([shown(), rows.hits, rows.busy]).toEqual([['g1', 'g2', 'g3', 'g4'], 5, false])
  void rows.load(false, true)
  expect(asks.slice(2).map(({ offset, limit }) => [offset, limit])).toEqual([
    [0, 4],
    [4, 2],
  ])
})

test('a bare list has no total', async () => {
  const loaded = rows.load()
  await asks[0]!.answer(page(0, 1))
  expect([await loaded, rows.hits, shown()]).toEqual([{ hits: undefined }, 0, ['g0']])
})

test.each([
  ['asc', [undefined, 1, 2]],
  ['desc', [2, 1, undefined]],
] as const)('sorts what is loaded %s, with the rows that have no value at the lower end', async (type, order) => {
  void rows.load()
  await asks[0]!.answer([{ a: { b: 2 } }, { a: {} }, { a: { b: 1 } }])
  rows.sort('a.b', type)
  expect(rows.results.map((row) => (row.a as { b?: number }).b)).toEqual(order)
})
