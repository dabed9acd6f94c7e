// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { createEventhub } from '#core/events/eventhub'
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { beforeEach, expect, test, vi } from 'vitest'
import { createJournal } from '../journal/journal'
import type { ActionRecord, PinEntry } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { locked, stubLocks } from '../../ground/test-locks'
import { createDrafts } from './drafts'
import { shortForm } from './told-edits'
import { READ_MS } from './unread-news'

/** Each test has a cluster of its own: pages that have crashed in an earlier one still tell what they had put off. */
let host = ''
const items = ['a', 'b'].map((guid) => ({ guid, errors: [{ code: 'invalid_pin' }] }))
const refuse = () => Promise.reject(Object.assign(new Error(), { error: 'VALIDATION_FAILED', items }))

beforeEach(() => {
  vi.useRealTimers()
  vi.stubGlobal('indexedDB', new IDBFactory())
  stubLocks()
  localStorage.clear()
  host = `${crypto.randomUUID()}.example`
  ClusterRest.customHost = host
})

type Answer = (body: ActionRecord[]) => Promise<unknown>

/** A page on the blueprint, with the blocks as the cluster has them. */
async function open(
  stored: ActionRecord[],
  {
    username = 'me',
    id = '',
    answer = (async () => ({})) as Answer,
    isAway = false,
    websocket_id = 'mine',
    mayEdit = true,
    production = false,
    cluster = {},
  } = {},
) {
  const page = { answer, written: [] as ActionRecord[], notices: [] as string[] }
  async function request(_method: string, _path: string, { body = [] }: { body?: ActionRecord[] } = {}) {
    const result = await page.answer(body)
    if (Array.isArray(body)) page.written.push(...body)
    return result
  }
  const hub = createEventhub()
  hub.on('notifications:open', ({ body }) => page.notices.push(String(body)))
  const user = { username, _meta: { guid: id || username } }
  const ground = testGround({
    cluster: Object.assign(cluster, { request, websocket_id }),
    hub,
    user,
    mayEdit: () => mayEdit,
  })
  const { blocks, state } = ground
  Object.assign(state, { blueprint: { _meta: { guid: 'bp' }, tags: [] }, production, isLoading: false })
  const journal = createJournal()
  blocks.onChange(journal.savePoint.follow)
  const drafts = createDrafts({ ...ground, journal })
  blocks.put(stored)
  async function connect(): Promise<void> {
    hub.emit('connection:state', 'open')
    await drafts.putBackKept(() => Promise.resolve())
    await drafts.putBackTyped()
    await drafts.drain()
  }
  if (isAway) hub.emit('connection:state', 'closed')
  else await connect()
  return Object.assign(page, { blocks, drafts, hub, connect })
}

/** As when the page crashes: nothing is closed in order. What is on its way to the database arrives. */
async function crash(): Promise<void> {
  const db = await openDB(`kelm-kept-edits-${host}`)
  await db.transaction('edits', 'readwrite').done
  db.close()
  locked.clear()
}

/** A colleague has written the block, or reset it. */
const hear = (
  { drafts }: Awaited<ReturnType<typeof open>>,
  block: ActionRecord,
  method = 'updated',
  websocket_id = 'theirs',
): Promise<void> =>
  drafts.broadcastUnsavedBulk({ websocket_id, message: [{ method, data: { ...block, blueprint_guid: 'bp' } }] })

async function keptTexts(): Promise<number> {
  const db = await openDB(`kelm-typed-texts-${host}`)
  const count = await db.count('texts').catch(() => 0)
  db.close()
  return count
}

const a = block('a', { value: 0, label: 'Orders', in_pins: [] })
const b = block('b', { value: 0 })
const fromA = wire('a', 'o', 'i')
const joined = [
  { ...a, out_pins: [wire('b', 'o', 'i')] },
  { ...b, in_pins: [fromA] },
]
const [literal, beside] = ['i', 'x'].map((in_id) => ({ in_id, value: 1 })) as [PinEntry, PinEntry]
const later = { value: 2, is_removed: undefined }

const cases: [name: string, mine: ActionRecord[], theirs: ActionRecord[], then: object[], isTold: boolean][] = [
  ['comes back', [{ ...a, value: 1 }], [a, b], [{ value: 1 }, { value: 0 }], false],
  ['leaves what others did beside it', [{ ...a, value: 1 }], [{ ...a, note: 2 }], [{ value: 1, note: 2 }], false],
  ['gives way field by field', [{ ...a, value: 1, note: 1 }], [{ ...a, value: 2 }], [{ value: 2, note: 1 }], true],
  ['gives way to an emptied field', [{ ...a, value: 1 }], [{ ...a, value: undefined }], [{ value: undefined }], true],
  ['joins both blocks', joined, [a, b], joined.map(({ in_pins, out_pins }) => ({ in_pins, out_pins })), false],
  ['joins no block alone', joined, [a, { ...b, in_pins: [literal] }], [{ out_pins: [] }, { in_pins: [literal] }], true],
  ['joins beside what others did', joined, [a, { ...b, in_pins: [beside] }], [{}, { in_pins: [fromA, beside] }], false],
  ['does not touch a removed block', [{ ...a, value: 1 }], [{ ...a, is_removed: true }], [{ value: 0 }], true],
  ['removes', [{ ...a, is_removed: true }], [a], [{ is_removed: true }], false],
  ['removes no later work', [{ ...a, is_removed: true }], [{ ...a, ...later }], [later], true],
]
test.each(cases)('an edit that was refused when the page went %s', async (_, mine, theirs, then, isTold) => {
  const page = await open([a, b], { answer: refuse })
  page.drafts.updateActions(mine)
  await page.drafts.drain()
  await crash()

  const next = await open(theirs)
  expect([...next.blocks.records.values()]).toMatchObject(then)
  expect(next.notices.length).toBe(isTold ? 1 : 0)
  // What came back is the cluster's now, and comes back no second time.
  for (const written of next.written) expect(written).toMatchObject(next.blocks.records.get(written._meta.guid)!)
  await crash()
  expect((await open([a, b])).written).toEqual([])
})

const typed: [name: string, theirs: ActionRecord, then: object, told: string[]][] = [
  ['is put back', { ...a, note: 2 }, { value: 'typed', note: 2 }, []],
  ['leaves what a colleague has changed', { ...a, value: 2 }, { value: 2 }, ['has changed since.']],
  ['leaves a removed block', { ...a, is_removed: true }, { value: 0, is_removed: true }, ['is gone.']],
]
test.each(typed)('a text in a field that was open in a crash %s', async (_, theirs, then, told) => {
  const page = await open([a])
  page.drafts.keepField(a, 'value', 'typed', () => ({ ...a, value: 'typed' }))
  await expect.poll(keptTexts).toBe(1)
  await crash()

  const next = await open([theirs])
  expect(next.blocks.records.get('a')).toMatchObject(then)
  expect(next.notices).toEqual(told.map((text) => expect.stringMatching(`${text} Your text was: “typed”`)))
  await crash()
  expect((await open([a])).blocks.records.get('a')).toEqual(a)
})

test('a text that was given up or saved comes back no more, one without a field waits for its place', async () => {
  const page = await open([a])
  page.drafts.keepField(a, 'value', 'typed', () => ({ ...a, value: 'typed' }))
  page.drafts.keepTyped('template', () => ({ html: '<p>' }))
  await expect.poll(keptTexts).toBe(2)
  page.drafts.dropField('a', 'value')
  for (const _ of ['again', 'and again']) {
    await crash()
    const next = await open([a])
    expect([next.blocks.records.get('a'), next.notices]).toEqual([a, []])
    expect([...next.drafts.typedBefore]).toEqual([['template', { html: '<p>' }]])
  }
})

const pasted = (guid: string, left: number) =>
  block(guid, { is_created: true, modified_user: 'me', blueprint_guid: 'bp', position: [0, left] })
const wanted = [1, 2, 3].map((left) => ({ type: 'value_default', position: [0, left] as const }))
const step = { description: 'Pasted 3 actions' }
const standing = ({ blocks }: Awaited<ReturnType<typeof open>>) =>
  [...blocks.records.values()].flatMap(({ _meta, is_removed }) => (is_removed ? [] : _meta.guid))

test('of a paste that a crash cut short nothing stays, also what the cluster makes later', async () => {
  const page = await open([a, pasted('before', 1)])
  page.answer = () => new Promise(() => {})
  void page.drafts.storeActions(wanted, step)
  await crash()
  const next = await open([a, pasted('before', 1), pasted('x', 1), pasted('y', 2)])
  await next.drafts.broadcastUnsaved({
    channel_id: '',
    event: 'guid-unsaved',
    websocket_id: 'mine',
    message: { method: 'created', data: pasted('late', 3) },
  } as never)
  await next.drafts.drain()
  expect(standing(next)).toEqual(['a', 'before'])
  expect(next.notices).toEqual([expect.stringContaining('Paste them again')])
})

test('what is pasted again after the crash stays, also in a blueprint that was empty', async () => {
  const page = await open([])
  page.answer = () => new Promise(() => {})
  void page.drafts.storeActions(wanted, step)
  await crash()
  const next = await open([])
  let count = 0
  next.answer = async () => pasted(`again${++count}`, count)
  await next.drafts.storeActions(wanted, step)
  await crash()
  expect(standing(await open([1, 2, 3].map((left) => pasted(`again${left}`, left))))).toHaveLength(3)
})

test('edits come back before the blocks could be drawn without them', async () => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  await crash()

  const next = await open([], { isAway: true })
  let come = () => {}
  await new Promise<void>((found) => {
    const coming = new Promise<void>((resolve) => (come = resolve))
    void next.drafts.putBackKept(() => (found(), coming))
  })
  next.blocks.put([a])
  come()
  for (let step = 0; step < 10; step++) await Promise.resolve()
  expect(next.blocks.records.get('a')).toMatchObject({ value: 1 })
})

test('of an edit that gave way its author hears whose took its place, and what it was', async () => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, position: [9, 9], value: 'An evening of work' })
  await page.drafts.drain()
  await crash()
  const { drafts, notices } = await open([{ ...a, value: 'newer', modified_user: 'ines' }])
  expect(notices).toEqual([expect.stringMatching(/^ines changed “Orders” since.* “An evening of work”/)])
  expect(drafts.validation.dropped).toMatchObject([{ guid: 'a', by: 'ines', was: 'An evening of work' }])

  const own = await open([a], { answer: refuse })
  own.drafts.updateActionWithData({ ...a, value: 'here' })
  await own.drafts.drain()
  await crash()
  const { notices: told } = await open([{ ...a, value: 'on another device', modified_user: 'me' }])
  expect(told).toEqual([expect.stringMatching(/^You changed “Orders” since/)])

  const removing = await open([a], { answer: refuse })
  removing.drafts.updateActionWithData({ ...a, is_removed: true })
  await removing.drafts.drain()
  await crash()
  const { notices: nothing } = await open([{ ...a, label: 'Sales', modified_user: 'ines' }])
  expect(nothing).toEqual([expect.stringMatching(/^ines changed “Sales” since.* put back\.$/)])
})

const byInes = { label: 'by ines', in_pins: [beside], modified_user: 'ines' }
const own = { position: [9, 9] as const, in_pins: [literal] }
test.each<[name: string, then: ActionRecord, shown: object, told: string[]]>([
  ['which they took back since', a, { ...own, label: 'Orders' }, []],
  [
    'which a third one replaced since, and the own move too',
    { ...a, label: 'by tomas', position: [5, 5], modified_user: 'tomas' },
    { label: 'by tomas', position: [5, 5], in_pins: [literal] },
    [expect.stringMatching(/^tomas changed “by tomas” since, so your last edit of it could not be put back.$/)],
  ],
])('an edit comes back without what a colleague did beside it, %s', async (_, then, shown, told) => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, ...own })
  await page.drafts.drain()
  await hear(page, { ...a, ...byInes })
  expect(page.blocks.records.get('a')).toMatchObject({ position: [9, 9], label: 'by ines', in_pins: [beside, literal] })
  await crash()

  const next = await open([then])
  expect([next.blocks.records.get('a'), next.notices]).toMatchObject([shown, told])
})

test('what a colleague did while a write was on its way does not come back with the edits behind it', async () => {
  const page = await open([a])
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  page.answer = () => answered
  page.drafts.updateActionWithData({ ...a, position: [9, 9] })
  const sent = page.drafts.drain()
  await hear(page, { ...a, label: 'by ines', modified_user: 'ines' })
  page.drafts.updateActionWithData({ ...page.blocks.records.get('a')!, value: 'mine' })
  answer()
  await sent
  await crash()
  const { blocks } = await open([{ ...a, position: [9, 9] }])
  expect(blocks.records.get('a')).toMatchObject({ label: 'Orders', value: 'mine' })
})

test('a removal that a colleague has undone since does not come back with a wire that was taken off', async () => {
  const page = await open(joined, { answer: () => new Promise(() => {}) })
  page.drafts.updateActions([a, b])
  const theirs = { ...a, blueprint_guid: 'bp', modified_user: 'ines' }
  await hear(page, { ...theirs, is_removed: true })
  expect(page.blocks.records.get('a')).toMatchObject({ is_removed: true })
  await crash()
  const { blocks } = await open([theirs, b])
  expect(blocks.records.get('a')).not.toHaveProperty('is_removed')
})

test.each([
  ['when they typed it on an earlier page', false],
  ['before the blocks were compared with that', true],
])('whose text is reset hears once which it was, also %s', async (_, isAway) => {
  const page = await open([a])
  page.drafts.updateActionWithData({ ...a, value: 'mine' })
  await page.drafts.drain()
  await page.drafts.dispose()
  const theirs = { ...a, value: 'mine', position: [9, 9] as const, modified_user: 'ines' }
  const next = await open([theirs], { isAway })
  const drafts = { a: { names: ['me', 'ines'] } }
  next.drafts.toldContributors.hearAnswer({ message: { to: 'mine', drafts } } as never)
  await hear(next, a, 'undo')
  if (isAway) await next.connect()
  await vi.waitFor(() => expect(next.notices).toEqual([expect.stringMatching(/ines reset .* “mine”/)]))
})

test('who had an edit put back hears which text it replaced that came before the cluster had it', async () => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, value: 'mine' })
  await page.drafts.drain()
  await crash()

  const next = await open([a], { isAway: true })
  await next.drafts.putBackKept(() => Promise.resolve())
  await hear(next, { ...a, value: 'by ines', modified_user: 'ines' })
  await next.connect()
  expect(next.written).toMatchObject([{ value: 'mine' }])
  expect(next.notices).toEqual([expect.stringMatching(/replaced what ines .* “by ines”/)])
})

test('a blueprint opens before the others have said who replaced a text unseen, which is told then', async () => {
  const page = await open([a])
  page.drafts.updateActionWithData({ ...a, value: 'mine' })
  await page.drafts.drain()
  await crash()

  const next = await open([{ ...a, value: 'by ines', modified_user: 'ines' }])
  expect(next.notices).toEqual([])
  const fields = { value: shortForm('by ines') }
  const edits = [{ sender: 'theirs', username: 'ines', fields, seen: { value: [shortForm(0)] }, age: 0 }]
  next.drafts.toldEdits.hearAnswer({ message: { to: 'mine', blocks: [{ guid: 'a', edits }] } } as never)
  await vi.waitFor(() => expect(next.notices).toEqual([expect.stringMatching(/ines .* “mine”/)]))
})

const draft = { ...a, value: 1, note: 'by ines', modified_user: 'me' }
test.each<[name: string, then: ActionRecord[], told: string | null]>([
  ['stands', [draft], null],
  ['was moved by a colleague', [{ ...draft, position: [9, 9], modified_user: 'ines' }], null],
  ['stands, but not what a colleague did beside it', [{ ...draft, note: undefined, modified_user: 'ines' }], null],
  ['was saved, and changed since', [{ ...a, value: 1, label: 'Sales' }], null],
  ['was reset', [a], 'While you were away “Orders”, which you had worked on, was changed back or removed. It was: “1”'],
  [
    'was reset before a colleague went on',
    [{ ...a, label: 'Sales', modified_user: 'ines' }],
    '“Sales”, which you had worked on, was changed back',
  ],
  ['went with its block', [], 'removed “Orders”, which you had worked on'],
])('unsaved work that the cluster had when the page was left %s', async (_, then, told) => {
  const first = await open([a])
  first.drafts.updateActionWithData(draft)
  await first.drafts.drain()
  await first.drafts.dispose()
  // A page between them that only looks: it knows no older state than the draft.
  await (await open([draft])).drafts.dispose()

  const { notices } = await open(then)
  await vi.waitFor(() => expect(notices).toEqual(told ? [expect.stringContaining(told)] : []))
})

test('a draft that a colleague has edited and undone while its author was away is the author’s again', async () => {
  const first = await open([a])
  first.drafts.updateActionWithData({ ...a, value: 1 })
  await first.drafts.drain()
  await first.drafts.dispose()

  const back = await open([a])
  await hear(back, { ...a, value: 1, modified_user: 'ines' })
  await vi.waitFor(() => expect(back.written).toMatchObject([{ value: 1 }]), 5000)
  expect(back.blocks.records.get('a')!.modified_user).toBe('me')
})

test.each(['before', 'after'])(
  'whoever asks for a reset and leaves %s the last write is told of no loss',
  async (when) => {
    let take = () => {}
    const answer = vi.fn(() => new Promise<object>((resolve) => (take = () => resolve({}))))
    const first = await open([a], { answer })
    first.drafts.updateActionWithData(draft)
    const sent = first.drafts.drain()
    await vi.waitFor(() => expect(answer).toHaveBeenCalled())
    if (when === 'after') await (take(), sent)
    void first.drafts.resetBetweenWrites(() => new Promise(() => {}))
    window.dispatchEvent(new Event('pagehide'))
    await (take(), sent)
    await crash()
    const { notices } = await open([a])
    expect(notices).toEqual([])
  },
)

test.each([
  ['an older text', 'older'],
  ['the one from before', a.value],
])('who leaves an unsaved text hears that a return to a snapshot took it, and %s stands there', async (_, value) => {
  const _meta = { guid: 'a', updated: 5 }
  const first = await open([{ ...a, _meta }])
  first.drafts.updateActionWithData({ ...first.blocks.records.get('a')!, value: 'mine' })
  await first.drafts.drain()
  await first.drafts.dispose()

  const saved = { _meta: { created: 9 }, created_by: { user: { username: 'ines' } }, action_guids: ['a'] }
  const answer = async () => [{ ...saved, message: 'Back to the snapshot "Friday"' }]
  const { notices } = await open([{ ...a, value, _meta: { guid: 'a', updated: 9 } }], { answer })
  await vi.waitFor(() => expect(notices).toEqual([expect.stringMatching(/^ines went back to a snapshot.*“mine”$/)]))
})

test.each([
  ['before the page came', a],
  ['while it was there', draft],
])('a reset %s is told again after a crash, unless there was time to read it', async (_, then) => {
  const first = await open([a])
  first.drafts.updateActionWithData(draft)
  await first.drafts.drain()
  await first.drafts.dispose()

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const second = await open([then])
  if (then === draft) await hear(second, a, 'undo')
  await vi.waitFor(() => expect(second.notices).toHaveLength(1))
  await crash()
  const third = await open([a])
  await vi.waitFor(() => expect(third.notices).toEqual(second.notices))
  await vi.advanceTimersByTimeAsync(READ_MS)
  await crash()
  expect((await open([a])).notices).toEqual([])
})

test('that a colleague has saved own work is told once, also where the page ends at once', async () => {
  const first = await open([a])
  first.drafts.updateActionWithData(draft)
  await first.drafts.drain()
  await hear(first, { ...draft, modified_user: 'ines' })
  const saved = { ...draft, modified_user: undefined }
  await hear(first, saved, 'updated', 'system')
  await vi.waitFor(() => expect(first.notices).toEqual([expect.stringContaining('saved “Orders”')]))
  await crash()
  expect((await open([saved])).notices).toEqual([])
})

test('a reset without a connection, of which the page was not sure before it ended, is told by the next one', async () => {
  const page = await open([a])
  page.drafts.updateActionWithData({ ...a, value: 'mine' })
  await page.drafts.drain()
  // A write of the older value, which might come late.
  const fields = { value: shortForm(a.value) }
  page.drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  await page.drafts.readBetweenWrites(async () => [a])
  page.blocks.put([a])
  await crash()
  expect(page.notices).toEqual([])
  const { notices } = await open([a])
  await vi.waitFor(() => expect(notices).toEqual([expect.stringMatching(/^While there was no connection .*“mine”$/)]))
})

const cluster = {}
test.each([
  ['page', 'earlier', {}, {}],
  ['canvas', 'mine', { cluster }, { cluster }],
])('a reset that comes after its %s takes away nothing that was done since', async (_, sender, before, after) => {
  const edited = { ...a, value: 1, modified_user: 'me' }
  const page = await open([a, b], { ...before, websocket_id: sender })
  page.drafts.updateActions([edited])
  await page.drafts.drain()
  void page.drafts.resetBetweenWrites(() => new Promise(() => {}))
  await new Promise((resolve) => setTimeout(resolve))
  await crash()

  const next = await open([edited, b], after)
  next.drafts.updateActions([{ ...b, value: 2 }])
  await next.drafts.drain()
  for (const stored of [a, b]) await hear(next, stored, 'undo', sender)
  await next.drafts.drain()
  expect([...next.blocks.records.values()]).toMatchObject([{ value: 0 }, { value: 2 }])
  expect(next.written.filter(({ _meta, value }) => _meta.guid === 'b' && value === 2)).toHaveLength(2)
})

test('edits of somebody who may not edit any more wait, and are not called lost', async () => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  await page.drafts.dispose()

  const looking = await open([a], { mayEdit: false })
  await looking.connect()
  expect(looking.notices).toEqual([expect.stringMatching(/^Your account may not .*“Orders” are kept/)])
  await looking.drafts.dispose()
  const again = await open([a])
  expect([again.written, again.notices]).toMatchObject([[{ value: 1 }], []])
})

test('production shows no drafts, and so none that are gone', async () => {
  const page = await open([a])
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  await page.drafts.dispose()

  const live = await open([a], { production: true })
  await live.drafts.dispose()
  expect(live.notices).toEqual([])
  // What happens to the draft later is still news.
  await vi.waitFor(async () => expect((await open([a])).notices).toEqual([expect.stringContaining('was changed back')]))
})

test('a write that arrived without an answer is no change of somebody else', async () => {
  const page = await open([a], { answer: () => Promise.reject(new NoAnswerError()) })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  page.drafts.updateActionWithData({ ...a, value: 2 })
  await crash()
  const next = await open([{ ...a, value: 1 }])
  expect([next.written, next.notices]).toMatchObject([[{ value: 2 }], []])
})

test('a write that arrives after its page has crashed stands over nothing that was done since', async () => {
  const page = await open([a], { answer: () => new Promise(() => {}), websocket_id: 'crashed' })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  void page.drafts.drain()
  await crash()
  const late = { ...a, blueprint_guid: 'bp', value: 1, modified_user: 'me' }
  async function hearLate({ blocks, drafts, written }: typeof page) {
    await drafts.broadcastUnsavedBulk({ websocket_id: 'crashed', message: [{ method: 'updated', data: late }] })
    await drafts.drain()
    return [blocks.records.get('a')!.value, written.map(({ value }) => value)]
  }
  const second = await open([a])
  second.drafts.updateActionWithData({ ...second.blocks.records.get('a')!, value: 2 })
  await second.drafts.drain()
  expect(await hearLate(second)).toEqual([2, [1, 2, 2]])
  // While an edit waits, and the line goes before that is written.
  second.drafts.updateActionWithData({ ...second.blocks.records.get('a')!, note: 'moved' })
  second.drafts.updateActionWithData({ ...second.blocks.records.get('a')!, note: undefined })
  await second.drafts.broadcastUnsavedBulk({ websocket_id: 'crashed', message: [{ method: 'updated', data: late }] })
  await second.drafts.readBetweenWrites(async () => [late])
  expect(second.blocks.records.get('a')!.value).toBe(2)
  await second.drafts.drain()
  await crash()
  expect(await hearLate(await open([{ ...late, value: 2 }]))).toEqual([2, [2]])
})

test('an edit comes back over an older one that the cluster carried out while nobody was there', async () => {
  const first = await open([a], { answer: () => Promise.reject(new NoAnswerError()) })
  first.drafts.updateActionWithData({ ...a, value: 1 })
  await first.drafts.drain()
  await crash()
  const second = await open([a])
  second.drafts.updateActionWithData({ ...second.blocks.records.get('a')!, value: 2 })
  await second.drafts.drain()
  second.answer = refuse
  second.drafts.updateActionWithData({ ...second.blocks.records.get('a')!, value: 3 })
  await second.drafts.drain()
  await crash()
  const { notices, written } = await open([{ ...a, value: 1, modified_user: 'me' }])
  expect([written, notices]).toMatchObject([[{ value: 3 }], []])
})

const seconds = (ms: number) => Math.floor((Date.now() + ms) / 1000)
const BY_ME = { modified_user: 'me' }
test.each<[name: string, fields: Partial<ActionRecord>, updated: number, then: unknown]>([
  ['gives way to the newest', BY_ME, seconds(60_000), 2],
  ['is what a colleague returned to', { modified_user: 'ines' }, seconds(60_000), 1],
  ['is what was saved since', {}, seconds(60_000), 1],
  ['is what the operator returned to on another device', BY_ME, seconds(3_600_000), 1],
])('the value of a write that was given up, found after the page was closed, %s', async (_, fields, updated, then) => {
  const page = await open([a])
  page.answer = () => Promise.reject(new NoAnswerError())
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  page.answer = async () => ({})
  page.drafts.updateActionWithData({ ...a, value: 2 })
  await page.drafts.drain()
  page.drafts.dispose()
  await crash()

  const late = { ...a, value: 1, ...fields, _meta: { guid: 'a', updated } }
  const next = await open([late])
  expect([next.blocks.records.get('a')!.value, next.written.length, next.notices]).toEqual([
    then,
    then === 2 ? 1 : 0,
    [],
  ])
})

test('a late write takes away nothing that a colleague did before it, though pages came and went', async () => {
  const page = await open([a], { answer: () => Promise.reject(new NoAnswerError()) })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  page.answer = async () => ({})
  await page.drafts.drain()
  const theirs = { ...a, blueprint_guid: 'bp', value: 2, modified_user: 'ines' }
  await page.drafts.broadcastUnsavedBulk({ websocket_id: 'theirs', message: [{ method: 'updated', data: theirs }] })
  page.drafts.dispose()
  await crash()
  const looking = await open([theirs])
  looking.drafts.dispose()
  await crash()
  const { written } = await open([{ ...theirs, value: 1, ...BY_ME }])
  expect([looking.written, written]).toMatchObject([[], [{ value: 2 }]])
})

test('edits stay with their window while it is there, with their user and with their cluster', async () => {
  const page = await open([a], { answer: refuse })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  expect((await open([a])).written).toEqual([])
  await crash()
  expect((await open([a], { username: 'somebody else' })).written).toEqual([])
  ClusterRest.customHost = 'other.example'
  expect((await open([a])).written).toEqual([])
  ClusterRest.customHost = host
  const renamed = { username: 'renamed', id: 'me' }
  const both = await Promise.all([open([a], renamed), open([a], renamed)])
  expect(both.flatMap(({ written }) => written)).toMatchObject([{ value: 1 }])
})

test('edits that were kept under the name of their user come back', async () => {
  const page = await open([a], { id: 'ines', answer: refuse })
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  await crash()
  expect((await open([a], { username: 'ines', id: 'a guid' })).written).toMatchObject([{ value: 1 }])
})

test.each([
  ['in one visit', 1],
  ['in several visits, each to the old copy', 3],
])('what was edited %s while the cluster was away goes there with the next connection', async (_, visits) => {
  for (let value = 1; value <= visits; value++) {
    const { drafts, notices, written } = await open([a], { isAway: true })
    drafts.updateActionWithData({ ...a, value, ...(value === 1 && { label: 'Mine' }) })
    drafts.dispose()
    await vi.waitFor(() => expect(notices).toEqual([expect.stringContaining('come back')]))
    expect(written).toEqual([])
  }
  const last = await open([a], { isAway: true })
  last.drafts.updateActionWithData({ ...a, note: 'last' })
  await last.connect()
  expect([last.written.at(-1), last.notices]).toMatchObject([{ value: visits, label: 'Mine', note: 'last' }, []])
})

test('what was reset, or given up on leaving, does not come back, and is not called lost', async () => {
  for (const end of ['resetHeldBlocks', 'giveUpRefused'] as const) {
    const page = await open([a], { answer: refuse })
    page.drafts.updateActionWithData({ ...a, value: 1 })
    await page.drafts.drain()
    page.answer = async () => a
    await page.drafts[end]()
    await page.drafts.dispose()
    expect(await open([a])).toMatchObject({ written: [], notices: [] })
  }
})

test.each([
  ['come back where this device has them', () => {}, true],
  [
    'are lost where it has no room',
    () => vi.spyOn(IDBObjectStore.prototype, 'put').mockThrow(new Error('full')),
    false,
  ],
])('edits that were refused after the operator left %s, and the notice knows', async (_, prepare, isKept) => {
  const page = await open([a], { answer: refuse })
  prepare()
  page.drafts.updateActionWithData({ ...a, value: 1 })
  page.drafts.dispose()
  await vi.waitFor(() => expect(page.notices).toHaveLength(1))
  vi.restoreAllMocks()
  expect(page.notices[0]!.includes('come back')).toBe(isKept)
})

test.each([
  ['a fault of theirs', refuse, true],
  ['a right that was taken away', () => Promise.reject(new Error('INSUFFICIENT_PERMISSIONS')), false],
])('a window asks before it closes on edits that were refused for %s', async (_, answer, asks) => {
  // Pages that have crashed here listen on.
  const listen = vi.spyOn(window, 'addEventListener')
  const page = await open([a], { answer })
  const closing = listen.mock.calls.find(([event]) => event === 'beforeunload')![1] as (event: Event) => void
  listen.mockRestore()
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  const event = new Event('beforeunload', { cancelable: true })
  closing(event)
  expect([page.drafts.validation.held.has('a'), event.defaultPrevented]).toEqual([true, asks])
  page.drafts.dispose()
})

test('what has been damaged is thrown away, and without a database edits go on', async () => {
  await open([a])
  const db = await openDB(`kelm-kept-edits-${host}`)
  const operations = '[{"actionGuid":"a","changes":[{"key":"in_pins","newValue":7}]}]'
  for (const [session, left] of Object.entries({ x: operations, y: '[', z: undefined }))
    await db.put('edits', { session, part: 'a', user: 'me', blueprint: 'bp', operations: left })
  await crash()
  expect((await open([a])).written).toEqual([])
  expect(await db.getAll('edits')).toEqual([])

  vi.stubGlobal('indexedDB', undefined)
  const page = await open([a])
  page.drafts.updateActionWithData({ ...a, value: 1 })
  await page.drafts.drain()
  expect(page.written).toMatchObject([{ value: 1 }])
})
