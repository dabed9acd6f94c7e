/*
 * Drives the approval surface through fakes and checks who gets to ask a question: a card over a
 * page, or a message box. Each test builds its own harness, offers questions, reports slots as a
 * page would and then moves the clock by hand. Results are read from recorded lists of boxes,
 * answers, notices and calls to each card's view. Most steps depend on order: a card exists only
 * after an offer and a slot report, and a yes counts only once the card has drawn and stood still.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Approval, ApprovalCardNotice, ApprovalKind, ApprovalSlot } from '#libs/assistant/approvals'
import type { CardTicks } from '#libs/assistant/card'
import type { Page, Rect } from '#runtime/types'
import { recordingLog } from '../../lib/test-tools'
import { createApprovalSurface, DRAW_MS, FALLBACK_MS, type CardView, type SlotReport } from './surface'

// The fake clock covers Date as well, which the surface reads to tell how long a card has stood,
// so advancing timers also ages the cards.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const SLOT: ApprovalSlot = { x: 10, bottom: 600, width: 400 }

function setUp() {
  const boxes: string[] = []
  const answers: [id: string, approve: boolean, ticks: CardTicks][] = []
  const notices: ApprovalCardNotice[] = []
  // In order of creation, and a destroyed view stays in the list, so views[0] remains the first
  // card of the test. Ids start at 100 and so differ from the page ids 1 and 2.
  const views: (CardView & { did: string[]; bounds: Rect; reachable: boolean })[] = []
  // Read each time a host is asked for, so a page counts as out of sight from the moment its id is
  // added.
  const unseen = new Set<number>()
  const createCard = () => {
    const did: string[] = []
    const view = {
      id: 100 + views.length,
      did,
      bounds: {} as Rect,
      reachable: false,
      // Bounds and reachability keep only their latest value, while the other recorded calls pile
      // up in `did` in order.
      place: (bounds: Rect) => void (view.bounds = bounds),
      setVisible: (visible: boolean) => void did.push(visible ? 'shown' : 'hidden'),
      setReachable: (reachable: boolean) => void (view.reachable = reachable),
      load: () => {},
      arm: () => void did.push('arm'),
      focus: () => void did.push('focus'),
      leave: () => void did.push('leave'),
      destroy: () => void did.push('destroy'),
    }
    views.push(view)
    return view
  }
  const surface = createApprovalSurface({
    hostFor: ({ id }) =>
      unseen.has(id)
        ? null
        : {
            id,
            bounds: { x: 0, y: 0, width: 1000, height: 700 },
            zoom: 1,
            createCard,
            prepareCard: () => {},
            notify: (notice) => void notices.push(notice),
            focus: () => {},
          },
    modelFor: async (cluster) => {
      if (cluster === 'broken') throw new Error('no words')
      return { title: 'Go?', grant: 'And publish' } as never
    },
    askNatively: (_, { id }) => void boxes.push(id),
    answer(_, { id }, approve, ticks) {
      answers.push([id, approve, ticks])
      return { ok: true }
    },
    // Makes 'lead' the lead of 'helper'; other conversations have none.
    leadOf: (_, conversation) => (conversation === 'helper' ? 'lead' : null),
    log: recordingLog(),
  })
  // The digest is filled in so that a test can show it staying out of what a card's page is given.
  const offer = (id = 'q', kind: ApprovalKind = 'call', conversation = 'conv') =>
    surface.offer('a', { id, kind, conversation, digest: 'secret', expiresAt: 9 } as Approval)
  // The default slot replaces only undefined, so report(null) really says that there is no room
  // any more.
  const report = (
    slot: ApprovalSlot | null = SLOT,
    { page = 1, ...about }: Partial<SlotReport> & { page?: number } = {},
  ) => surface.slot({ id: page } as Page, { cluster: 'a', conversation: 'conv', id: 'q', slot, ...about })
  // `card` is an index into views, not an id, and works for a removed card too.
  const press = (approve = true, ticks: unknown = {}, card = 0) => surface.answer(views[card]!.id, approve, ticks)
  /** A question on a card that has stood still long enough. */
  const ready = (kind?: ApprovalKind) => {
    // The order matters: the report creates the card, the size counts as its first drawing, and
    // 500 ms is the wait that the load test below expects as armMs.
    offer('q', kind)
    report()
    surface.size(views[0]!.id, 250)
    vi.advanceTimersByTime(500)
  }
  return { surface, boxes, answers, notices, views, unseen, offer, report, press, ready }
}

test('a question that no page has room for goes to a message box, and stays there', () => {
  const { boxes, offer, report, views } = setUp()
  offer()
  // Checked on both sides of the limit: nothing at 1199 ms, the box at 1200.
  vi.advanceTimersByTime(FALLBACK_MS - 1)
  expect(boxes).toEqual([])
  vi.advanceTimersByTime(1)
  expect(boxes).toEqual(['q'])
  // Once a box has the question, the slot is refused before a host is even looked up, so no view
  // is created.
  expect(report()).toEqual({ ok: false, native: true })
  expect(views).toEqual([])
})

test('only a page that shows the conversation, or that of its lead, gets the card', () => {
  const { offer, report, unseen, views } = setUp()
  offer('q', 'call', 'helper')
  unseen.add(2)
  const lead = { conversation: 'lead' }
  // Each case fails for a different reason: a conversation that is neither the asking one nor its
  // lead, another cluster, an unknown question, and a page out of sight.
  for (const about of [{}, { ...lead, cluster: 'b' }, { ...lead, id: 'other' }, { ...lead, page: 2 }])
    expect(report(SLOT, about)).toEqual({ ok: false })
  expect(views).toEqual([])
  // The height is 0 because the card has been placed but has not drawn yet.
  expect(report(SLOT, lead)).toEqual({ ok: true, height: 0 })
})

test('a card that does not draw, or whose page dies, gives its question to a message box at once', () => {
  const { surface, boxes, notices, offer, report, views } = setUp()
  offer()
  report()
  report(SLOT, { page: 2 })
  vi.advanceTimersByTime(DRAW_MS - 1)
  // One card fails while the other still stands, so the question stays with the cards and the
  // notice says native: false.
  surface.failed(views[0]!.id)
  expect([boxes, notices]).toEqual([[], [{ id: 'q', height: 0, native: false }]])
  // The second card reaches its 2500 ms undrawn. It is the last one, so now the box takes over.
  vi.advanceTimersByTime(1)
  expect([boxes, notices[1]]).toEqual([['q'], { id: 'q', height: 0, native: true }])
  expect(views.map(({ did }) => did.at(-1))).toEqual(['destroy', 'destroy'])
})

test('a card says nothing that lets a page answer in its place, and nothing once it is gone', async () => {
  const { surface, offer, report, views } = setUp()
  offer()
  report()
  // The match is exact, so a digest in the result would fail it.
  expect(await surface.load(views[0]!.id)).toEqual({ title: 'Go?', grant: 'And publish', armMs: 500, expiresAt: 9 })
  // 1 is the id of the page below, not of a card's own page.
  expect(await surface.load(1)).toBeNull()
  // The card is removed while its model is still awaited; the surface looks for the card again
  // after the wait, hence null.
  const asked = surface.load(views[0]!.id)
  report(null)
  expect(await asked).toBeNull()
})

test('who may not publish is not asked to let the work go live by itself', async () => {
  const { surface, offer, report, views } = setUp()
  offer()
  report({ ...SLOT, mayNotPublish: true })
  // The grant is left out according to the slot as it is at load time, so the report has to come
  // first.
  expect((await surface.load(views[0]!.id))!.grant).toBeUndefined()
})

// Shifts of up to 2 count as standing, measured from where the card stood when its wait began.
// Trembling stays within 1 of that place, but creeping is 3 away at its third step and starts the
// wait again. Growth is no move because the lower edge is compared, not the height.
test.each<[string, (the: ReturnType<typeof setUp>) => void, boolean]>([
  ['stands still', () => {}, true],
  ['grows with its content', ({ surface, views }) => surface.size(views[0]!.id, 300), true],
  ['trembles', ({ report }) => [1, -1, 1].forEach((by) => report({ ...SLOT, x: SLOT.x + by })), true],
  ['is moved', ({ report }) => report({ ...SLOT, bottom: SLOT.bottom - 3 }), false],
  ['creeps', ({ report }) => [1, 2, 3, 4].forEach((by) => report({ ...SLOT, x: SLOT.x + by })), false],
  ['is covered', ({ report }) => report({ ...SLOT, covered: true }), false],
  ['was covered', ({ report }) => [true as const, undefined].forEach((covered) => report({ ...SLOT, covered })), false],
  ['lies behind another page', ({ surface }) => surface.pageShown(1, false), false],
  ['came to the front with its window', ({ surface }) => surface.pageWoke(1), false],
])('a card that %s: a yes counts is %s after', (_, happens, counts) => {
  const the = setUp()
  the.ready()
  happens(the)
  expect(the.press()).toEqual(counts ? { ok: true } : { ok: false, reason: 'not-armed' })
  // A no goes through without any wait, and even after a yes, since only settling ends the
  // question.
  expect(the.press(false)).toEqual({ ok: true })
  expect(the.answers.map(([, approve]) => approve)).toEqual(counts ? [true, false] : [false])
})

test('no page can make a card so small or so high up that only its buttons show', () => {
  const { surface, boxes, offer, report, views } = setUp()
  offer()
  report({ ...SLOT, room: 0 })
  // A room of 0 is raised to the least room, 220, and the zoom is 1.
  expect(views[0]!.bounds.height).toBe(220)
  // The page starts at 0, so a lower edge at 100 leaves less than 220 above it: the card goes and
  // the question waits for a place again.
  expect(report({ ...SLOT, bottom: 100 })).toEqual({ ok: false })
  expect(views[0]!.did).toEqual(['destroy'])
  // A late size from the removed card is ignored and must not stop the new wait for a box.
  surface.size(views[0]!.id, 300)
  vi.advanceTimersByTime(FALLBACK_MS)
  expect(boxes).toEqual(['q'])
})

const NO_TICKS = { dontAsk: false, publishWhenReady: false }
/**
 * Of the features only 'web' can survive: 7 is no string, and the last name is one character over
 * the limit of 80.
 */
const ALL = { dontAsk: true, publishWhenReady: true, features: ['web', 7, 'x'.repeat(81)] }
// Only a real true counts as a tick, so 1 and 'true' do not. A no takes no ticks along, and a kind
// without such ticks ignores them.
test.each<[ApprovalKind, boolean, unknown, object]>([
  ['plan', true, ALL, { dontAsk: true, publishWhenReady: true }],
  ['plan', true, { dontAsk: 1, publishWhenReady: 'true' }, NO_TICKS],
  ['plan', false, ALL, NO_TICKS],
  ['call', true, ALL, NO_TICKS],
  ['engine-feature', true, ALL, { ...NO_TICKS, features: ['web'] }],
  ['engine-feature', false, ALL, NO_TICKS],
])('an answer to a %s question, %s, takes along what may be ticked there', (kind, approve, ticks, taken) => {
  const { answers, press, ready } = setUp()
  ready(kind)
  press(approve, ticks)
  expect(answers).toEqual([['q', approve, taken]])
})

test('a settled question leaves every page, and a late press is for nothing', () => {
  const { surface, answers, notices, press, ready, report, views } = setUp()
  ready()
  report(SLOT, { page: 2 })
  // Clears the notices from setting up, so that the two counted below come from settling alone.
  notices.length = 0
  surface.settled('q')
  expect(views.map(({ did }) => did.at(-1))).toEqual(['leave', 'leave'])
  const gone = { id: 'q', height: 0, native: false }
  expect(notices).toEqual([gone, gone])
  expect(press()).toEqual({ ok: false, reason: 'gone' })
  // The second card never drew, so this would set off its draw timer if removal had not cleared
  // it.
  vi.advanceTimersByTime(DRAW_MS)
  expect([answers, notices.length]).toEqual([[], 2])
})

test('a question waits for its conversation to be shown again', () => {
  const { surface, boxes, offer, report, views } = setUp()
  offer()
  report()
  // Giving up the slot removes the card but starts no fallback timer, which is why no box appears
  // below although more than 1200 ms pass.
  expect(report(null)).toEqual({ ok: true, height: 0 })
  report()
  surface.pageGone(1)
  vi.advanceTimersByTime(DRAW_MS)
  expect([boxes, views.map(({ did }) => did)]).toEqual([[], [['destroy'], ['destroy']]])
  report()
  expect(views).toHaveLength(3)
})

test('of several questions each gets its card, or its message box, after the one before', () => {
  const { surface, boxes, offer, report, views } = setUp()
  const ids = ['q', 'r', 's']
  const asked = { conversation: 'lead' }
  for (const id of ids) offer(id, 'publish-lanes', id === 'r' ? 'helper' : 'lead')
  report(SLOT, asked)
  surface.size(views[0]!.id, 250)
  // The timers of the other two run out while the first card is in view; they ask nothing but stay
  // waiting.
  vi.advanceTimersByTime(2 * FALLBACK_MS)
  expect(boxes).toEqual([])
  surface.settled('q')
  vi.advanceTimersByTime(FALLBACK_MS - 1)
  // Settling the first question started both waits afresh, so one millisecond before the end there
  // is still time for a card.
  expect(report(SLOT, { ...asked, id: 'r' })).toEqual({ ok: true, height: 0 })
  surface.settled('r')
  // Settling the second starts the wait of the third again, so it needs the full time once more.
  vi.advanceTimersByTime(FALLBACK_MS)
  expect(boxes).toEqual(['s'])
})

test.each<[string, (the: ReturnType<typeof setUp>) => void]>([
  ['is answered', ({ surface }) => surface.settled('q')],
  ['makes way for another conversation', ({ report }) => report(null)],
  ['lies behind another page', ({ surface }) => surface.pageShown(1, false)],
])('no message box of another conversation covers a card, until that %s', (_, happens) => {
  const the = setUp()
  the.ready()
  the.offer('elsewhere', 'plan', 'other')
  // The wait runs out behind the visible card; each event in the table then has to start it again,
  // or the box would not come.
  vi.advanceTimersByTime(2 * FALLBACK_MS)
  expect(the.boxes).toEqual([])
  happens(the)
  vi.advanceTimersByTime(FALLBACK_MS)
  expect(the.boxes).toEqual(['elsewhere'])
})

test("the operator's keys lead to a card that they can see, and to no other", () => {
  const { surface, offer, report, views } = setUp()
  // Pairs what focusing does with what the view was last told; the two have to agree at every
  // step.
  const leads = () => [surface.focusFor(1), views[0]!.reachable]
  offer()
  report()
  // The card is in place but has not drawn, so keys must not lead to it yet.
  expect(leads()).toEqual([false, false])
  surface.size(views[0]!.id, 250)
  expect(leads()).toEqual([true, true])
  report({ ...SLOT, covered: true })
  expect(leads()).toEqual([false, false])
  report()
  expect([leads(), surface.focusFor(2)]).toEqual([[true, true], false])
  surface.settled('q')
  // Removal withdraws reachability before the card fades, so a fading card takes no keys.
  expect(leads()).toEqual([false, false])
})
