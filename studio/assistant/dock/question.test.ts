// @vitest-environment happy-dom
import { createLifetime } from '#core/events/lifetime'
import { Auth } from '#core/session/auth'
import type { ApprovalSlot } from '#libs/assistant/approvals'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import { createScriptedBridge, refusals, type BridgeScript } from '../../../tests/support/scripted-bridge'
import { createQuestion } from './question'
import { isCovered, slotReport } from './slot-report'
import { createTalk, type Talk } from './talk'
import { createThread } from './thread'

/**
 * Frames wait here until a test draws them. Cancelling empties the whole queue, whatever the
 * handle, which is enough while the question has one frame waiting at a time.
 */
const frames: (() => void)[] = []
beforeEach(() => {
  frames.length = 0
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw))
  vi.stubGlobal('cancelAnimationFrame', () => void (frames.length = 0))
})
const ends: (() => void)[] = []
afterEach(() => {
  // This comes before the globals are put back: a question that still has its place cancels its
  // frame and takes the place back through the bridge as it ends.
  for (const end of ends.splice(0)) end()
  vi.unstubAllGlobals()
})

const box = (place: Partial<DOMRect>) => ({ left: 0, top: 0, bottom: 0, width: 0, height: 0, ...place })
/**
 * Nothing is told of the new question by this alone. The tests follow it with `thread.show` or
 * `thread.changed`, or do it before the talk is shown.
 */
const ask = (talk: Talk, id: string) => void (talk.transcript.questions = [{ id, kind: 'plan' }])

async function open(script: Partial<BridgeScript> = {}) {
  const { bridge, calls, push, script: played } = createScriptedBridge({ refusals, script })
  vi.stubGlobal('kelmDesktop', bridge)
  const lifetime = createLifetime()
  ends.push(lifetime.dispose)
  const thread = createThread()
  const isOpen = shallowRef(true)
  const focus = vi.fn<() => void>()
  const state = shallowRef<'ready'>('ready')
  const question = createQuestion({
    cluster: 'a.example',
    isOpen,
    thread,
    setup: { state },
    composer: { focus },
    lifetime,
  })
  const place = { ...box({ left: 12.3, top: 500, bottom: 700.6, width: 300 }) }
  const slot = document.createElement('div')
  // The slot is as high as the question says, as it would be on the page, and `place` is read anew
  // each time, so a test moves the slot by changing `place`.
  slot.getBoundingClientRect = () => ({ ...place, height: question.height.value }) as DOMRect
  question.slot.value = slot
  document.elementFromPoint = () => slot

  return {
    question,
    thread,
    isOpen,
    focus,
    place,
    push,
    script: played,
    // The queue is taken out before its frames run, so a frame that asks for the next one leaves
    // it to the next round. The ticks in between let answers and watchers come through.
    async draw(times = 1): Promise<void> {
      for (let n = 0; n < times; n++) {
        for (const frame of frames.splice(0)) frame()
        await nextTick()
        await nextTick()
      }
    },
    /** The reports, each as the conversation and the place's left edge. */
    reports: () =>
      calls
        .filter(({ name }) => name === 'assistantApprovalSlot')
        .map(({ args: [, conversation, id, slot] }) => `${conversation} ${id} ${(slot as ApprovalSlot | null)?.x}`),
    calls,
  }
}

test.each([[true], [false]])('whether the operator may publish is told with the place: %j', async (may) => {
  vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(may)
  const { thread, draw, calls } = await open()
  const talk = createTalk('lead')
  ask(talk, 'q')
  thread.show(talk)
  await draw(2)
  // The field is left out for those who may publish, rather than set to false.
  expect((calls[0]!.args[3] as ApprovalSlot).mayNotPublish).toBe(may ? undefined : true)
})

test('the place is reported when it has moved, one report at a time, and taken back with the question', async () => {
  const { question, thread, draw, place, reports, focus } = await open()
  const talk = createTalk('lead')
  ask(talk, 'q')
  thread.show(talk)
  // Twenty frames make one report, because a place that reads the same as the last one is not sent
  // again. The left edge of 12.3 is told as 12.5.
  await draw(20)
  expect(reports()).toEqual(['lead q 12.5'])
  expect(question.height.value).toBe(200)

  place.left = 40
  await draw(3)
  expect(reports()).toEqual(['lead q 12.5', 'lead q 40'])

  // A place that is taken back is sent as null, hence the undefined edge. As a card had been seen
  // there, the keyboard goes to the composer, once.
  talk.transcript.questions = []
  thread.changed()
  await draw(3)
  expect(reports().at(-1)).toBe('lead q undefined')
  expect([question.height.value, focus.mock.calls.length]).toEqual([0, 1])
})

test.each([
  ['the card goes first', true, false],
  ['its end is told first', false, false],
  ['somebody types elsewhere on the page', true, true],
])('after an answer the keyboard is where words go: %s', async (_, cardGoesFirst, typesElsewhere) => {
  const { thread, draw, push, focus } = await open()
  const talk = createTalk('lead')
  ask(talk, 'q')
  thread.show(talk)
  await draw(3)
  const field = typesElsewhere ? document.body.appendChild(document.createElement('input')) : null
  field?.focus()
  // A height of 0 from the host takes the card away while the question still stands. The height
  // last seen is kept until the question goes, so the panel still knows that there was a card.
  const ends = [
    () => push('onAssistantApprovalCard', { id: 'q', height: 0, native: false }),
    () => {
      talk.transcript.questions = []
      thread.changed()
    },
  ]
  // Both ends come without a frame between them, in either order, and must lead to the same focus.
  for (const end of cardGoesFirst ? ends : ends.toReversed()) end()
  await draw(3)
  expect([focus.mock.calls.length, document.activeElement]).toEqual(field ? [0, field] : [1, document.body])
  field?.remove()
})

// The unanswered report stays under way, so the move to 40 is not told. The next question starts
// with a fresh state and does not wait for it.
test('a report without an answer holds back only those of its own question', async () => {
  const { thread, draw, place, reports, script } = await open({ manners: { assistantApprovalSlot: 'never' } })
  const talk = createTalk('lead')
  ask(talk, 'q')
  thread.show(talk)
  await draw(3)
  place.left = 40
  await draw(3)
  expect(reports()).toEqual(['lead q 12.5'])
  // From here the bridge answers again, so that only the old report is left hanging.
  script.manners = {}
  ask(talk, 'r')
  thread.changed()
  await draw(3)
  expect(reports().slice(1)).toEqual(['lead q undefined', 'lead r 40'])
})

test('a question that is asked elsewhere has no place until the panel opens again', async () => {
  const { question, thread, draw, isOpen, push, reports } = await open()
  const talk = createTalk('lead')
  ask(talk, 'q')
  thread.show(talk)
  await draw(3)
  // A notice counts only for the question on offer, so this one changes nothing.
  push('onAssistantApprovalCard', { id: 'another', height: 0, native: true })
  expect(question.isElsewhere.value).toBe(false)
  push('onAssistantApprovalCard', { id: 'q', height: 0, native: true })
  expect([question.isElsewhere.value, question.height.value]).toEqual([true, 0])
  // Closing sends no null report, as the place was already given up when the question went
  // elsewhere. Opening again offers it anew.
  isOpen.value = false
  await draw(3)
  expect(reports()).toEqual(['lead q 12.5'])
  isOpen.value = true
  await draw(3)
  expect(question.height.value).toBe(200)
})

test("a helper's question moves with the operator into its conversation, and stays on the way back", async () => {
  const { thread, draw, reports } = await open()
  const lead = createTalk('lead')
  const helper = createTalk('helper', { lanes: lead.lanes, lead: { id: 'lead', title: '', laneTitle: '' } })
  // The lead finds the helper's question through its lanes, so the place is first offered in the
  // lead's name. Showing the helper takes it back and offers the same question under the helper's.
  lead.lanes.set('helper', helper.reading)
  ask(helper, 'q')
  thread.show(lead)
  await draw(3)
  thread.show(helper)
  await draw(3)
  const moved = ['lead q 12.5', 'lead q undefined', 'helper q 12.5']
  expect(reports()).toEqual(moved)

  const again = createTalk('lead')
  // While the history is held, this new talk has no lanes and so no question of its own to find.
  // The offer stays because the helper works for the conversation with this id.
  again.held = []
  thread.show(again)
  await draw(3)
  // The lane has to be there before the hold ends, or the question would seem gone and its place
  // would be taken back.
  again.lanes.set('helper', helper.reading)
  again.held = null
  thread.changed()
  await draw(3)
  expect(reports()).toEqual(moved)
})

test('a report says how much room there is, and whether something covers the place', () => {
  expect(slotReport(box({ left: 12.2, bottom: 700.6, width: 300 }), 80, true)).toEqual({
    x: 12,
    bottom: 700.5,
    width: 300,
    room: 548,
    covered: true,
  })
  // With the header ending at 80 and the place at 100, the 20 pixels between leave no room, and
  // the number does not go below 0.
  expect(slotReport(box({ bottom: 100 }), 80, false).room).toBe(0)

  const slot = document.createElement('div')
  const menu = document.createElement('div')
  // A menu over one corner is enough to cover the place, and so is one over no more than its
  // lowest 10 pixels, as below.
  const lowerLeft = (x: number, y: number) => (x < 100 && y > 100 ? menu : slot)
  expect(isCovered(slot, box({ width: 300, height: 200 }), lowerLeft)).toBe(true)
  const menuOfFoot = (x: number, y: number) => (x > 100 && y > 190 ? menu : slot)
  expect(isCovered(slot, box({ width: 300, height: 200 }), menuOfFoot)).toBe(true)
  // A point where the page has no element does not count as covered. Nor does a place only 10
  // pixels high, even with a menu at every point.
  expect(isCovered(slot, box({ width: 300, height: 200 }), () => null)).toBe(false)
  expect(isCovered(slot, box({ width: 300, height: 10 }), () => menu)).toBe(false)
})
