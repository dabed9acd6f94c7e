/*
 * Runs several instances of `createToldEdits` on one fake cluster and checks which of two values
 * of a field each takes for the newer one. `tell` and `note` fill the list of edits in a window,
 * `leave` and `comeBack` cut it off and let it ask the others, and `isNewer` reads the order from
 * that list. Time is faked, so edits told in a row share one moment and only their places in the
 * list order them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { block } from '../../ground/test-blocks'
import type { ActionRecord } from '../../model/records'
import { createToldEdits, UNHEARD } from './told-edits'

beforeEach(() => void vi.useFakeTimers())

/** Windows that hear each other's messages in one order. */
function setUp() {
  const windows = new Map<string, ReturnType<typeof createToldEdits>>()
  const away = new Set<string>()
  const open = (id: string) => {
    // Nothing is awaited in here, so all windows that aren't away, the sender included, have heard
    // a message before the call returns. The tests rely on that when they read `isNewer` right
    // after `tell`.
    async function request(_method: string, _path: string, { body }: { body: { event: string; message: object } }) {
      const broadcast = { websocket_id: id, message: { ...body.message, username: id } } as unknown as BroadcastMessage
      for (const [name, { hear, hearAsked, hearAnswer }] of windows) {
        const take = { 'blocks-edited': hear, 'edits-asked': hearAsked, 'edits-told': hearAnswer }[body.event]
        if (!away.has(name)) take?.(broadcast)
      }
    }
    const records = new Map([['a', block('a', { note: 'first' })]])
    const own = createToldEdits({ blocks: { records }, cluster: { websocket_id: id, request }, state: {} } as never)
    windows.set(id, own)
    return own
  }
  return {
    open,
    leave(id: string): void {
      windows.get(id)!.noteConnection(false)
      away.add(id)
    },
    comeBack(id: string): Promise<void> {
      // This has to come before `catchUp`, or the window would miss the answer to its own
      // question.
      away.delete(id)
      windows.get(id)!.noteConnection(true)
      return windows.get(id)!.catchUp()
    },
  }
}

const noted = (note: string, more: Partial<ActionRecord> = {}) => block('a', { note, ...more })

test('an older value that somebody goes back to is newer, one that they only had not heard of is not', () => {
  const { open } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  tomas!.tell([{ base: noted('first'), copy: noted('first', { other: 'his' }) }])
  // 'first' stands at place 0, 'second' at 1 and his edit of `other` at 2. His own edit doesn't
  // set `note`, so the places of the two values decide: 0 is not after 1.
  const isHisNewer = () => mine!.isNewer(noted('first', { other: 'his' }), 'tomas', 'note', 'second')
  expect(isHisNewer()).toBe(false)
  ines!.noteAccepted('a')
  ines!.tell([{ base: noted('second'), copy: noted('first') }])
  expect(mine!.isNewer(noted('first'), 'ines', 'note', 'second')).toBe(true)
  // His copy was written before that.
  expect(isHisNewer()).toBe(false)
})

test("to undo one's own edit is older than what somebody else has set there, and newer than that edit", () => {
  const { open } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('hers') }])
  const undo = { base: noted('hers'), copy: noted('first'), undone: ['note'] }
  for (const isTold of [false, true]) {
    if (isTold) tomas!.tell([{ base: noted('hers'), copy: noted('his') }])
    ines!.tell([undo])
    const other = isTold ? 'his' : 'hers'
    // In the first round her undo at 2 follows her own edit at 1 and wins. In the second it stands
    // at 4, behind 'his' at 3, but that has another username, so the later place doesn't count.
    expect(mine!.isNewer(noted('first'), 'ines', 'note', other)).toBe(!isTold)
  }
  // 'his' at 3 is told before the last undo at 4, yet wins, since a value set by an undo gives way
  // like one set by a reset.
  expect(mine!.isNewer(noted('his'), 'tomas', 'note', 'first')).toBe(true)
})

test('what was taken back before the cluster had answered is newer than the write that comes late', () => {
  const { open } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  // Base and copy are equal here. `note` is told all the same because it is still unanswered,
  // which puts 'first' at 2, behind 'second' at 1.
  ines!.tell([{ base: noted('first'), copy: noted('first') }])
  expect(mine!.isNewer(noted('second'), 'ines', 'note', 'first')).toBe(false)
})

test('who had no connection hears from the others what was told meanwhile', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  ines!.noteAccepted('a')
  leave('mine')
  ines!.tell([{ base: noted('second'), copy: noted('first') }])
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBeUndefined()
  // The answer reaches back a second before the loss and so brings 'second' again. That is
  // recognised as the same edit, and only 'first' is added behind it.
  await comeBack('mine')
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(true)
})

test('a reset takes back what the cluster had by then, not what was still on its way there', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  leave('mine')
  tomas!.tell([{ base: noted('second'), copy: noted('third') }])
  // The reset goes in right behind the 'second' it replaced, at 2, and moves 'third' to 3.
  ines!.note(noted('second'), noted('first'), undefined)
  expect(ines!.isNewer(noted('third'), 'tomas', 'note', 'first')).toBe(true)
  await comeBack('mine')
  expect(mine!.isNewer(noted('third'), UNHEARD, 'note', 'first')).toBe(true)
})

test('a write that comes after a reset is newer, though it was told before what that took back', () => {
  const { open } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  tomas!.tell([{ base: noted('first'), copy: noted('third') }])
  mine!.note(noted('third'), noted('first'), undefined)
  // Her write stands at 1 and the reset at 3. It still wins, because the reset has no sender.
  expect(mine!.isNewer(noted('second'), 'ines', 'note', 'first')).toBe(true)
})

test('who was away at the same time passes on nothing that was only found', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, tomas, mine] = ['ines', 'tomas', 'mine'].map(open)
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  for (const name of ['ines', 'tomas', 'mine']) leave(name)
  const back = comeBack('tomas')
  // Nobody is there to answer, so only the timer ends the question. Awaiting `back` first would
  // hang, as fake time stands still.
  await vi.advanceTimersByTimeAsync(300)
  await back
  // Passed on, this 'first' would land behind 'second' in the list of `mine` and count as newer.
  tomas!.note(noted('second'), noted('first'), UNHEARD)
  await comeBack('mine')
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
})

test('who was away as well and has heard less does not change the order of what is known here', async () => {
  const { open, leave, comeBack } = setUp()
  const [mine] = ['mine', 'ines'].map(open)
  mine!.tell([{ base: noted('first'), copy: noted('second') }])
  leave('ines')
  mine!.tell([{ base: noted('second'), copy: noted('third') }])
  leave('mine')
  const back = comeBack('ines')
  await vi.advanceTimersByTimeAsync(300)
  await back
  // The answer holds only 'second', already known at 1, so 'third' keeps its place at 2.
  await comeBack('mine')
  expect(mine!.isNewer(noted('second'), UNHEARD, 'note', 'third')).toBe(false)
})

test('nor does who has only found in a late write what was told long before', async () => {
  const { open, leave, comeBack } = setUp()
  const [mine, ines] = ['mine', 'ines'].map(open)
  leave('ines')
  mine!.tell([{ base: noted('first'), copy: noted('second') }])
  leave('mine')
  const back = comeBack('ines')
  await vi.advanceTimersByTimeAsync(300)
  await back
  await comeBack('mine')
  mine!.tell([{ base: noted('second'), copy: noted('first') }])
  // More than a second has to pass, or the found 'second' could be taken for the same edit as the
  // one told at the start.
  await vi.advanceTimersByTimeAsync(5000)
  ines!.note(noted('first'), noted('second'), 'mine')
  leave('mine')
  await comeBack('mine')
  expect(mine!.isNewer(noted('second'), UNHEARD, 'note', 'first')).toBe(false)
})

test('when the connection is lost again while the others are asked, the next one asks for all that time', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, mine] = ['ines', 'mine'].map(open)
  leave('mine')
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  ines!.noteAccepted('a')
  await vi.advanceTimersByTimeAsync(5000)
  mine!.noteConnection(true)
  const asked = expect(mine!.catchUp()).rejects.toThrow()
  await vi.advanceTimersByTimeAsync(100)
  // The start of the first loss is kept. Counted from here, the next question would reach back one
  // second and miss 'second', told 5100 ms ago.
  mine!.noteConnection(false)
  await asked
  await comeBack('mine')
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
})

test('who has heard it from the others passes it on', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, mine] = ['ines', 'mine', 'tomas'].map(open)
  leave('tomas')
  vi.advanceTimersByTime(5000)
  leave('mine')
  ines!.tell([{ base: noted('first'), copy: noted('second') }])
  await comeBack('tomas')
  leave('ines')
  await comeBack('mine')
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'second')).toBe(false)
})

test('what is passed on keeps its time: a reset takes back nothing that was told after it', async () => {
  const { open, leave, comeBack } = setUp()
  const [ines, mine] = ['ines', 'mine', 'tomas'].map(open)
  leave('tomas')
  for (const one of [ines, mine]) one!.note(noted('second'), noted('first'), undefined)
  await vi.advanceTimersByTimeAsync(5000)
  ines!.tell([{ base: noted('first'), copy: noted('third') }])
  // `tomas` notes the reset as 5000 ms old, so his later answer to `mine` leaves it out. Dated
  // now, it would be added behind 'third' and win.
  await comeBack('tomas')
  leave('ines')
  leave('mine')
  await comeBack('mine')
  expect(mine!.isNewer(noted('first'), UNHEARD, 'note', 'third')).toBe(false)
})
