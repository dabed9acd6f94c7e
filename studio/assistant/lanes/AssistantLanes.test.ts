// @vitest-environment happy-dom
import { Auth } from '#core/session/auth'
import type { AssistantEvents, LaneState, NewEvent } from '#libs/assistant/events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createApp, h, nextTick, shallowReactive } from 'vue'
import type { Item } from '../transcript/items'
import { applyAssistantEvent, newTranscript } from '../transcript/transcript'
import AssistantLanes from './AssistantLanes.vue'

// Publishing depends on this right, so the tests have it unless they take it away themselves.
beforeEach(() => void vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(true))
afterEach(() => void vi.useRealTimers())

const [A, B] = ['a', 'b'].map((letter) => `${letter.repeat(64)}b01`) as [string, string]

/**
 * Builds a record the way a conversation does, by applying events in order to an empty transcript.
 * The time is fixed at 0, so nothing drawn depends on the clock.
 */
const play = (events: readonly NewEvent[]) => {
  const transcript = newTranscript()
  for (const event of events) applyAssistantEvent(transcript, { ...event, conversation: '' }, 0)
  return transcript
}

const asked: NewEvent = { type: 'user-message', id: null, text: 'The job', queued: false }
const tool = (name: string): NewEvent => ({ type: 'tool-started', id: name, tool: name })
/**
 * A whole publish run on blueprint A. With `ok` false it leaves a failed publish as the last step
 * on A, which is what `laneView` looks for before it says that the publish failed.
 */
const publish = (ok: boolean): NewEvent[] => {
  const step = { id: 'publish', tool: 'publish_staged', blueprint: A }
  return [{ type: 'tool-started', ...step }, { type: 'tool-finished', ...step, ok, ms: 1 }, { type: 'studio-run-done' }]
}
const done: NewEvent = { type: 'turn-done', ok: true, stopped: false }
const ended: NewEvent = { type: 'conversation-ended' }
const question = { type: 'approval-needed', approval: { id: 'q', kind: 'call' } } as NewEvent

/**
 * A result needs its state at least. `draw` fills in the other fields with the values of a helper
 * that has changed nothing.
 */
type End = Partial<AssistantEvents['lane-ended']> & { state: LaneState }
interface Helper {
  /** Of its own conversation; none: it has not started yet. */
  events?: readonly NewEvent[]
  end?: End
  badge?: string
  /** The operator has asked to publish its draft. */
  isPublishing?: true
}
/**
 * Without guids the list of changes is empty. Together with `published` that stands for a helper
 * whose drafts are all live.
 */
const changed = (...guids: string[]): End => ({
  state: 'changed',
  changed: guids.map((guid) => ({ guid, created: 0, updated: 1, removed: 0 })),
})

/** Draws the helpers of one batch, "conv-helper-0" and so on, as their events leave them. */
async function draw(...helpers: Helper[]) {
  const idOf = (at: number) => `conv-helper00${at}`
  // The lead's record holds one batch, followed by a `lane-ended` for each helper that has a
  // result. A helper without `end` therefore has a lane with no result, which counts as at work
  // unless its own transcript says that it ended.
  const lead = play([
    {
      type: 'helpers-started',
      batch: 'one',
      lanes: helpers.map(({ badge = '1' }, at) => {
        // A badge such as "1+2" names several jobs, and that makes the lane a shared one.
        return { id: idOf(at), title: `Job ${at}`, badge, shared: badge.includes('+'), blueprints: [] }
      }),
    },
    ...helpers.flatMap(({ end }, at): NewEvent[] =>
      end
        ? [{ type: 'lane-ended', helper: idOf(at), changed: [], tested: false, published: [], answer: '', ...end }]
        : [],
    ),
  ])
  // A helper without events gets no entry at all, unlike one with an empty transcript. It may
  // still have a result, and then its line comes from that result alone.
  const transcripts = new Map(helpers.flatMap(({ events }, at) => (events ? [[idOf(at), play(events)] as const] : [])))
  const publishing = new Set(helpers.flatMap(({ isPublishing }, at) => (isPublishing ? [idOf(at)] : [])))
  const heard = { onStop: vi.fn(), onPublish: vi.fn(), onOpen: vi.fn(), onView: vi.fn() }
  document.body.innerHTML = '<div></div>'
  // Reactive, so that a test can change a prop after mounting and see the lanes drawn again. It is
  // shallow: a prop has to be replaced as a whole, as a change inside a block or a map isn't
  // noticed.
  const props = shallowReactive({ block: lead.items[0] as Item<'lanes'>, transcripts, publishing, note: '' })
  createApp(() => h(AssistantLanes, { ...props, ...heard })).mount('div')
  await nextTick()
  // Elements without text are told by their title, so that a button that shows just an icon can be
  // found in the lists too.
  const textsOf = (selector: string) =>
    Array.from(document.querySelectorAll<HTMLElement>(selector), (found) => found.textContent.trim() || found.title)
  return { ...heard, textsOf, props }
}

const STOP = 'Stop this helper'
// Each case gives one helper and expects its line, its buttons and its chips. The order of the
// checks in `laneView` decides: questions come first, then work that goes on, and the result last.
// So a helper with the result "changed" that has got another message since is "Starting" again.
// The badge "3+4+7" splits into three jobs, which gives "all three fixes". A failed publish counts
// while it is the last step on the draft; staging the blueprint once more makes the draft "ready"
// again.
test.each<[string, Helper, line: string, buttons: string[], chips?: string[]]>([
  ['its engine still starts', {}, 'Starting', [STOP]],
  ['it has only got its job', { events: [asked] }, 'Starting', [STOP]],
  ['it uses a tool', { events: [asked, tool('stage_flow')] }, 'Staging the change', [STOP]],
  ['it is done, and its result on the way', { events: [asked, tool('get_flow'), done] }, 'Thinking', [STOP]],
  [
    'it asks in the middle of its work',
    { events: [asked, tool('get_flow'), question], badge: '1+2' },
    'Asking you before its next step',
    [STOP],
    ['shared', 'waiting for you'],
  ],
  [
    'it has got another message since its result',
    { events: [asked, done, asked], end: changed(A) },
    'Starting',
    [STOP],
  ],
  ['it ended without a result', { events: [asked, ended] }, 'Stopped', ['Open']],
  [
    'it failed with a draft',
    { events: [asked, ended], end: { ...changed(A), state: 'failed' } },
    'Did not finish',
    ['Open'],
  ],
  ['it changed two', { end: changed(A, B) }, '2 blueprints changed', ['View draft', 'Publish', 'Open'], ['ready']],
  [
    'it did three jobs in one draft',
    { end: { ...changed(A), tested: true }, badge: '3+4+7' },
    '1 blueprint, all three fixes in one draft, tested',
    ['View draft', 'Publish', 'Open'],
    ['shared', 'ready'],
  ],
  [
    'its draft could not be published',
    { events: [asked, done, ...publish(false)], end: changed(A) },
    'The publish failed. Its steps say why.',
    ['View draft', 'Publish', 'Open'],
    ['still a draft'],
  ],
  [
    'its draft is being published once more',
    { events: [asked, done, ...publish(false)], end: changed(A), isPublishing: true },
    'Getting ready to publish',
    ['View draft', 'Publish', 'Open'],
    ['ready'],
  ],
  [
    'it has changed again what could not be published',
    {
      events: [asked, ...publish(false), { type: 'tool-started', id: 'stage', tool: 'stage_flow', blueprint: A }, done],
      end: changed(A),
    },
    '1 blueprint changed',
    ['View draft', 'Publish', 'Open'],
    ['ready'],
  ],
  ['all is published', { end: { ...changed(), published: [A] } }, 'Published', ['Open'], ['published']],
  ['it asks instead', { end: { state: 'question', answer: 'Now?' } }, 'No change made. Question for you.', ['Open']],
  [
    'somebody else has ended its draft',
    { end: { state: 'question', answer: 'Now?', draftGone: true } },
    'Its draft was published, discarded or changed by somebody else.',
    ['Open'],
  ],
  ['it had nothing to do', { end: { state: 'question', answer: 'Fine.' } }, 'No change made.', ['Open']],
])('says where a helper is, and offers what fits: %s', async (_name, helper, line, buttons, chips = []) => {
  const { textsOf } = await draw(helper)
  // The first `small` is the line of the lane, and the other two lists keep the order of the page.
  const found = [textsOf('.lane-head small')[0], textsOf('li .btn'), textsOf('.badge')]
  expect(found).toEqual([line, buttons, chips])
})

test('offers to stop all while one works, then to publish all that are ready', async () => {
  const ready = { end: changed(A) }
  // Two lanes are ready, but the third has no result yet, and one lane at work is enough for the
  // footer to offer the stop.
  const busy = await draw(ready, ready, { events: [asked] })
  expect(busy.textsOf('footer button')).toEqual(['Stop all'])
  document.querySelector<HTMLElement>('footer button')!.click()
  // One call without arguments: no helper is named, which means all of them.
  expect(busy.onStop.mock.calls).toEqual([[]])

  // `draw` empties the body first, so the footer found from here on belongs to the new lanes.
  const rested = await draw(ready, { end: { state: 'stopped' } }, ready)
  expect(rested.textsOf('footer button')).toEqual(['Publish all two'])
  document.querySelector<HTMLElement>('footer button')!.click()
  // One call with a list of ids. The stopped helper in the middle, "conv-helper001", has no draft
  // and is left out, and the "two" on the button counts the same way.
  expect(rested.onPublish.mock.calls).toEqual([[['conv-helper000', 'conv-helper002']]])

  // A single lane has its own Publish button, so there is no footer.
  expect((await draw(ready)).textsOf('footer')).toEqual([])
})

test('who may not save blueprints is offered to look at drafts, and not to publish them', async () => {
  // Takes back the right that `beforeEach` gave. It has to come before `draw`, so that the first
  // drawing knows it already.
  vi.spyOn(Auth, 'hasAccessTo').mockReturnValue(false)
  const { textsOf } = await draw({ end: changed(A) }, { end: changed(B) })
  expect(textsOf('.btn')).toEqual(['View draft', 'Open', 'View draft', 'Open'])
})

test('a publish that was asked for is told at once, and not asked for twice', async () => {
  const { textsOf } = await draw({ end: changed(A), isPublishing: true }, { end: changed(B) })
  expect(textsOf('.lane-head small')).toEqual(['Getting ready to publish', '1 blueprint changed'])
  // "Publish" is in the list once, though there are two lanes: the button of the other lane stays
  // enabled. "Publish all two" is disabled, since it would ask a second time for the draft that is
  // on its way.
  expect(textsOf('.btn:disabled')).toEqual(['Publish', 'Publish all two'])
})

/**
 * `detail` is the count of clicks that a browser sends along: 1 for a single press, 2 for the
 * second press of a double click. A plain `click()` would send 0, as the keyboard does, and so
 * wouldn't stand for a mouse.
 */
const press = (button: string, detail: number) =>
  Array.from(document.querySelectorAll('button'))
    .find(({ textContent }) => textContent.trim() === button)!
    .dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))

test('a press that was meant for "Stop all" publishes nothing', async () => {
  // Only the date is faked. It stands still until the test moves it, while promises and `nextTick`
  // go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  const ready = { end: changed(A) }
  // The third helper has a result, but its own transcript holds a message that is still being
  // worked on. That transcript wins, so the footer begins with "Stop all".
  const { onPublish, onStop, props } = await draw(ready, ready, { end: { state: 'stopped' }, events: [asked] })
  press('Stop all', 1)
  expect(onStop).toHaveBeenCalledOnce()
  // Without its transcript the third helper falls back to its result, "stopped". Nobody is at work
  // any more, and "Publish all two" comes up where "Stop all" was.
  props.transcripts = new Map()
  await nextTick()
  // No time has passed since the buttons changed. Neither the second half of a double click nor a
  // new single press may publish, and the button of a lane holds back like the one in the footer.
  press('Publish all two', 2)
  press('Publish all two', 1)
  press('Publish', 1)
  expect(onPublish).not.toHaveBeenCalled()
  // After half a second the same press counts, so the buttons are held back for a moment and not
  // for good.
  vi.setSystemTime(Date.now() + 500)
  press('Publish all two', 1)
  expect(onPublish).toHaveBeenCalledOnce()
})

test('what came of "Publish all" is told under all lanes', async () => {
  const { props, textsOf } = await draw({ end: changed(A) }, { end: changed(B) }, { end: { state: 'stopped' } })
  press('Publish all two', 1)
  props.note = 'Nothing was published.'
  await nextTick()
  expect(textsOf('[role=status]')).toEqual([props.note])
  // The note has to be the last child of the whole block, so that it stands below the lanes and
  // the footer and isn't taken for the result of one lane.
  expect(document.querySelector('.lanes')!.lastElementChild!.textContent).toBe(props.note)
})

// The last column is what should be left of the closing sentence when none, one or both of the two
// changed blueprints are published.
test.each([
  ['nothing is', [], ' Nothing is live until you publish.'],
  ['one is', [A], ' The rest is not live until you publish.'],
  ['all are', [A, B], ''],
])('the summary goes on saying what is live: %s', async (_name, published, end) => {
  const { props, textsOf } = await draw({ end: { ...changed(A, B), published } })
  const said = 'Its helper wrote: “Which one?”'
  // The stored summary ends as it was written when nothing was live yet, and the lanes have to
  // correct that ending when they draw it. The words before it must stay as they are. The block is
  // replaced by a copy because the props are shallow.
  props.block = { ...props.block, summary: `${said} Nothing is live until you publish.` }
  await nextTick()
  expect(textsOf('.summary')).toEqual([said + end])
})
