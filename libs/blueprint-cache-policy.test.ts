import { expect, test } from 'vitest'
import * as policy from './blueprint-cache-policy'

const blocks = (...types: string[]) => types.map((type) => ({ type }))

test.each([
  [undefined, 'unknown'],
  [[], 'unknown'],
  [[null, ...blocks('log', 'web_page', 'trigger_custom_function')], 'page'],
  [blocks('state_trigger_custom_function', 'constructor', '__proto__'), 'unknown'],
  [blocks('on_startup_register_uri_file'), 'api'],
])('the first starter block decides the category (%#)', (actions, category) => {
  expect(policy.categoryOf(actions)).toBe(category)
})

test('a record has exactly the five fields, told by the blocks and not by the document', () => {
  const actions = [{ type: 'web_page', _meta: { updated: 120 } }, { _meta: { updated: '300' } }, { _meta: null }]
  const document = { guid: 'flat', title: '', name: 'Name', category: 'api', _meta: { guid: 'nested', updated: 999 } }
  const record = { guid: 'nested', title: 'Name', category: 'page', updated: 120, actions }
  expect(JSON.stringify(policy.toCacheRecord(document, actions))).toBe(JSON.stringify(record))
  expect(policy.toCacheRecord({ guid: 'flat', _meta: { guid: '' } }, [])).toEqual({
    guid: 'flat',
    title: '',
    category: 'unknown',
    updated: 0,
    actions: [],
  })
})

test('a record without blocks is a miss, and only an editing view paints from the cache', () => {
  const cached = { actions: blocks('log') }
  for (const miss of [null, undefined, {}, { actions: [] }, { actions: 'log' }, [cached]]) {
    expect(policy.resolveFallback(miss)).toEqual({ actions: [], servingFromCache: false })
  }
  expect(policy.resolveFallback(cached)).toEqual({ actions: cached.actions, servingFromCache: true })
  expect(policy.shouldPaintStale({ cached, isReadOnly: 1 })).toBe(true)
  expect(policy.shouldPaintStale({ cached, isReadOnly: true })).toBe(false)
  expect(policy.shouldPaintStale({ cached, isCanvas: true })).toBe(false)
})

test('only a full page that came from the cluster is repaired', () => {
  const repairs = (rawCount: number, servingFromCache: boolean): boolean =>
    policy.shouldRepairTruncation({ rawCount, servingFromCache, pageLimit: 5000 })
  expect([repairs(5000, false), repairs(4999, false), repairs(5000, true)]).toEqual([true, false, false])
})

test('only live blocks of a stored draft are written', () => {
  const load = { actionCount: 3, blueprint: { _meta: { guid: 'g' } } }
  expect(policy.shouldCache(load)).toBe(true)
  for (const change of [
    { isCanvas: true },
    { isReadOnly: true },
    { servingFromCache: true },
    { actionCount: 0 },
    { actionCount: NaN },
    { actionCount: '3' },
    { blueprint: { guid: 'g' } },
    { blueprint: { _meta: { guid: '' } } },
    { blueprint: null },
  ]) {
    expect(policy.shouldCache({ ...load, ...change }), JSON.stringify(change)).toBe(false)
  }
})
