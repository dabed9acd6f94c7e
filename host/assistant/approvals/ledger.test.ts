import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApprovals, digestOf } from './ledger'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const RESULT = { content: [] }
const about = (digest: string, conversation = 'conv-1') => ({ conversation, digest, kind: 'call', facts: {} }) as const

test('the same question asked twice is shown once, and both hear the answer', async () => {
  const approvals = createApprovals()
  const [first, second] = [approvals.request(about('a')), approvals.request(about('a'))]
  const elsewhere = approvals.request(about('a', 'conv-2'))
  expect([first.joined, second.joined, elsewhere.joined]).toEqual([false, true, false])
  expect(second.approval).toEqual(first.approval)
  const { id } = first.approval!
  expect(approvals.settle(id, 'b', true)).toEqual({ ok: false, reason: 'changed' })
  expect(approvals.settle(id, 'a', true)).toEqual({ ok: true })
  expect(approvals.settle(id, 'a', false)).toEqual({ ok: false, reason: 'gone' })
  expect(await Promise.all([first.decision, second.decision])).toEqual(['approved', 'approved'])
  expect(approvals.pendingFor('conv-2')).toHaveLength(1)
})

test.each([
  [true, 'approved'],
  [1, 'declined'],
  ['true', 'declined'],
])('an answer of %j counts as %s', async (answer, decision) => {
  const approvals = createApprovals()
  const asked = approvals.request(about('a'))
  approvals.settle(asked.approval!.id, 'a', answer)
  expect(await asked.decision).toBe(decision)
})

test('a question that nobody answers ends by itself, and a late yes counts for nothing', async () => {
  let time = 0
  const approvals = createApprovals({ now: () => time, expiryMs: 1000 })
  const late = approvals.request(about('a'))
  time = 1000
  expect(approvals.settle(late.approval!.id, 'a', true)).toEqual({ ok: false, reason: 'expired' })
  const forgotten = approvals.request(about('a'))
  expect(forgotten.approval!.id).not.toBe(late.approval!.id)
  vi.advanceTimersByTime(1000)
  expect(await Promise.all([late.decision, forgotten.decision])).toEqual(['expired', 'expired'])
})

test('an approved call is answered from memory, until its conversation changes a draft or ends', async () => {
  const approvals = createApprovals()
  for (let call = 0; call <= 100; call++) approvals.remember('conv-1', String(call), 'approved', RESULT)
  expect(approvals.request(about('100'))).toMatchObject({ approval: null, stored: { result: RESULT } })
  expect(approvals.request(about('0')).approval).not.toBeNull()
  const asked = approvals.request(about('new'))
  expect([approvals.cancel('conv-1'), approvals.cancel('conv-1')]).toEqual([2, 0])
  expect(await asked.decision).toBe('cancelled')
  expect(approvals.request(about('1')).stored).not.toBeNull()
  approvals.end('conv-1')
  expect(approvals.request(about('1')).stored).toBeNull()
})

test('a digest goes by what a call says, not by how it is written', () => {
  const digest = digestOf({ name: 'x', args: { a: [1, { b: 'ü', c: undefined }], d: null }, staged: ['2', '1'] })
  expect(digestOf({ name: 'x', args: { d: null, a: [1, { c: null, b: 'ü' }] }, staged: ['1', '2'] })).toBe(digest)
  expect(digestOf({ name: 'x', args: { a: [1, { b: 'ü' }], d: null }, staged: ['1', '2'] })).not.toBe(digest)
  expect(digestOf({ name: 'x' })).toBe(digestOf({ name: 'x', args: {} }))
})
