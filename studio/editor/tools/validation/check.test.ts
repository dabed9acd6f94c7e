import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { makeFinding } from '../../model/findings'
import { emptyValidationState, setMark } from '../../edits/drafts/validation-state'
import type { ActionRecord } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { createCheck } from './check'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A cluster that finds an old setting in every block that has one, and a missing storage in every event. */
function setUp(count: number, answer?: (asked: number) => unknown) {
  const blocks = createBlocks()
  blocks.put(Array.from({ length: count }, (_, index) => block(`b${index}`)))
  const asked: string[][] = []
  const cluster = {
    async request(_method: string, _path: string, { body = [] as unknown } = {}) {
      const copies = body as ActionRecord[]
      asked.push(copies.map(({ _meta }) => _meta.guid))
      await answer?.(asked.length)
      const found = {
        old: { path: 'old', code: 'unknown_field' },
        event: { path: 'storages', code: 'missing_selector' },
      }
      return {
        results: copies.map(({ old, type }) => ({ errors: [old && found.old, type === 'event' && found.event] })),
      }
    },
  }
  const validation = emptyValidationState()
  const may = { change: true }
  const check = createCheck({ blocks, cluster: cluster as never, validation, isAllowed: () => may.change })
  return { ...check, asked, blocks, validation, may }
}

test('asks once for what several changes want checked, after the last of them', async () => {
  const { scheduleValidationCheck, asked } = setUp(3)
  scheduleValidationCheck(['b0'], 1000)
  scheduleValidationCheck(['b2', 'b0'], 1000)
  await vi.advanceTimersByTimeAsync(999)
  expect(asked).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(asked).toEqual([['b0', 'b2']])
  scheduleValidationCheck(null, 1000)
  scheduleValidationCheck(['b0'], 1000)
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked[1]).toEqual(['b0', 'b1', 'b2'])
})

test.each<[what: string, answer: ((asked: number) => unknown) | undefined, sizes: number[]]>([
  ['in turn, never more than 200', undefined, [200, 200, 49]],
  ['also after one that failed', (asked) => asked === 1 && Promise.reject(new Error('TIMEOUT')), [200, 200, 49]],
  ['not at all where the cluster knows no check', () => Promise.reject(new Error('API_UNKNOWN')), [200]],
])('asks %s', async (_, answer, sizes) => {
  const { runValidationCheck, asked, blocks } = setUp(450, answer)
  blocks.put([block('b3', { is_removed: true })])
  await runValidationCheck(null)
  expect(asked.map(({ length }) => length)).toEqual(sizes)
  expect(asked.flat()).not.toContain('b3')
})

test('marks what the cluster would refuse, but neither a held block nor one that has changed since', async () => {
  const { runValidationCheck, asked, blocks, validation } = setUp(4, () => blocks.put([block('b1')]))
  blocks.put(['b0', 'b1', 'b2'].map((guid) => block(guid, { old: 1 })))
  const held = makeFinding({ grade: 'error', source: 'shape', code: 'invalid_pin' })
  setMark(validation, 'b0', 'red', [held])
  setMark(validation, 'b3', 'amber', [held])
  await runValidationCheck(null)
  const marks = [...validation.marks].map(([guid, { tone, findings }]) => [guid, tone, findings[0]!.code])
  expect(marks).toEqual([
    ['b0', 'red', 'invalid_pin'],
    ['b2', 'amber', 'unknown_field'],
  ])
  await vi.advanceTimersByTimeAsync(2000)
  expect(asked[1]).toEqual(['b1'])
})

test('an answer for a page that may no longer change anything is dropped', async () => {
  const { runValidationCheck, asked, blocks, validation, may } = setUp(250, () => void (may.change = false))
  blocks.put([block('b0', { old: 1 })])
  await runValidationCheck(null)
  expect([asked.length, validation.marks.size]).toEqual([1, 0])
})

test('a block that was never saved may still lack a choice', async () => {
  const { runValidationCheck, blocks, validation } = setUp(0)
  const event = (guid: string, fields: object) => block(guid, { type: 'event', ...fields })
  blocks.put([event('new', { is_created: true }), event('pasted', { is_created: true, old: 1 }), event('saved', {})])
  await runValidationCheck(null)
  const marks = [...validation.marks].map(([guid, { findings }]) => [guid, ...findings.map(({ code }) => code)])
  expect(marks).toEqual([
    ['pasted', 'unknown_field'],
    ['saved', 'missing_selector'],
  ])
})
