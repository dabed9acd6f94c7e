import { NoAnswerError } from '#core/cluster/cluster-rest'
import { expect, test } from 'vitest'
import { intelFailure, learningIn, learningsIn, observedText, readFilters, searchBody } from './learnings'

const ALL = ['pattern', 'invariant', 'domain_rule', 'incident', 'workaround', 'decision']

test.each<[string, object]>([
  ['', { kinds: ALL }],
  // The cluster doesn't know how sure a learning is, and refuses a search without a condition.
  ['conf:verified confidence=inferred', { kinds: ALL }],
  ['kind:incident failed invoice', { query: 'failed invoice', kinds: ['incident'] }],
  ['tag:stock,new tags="new, old shop"', { tags: ['stock', 'new', 'old shop'] }],
  ['kind: kind:!=incident status:open late', { query: 'kind: kind:!=incident status:open late' }],
  ['guid:a1 blueprint=b2 blueprint:a1', { blueprint_guids: ['a1', 'b2'] }],
])('"%s" asks for %j', (text, body) => {
  expect(searchBody(readFilters(text))).toEqual({ limit: 50, ...body })
})

test('a learning is read whatever is missing or of another kind', () => {
  expect(learningIn({ _meta: null, title: 0, kind: { a: 1 }, tags: ' b, a,, b ', observed_at: 'soon' })).toEqual({
    guid: '',
    title: 'Untitled learning',
    body: '',
    kind: 'unknown',
    confidence: 'observed',
    tags: ['b', 'a'],
    blueprintGuids: [],
    sourceRefs: [],
    evidenceCount: 0,
    observedAt: 0,
    recordedBy: 'Unknown',
  })
  const counted = { guid: 'beside', blueprint_guids: ['a', 'a'], source_refs: 'x:1,y:2', recorded_by_guid: 'robin' }
  expect(learningIn(counted)).toMatchObject({ guid: 'beside', evidenceCount: 3, recordedBy: 'robin' })
})

test('the newest stands first, and what has no time last', () => {
  const rows = [{ title: 'never' }, { title: 'b', observed_at: 5 }, { title: 'a', observed_at: 5 }, { observed_at: 9 }]
  expect(learningsIn(rows).map(({ title }) => title)).toEqual(['Untitled learning', 'a', 'b', 'never'])
  expect(learningsIn('none')).toEqual([])
})

test('a time that no calendar has is no time', () => {
  expect(observedText(1e15, 'minute')).toBe('')
  expect(observedText(1_798_761_600, 'day')).toMatch(/202[67]/)
})

test.each<[unknown, RegExp]>([
  [new Error('INTEL_NOT_INITIALIZED'), /^AI intel has not been initialized/],
  [new Error('METHOD_NOT_ALLOWED'), /^This cluster does not expose AI intel yet/],
  [new Error('ROUTE_NOT_FOUND'), /^This cluster does not expose AI intel yet/],
  [new TypeError('Failed to fetch'), /^Could not reach this cluster/],
  [new NoAnswerError(), /^Could not reach this cluster/],
  [new Error('INSUFFICIENT_PERMISSIONS'), /may not see this\. INSUFFICIENT_PERMISSIONS$/],
  [new Error('SHARD_FAILED'), /^SHARD_FAILED$/],
  [new Error(''), /^Could not load AI intel\.$/],
])('%s is explained', (error, sentence) => {
  expect(intelFailure(error)).toMatch(sentence)
})
