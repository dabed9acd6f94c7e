/*
 * Follows a question that ends up in a message box, from its request to the decision. A real
 * ledger and the real cards are joined as in use, while the runtime is fake and the test presses
 * the buttons. Together the tests hold that a tick counts only along with a yes that still settles
 * the question, and that a box which went away unanswered decides nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ApprovalKind } from '#libs/assistant/approvals'
import type { BoxOptions, DesktopRuntime, Dialogs } from '#runtime/types'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { recordingLog } from '../../lib/test-tools'
import { createApprovalCards } from '.'
import { createApprovals } from './ledger'
import { FALLBACK_MS } from './surface'

// The wait before the box comes passes in fake time.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

type Pressed = Awaited<ReturnType<Dialogs['message']>>

/** A question in a message box; `press` is what comes of the latest one. */
async function askInBox(kind: ApprovalKind) {
  const runtime: DesktopRuntime = createFakeRuntime().runtime
  const boxes: (BoxOptions & { press(how: Pressed): void })[] = []
  // The promise stays open until the test calls `press`, as a real box would until somebody
  // answers.
  runtime.dialogs.message = (box) => new Promise((press) => void boxes.push({ ...box, press }))
  const approvals = createApprovals()
  const unasked: string[] = []
  const cards = createApprovalCards({
    runtime,
    createView: () => runtime.views.create({ bridge: 'card' }),
    isShown: () => false,
    addressOf: String,
    // Without a window there is no place for a card, which leaves the box.
    windowFor: () => null,
    notify: () => {},
    answer: approvals.settle,
    startWithoutAsking: (cluster) => void unasked.push(cluster),
    planOf: () => null,
    titleOf: () => null,
    leadOf: () => null,
    blueprintTitle: async () => null,
    log: recordingLog(),
  })
  const { approval, decision } = approvals.request({ conversation: 'conv', digest: 'a', kind, facts: {} })
  cards.offer('a.example', approval!)
  await vi.advanceTimersByTimeAsync(FALLBACK_MS)
  const press = async (button: number, checked = false, more: Partial<Pressed> = {}) => {
    boxes.at(-1)!.press({ button, checked, ...more })
    // No time passes, but what waits for the box's answer gets to run before the test looks.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { cards, boxes, approvals, id: approval!.id, decision, unasked, press }
}

// Each case ticks the checkbox. It counts for helpers that were approved, but not with a no, nor
// for a call, whose box offers none.
test.each<[ApprovalKind, number, string, string[]]>([
  ['helpers', 1, 'approved', ['a.example']],
  ['helpers', 0, 'declined', []],
  ['call', 1, 'approved', []],
])('a box about %s: button %i means %s, with what was ticked', async (kind, button, meaning, expected) => {
  const { decision, unasked, press } = await askInBox(kind)
  await press(button, true)
  expect([await decision, unasked]).toEqual([meaning, expected])
})

test('a box that went with its window has answered nothing, and comes again', async () => {
  const { boxes, decision, press } = await askInBox('call')
  // Button 0 would be a no; `unanswered` overrules it, so the question stays open and a second box
  // is shown.
  await press(0, false, { unanswered: true })
  expect(boxes).toHaveLength(2)
  await press(1)
  expect(await decision).toBe('approved')
})

test('a question that was settled elsewhere closes its box, and what was ticked there changes nothing', async () => {
  const { cards, boxes, approvals, id, unasked, press } = await askInBox('helpers')
  // Nothing in this setup tells the cards what the ledger did, so the test does both steps.
  approvals.withdraw(id)
  cards.settled(id)
  expect(boxes[0]!.signal!.aborted).toBe(true)
  await press(1, true)
  expect([boxes.length, unasked]).toEqual([1, []])
})

test('a yes that comes too late starts nothing without a question either', async () => {
  const { approvals, id, unasked, press } = await askInBox('helpers')
  // This time the cards aren't told, so the box is still open when the yes comes. The tick must
  // depend on whether that yes settled anything.
  approvals.withdraw(id)
  await press(1, true)
  expect(unasked).toEqual([])
})
