// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import type { ActionRecord } from '../../model/records'
import type { News } from './colleague-news'
import { createLostTexts } from './lost-texts'
import { createToldEdits } from './told-edits'

// With fake timers the waits below pass only when a test advances them. Local storage is shared by
// all windows of a test, as by pages in one browser, so it must start empty each time.
beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
})

/** Windows that hear each other's messages. */
function setUp() {
  // Only windows in this set hear messages. One that has left it can still send.
  const windows = new Set<ReturnType<typeof createToldEdits>>()
  // Kept by username, not by window: once one page of an operator has heard that the text is lost,
  // their later pages get the same answer from `isLost`.
  const heard = new Set<string>()
  function open(username: string, shown: ActionRecord) {
    const websocket_id = `${username} ${windows.size}`
    async function request(_method: string, _path: string, { body }: { body: { event: string; message: object } }) {
      // The sender hears its own message too while it is in the set, hence the `websocket_id`
      // beside it. Events other than these three reach nobody.
      const said = { websocket_id, message: { ...body.message, username } } as never
      for (const { hear, hearAsked, hearAnswer } of windows)
        new Map([
          ['blocks-edited', hear],
          ['edits-asked', hearAsked],
          ['edits-told', hearAnswer],
        ]).get(body.event)?.(said)
    }
    const ground = testGround({ cluster: { websocket_id, request }, user: { username } })
    const { blocks, state } = ground
    state.blueprint = { _meta: { guid: 'bp' }, tags: [] }
    blocks.put([shown])
    const told: News[] = []
    // A `null` is dropped here, so `told` holds only what the operator would be shown.
    const tellAll = (all: Iterable<readonly [string, News | null]>) =>
      void told.push(...[...all].flatMap(([, news]) => news ?? []))
    const toldEdits = createToldEdits(ground)
    windows.add(toldEdits)
    const authors = { hasSet: () => false }
    const returned = { isLost: () => heard.has(username) }
    // Whatever is put off runs after 10 seconds, so a test that advances by 20 has passed it.
    const putOff = { onceSettled: (deed: () => unknown) => setTimeout(deed, 10_000) }
    const texts = createLostTexts({ ...ground, authors, toldEdits, news: { tellAll }, putOff, returned })
    // From here on `show` and `type` both lead to `follow`, since both put a block.
    blocks.onChange(texts.follow)
    return {
      told,
      followLeft: texts.followLeft,
      show: (copy: ActionRecord) => blocks.put([copy]),
      /** Types the value, and is about to write it. */
      type(value: string, seen: readonly ActionRecord[]): ActionRecord {
        // The edit builds on what this window shows, whatever `seen` says. `seen` only tells the
        // others which copies its author knew.
        const before = blocks.records.get('a')!
        const after = { ...before, value, modified_user: username }
        // Noted before the block is put, since the put already calls `follow` with the new text.
        texts.noteEdit([{ before, after }], true)
        blocks.put([after])
        toldEdits.tell([{ base: before, copy: after, seen }])
        // The copy reaches no other window by itself. A test hands it to `show` there, and so
        // decides when, and in which order, writes arrive.
        return after
      },
      // Only the hearing ends. Local storage keeps what the page has left for the next one.
      crash: () => windows.delete(toldEdits),
      comeBack(): void {
        // Messages sent in the meantime are not repeated.
        windows.add(toldEdits)
        toldEdits.noteConnection(true)
      },
      /** The other window has told that the text is lost. */
      hearLost(): void {
        heard.add(username)
        texts.forgetTold()
      },
    }
  }
  return open
}

const a = block('a', { value: 'first' })
const LOST = { kind: 'overridden', who: 'ines', was: 'mine', tells: 'replaced' }

test('a text that somebody replaces without having seen it is told by the window that lost it', () => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  const seen = mine.type('mine', [a])
  const unseen = ines.type('by ines', [a])
  mine.show(unseen)
  expect(mine.told).toEqual([LOST])
  // Now ines has seen a copy with "mine" before she types "newer", so the count stays at one.
  mine.show(mine.type('mine', [unseen]))
  mine.show(ines.type('newer', [seen]))
  expect(mine.told).toHaveLength(1)
})

test('an undo that takes away a text unseen is told, a reset is not told as one', () => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  const typed = ines.type('by ines', [a])
  mine.type('mine', [a])
  // `a` is the block from before both edits and is not signed by ines, so it counts as a reset.
  mine.show(a)
  expect(mine.told).toEqual([])
  mine.type('mine', [a])
  // Her undo brings back the same "first", but signed by her, and `seen` lacks the copy with
  // "mine". That makes it a loss.
  mine.show(ines.type('first', [a, typed]))
  expect(mine.told).toEqual([LOST])
})

test('a reset of several texts to what a colleague had once saved is not told as their edit', async () => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  // Without `modified_user` the copy stands for a saved one. Its value is still the one ines
  // typed, which must not be enough to name her.
  const { modified_user: _, ...saved } = ines.type('by ines', [a])
  mine.show(saved)
  mine.type('first', [saved])
  mine.type('mine', [saved])
  mine.show(saved)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(mine.told).toEqual([])
})

test('one that an older text replaces for good, as it came late, is told a while later', async () => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  const older = ines.type('by ines', [a])
  const typed = mine.type('mine', [a])
  // The older write arrives first and "mine" stands again after it, so the wait ends without news.
  // Only when the older one comes once more and stays is the loss told, after the wait and not at
  // once.
  mine.show(older)
  mine.show(typed)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(mine.told).toEqual([])
  mine.show(older)
  expect(mine.told).toEqual([])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(mine.told).toEqual([LOST])
})

test.each([
  ['also where its author has typed on by then', false, [LOST]],
  ['but not where it stood again before that', true, []],
])('so it is %s', async (_, isBack, told) => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  const older = ines.type('by ines', [a])
  const typed = mine.type('mine', [a])
  mine.show(older)
  // With this step "mine" has stood again before "newer" replaces it, so its own author gave it
  // up. Without it, "newer" is typed over the text by ines, and "mine" was lost to her.
  if (isBack) mine.show(typed)
  mine.type('newer', [typed, older])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(mine.told).toEqual(told)
  // What they have typed since is followed too.
  mine.show(ines.type('by ines again', [older]))
  expect(mine.told).toEqual([...told, { ...LOST, was: 'newer' }])
})

test.each([
  ['', false],
  [', also where this window has just taken it into an edit of its own', true],
])(
  'right after a lost connection a text that nobody has told counts as that of the block’s author%s',
  (_, isJoined) => {
    const open = setUp()
    const [mine, ines] = [open('me', a), open('ines', a)]
    mine.type('mine', [a])
    // Mine misses what ines tells about her edit, so only `modified_user` on the copy can name
    // her.
    mine.crash()
    const theirs = ines.type('by ines', [a])
    mine.comeBack()
    // The same value comes first under the operator's own name. The copy signed by ines must still
    // be told, and once.
    if (isJoined) mine.show({ ...theirs, modified_user: 'me' })
    mine.show(theirs)
    expect(mine.told).toEqual([LOST])
  },
)

test.each([
  ['before', true],
  ['after', false],
])('who has crashed hears of it from the others, if it came %s the next page was there', async (_, isThere) => {
  const open = setUp()
  const [mine, ines, tomas] = [open('me', a), open('ines', a), open('tomas', a)]
  const typed = mine.type('mine', [a])
  mine.crash()
  const theirs = ines.type('by ines', [a])
  // With ines gone too, only tomas is left to answer, and he has no loss of his own to hear of.
  ines.crash()
  const next = open('me', isThere ? theirs : typed)
  // Both are started together, as an answer may wait for a timer that only the advance runs.
  await Promise.all([next.followLeft(), vi.advanceTimersByTimeAsync(0)])
  next.show(theirs)
  expect([next.told, tomas.told]).toEqual([[LOST], []])
  next.crash()
  // What the page before has told is not told again by this one.
  const last = open('me', theirs)
  await last.followLeft()
  expect(last.told).toEqual([])
})

test.each([
  ['before the text was followed', (hearLost: () => void, follow: () => void) => (hearLost(), follow())],
  ['after that', (hearLost: () => void, follow: () => void) => (follow(), hearLost())],
])('what the other window has told %s is not asked for again by the next page', async (_, hearIt) => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  mine.type('mine', [a])
  mine.crash()
  const theirs = ines.type('by ines', [a])
  // Nobody answers in time.
  ines.crash()
  const next = open('me', theirs)
  // Not awaited: with nobody to answer, it may not end before the clock is advanced below.
  hearIt(next.hearLost, () => void next.followLeft())
  await vi.advanceTimersByTimeAsync(10_000)
  next.crash()
  // Now ines could answer, so silence on the last page shows that the text was no longer followed.
  ines.comeBack()
  const last = open('me', theirs)
  await Promise.all([last.followLeft(), vi.advanceTimersByTimeAsync(0)])
  expect(last.told).toEqual([])
})

test('a text that is typed while the others are asked about an earlier one is followed too', async () => {
  const open = setUp()
  const [mine, ines] = [open('me', a), open('ines', a)]
  const typed = mine.type('earlier', [a])
  mine.crash()
  const next = open('me', typed)
  const asked = next.followLeft()
  // Typed while the question about "earlier" is still open. Its end must not drop this newer text,
  // which ines then replaces having seen only "earlier".
  next.type('mine', [typed])
  await Promise.all([asked, vi.advanceTimersByTimeAsync(0)])
  next.show(ines.type('by ines', [typed]))
  expect(next.told).toEqual([LOST])
})
