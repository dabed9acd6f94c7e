/*
 * Checks that a kept answer is found only under its own conversation and exact id, and which
 * answers give way once a count or size limit is passed.
 */
import { expect, test } from 'vitest'
import { createResults } from './results'

const answered = (answer: unknown) => ({ tool: 'storage_query', args: {}, answer, size: JSON.stringify(answer).length })

test('an answer is found by its conversation alone, as it was when it came', () => {
  const results = createResults({ run: 'kq' })
  expect(results.keep('a', answered({ total: 1 }))).toBe('rkq1')
  const kept = { id: 'rkq1', tool: 'storage_query', args: {}, answer: { total: 1 }, at: expect.any(Number) }
  expect(results.get('a', 'rkq1')).toEqual(kept)
  for (const id of ['rkq01', 'RKQ1', 'rkq2', 1]) expect(results.get('a', id)).toBeNull()
  expect(results.get('b', 'rkq1')).toBeNull()
  results.forget('a')
  expect([results.get('a', 'rkq1'), results.keep('a', answered(0))]).toEqual([null, 'rkq1'])
})

test('the oldest go when there are too many, and the newest always stays', () => {
  const results = createResults({ maxPerConversation: 2, maxChars: 100, maxTotalChars: 150 })
  const keep = (conversation: string, size = 1) => results.keep(conversation, answered('x'.repeat(size)))
  const held = (conversation: string, ...ids: string[]) => ids.filter((id) => results.get(conversation, id))
  for (const conversation of 'aaa') keep(conversation)
  expect(held('a', 'r1', 'r2', 'r3')).toEqual(['r2', 'r3'])
  // With its quotes this answer counts 147, over the limit of 100 for one conversation, yet it
  // stays as the newest. The total of 3 + 3 + 147 = 153 drops r2 of "a", and 150 is then within
  // the limit.
  keep('b', 145)
  expect([held('a', 'r2', 'r3'), held('b', 'r1')]).toEqual([['r3'], ['r1']])
  // The second of "b" pushes out the first, then 3 + 502 is still over the total, so the last of
  // "a" goes too.
  keep('b', 500)
  expect([held('a', 'r3'), held('b', 'r1', 'r2')]).toEqual([[], ['r2']])
})
