// @vitest-environment happy-dom
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { createEventhub } from '#core/events/eventhub'
import { hashOf } from '#libs/cluster-color'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createJournal } from '../journal/journal'
import { createChangedActions } from '../history/changed-actions'
import { createReset } from '../history/reset'
import { createUndo } from '../history/undo'
import { getActions } from '../../canvas/loading/read-blocks'
import type { ActionRecord } from '../../model/records'
import { block, SIZE, type, wire } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { createDrafts } from './drafts'

interface Request {
  path: string
  body: ActionRecord[]
  answer(result?: unknown): Promise<void>
  fail(error: Error): Promise<void>
}

/** A cluster that answers when the test says so. */
function setUp(mayEdit: (right: string) => boolean = () => true) {
  const requests: Request[] = []
  /** To colleagues. What every write sets is told to their windows, not to them. */
  const said: { event: string; message: object }[] = []
  const told: typeof said = []
  const settle = async () => void (await vi.advanceTimersByTimeAsync(0))
  const cluster = {
    websocket_id: 'mine',
    request: (_method: string, path: string, { body }: { body?: unknown } = {}) =>
      new Promise<unknown>((resolve, reject) => {
        const answer = (result: unknown = {}) => (resolve(result), settle())
        const message = body as (typeof said)[number]
        if (path.includes('/realtime/'))
          return void (/^(?:blocks|edits)-/.test(message.event) ? told : said).push(message)
        requests.push({ path, body: body as ActionRecord[], answer, fail: (error) => (reject(error), settle()) })
      }),
  }
  const hub = createEventhub()
  const notices: string[] = []
  hub.on('notifications:open', ({ body }) => notices.push(String(body)))
  const user = { username: 'me' }
  const ground = testGround({ cluster, hub, user, mayEdit })
  const { blocks, state } = ground
  Object.assign(state, { isLoading: false, blueprint: { _meta: { guid: 'bp' }, tags: [] } })
  vi.spyOn(ground.types, 'loadTypesFromCache').mockResolvedValue()
  vi.spyOn(ground.types, 'getType').mockResolvedValue(null)
  const journal = createJournal()
  const drafts = createDrafts({ ...ground, journal })
  blocks.put([block('a'), block('b'), block('c')])
  const edit = (guid: string, value: unknown) => drafts.updateActionWithData({ ...blocks.records.get(guid)!, value })
  const hear = (method: string, websocket_id: string, ...records: ActionRecord[]) =>
    drafts.broadcastUnsavedBulk({
      websocket_id,
      message: records.map((record) => ({ method, data: { blueprint_guid: 'bp', ...record } })),
    })
  return {
    blocks,
    cluster,
    drafts,
    hub,
    journal,
    notices,
    requests,
    said,
    told,
    state,
    user,
    edit,
    hear,
    selection: ground.selection,
    shapes: ground.shapes,
    types: ground.types,
    readAgain: (asked?: ReturnType<typeof getActions>) =>
      getActions('bp', { ...ground, isPending: drafts.isPending }, asked),
    undo: createUndo({ ...ground, journal, drafts }),
    reset: createReset({ ...ground, journal, drafts, changes: createChangedActions(ground) }).reset,
    valueOf: (guid: string) => blocks.records.get(guid)?.value,
    marks: () =>
      Object.fromEntries([...drafts.validation.marks].map(([guid, { findings }]) => [guid, findings[0]!.code])),
  }
}

const PAUSE = 500
const pass = (ms = PAUSE) => vi.advanceTimersByTimeAsync(ms)
const sentIn = (request: Request | undefined) =>
  request?.body.map(({ _meta, value }) => `${_meta.guid}=${value}`).join(' ')
const refusal = (...guids: string[]) =>
  Object.assign(new Error('VALIDATION_FAILED'), {
    error: 'VALIDATION_FAILED',
    items: guids.map((guid) => ({ guid, errors: [{ code: 'invalid_pin' }] })),
  })

const savedBy = (username: string, ...action_guids: string[]) => ({ created_by: { user: { username } }, action_guids })

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
})
afterEach(() => void vi.useRealTimers())

test('a burst of edits is one write, half a second after the last', async () => {
  const { edit, requests } = setUp()
  edit('a', 1)
  await pass(400)
  edit('b', 1)
  edit('a', 2)
  await pass(499)
  expect(requests).toHaveLength(0)
  await pass(1)
  expect(requests.map(({ path }) => path)).toEqual(['blueprintactions/bulkunsaved'])
  expect(sentIn(requests[0])).toBe('a=2 b=1')
})

test('an edit is not lost when the page goes within the pause', async () => {
  const { edit, drafts, blocks, requests } = setUp()
  edit('a', 1)
  drafts.dispose()
  blocks.remove(['a', 'b'])
  await pass(0)
  expect(sentIn(requests[0])).toBe('a=1')
})

test('what could not be sent when the page was left goes later, and a refusal is told', async () => {
  const { edit, drafts, requests, notices } = setUp()
  edit('a', 1)
  drafts.dispose()
  await pass(0)
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.fail(refusal('a'))
  expect([sentIn(requests[1]), notices]).toEqual(['a=1', [expect.stringContaining('could not be saved')]])
})

test('a window that closes sends what waits, also past a write that is on its way', async () => {
  const { edit, requests } = setUp()
  edit('a', 1)
  window.dispatchEvent(new Event('beforeunload', { cancelable: true }))
  await pass(0)
  edit('a', 2)
  window.dispatchEvent(new Event('pagehide'))
  await pass(0)
  expect(requests.map(sentIn)).toEqual(['a=1', 'a=2'])
})

test.each([
  ['nothing waits', () => {}, false],
  ['a refused change is only here', ({ drafts }: Editor) => void drafts.validation.held.add('a'), true],
  ['the last edit can be sent', ({ edit }: Editor) => edit('a', 1), false],
  [
    'there is no connection to send by',
    ({ edit, hub }: Editor) => (hub.emit('connection:state', 'closed'), edit('a', 1)),
    true,
  ],
])('closing the window asks when work would be lost: %s', (_, prepare, asks) => {
  const editor = setUp()
  prepare(editor)
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(!asks)
  editor.drafts.dispose()
})
type Editor = ReturnType<typeof setUp>

test('there is one write at a time: the cluster might keep the older copy', async () => {
  const { edit, drafts, requests } = setUp()
  edit('a', 1)
  await pass()
  edit('a', 2)
  await pass(5000)
  expect(requests).toHaveLength(1)
  const drained = drafts.drain()
  await requests[0]!.answer()
  expect(sentIn(requests[1])).toBe('a=2')
  await requests[1]!.answer()
  expect(await drained).toBe(true)
})

test('a write without an answer goes again, but never over a newer edit', async () => {
  const { edit, drafts, requests, notices } = setUp()
  edit('a', 'lost')
  edit('b', 'lost')
  await pass()
  edit('a', 'newer')
  const drained = drafts.drain()
  await requests[0]!.fail(new NoAnswerError())
  expect(sentIn(requests[1])).toBe('a=newer b=lost')
  await requests[1]!.fail(new NoAnswerError())
  expect(await drained).toBe(false)
  await pass()
  expect(sentIn(requests[2])).toBe('a=newer b=lost')
  expect([notices, drafts.validation.held.size]).toEqual([[], 0])
})

test('a refused edit is no undone one where an earlier write from here has come since', async () => {
  const { drafts, edit, hear, requests } = setUp()
  drafts.updateActionWithData(block('a', { label: 'mine', value: 'mine' }))
  await pass()
  await requests[0]!.answer()
  edit('a', undefined)
  await pass()
  await requests[1]!.fail(new NoAnswerError())
  await hear('updated', 'system', block('a'))
  await hear('updated', 'mine', block('a', { label: 'mine', modified_user: 'me' }))
  await pass()
  await requests.at(-1)!.fail(refusal('a'))
  expect(drafts.isPending('a')).toBe(true)
})

test('a request that the cluster swallows does not hold up the next, unless there is no connection', async () => {
  const { edit, hub, requests } = setUp()
  edit('a', 1)
  await pass()
  hub.emit('connection:state', 'closed')
  await pass(60_000)
  expect(requests).toHaveLength(1)
  hub.emit('connection:state', 'open')
  await pass(20_500)
  expect(sentIn(requests[1])).toBe('a=1')
})

test.each<[what: string, isAnswered: boolean]>([
  ['a write that was given up and comes after its successor is written over again', true],
  ['so is one that comes before its successor has an answer', false],
])('%s', async (_, isAnswered) => {
  const { edit, hear, cluster, hub, requests, valueOf } = setUp()
  edit('a', 'old')
  await pass()
  edit('a', 'new')
  await requests[0]!.fail(new NoAnswerError())
  cluster.websocket_id = 'mine again'
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  await pass()
  await hear('updated', 'mine again', block('a', { value: 'new' }))
  if (isAnswered) await requests[1]!.answer()
  await hear('updated', 'mine', block('a', { value: 'old' }))
  await requests[1]!.answer()
  await pass()
  expect([valueOf('a'), sentIn(requests[2])]).toEqual(['new', 'a=new'])
  await requests[2]!.answer()
  await hear('updated', 'mine again', block('a', { value: 'as the cluster likes it' }))
  await pass()
  expect(requests).toHaveLength(3)
})

test.each<[how: string, come: (editor: Editor, late: ActionRecord) => Promise<unknown>]>([
  ['heard', ({ hear }, late) => hear('updated', 'mine', late)],
  ['found after a lost connection', readRows],
])("a colleague's edit that is written over a late write is signed as on the cluster: %s", async (_, come) => {
  const editor = setUp()
  const { blocks, edit, hear, requests } = editor
  edit('a', 'old')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  await come(editor, block('a', { value: 'old', modified_user: 'me' }))
  await pass()
  expect(requests[2]!.body).toMatchObject([{ value: 'theirs' }])
  expect(blocks.records.get('a')).toMatchObject({ value: 'theirs', modified_user: 'me' })
})

test('what a colleague does before it is written over again stays', async () => {
  const { edit, hear, requests } = setUp()
  edit('a', 'old')
  await pass()
  edit('a', 'new')
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'new', note: 'theirs', modified_user: 'ines' }))
  await hear('updated', 'mine', block('a', { value: 'old', modified_user: 'me' }))
  await hear('updated', 'theirs', block('a', { value: 'old', note: 'newest', modified_user: 'ines' }))
  await pass()
  expect(requests.at(-1)!.body).toMatchObject([{ value: 'new', note: 'newest' }])
})

/** A colleague writes a block without having heard of the edit here, which still waited when a third one told theirs. */
async function replaceUnheard(theirs = block('a', { note: 'theirs', modified_user: 'ines' })): Promise<Editor> {
  const editor = setUp()
  const { drafts, edit, hear, requests, told } = editor
  edit('a', 'mine')
  drafts.toldEdits.hear({ websocket_id: 'a third', message: { blocks: [{ guid: 'a', fields: {} }] } })
  await pass()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  await requests[0]!.answer()
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields: {} }] } })
  await hear('updated', 'theirs', theirs)
  return editor
}

test('an edit stays in sight until the colleague who had not heard of it has written it back', async () => {
  const { hear, valueOf } = await replaceUnheard()
  expect(valueOf('a')).toBe('mine')
  // An agent tells nothing: whatever it writes counts.
  await hear('updated', 'no window', block('a', { modified_user: 'ines - AI' }))
  expect(valueOf('a')).toBeUndefined()
})

test('where that window does not write it back, this one does', async () => {
  const { requests } = await replaceUnheard()
  await pass(10_000 + PAUSE)
  expect(requests[1]?.body).toMatchObject([{ value: 'mine', note: 'theirs' }])
})

test('an edit that stays in sight over the undone one of a colleague is still a draft', async () => {
  const { blocks } = await replaceUnheard(block('a'))
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', modified_user: 'me' })
})

test('a value that others went back to and saved while there was no connection stays', async () => {
  const { blocks, drafts, edit, hear, hub, requests } = setUp()
  blocks.put([block('a', { note: 'first' })])
  drafts.broadcastJoined({ websocket_id: 'theirs' })
  edit('a', 'mine')
  await pass()
  await hear('updated', 'theirs', block('a', { note: 'second', modified_user: 'ines' }))
  await requests[0]!.answer()
  await pass(1)
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  const reading = drafts.readBetweenWrites(async () => [block('a', { note: 'first', value: 'mine' })])
  await pass(0)
  const edits = ['second', 'first'].map((note) => ({ sender: null, fields: { note: hashOf(JSON.stringify(note)) } }))
  drafts.toldEdits.hearAnswer({ message: { to: 'mine', blocks: [{ guid: 'a', edits }] } })
  await reading
  await pass()
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', note: 'first' })
})

test.each([
  ['is put back where others can say that', true],
  ['is told as lost where nobody can', false],
])('an edit that a colleague had not heard of, and saved the block without, %s', async (_, isKnown) => {
  const { drafts, edit, hub, journal, notices, requests, told } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  await requests[0]!.answer()
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  const reading = drafts.readBetweenWrites(async () => [block('a', { note: 'theirs' })])
  await pass(0)
  const edits = [{ sender: 'theirs', fields: { note: hashOf(JSON.stringify('theirs')) }, age: 0 }]
  if (isKnown) drafts.toldEdits.hearAnswer({ message: { to: 'mine', blocks: [{ guid: 'a', edits }] } })
  await pass(300)
  await reading
  if (!isKnown) await requests.pop()!.answer([])
  await pass(10_000)
  expect(requests.slice(1).map(({ body }) => body)).toMatchObject(isKnown ? [[{ value: 'mine', note: 'theirs' }]] : [])
  expect(notices).toEqual(isKnown ? [] : [expect.stringMatching(/no connection .* was changed back/)])
})

test('an undone edit that reached the cluster without an answer takes nothing from a colleague', async () => {
  const editor = setUp()
  const { blocks, edit, hear, journal, requests } = editor
  journal.savePoint.put(block('a'))
  for (const value of ['mine', undefined]) edit('a', value)
  await pass()
  await hear('updated', 'theirs', THEIRS)
  await requests[0]!.fail(new NoAnswerError())
  await readRows(editor, block('a'))
  await pass()
  expect(blocks.records.get('a')).toMatchObject({ label: 'theirs' })
  expect(requests.at(-1)!.body).toMatchObject([{ label: 'theirs' }])
})

test.each([
  ['heard after the cluster has answered', true],
  ['heard before, and found again after a lost connection', false],
])('an edit that reached the cluster without an answer outlives what was sent before it: %s', async (_, isAnswered) => {
  const editor = setUp()
  const { drafts, edit, hear, requests } = editor
  edit('a', 'mine')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await readRows(editor, block('a', { value: 'mine', modified_user: 'me' }))
  await pass()
  if (isAnswered) await requests[1]!.answer()
  else await requests[1]!.fail(new NoAnswerError())
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  await hear('updated', 'theirs', THEIRS)
  if (!isAnswered) await readRows(editor, THEIRS)
  await pass()
  expect(requests[2]!.body).toMatchObject([{ value: 'mine', label: 'theirs' }])
})

test('so is each of several that come late', async () => {
  const { edit, hear, requests, valueOf } = setUp()
  for (const [at, value] of ['first', 'second', 'new'].entries()) {
    edit('a', value)
    await pass()
    if (value !== 'new') await requests[at]!.fail(new NoAnswerError())
  }
  await requests[2]!.answer()
  for (const [at, value] of ['first', 'second'].entries()) {
    await hear('updated', 'mine', block('a', { value }))
    await pass()
    expect([valueOf('a'), sentIn(requests[3 + at])]).toEqual(['new', 'a=new'])
    await requests[3 + at]!.answer()
  }
})

test('a write that was given up can still come late after the same was written again and read', async () => {
  const { drafts, edit, hear, hub, requests, valueOf } = setUp()
  edit('a', 'old')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer()
  hub.emit('connection:state', 'closed')
  edit('a', 'new')
  hub.emit('connection:state', 'open')
  void drafts.readBetweenWrites(async () => [block('a', { value: 'old', modified_user: 'me' })])
  await pass(2 * PAUSE)
  await requests[2]!.answer()
  await hear('updated', 'mine', block('a', { value: 'old', modified_user: 'me' }))
  await pass()
  expect([valueOf('a'), requests.slice(1).map(sentIn)]).toEqual(['new', ['a=old', 'a=new', 'a=new']])
})

test('so it can after a colleague has brought back the same', async () => {
  const { edit, hear, requests, valueOf } = setUp()
  edit('a', 'old')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'old', note: 'theirs', modified_user: 'ines' }))
  edit('a', 'new')
  await hear('undo', 'theirs', block('a', { value: 'old' }))
  await pass()
  await requests[2]!.answer()
  await hear('updated', 'mine', block('a', { value: 'old', modified_user: 'me' }))
  await pass()
  expect([valueOf('a'), sentIn(requests[3])]).toEqual(['new', 'a=new'])
})

test('nor does a late write bring back a block whose removal was saved', async () => {
  const { blocks, edit, hear, requests } = setUp()
  edit('a', 'old')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer()
  blocks.put([{ ...blocks.records.get('a')!, is_removed: true }])
  blocks.remove(['a'])
  await hear('updated', 'mine', block('a', { value: 'old', modified_user: 'me' }))
  await pass()
  expect([blocks.records.has('a'), requests[2]?.body]).toMatchObject([
    false,
    [{ _meta: { guid: 'a' }, is_removed: true }],
  ])
})

test.each([
  ['has only taken it in', {}, undefined],
  ['has set the same since', { value: hashOf(JSON.stringify('mine')) }, 'mine'],
])('an edit is undone before its write has an answer, and a colleague %s', async (_, fields, then) => {
  const { drafts, edit, hear, requests, told, valueOf } = setUp()
  edit('a', 'mine')
  await pass()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  await requests[0]!.fail(new NoAnswerError())
  edit('a', undefined)
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  await hear('updated', 'theirs', block('a', { value: 'mine', note: 'theirs', modified_user: 'ines' }))
  await pass()
  expect([valueOf('a'), requests[1]!.body[0]]).toMatchObject([then, { value: then, note: 'theirs' }])
})

test('an undone text stays undone where its write was carried out without an answer, and a colleague takes it in', async () => {
  const editor = setUp()
  const { drafts, edit, hear, requests, told, undo, valueOf } = editor
  // It is the same as an earlier one.
  for (const [at, value] of ['undone', 'mine', 'undone'].entries()) {
    edit('a', value)
    await pass()
    drafts.toldEdits.hear({ websocket_id: 'mine', message: told[at]!.message })
    if (at < 2) await requests[at]!.answer()
    else await requests[at]!.fail(new NoAnswerError())
  }
  undo.undoRecent()
  await readRows(editor, block('a', { value: 'undone', modified_user: 'me' }))
  const fields = { label: hashOf(JSON.stringify('theirs')) }
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  await hear('updated', 'theirs', { ...THEIRS, value: 'undone' })
  await pass()
  expect([valueOf('a'), sentIn(requests.at(-1))]).toEqual(['mine', 'a=mine'])
})

/** The write of an edit gets no answer. */
async function giveUpMine(): Promise<Editor> {
  const editor = setUp()
  editor.edit('a', 'mine')
  await pass()
  await editor.requests[0]!.fail(new NoAnswerError())
  return editor
}

test('nor does such a write bring back a block that was removed since', async () => {
  const editor = await giveUpMine()
  const { blocks, drafts, requests, undo } = editor
  undo.undoRecent()
  drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
  await readRows(editor, block('a', { value: 'mine', modified_user: 'me' }))
  await pass()
  expect([blocks.records.get('a'), requests[1]!.body[0]]).toMatchObject([{ is_removed: true }, { is_removed: true }])
})

test.each<[why: string, prepare: () => Promise<Editor>, happens: (editor: Editor) => unknown]>([
  [
    'its write was carried out late',
    giveUpMine,
    ({ hear }) => hear('updated', 'mine', block('a', { value: 'mine', modified_user: 'me' })),
  ],
  ['a colleague is about to write it back', replaceUnheard, () => {}],
])('an undo that the cluster refuses is tried again where it has the text, or will: %s', async (_, ...steps) => {
  const [prepare, happens] = steps
  const editor = await prepare()
  const { drafts, requests, undo } = editor
  undo.undoRecent()
  await pass()
  await happens(editor)
  await requests[1]!.fail(refusal('a'))
  void drafts.retryHeldWrites()
  await pass()
  expect(sentIn(requests[2])).toBe('a=undefined')
})

const BY_ME = { modified_user: 'me' }
test.each([
  ['an undoing that was given up', undefined, 'new', {}, 'new'],
  ['an edit that was given up, and undone since', 'old', undefined, BY_ME, undefined],
  ["a colleague's return to the same", 'old', 'new', { modified_user: 'ines' }, 'old'],
  ["a colleague's return to the same, saved since", 'old', 'new', {}, 'old'],
])('what the cluster has after a lost connection: %s', async (_, givenUp, newest, by, then) => {
  const { drafts, edit, hub, journal, notices, readAgain, requests, valueOf } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', givenUp)
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  edit('a', newest)
  await pass()
  await requests[1]!.answer()
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  const rows = [{ ...block('a', { value: givenUp, ...by }) }, { ...block('b') }, { ...block('c') }]
  void readAgain(drafts.readBetweenWrites(async () => rows))
  await pass(2 * PAUSE)
  expect([valueOf('a'), notices]).toEqual([then, []])
  const writes = requests.slice(2).filter(({ path }) => path === 'blueprintactions/bulkunsaved')
  expect(writes.map(sentIn)).toEqual(then === newest ? [`a=${newest}`] : [])
})

test.each<[what: string, ids: [left?: string, joined?: string], then: unknown, isTold: boolean, isLeaving?: boolean]>([
  ['a colleague does', [], 'theirs', false],
  ['a late write does whose window is gone', ['theirs'], 'theirs', true],
  ['a late write does, and its window writes over it', ['theirs'], 'mine', false],
  ['a colleague does who has come back', ['theirs', 'theirs'], 'theirs', false],
  ['a late write does, of a blueprint that is left', ['theirs'], 'theirs', false, true],
])(
  'who loses an edit hears of it where nobody else can tell: %s',
  async (_, [left, joined], then, isTold, isLeaving) => {
    const { drafts, edit, hear, notices, requests } = setUp()
    edit('a', 'mine')
    await pass()
    await requests[0]!.answer()
    if (left) drafts.broadcastLeft({ websocket_id: left })
    if (joined) drafts.broadcastJoined({ websocket_id: joined })
    await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
    await hear('updated', 'theirs again', block('a', { value: then, modified_user: 'ines' }))
    if (isLeaving) drafts.dispose()
    await pass(10_000)
    expect(notices.filter((text) => text.includes('“mine”'))).toHaveLength(isTold ? 1 : 0)
  },
)

test.each<[what: string, theirs: Partial<ActionRecord>, since: Partial<ActionRecord> | null, lost: string[]]>([
  ['of a text of their own', { value: 'theirs', note: 'newest' }, null, ['mine']],
  ['not of one that a colleague wrote', { value: 'mine', note: 'newest' }, null, []],
  ['not of what they have reset since', { value: 'theirs', note: 'hers' }, {}, []],
  [
    'not of what was there again since',
    { value: 'theirs', note: 'hers' },
    { value: 'mine', modified_user: 'ines' },
    [],
  ],
])('who wrote a block with the edits of several hears what a late write replaces: %s', async (...row) => {
  const [, theirs, since, lost] = row
  const { drafts, edit, hear, notices, requests } = setUp()
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { note: 'hers', modified_user: 'ines' }))
  await pass()
  await requests[0]!.answer()
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  await hear('updated', 'theirs', block('a', { ...theirs, modified_user: 'ines' }))
  if (since) {
    await hear(
      since.modified_user ? 'updated' : 'undo',
      since.modified_user ? 'theirs again' : 'mine',
      block('a', since),
    )
    await hear('updated', 'theirs again', block('a', { ...theirs, modified_user: 'ines' }))
  }
  await pass(10_000)
  expect(notices).toEqual(lost.map((text) => expect.stringMatching(`^ines replaced .* It was: “${text}”$`)))
})

test.each(['sent before', 'made since'])('a change that waits for a block type spares an edit %s', async (when) => {
  const { blocks, edit, hear, requests, types } = setUp()
  let describe = () => {}
  vi.mocked(types.getType).mockReturnValueOnce(new Promise((resolve) => (describe = () => resolve(null))))
  void hear('updated', 'theirs', block('b'))
  if (when === 'sent before') edit('a', 'mine')
  await pass()
  void hear('updated', 'theirs', block('a', { label: 'theirs', modified_user: 'ines' }))
  if (when === 'made since') edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  describe()
  await pass()
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', label: 'theirs' })
  expect(requests[1]?.body).toMatchObject([{ value: 'mine', label: 'theirs' }])
})

test.each([
  ['done since', false, false],
  ['saved since', false, true],
  ['done before, but not written yet', true, false],
])(
  'what a colleague sent before leaving, and the cluster carries out late, takes back nothing %s',
  async (_, isBefore, isSaved) => {
    const { blocks, drafts, edit, hear, notices, requests } = setUp()
    const leave = () => drafts.broadcastLeft({ websocket_id: 'theirs' })
    if (!isBefore) leave()
    edit('a', 'mine')
    if (isBefore) leave()
    await pass()
    await requests[0]!.answer()
    if (isSaved) await hear('updated', 'system', block('a', { value: 'mine' }))
    await pass(20_000)
    await hear('updated', 'theirs', block('a', { label: 'theirs', modified_user: 'ines' }))
    await pass(10_000)
    expect(requests[1]!.body).toMatchObject([{ value: 'mine', label: 'theirs' }])
    expect([blocks.records.get('a'), notices]).toMatchObject([{ value: 'mine', label: 'theirs' }, []])
  },
)

test('nor does it bring back what was reset here since', async () => {
  const { blocks, drafts, hear, requests, valueOf } = setUp()
  blocks.put([block('a', { value: 'reset', modified_user: 'me' })])
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  await hear('undo', 'mine', block('a'))
  await hear('updated', 'theirs', block('a', { value: 'reset', label: 'theirs', modified_user: 'ines' }))
  await pass()
  expect([valueOf('a'), requests[0]!.body[0]!.value]).toEqual([undefined, undefined])
  expect(requests[0]!.body).toMatchObject([{ label: 'theirs' }])
})

test.each([
  ['this window', 'mine', 'before the edit'],
  ['this window', 'mine', 'after it'],
  ['another one of the operator', 'theirs', 'after it'],
])('a reset from %s (%s) that had left for a while %s is no late write', async (_, sender, when) => {
  const { drafts, edit, hear, notices, requests, valueOf } = setUp()
  const leave = () => drafts.broadcastLeft({ websocket_id: sender })
  if (when === 'before the edit') leave()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  if (when === 'after it') leave()
  await hear('undo', sender, block('a'))
  await pass(10_000)
  // Nobody signs a reset: whoever saved the block last would be taken for its author.
  await requests[1]?.answer([savedBy('ines', 'a')])
  expect([valueOf('a'), requests.length]).toEqual([undefined, 1])
  expect(notices.filter((text) => text.includes('replaced'))).toEqual([])
})

test.each([
  ['counts: it was only idle', undefined, 'theirs'],
  ['and of a canvas that was closed is late', true, 'mine'],
])('what a window writes after it has left %s', async (_, isLast, value) => {
  const { drafts, edit, hear, requests, valueOf } = setUp()
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  drafts.broadcastEdited({ websocket_id: 'theirs', message: { blocks: [], isLast } })
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  await pass()
  expect([valueOf('a'), requests.length]).toEqual([value, value === 'mine' ? 2 : 1])
})

type Rows = Awaited<ReturnType<typeof getActions>>
const THEIRS = block('a', { label: 'theirs', modified_user: 'ines' })

test.each<[what: string, happens: (editor: Editor) => Promise<unknown>, value: unknown]>([
  ['heard before they left', ({ hear }) => hear('updated', 'theirs', THEIRS), 'mine'],
  ['found after a lost connection', (editor) => readRows(editor, THEIRS), 'mine'],
  [
    'heard after a lost connection, in which they may have left',
    ({ hear, hub }) => {
      hub.emit('connection:socket:changed', 'mine', 'mine again')
      return hear('updated', 'left unheard', THEIRS)
    },
    'mine',
  ],
  ['a reset that is found after a lost connection', (editor) => readRows(editor, block('a')), undefined],
  ['a newer value', (editor) => readRows(editor, { ...THEIRS, value: 'hers' }), 'hers'],
])('what a colleague wrote before hearing of an edit does not cost it: %s', async (_, happens, value) => {
  const editor = setUp()
  editor.edit('a', 'mine')
  await pass()
  await editor.requests[0]!.answer()
  await happens(editor)
  editor.drafts.broadcastLeft({ websocket_id: 'theirs' })
  await pass()
  expect(editor.valueOf('a')).toBe(value)
  expect(editor.requests.slice(1).map(({ body }) => body)).toMatchObject(
    value === 'mine' ? [[{ value, label: 'theirs' }]] : [],
  )
})
function readRows({ drafts, readAgain }: Editor, a: ActionRecord) {
  return readAgain(drafts.readBetweenWrites(async () => [a, block('b'), block('c')] as unknown as Rows))
}

test('a newer value that is found after a lost connection outlives what was sent before it', async () => {
  const editor = setUp()
  const [ines, tomas] = [{ modified_user: 'ines' }, { modified_user: 'tomas' }]
  await editor.hear('updated', 'of ines', block('a', { note: 'older', ...ines }))
  await readRows(editor, block('a', { note: 'newer', ...ines }))
  editor.edit('a', 1)
  await editor.hear('updated', 'of tomas', block('a', { note: 'older', other: 'his', ...tomas }))
  expect(editor.blocks.records.get('a')).toMatchObject({ value: 1, note: 'newer', other: 'his' })
})

test('a refused block is held with those wired to it, and the others go once more', async () => {
  const { edit, drafts, blocks, requests, marks, valueOf } = setUp()
  blocks.put([block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })])
  for (const guid of ['a', 'b', 'c']) edit(guid, 1)
  await pass()
  await requests[0]!.fail(refusal('b'))
  expect([marks(), sentIn(requests[1])]).toEqual([{ b: 'invalid_pin', a: 'HELD_WITH' }, 'c=1'])
  await requests[1]!.fail(refusal('x'))
  expect([[...drafts.validation.held], requests.length, valueOf('c')]).toEqual([['b', 'a', 'c'], 2, 1])

  // A held block is written with its whole group, and released with it.
  edit('a', 2)
  await pass()
  expect(sentIn(requests[2])).toBe('a=2 b=1')
  await requests[2]!.answer()
  expect([...drafts.validation.held]).toEqual(['c'])
  void drafts.retryHeldWrites()
  await pass(0)
  await requests[3]!.answer()
  expect([sentIn(requests[3]), marks()]).toEqual(['c=1', {}])
})

test('blocks that are refused one after the other for different reasons do not hold an innocent third', async () => {
  const { edit, drafts, requests, marks } = setUp()
  for (const guid of ['a', 'b', 'c']) edit(guid, 1)
  await pass()
  await requests[0]!.fail(refusal('a'))
  const items = [{ guid: 'b', reason: 'dangling_action_guid' }]
  await requests[1]!.fail(Object.assign(new Error(), { error: 'STRICT_VALIDATION_FAILED', items }))
  expect(requests.map(sentIn)).toEqual(['a=1 b=1 c=1', 'b=1 c=1', 'c=1'])
  await requests[2]!.answer()
  expect([marks(), drafts.isPending('c')]).toEqual([{ a: 'invalid_pin', b: 'dangling_action_guid' }, false])
})

test('a wire that was cut here still holds its blocks together while the cluster has it', async () => {
  const { drafts, blocks, requests } = setUp()
  const joined = [block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })]
  blocks.put(joined)
  drafts.updateActions([block('a'), block('b')])
  await pass()
  await requests[0]!.fail(refusal('b'))
  expect([[...drafts.validation.held], requests.length]).toEqual([['b', 'a'], 1])
})

test.each([
  ['after its write was refused', true],
  ['before it was written', false],
])('a block that the cluster no longer accepts is not held once its edit is undone %s', async (_, isRefusedFirst) => {
  const { blocks, edit, drafts, requests, marks, undo } = setUp()
  blocks.put([block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })])
  edit('a', 1)
  edit('b', 1)
  if (isRefusedFirst) {
    await pass()
    await requests.at(-1)!.fail(refusal('b'))
    expect([...drafts.validation.held]).toEqual(['b', 'a'])
  }
  undo.undoRecent()
  await pass()
  if (!isRefusedFirst) await requests.at(-1)!.fail(refusal('b'))
  // The edit of its neighbour goes without it.
  expect(sentIn(requests.at(-1))).toBe('a=1')
  await requests.at(-1)!.answer()
  expect([marks(), drafts.isPending('a'), drafts.isPending('b')]).toEqual([{}, false, false])
})

test('a block that the cluster took but could not store is held', async () => {
  const { edit, requests, marks } = setUp()
  edit('a', 1)
  edit('b', 1)
  await pass()
  await requests[0]!.answer({ failed: { a: 'message=No room' } })
  expect(marks()).toEqual({ a: 'NOT_STORED' })
})

test('a change from elsewhere is shown, unless a change made here is still on its way', async () => {
  const { edit, valueOf, requests, hear } = setUp()
  await hear('updated', 'theirs', block('a', { value: 'theirs' }))
  expect(valueOf('a')).toBe('theirs')
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { value: 'theirs again', modified_user: 'ines' }))
  await pass()
  await hear('removed', 'theirs', block('a'))
  expect(valueOf('a')).toBe('mine')
  await requests[0]!.answer()
  // Which of the two came last isn't known.
  await pass()
  await requests[1]!.answer()
  await hear('updated', 'mine', block('a', { value: 'old echo' }))
  expect(valueOf('a')).toBe('mine')
  await hear('updated', 'mine', block('b', { value: 'from the canvas that was here before' }))
  expect(valueOf('b')).toBe('from the canvas that was here before')
  await hear('undo', 'mine', block('a', { value: 'reset' }))
  expect(valueOf('a')).toBe('reset')
  await hear('removed', 'system', block('a'))
  expect(valueOf('a')).toBeUndefined()
})

test('what a colleague did to a block comes into the edit that waits, and is there when that is undone', async () => {
  const { edit, blocks, undo, requests, hear, valueOf } = setUp()
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { value: 'theirs', label: 'theirs', modified_user: 'ines' }))
  await pass()
  const both = { value: 'mine', label: 'theirs' }
  expect([blocks.records.get('a'), requests[0]!.body[0]]).toMatchObject([both, both])
  await requests[0]!.answer()
  undo.undoRecent()
  expect([valueOf('a'), blocks.records.get('a')!.label]).toEqual(['theirs', 'theirs'])
})

test('a colleague goes on with a field while an edit of another one is on its way: the newest of both stand', async () => {
  const { blocks, edit, requests, hear } = setUp()
  edit('a', 'mine')
  await pass()
  await hear('updated', 'theirs', block('a', { label: 'first' }))
  await requests[0]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'mine', label: 'second' }))
  await pass()
  // The cluster has both already.
  expect([requests.length, blocks.records.get('a')]).toMatchObject([1, { value: 'mine', label: 'second' }])
})

test('what was edited on an old copy is written once the blocks were read, with what others did meanwhile', async () => {
  const { edit, drafts, hub, requests } = setUp()
  hub.emit('connection:state', 'closed')
  edit('a', 'mine')
  await pass(60_000)
  expect([requests.length, await drafts.drain()]).toEqual([0, false])
  hub.emit('connection:state', 'open')
  let answer = (_rows: unknown[]) => {}
  void drafts.readBetweenWrites(() => new Promise<unknown[]>((resolve) => (answer = resolve)))
  await pass(5000)
  expect(requests).toHaveLength(0)
  answer([block('a', { label: 'theirs' }), block('b')])
  await pass()
  expect(requests[0]!.body).toMatchObject([{ value: 'mine', label: 'theirs' }])
})

test('what was reset while there was no connection does not come back with an edit that waits', async () => {
  const { blocks, drafts, edit, hear } = setUp()
  await hear('updated', 'theirs', block('a', { note: 'reset since', modified_user: 'ines' }))
  edit('a', 'mine')
  await drafts.readBetweenWrites(async () => [block('a'), block('b'), block('c')])
  await pass(0)
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine' })
  expect(blocks.records.get('a')).not.toHaveProperty('note')
})

test.each<[how: string, does: (editor: Editor, theirs: ActionRecord) => Promise<unknown>]>([
  ['found after a lost connection', readRows],
  ['heard', ({ hear }, theirs) => hear(theirs.modified_user ? 'updated' : 'undo', 'theirs', theirs)],
])('work of a colleague that an edit takes in is known as theirs, until they reset it: %s', async (_, does) => {
  const editor = setUp()
  const { blocks, drafts, undo } = editor
  const withValue = (value: string) => ({ value, in_pins: [{ in_id: 'x', value }] })
  const saved = block('a', withValue('saved'))
  blocks.put([saved])
  blocks.put([{ ...saved, ...withValue('hers'), modified_user: 'ines' }])
  drafts.updateActionWithData({ ...blocks.records.get('a')!, ...withValue('mine') })
  await does(editor, saved)
  expect([...drafts.othersIn(['a'])]).toEqual([])
  undo.undoRecent()
  expect(blocks.records.get('a')).toMatchObject(withValue('saved'))
  undo.redoRecent()
  await does(editor, { ...saved, label: 'hers', modified_user: 'ines' })
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', label: 'hers' })
  expect([...drafts.othersIn(['a'])]).toEqual([['ines', 1]])
})

test('so is an edit of blocks that the cluster failed to read, once it can', async () => {
  const { edit, drafts, requests } = setUp()
  const failed = drafts.readBetweenWrites(() => Promise.reject(new Error('INTERNAL_ERROR')))
  edit('a', 'mine')
  await expect(failed).rejects.toThrow()
  await pass(30_000)
  expect(requests).toHaveLength(0)
  await drafts.readBetweenWrites(async () => [block('a', { label: 'theirs' })])
  await pass()
  expect(requests[0]?.body).toMatchObject([{ value: 'mine', label: 'theirs' }])
})

test('the repair of a refused edit does not take back what others did to the block unheard', async () => {
  const { blocks, edit, drafts, requests, state, valueOf } = setUp()
  async function read(label: string): Promise<void> {
    void drafts.readBetweenWrites(async () => [block('a', { label })])
    await pass(0)
  }
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  const refused = blocks.records.get('a')!
  state.timelineMode = true
  blocks.put([block('a', { value: 'past' })])
  await read('theirs')
  blocks.put([refused])
  state.timelineMode = false
  await read('theirs')
  expect(valueOf('a')).toBe('refused')
  edit('a', 'repaired')
  await pass()
  expect(requests[1]!.body).toMatchObject([{ value: 'repaired', label: 'theirs' }])
})

test('edits of another user, who has signed in meanwhile, are neither written nor counted as written', async () => {
  const { edit, drafts, requests, user } = setUp()
  edit('a', 1)
  user.username = 'ines'
  expect([await drafts.drain(), requests.length]).toEqual([false, 0])
  user.username = 'me'
  await pass()
  expect(requests.map(sentIn)).toEqual(['a=1'])
})

test("what a colleague's window says in the form of a change is none", async () => {
  const { drafts, valueOf } = setUp()
  const change = { method: 'updated', data: { blueprint_guid: 'bp', ...block('a', { value: 'forged' }) } }
  await drafts.broadcastUnsaved({ websocket_id: 'theirs', message: { ...change, user_guid: 'ines' } })
  expect(valueOf('a')).not.toBe('forged')
  await drafts.broadcastUnsaved({ websocket_id: 'theirs', message: change })
  expect(valueOf('a')).toBe('forged')
})

test('what a colleague does to a refused block comes into the edit that is held', async () => {
  const { edit, drafts, blocks, requests, hear, notices } = setUp()
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  await hear('updated', 'theirs', block('a', { label: 'theirs', modified_user: 'ines' }))
  await hear('updated', 'system', block('a', { label: 'saved' }))
  expect([blocks.records.get('a'), [...drafts.validation.held], notices]).toMatchObject([
    { value: 'refused', label: 'saved' },
    ['a'],
    [],
  ])
  await hear('removed', 'system', block('a'))
  await requests[1]!.answer([savedBy('tomas', 'b'), savedBy('ines', 'a'), savedBy('tomas', 'a')])
  expect([drafts.validation.held.size, drafts.validation.dropped]).toEqual([
    0,
    [{ guid: 'a', name: 'saved', by: 'ines' }],
  ])
  expect(notices).toEqual([expect.stringContaining('ines removed')])
})

test('an edit that is put back after a crash counts as made without having seen what is there', async () => {
  const { blocks, drafts, edit, told } = setUp()
  const seenIn = (at: number) => told[at]!.message as { blocks: { seen: object }[] }
  drafts.updateActions([{ ...blocks.records.get('a')!, value: 'mine' }], { description: 'Put back', isPutBack: true })
  edit('b', 'mine')
  await pass()
  expect(seenIn(0).blocks.map(({ seen }) => Object.values(seen).flat().length)).toEqual([0, 2])
})

test('a text that stands is not told as replaced, though another window says so', async () => {
  const { drafts, edit, notices } = setUp()
  edit('a', 'mine')
  const said = (was: string) => ({ to: 'me', kind: 'overridden', username: 'ines', blocks: [{ guid: 'a', was }] })
  drafts.broadcastReplaced({ message: said('mine') })
  drafts.broadcastReplaced({ message: said('earlier') })
  expect(notices).toEqual([expect.stringContaining('“earlier”')])
})

test('a saved text that goes with a return to a snapshot is told, though another one was tried there meanwhile', async () => {
  const { edit, hear, journal, notices, requests, undo } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', block('a', { value: 'mine' }))
  journal.savePoint.put(block('a', { value: 'mine' }))
  edit('a', 'tried')
  undo.undoRecent()
  await hear('updated', 'system', block('a'))
  await requests.at(-1)!.answer([{ ...savedBy('ines', 'a'), message: 'Back to the snapshot “Before”' }])
  expect(notices).toEqual([expect.stringMatching(/ines went back to a snapshot.* “mine”/)])
})

test('so is one that was done again, though the last edit there was a removal that was undone', async () => {
  const { blocks, drafts, edit, hear, journal, notices, requests, undo } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  undo.undoRecent()
  undo.redoRecent()
  drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
  undo.undoRecent()
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', block('a'))
  await requests[1]?.answer([savedAt(9, 'ines', RETURN, 'a')])
  expect(notices).toEqual([wentBack])
})

test('who has tried something in a block that is gone after a lost connection hears that it is', async () => {
  const { blocks, drafts, edit, notices, requests } = setUp()
  blocks.put([block('a', { label: 'Orders', is_created: true, modified_user: 'me' })])
  for (const value of ['mine', undefined]) edit('a', value)
  const reading = drafts.readBetweenWrites(async () => [block('b'), block('c')])
  await Promise.all([reading, pass()])
  await requests.at(-1)!.answer([])
  expect([blocks.records.has('a'), notices]).toEqual([
    false,
    [expect.stringMatching(/“Orders”.* changed back or removed/)],
  ])
})

test('whose removal the cluster has refused hears that it gives way to a colleague who works on the block', async () => {
  const { blocks, drafts, hear, journal, notices, requests } = setUp()
  journal.savePoint.put(blocks.records.get('a')!)
  drafts.updateActions([{ ...blocks.records.get('a')!, is_removed: true }])
  await pass()
  await requests[0]!.fail(refusal('a'))
  await hear('updated', 'theirs', block('a', { label: 'theirs', modified_user: 'ines' }))
  expect(blocks.records.get('a')!.is_removed).toBeFalsy()
  expect(notices).toEqual([expect.stringContaining('ines works on “theirs”, which you had removed. It stays.')])
})

test.each([
  ['no more when the colleague saves that', false, [/ines works on .* It stays\.$/]],
  ['that an earlier edit was saved along', true, [/ines works on .* It stays\.$/, /ines saved .* worked on too\.$/]],
])('whose removal gives way to a colleague hears so, and %s', async (_, hasEdited, told) => {
  const { blocks, drafts, edit, hear, journal, notices, requests } = setUp()
  journal.savePoint.put(blocks.records.get('a')!)
  if (hasEdited) edit('a', 'mine')
  drafts.updateActions([{ ...blocks.records.get('a')!, is_removed: true }])
  await pass()
  await requests[0]!.answer()
  const theirs = { ...blocks.records.get('a')!, is_removed: false, label: 'theirs' }
  await hear('updated', 'theirs', { ...theirs, modified_user: 'ines' })
  const { modified_user: _user, ...saved } = theirs
  await hear('updated', 'system', saved)
  await requests[1]?.answer([savedBy('ines', 'a')])
  expect(notices).toEqual(told.map((text) => expect.stringMatching(text)))
})

test('who has worked on a draft hears of its reset, also where the cluster took their write without an answer', async () => {
  const { edit, hear, notices, requests } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await hear('updated', 'theirs', block('a', { value: 'mine', label: 'hers', modified_user: 'ines' }))
  await pass()
  await requests[1]!.fail(refusal('a'))
  await hear('undo', 'theirs', block('a'))
  expect(notices).toEqual([expect.stringContaining('ines reset')])
})

test('so does who was refused when they set it again, and a colleague had written it along', async () => {
  const { edit, hear, journal, notices, requests } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  await hear('undo', 'mine', block('a'))
  edit('a', 'mine')
  await pass()
  await requests[1]!.fail(refusal('a'))
  // Written from a canvas that had not heard of the reset.
  await hear('updated', 'theirs', { ...THEIRS, value: 'mine' })
  await hear('undo', 'theirs', block('a'))
  expect(notices).toEqual([expect.stringMatching(/^ines reset .* “mine”$/)])
})

test('an edit keeps a block whose removal was sent without having heard of it, and is found after a lost connection', async () => {
  const { blocks, drafts, edit, hub, requests, valueOf } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  const removed = block('a', { is_removed: true, modified_user: 'ines' })
  const reading = drafts.readBetweenWrites(async () => [removed, block('b'), block('c')])
  await Promise.all([reading, pass(1000)])
  expect([valueOf('a'), blocks.records.get('a')!.is_removed]).toEqual(['mine', undefined])
})

test('what was reset while one typed is no edit of theirs', async () => {
  const { blocks, drafts, hear, notices, requests, said } = setUp()
  blocks.put([block('a', { label: 'ines', modified_user: 'ines' })])
  const begun = blocks.records.get('a')!
  await hear('undo', 'theirs', block('a'))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, value: 'typed' }, { begun })
  await hear('updated', 'his', block('a', { label: 'tomas', modified_user: 'tomas' }))
  await pass()
  await requests[0]!.answer()
  expect([blocks.records.get('a'), notices, said]).toMatchObject([{ label: 'tomas', value: 'typed' }, [], []])
})

test('after an error that is not about the blocks they go again by themselves, at last each wired group alone', async () => {
  const { drafts, blocks, requests, hear } = setUp()
  blocks.put([block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b', { in_pins: [wire('a', 'o', 'i')] })])
  drafts.updateActions(['a', 'b', 'c'].map((guid) => ({ ...blocks.records.get(guid)!, value: 1 })))
  await pass()
  await requests[0]!.fail(new Error('INTERNAL_ERROR'))
  await hear('updated', 'theirs', block('c', { label: 'theirs' }))
  await pass()
  expect(requests[1]!.body.map(({ label, value }) => [label, value])).toEqual([
    [undefined, 1],
    [undefined, 1],
    ['theirs', 1],
  ])
  await requests[1]!.fail(new Error('INTERNAL_ERROR'))
  await pass(1000)
  await requests[2]!.fail(new Error('INTERNAL_ERROR'))
  expect([drafts.validation.unreadable, drafts.validation.held.size]).toEqual([true, 3])
  await pass(5000)
  await requests[3]!.fail(new Error('INTERNAL_ERROR'))
  await requests[4]!.answer()
  expect([requests.slice(3).map(sentIn), [...drafts.validation.held]]).toEqual([
    ['b=1 a=1', 'c=1'],
    ['a', 'b'],
  ])
  await pass(10_000)
  await requests[5]!.answer()
  expect([drafts.validation.unreadable, drafts.validation.held.size]).toEqual([false, 0])
})

test('who may not edit any more hears so until the right is back', async () => {
  const { edit, drafts, requests } = setUp()
  edit('a', 'mine')
  for (const at of [0, 1, 2]) {
    await pass(1000)
    await requests[at]!.fail(new Error('INSUFFICIENT_PERMISSIONS'))
  }
  expect([drafts.validation.isForbidden, requests.length]).toEqual([true, 3])
  await pass(5000)
  await requests[3]!.answer()
  expect([drafts.validation.isForbidden, drafts.validation.held.size]).toEqual([false, 0])
})

test('a held block is put back also when the broadcast of that is faster than the answer, but not over an edit', async () => {
  const { edit, drafts, requests, hear, valueOf } = setUp()
  for (const guid of ['a', 'b']) edit(guid, 'refused')
  await pass()
  await requests[0]!.fail(refusal('a', 'b'))
  void drafts.resetHeldBlocks()
  await hear('undo', 'mine', block('a', { value: 'stored' }))
  await requests[1]!.answer(block('a', { value: 'stored' }))
  edit('b', 'newer')
  await requests[2]!.answer(block('b', { value: 'stored' }))
  expect([valueOf('a'), valueOf('b'), [...drafts.validation.held]]).toEqual(['stored', 'newer', ['b']])
})

test('whoever gives up a refused text has lost it to nobody, though a colleague has written there since', async () => {
  const { edit, drafts, hear, notices, requests, said, valueOf } = setUp()
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  const fields = { value: hashOf('"theirs"') }
  drafts.broadcastEdited({ websocket_id: 'theirs', message: { username: 'ines', blocks: [{ guid: 'a', fields }] } })
  const theirs = block('a', { value: 'theirs', modified_user: 'ines' })
  await hear('updated', 'theirs', theirs)
  void drafts.resetHeldBlocks()
  await requests[1]!.answer(theirs)
  await pass(20_000)
  expect([valueOf('a'), notices, said]).toEqual(['theirs', [], []])
})

test('a refused edit gives way to a snapshot from here, also where the cluster had nothing to change', async () => {
  const { edit, hub, requests, valueOf } = setUp()
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  hub.emit('bp:restore:started')
  hub.emit('bp:restore:ended', [])
  await requests[1]!.answer(block('a', { value: 'stored' }))
  expect(valueOf('a')).toBe('stored')
})

test('unsaved work that a restored snapshot replaces is told once, but not after a save or restore from here', async () => {
  const { edit, drafts, blocks, requests, hear, hub, notices, valueOf } = setUp()
  const names = ['a', 'b', 'c']
  blocks.put([block('gone')])
  drafts.updateActionWithData(block('gone', { is_removed: true }))
  const restored = names.map((guid) => block(guid, { value: 'restored' }))
  async function change(value = 'mine'): Promise<void> {
    for (const guid of names) edit(guid, value)
    await pass()
    await requests.at(-1)!.answer()
  }
  await change()
  await hear('updated', 'system', ...names.map((guid) => block(guid, { value: 'mine', blueprint_title: 'Orders' })))
  await hear('removed', 'system', block('gone'))
  await change('mine again')
  await hear('updated', 'system', block('x'), ...restored)
  await requests.at(-1)!.answer([savedBy('ines', ...names)])
  await change()
  hub.emit('bp:restore:started')
  await hear('updated', 'system', ...restored)
  expect([valueOf('a'), blocks.records.get('a')!.modified_user]).toEqual(['restored', undefined])
  expect(notices).toEqual([expect.stringMatching(/^ines went back .* and 2 more, .* are gone unless/)])

  // Soon after it has ended, or at once if it was refused, others count again.
  for (const isRestored of [true, false]) {
    hub.emit('bp:restore:started')
    hub.emit('bp:restore:ended', isRestored ? [] : null)
    await change(`newest ${isRestored}`)
    await pass(isRestored ? 500 : 0)
    await hear('updated', 'system', ...restored)
    await requests.at(-1)!.answer([savedBy('tomas', ...names)])
  }
  expect(notices.slice(1)).toEqual([
    expect.stringMatching(/^tomas went back/),
    expect.stringMatching(/^tomas went back/),
  ])

  // In the same second the operator had saved it.
  await change()
  await hear('updated', 'system', ...names.map((guid) => block(guid, { value: 'mine' })))
  await hear('updated', 'system', ...restored)
  const saves = ['me', 'ines'].map((user) => ({ _meta: { created: 7 }, ...savedBy(user, ...names) }))
  await requests.at(-1)!.answer(saves)
  expect(notices.at(-1)).toMatch(/^ines went back .* “mine”/)
})

/** A save of these blocks, at this second. */
const savedAt = (created: number, username: string, message: string, ...guids: string[]) => ({
  ...savedBy(username, ...guids),
  _meta: { created },
  message,
})
const RETURN = 'Back to the snapshot "Friday"'
const names = ['a', 'b', 'c']
const wentBack = expect.stringMatching(/^ines went back .* “mine”$/)

test.each<[string, object[], unknown[]]>([
  ['a colleague went back to a snapshot', [savedAt(9, 'ines', RETURN, ...names)], [wentBack, wentBack]],
  [
    'the same, and others have saved the blocks since',
    [savedAt(10, 'tomas', '', ...names), savedAt(9, 'ines', RETURN, ...names)],
    [wentBack, wentBack],
  ],
  [
    'colleagues have edited and removed them, long after a return',
    [savedAt(9, 'ines', '', ...names), savedAt(4, 'ines', RETURN, ...names)],
    [],
  ],
])('saved work that is missing after a lost connection: %s', async (_, saves, told) => {
  const { drafts, edit, hear, hub, journal, notices, requests } = setUp()
  for (const guid of names) edit(guid, 'mine')
  await pass()
  await requests[0]!.answer()
  const saved = names.map((guid) => block(guid, { _meta: { guid, updated: 5 }, value: 'mine' }))
  for (const one of saved) journal.savePoint.put(one)
  await hear('updated', 'system', ...saved)
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  await hear('updated', 'system', block('a'))
  const draft = { ...saved[2]!, unsaved: block('c', { value: 'hers', modified_user: 'ines' }) }
  for (const _time of ['first', 'again']) await drafts.readBetweenWrites(async () => [block('a'), draft])
  expect(requests).toHaveLength(3)
  for (const request of requests.slice(1)) await request.answer(saves)
  expect(notices).toEqual(told)
})

test('who had no connection while others went back to a snapshot hears at once which unsaved text is gone', async () => {
  const { blocks, drafts, edit, journal, notices, requests } = setUp()
  const _meta = { guid: 'a', updated: 5 }
  journal.savePoint.put(block('a', { _meta, value: 'saved' }))
  blocks.put([block('a', { _meta, value: 'saved' })])
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  // A write of the older text, which might come late.
  const fields = { value: hashOf(JSON.stringify('old')) }
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  await drafts.readBetweenWrites(async () => [block('a', { value: 'old' }), block('b'), block('c')])
  await requests.at(-1)!.answer([savedAt(9, 'ines', RETURN, 'a')])
  expect(notices).toEqual([wentBack])
})

test.each([
  ['', {}],
  [', also after taking a wire off', { out_pins: [wire('b', 'o', 'i')] }],
])('who has a colleague go back to a snapshot that lacks a new block hears of the return%s', async (_, wires) => {
  const { drafts, hear, journal, notices, requests } = setUp()
  const saved = block('a', { value: 'mine', ...wires })
  drafts.updateActionWithData(saved)
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', saved)
  if ('out_pins' in wires) {
    journal.savePoint.put(saved)
    drafts.updateActionWithData(block('a', { value: 'mine' }))
    await pass()
    await requests[1]!.answer()
  }
  await hear('removed', 'system', block('a'))
  await requests.at(-1)!.answer([savedAt(9, 'ines', RETURN, 'a')])
  expect(notices).toEqual([expect.stringMatching(/^ines went back/)])
})

test.each([
  ['with a connection', false],
  ['and without one', true],
])('who has drawn a wire to a block that a colleague removes hears also when it is gone: %s', async (_, isAway) => {
  const { blocks, drafts, hear, journal, notices, requests } = setUp()
  const [out, into] = [{ out_pins: [wire('b', 'o', 'i')] }, { in_pins: [wire('a', 'o', 'i')] }]
  for (const guid of ['a', 'b']) journal.savePoint.put(block(guid))
  drafts.updateActions([block('a', out), block('b', into)])
  await pass()
  await requests[0]!.answer()
  async function save(guid: string): Promise<void> {
    if (!isAway) return hear('removed', 'system', block(guid))
    await drafts.readBetweenWrites(async () => [...blocks.records.values()].filter(({ _meta }) => _meta.guid !== guid))
    if (requests.length > 1) await requests.pop()!.answer([savedBy('ines', guid)])
    blocks.remove([guid])
  }
  const by = { modified_user: 'ines' }
  await hear('updated', 'theirs', block('a', by), block('b', { ...by, is_removed: true }))
  await save('b')
  // Of this one the removal of its neighbour has taken the wire.
  await hear('updated', 'theirs', block('a', { ...by, is_removed: true }))
  await save('a')
  expect(notices).toEqual([
    expect.stringMatching(/An edit keeps it\.$/),
    expect.stringMatching(/^ines .* worked on\.$/),
  ])
  expect(drafts.validation.dropped.map(({ guid }) => guid)).toEqual(['b'])
})

test('who has a refused edit in a new block hears by whom that was reset', async () => {
  const { edit, hear, notices, requests } = setUp()
  await hear('created', 'theirs', block('new', { is_created: true, modified_user: 'ines' }))
  edit('new', 'refused')
  await pass()
  await requests[0]!.fail(refusal('new'))
  await hear('removed', 'theirs', block('new'))
  expect(notices).toEqual([expect.stringMatching(/^ines reset/)])
})

test('whose draft a return to a snapshot has saved, since it held that, hears so', async () => {
  const { drafts, hear, hub, notices, said } = setUp()
  const [held, other] = [{ value: 'held' }, { value: 'not held' }]
  const by = { modified_user: 'ines' }
  await hear('updated', 'theirs', block('a', { ...held, ...by }), block('b', { ...other, ...by }))
  hub.emit('bp:restore:started')
  await hear('updated', 'system', block('a', held), block('b', held))
  // She saves this one herself a moment before, and goes on with it.
  await hear('updated', 'theirs', block('c', { ...held, ...by }))
  await hear('updated', 'system', block('c', held))
  await hear('updated', 'theirs', block('c', { ...other, ...by }))
  await hear('updated', 'system', block('c', held))
  hub.emit('bp:restore:ended', ['a', 'b', 'c'])
  await pass(1000)
  const message = { to: 'ines', kind: 'saved', blocks: [{ guid: 'a' }] }
  expect([said, notices]).toMatchObject([[{ message }], []])
  drafts.broadcastReplaced({ message: { ...message, to: 'me', username: 'tomas' } })
  expect(notices).toEqual([expect.stringMatching(/^tomas saved “value_default”/)])
})

test.each([
  ['what was edited since', true],
  ['what that had left alone', false],
])("a colleague's return to a snapshot right after one's own is told where it takes %s", async (_, isSince) => {
  const { edit, hear, hub, notices, requests } = setUp()
  async function write(): Promise<void> {
    edit('a', 'mine')
    await pass()
    await requests[0]!.answer()
  }
  if (!isSince) await write()
  hub.emit('bp:restore:started')
  hub.emit('bp:restore:ended', [isSince ? 'a' : 'b'])
  if (isSince) await write()
  await hear('updated', 'system', block('a'))
  await requests[1]?.answer([savedAt(9, 'ines', RETURN, 'a')])
  expect(notices).toEqual([wentBack])
})

test("an edit that was made and refused since one's own return to a snapshot began does not give way to it", async () => {
  const { drafts, edit, hear, hub, requests, valueOf } = setUp()
  hub.emit('bp:restore:started')
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  await hear('updated', 'system', block('a', { value: 'restored' }))
  // Nor is the cluster asked to reset it.
  expect([valueOf('a'), drafts.isPending('a'), requests.length]).toEqual(['refused', true, 1])
})

test('who has saved a text hears that a return to a snapshot lacks it, also after they have saved more', async () => {
  const { blocks, drafts, hear, notices, requests } = setUp()
  for (const fields of [{ value: 'mine' }, { position: [64, 64] as const }]) {
    drafts.updateActionWithData({ ...blocks.records.get('a')!, ...fields })
    await pass()
    await requests.at(-1)!.answer()
    const { modified_user: _, ...saved } = blocks.records.get('a')!
    await hear('updated', 'system', saved)
  }
  await hear('updated', 'system', block('a'))
  await requests.at(-1)!.answer([savedBy('ines', 'a')])
  expect(notices).toEqual([expect.stringMatching(/^ines went back .* “mine”$/)])
})

test.each<[what: string, isSaved: boolean, method: string, sender: string, told: RegExp]>([
  ['saved, and a return to a snapshot', true, 'updated', 'system', /^ines went back .* “mine”$/],
  ['unsaved, and a return to a snapshot', false, 'updated', 'system', /^ines went back .* “mine”$/],
  ['unsaved, and a reset', false, 'undo', 'theirs', /^ines reset .* last edit there stays.* “mine”$/],
])('a refused move stays, and who has set a text there hears that it is gone: %s', async (...row) => {
  const [, isSaved, method, sender, told] = row
  const { blocks, drafts, edit, hear, notices, requests } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  if (isSaved) await hear('updated', 'system', block('a', { value: 'mine' }))
  else await hear('updated', 'theirs', block('a', { value: 'mine', label: 'hers', modified_user: 'ines' }))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, position: [64, 64] })
  await pass()
  await requests.at(-1)!.fail(refusal('a'))
  await hear(method, sender, block('a'))
  if (sender === 'system') await requests.at(-1)!.answer([savedBy('ines', 'a')])
  expect(notices).toEqual([expect.stringMatching(told)])
  expect([blocks.records.get('a')!.position, [...drafts.validation.held]]).toEqual([[64, 64], ['a']])
})

test.each([
  ['was reset', {}, [expect.stringMatching(/no connection .* changed back .* “mine”$/)]],
  ['is in the draft of a colleague who types over it', { value: 'hers', modified_user: 'ines' }, []],
  ['stands', { value: 'mine', modified_user: 'me' }, []],
])('who has edited a block without a connection hears what became of an earlier text there: it %s', async (...row) => {
  const [, fields, told] = row
  const { blocks, drafts, edit, hub, journal, notices, requests } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  hub.emit('connection:state', 'closed')
  drafts.updateActionWithData({ ...blocks.records.get('a')!, position: [64, 64] })
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  hub.emit('connection:state', 'open')
  void drafts.readBetweenWrites(async () => [block('a', fields), block('b'), block('c')])
  await pass()
  for (const { answer } of requests.slice(1)) await answer([])
  await pass(20_000)
  expect([blocks.records.get('a')!.position, notices]).toEqual([[64, 64], told])
})

test.each([
  ['a colleague has typed over it and saved that', 'hers', '', []],
  ['a colleague went back to a snapshot', undefined, RETURN, [wentBack]],
])('what became of a saved text where an edit without a connection waits: %s', async (_, value, message, told) => {
  const { blocks, drafts, hub, journal, notices, requests, edit } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  const saved = block('a', { _meta: { guid: 'a', updated: 5 }, value: 'mine' })
  journal.savePoint.put(saved)
  blocks.put([saved])
  hub.emit('connection:state', 'closed')
  drafts.updateActionWithData({ ...saved, position: [64, 64] })
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  hub.emit('connection:state', 'open')
  void drafts.readBetweenWrites(async () => [block('a', { value }), block('b'), block('c')])
  await pass()
  for (const { answer } of requests.slice(1)) await answer([savedAt(9, 'ines', message, 'a')])
  expect([blocks.records.get('a')!.position, notices]).toEqual([[64, 64], told])
})

test('a save right after a layout, which the cluster writes itself, is no return to a snapshot', async () => {
  const { blocks, edit, hear, notices, requests } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  const placed = { value: 'mine', position: [700, 500] as const }
  blocks.put([block('a', { ...placed, modified_user: 'me' })])
  await hear('updated', 'system', block('a', placed))
  // Nor is the cluster asked who did it.
  expect([notices, requests.length]).toEqual([[], 1])
})

test("work that an agent had built on and gives back is the operator's alone", async () => {
  const { drafts, hear } = setUp()
  const by = (modified_user: string) => block('a', { value: 'hers', modified_user })
  await hear('updated', 'theirs', by('ines'))
  await hear('updated', 'system', by('me - AI'))
  await hear('updated', 'system', by('me'))
  expect([...drafts.othersIn(['a'])]).toEqual([['ines', 1]])
})

test.each([
  ['goes along', { value: 'mine', label: 'theirs' }],
  ['was replaced', { value: 'theirs' }],
])(
  'who has worked on a block hears that a colleague saved it, whatever became of that work: it %s',
  async (_, fields) => {
    const { drafts, edit, hear, notices, requests } = setUp()
    edit('a', 'mine')
    await pass()
    await requests[0]!.answer()
    await hear('updated', 'theirs', block('a', { ...fields, modified_user: 'ines' }))
    expect([...drafts.othersIn(['a'])]).toEqual([['ines', 1]])
    await hear('updated', 'system', block('a', fields))
    // Going back to a snapshot with the draft saves it, too.
    await requests.at(-1)!.answer([savedBy('tomas', 'a')])
    expect([drafts.othersIn(['a']).size, notices]).toEqual([
      0,
      [expect.stringMatching(/^tomas saved “.*”, which you had worked on too\.$/)],
    ])
  },
)

test('the operator hears of others once in five minutes, never of the cluster or another blueprint', async () => {
  const { blocks, hear, notices } = setUp()
  const by = (modified_user: string) => block('a', { modified_user })
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  await hear('created', 'theirs', { ...block('x'), blueprint_guid: 'other' })
  await hear('updated', 'system', by('nobody'))
  expect([blocks.records.has('x'), notices]).toEqual([false, []])
  await hear('updated', 'theirs', by('ines'))
  await pass(299_000)
  await hear('updated', 'theirs', by('otto'))
  await pass(2000)
  await hear('updated', 'theirs', by('mo'))
  expect(notices.map((notice) => /by (\w+)/.exec(notice)?.[1])).toEqual(['ines', 'mo'])
})

test('an edit that was written while a change from elsewhere waited for its block type is the newer one', async () => {
  const { edit, hear, types, requests, valueOf } = setUp()
  let know = () => {}
  vi.mocked(types.getType).mockReturnValue(new Promise((resolve) => (know = () => resolve(null))))
  const heard = hear('updated', 'theirs', block('a', { value: 'theirs' }))
  await pass(0)
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  know()
  await heard
  expect(valueOf('a')).toBe('mine')
})

test.each([
  ['written', true],
  ['made', false],
])('an edit that is %s while a change waits behind an unknown block type takes that in', async (_, isWritten) => {
  const { edit, hear, blocks, requests, types } = setUp()
  if (isWritten) edit('a', 'mine')
  await pass()
  let know = () => {}
  vi.mocked(types.getType).mockReturnValueOnce(new Promise((resolve) => (know = () => resolve(null))))
  const unknown = block('b', { type: 'unknown', modified_user: 'ines' })
  const changed = block('a', { note: 'theirs', modified_user: 'ines' })
  for (const list of isWritten ? [[unknown], [changed]] : [[unknown, changed]]) void hear('updated', 'theirs', ...list)
  await pass(0)
  if (isWritten) await requests[0]!.answer()
  else edit('a', 'mine')
  know()
  await pass()
  const both = { value: 'mine', note: 'theirs' }
  expect([blocks.records.get('a'), requests.at(-1)!.body[0]]).toMatchObject([both, both])
})

test('a block type that has changed is read again', async () => {
  const { drafts, types } = setUp()
  const getType = vi.mocked(types.getType)
  const data = { ...block('a', { type: 'component_x' }), blueprint_guid: 'bp' }
  const message = { method: 'component-updated', component_type: 'component_x', component_update_hash: 'new', data }
  await drafts.broadcastUnsaved({ websocket_id: 'system', message })
  expect(getType.mock.calls).toEqual([['component_x', 'new']])
})

test('reading the blocks again takes what was missed and keeps what was done here since the question', async () => {
  const { readAgain, blocks, edit, valueOf, requests } = setUp()
  blocks.put([block('gone')])
  const reading = readAgain()
  edit('a', 'while reading')
  await pass()
  await requests[1]!.answer()
  const rows = [block('a', { value: 'old' }), block('b', { value: 'missed' }), { _meta: { guid: 'x' } }, null]
  await requests[0]!.answer(rows)
  await reading
  expect([valueOf('a'), valueOf('b'), [...blocks.records.keys()]]).toEqual(['while reading', 'missed', ['a', 'b']])
})

test('who may not edit changes nothing', async () => {
  const { edit, drafts, valueOf, requests } = setUp(() => false)
  expect(edit('a', 1)).toBe(false)
  expect(await drafts.storeAction(block('new'))).toBeUndefined()
  await pass(1000)
  expect([valueOf('a'), requests.length]).toEqual([undefined, 0])
})

test('a new block is shown as the cluster answered it, without the _meta that it was copied from', async () => {
  const { drafts, blocks, requests } = setUp()
  const made = drafts.storeAction({ ...block('old'), position: undefined, group: 'custom', searchvalue: 'x' })
  await pass(0)
  const sent = { position: [50_000, 50_000], default_value: 'x', blueprint_guid: 'bp', active: false }
  expect(requests[0]!.body).toMatchObject(sent)
  expect(Object.keys(requests[0]!.body)).not.toContain('_meta')
  const unsaved = { type: 'value_default', is_created: true }
  await requests[0]!.answer({ _meta: { guid: 'new' }, type: 'value_default', unsaved })
  expect(await made).toBe(blocks.records.get('new'))
  expect(blocks.records.get('new')).toMatchObject({ is_created: true, in_pins: [] })
})

test('the cluster hears how large a block is while nobody has selected it, also of a new one', async () => {
  const { drafts, edit, requests, selection, shapes, types } = setUp()
  const in_pins = [
    { id: 'a', type: 'a', hide_unused: true },
    { id: 'b', type: 'b' },
  ]
  Object.assign(types.types, { value_default: type([], [], { in_pins }) })
  const { width, height } = shapes.of('a')
  selection.select(['a'])
  edit('a', 1)
  await pass()
  void drafts.storeAction({ type: 'value_default' })
  await pass(0)
  expect(shapes.of('a').height).toBeGreaterThan(height)
  const size = { placeholder_width: Math.round(width), placeholder_height: Math.round(height) }
  expect(requests.map(({ body }) => body)).toMatchObject([[size], size])
})

test('a block whose creation got no answer is looked for before it is made again', async () => {
  const { drafts, requests } = setUp()
  const stored = (guid: string) => block(guid, { is_created: true, modified_user: 'me', position: [32, 64] })
  const made = drafts.storeAction({ type: 'value_default', position: [32, 64] })
  await pass(0)
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  expect(requests[1]!.path).toBe('blueprintactions/search')
  await requests[1]!.answer([stored('a'), { ...stored('other'), position: [0, 0] }, stored('new')])
  expect([(await made)?._meta.guid, requests.length]).toEqual(['new', 2])
})

test('a creation that is carried out after it was asked for again leaves no second block', async () => {
  const { drafts, blocks, hear, requests } = setUp()
  const made = (guid: string) => block(guid, { is_created: true, modified_user: 'me', position: [32, 64] })
  const ask = async () => {
    const asked = drafts.storeAction({ type: 'value_default', position: [32, 64] })
    await pass(0)
    return asked
  }
  const first = ask()
  await pass(0)
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer([])
  await requests[2]!.answer(made('new'))
  await first
  // One more of the same, on purpose.
  const second = ask()
  await pass(0)
  await hear('created', 'mine', made('other'))
  await requests[3]!.answer(made('other'))
  await second
  await hear('created', 'mine', made('late'))
  await pass()
  expect(requests.slice(4).map(({ body }) => body)).toMatchObject([[{ _meta: { guid: 'late' }, is_removed: true }]])
  await hear('created', 'mine', made('not asked for here'))
  const standing = [...blocks.records.values()].filter(({ is_removed }) => !is_removed)
  expect(standing.map(({ _meta }) => _meta.guid).slice(3)).toEqual(['new', 'other', 'not asked for here'])
})

test('of two that come of one request, the one stays with which the operator has gone on', async () => {
  const { drafts, blocks, edit, hear, requests, undo } = setUp()
  const made = (guid: string) => block(guid, { is_created: true, modified_user: 'me', position: [32, 64] })
  const asked = drafts.storeAction({ type: 'value_default', position: [32, 64] })
  await pass(0)
  await requests[0]!.fail(new NoAnswerError())
  await pass()
  await requests[1]!.answer([])
  await hear('created', 'mine', made('late'))
  edit('late', 'typed')
  await hear('created', 'mine', made('new'))
  await requests[2]!.answer(made('new'))
  expect((await asked)?.value).toBe('typed')
  expect([blocks.records.get('new')!.is_removed, blocks.records.get('late')!.is_removed]).toEqual([true, undefined])
  undo.undoRecent()
  expect(blocks.records.get('late')!.is_removed).toBe(true)
})

test('a refused block is told in words, what the cluster says as text', async () => {
  const { drafts, requests, notices } = setUp()
  const made = drafts.storeAction({ type: 'value_default' }).catch((error: Error) => error.message)
  await pass(0)
  const validation_errors = [{ code: 'missing_selector', path: '<img>' }]
  await requests[0]!.fail(Object.assign(refusal(), { items: undefined, validation_errors }))
  expect([await made, notices]).toEqual([
    'VALIDATION_FAILED',
    ['<strong>The block could not be added</strong><br />This block still needs its &lt;img&gt; picked.'],
  ])
})

test('the blueprint is switched on with the blocks that start it, then saved; a refusal changes nothing', async () => {
  const { drafts, blocks, state, requests, notices } = setUp()
  const save = vi.fn()
  drafts.onSwitched(save)
  state.buttonActivationEvents = ['starts']
  blocks.put([block('a', { type: 'starts' })])
  void drafts.activate()
  await requests[0]!.fail(new Error('INSUFFICIENT_PERMISSIONS'))
  expect([state.blueprint?.active, notices.length]).toEqual([undefined, 1])

  void drafts.activate()
  await requests[1]!.fail(new NoAnswerError())
  // The first request may have done it, or not.
  await requests[2]!.answer()
  const areActive = ['a', 'b'].map((guid) => blocks.records.get(guid)!.active)
  expect([state.blueprint?.active, areActive]).toEqual([true, [true, undefined]])
  await pass(300)
  expect([save.mock.calls.length, notices.at(-1)]).toEqual([1, 'Activated'])
})

test("the blueprint's summary is written when it is another, and again when that failed", async () => {
  const { drafts, blocks, state, requests } = setUp()
  await drafts.updateBlueprint()
  expect(requests).toHaveLength(0)
  const fields = (...names: string[]) => names.map((field) => ({ field, type: 'value' }))
  const page = { type: 'uicomponent_page', event: 'shop', bp_fields: fields('z', '') }
  blocks.put([
    block('a', { ...page, storages: ['orders', ''] }),
    block('b', { ...page, bp_fields: fields('B') }),
    block('c', { type: 'on_startup_register_uri_get', event: '/orders' }),
  ])
  const info = { urls: ['shop'], fields: ['B', 'z'], events: ['/orders'], storages: ['orders'] }
  void drafts.updateBlueprint()
  await requests[0]!.fail(new Error('INTERNAL_ERROR'))
  void drafts.updateBlueprint()
  expect(requests[1]!.body).toEqual([{ type: 'set.field', key: 'info', value: info }])
  await requests[1]!.answer({ _meta: { guid: 'bp' }, info })
  expect(state.blueprint).toMatchObject({ info, tags: [] })
  await drafts.updateBlueprint()
  expect(requests).toHaveLength(2)
})

test('undo takes back the last step, but not what a colleague has changed since', async () => {
  const { edit, undo, valueOf, hear, requests, notices } = setUp()
  edit('a', 1)
  edit('a', 2)
  undo.undoRecent()
  expect(valueOf('a')).toBe(1)
  undo.redoRecent()
  expect(valueOf('a')).toBe(2)
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', block('a', { value: 'theirs' }))
  undo.undoRecent()
  expect(valueOf('a')).toBe('theirs')
  expect(notices.at(-1)).toContain('changed since')
})

test.each([
  ['has changed since', false],
  ['has changed and saved since', true],
])('to redo a removal leaves a block that a colleague %s', async (_, isSaved) => {
  const { blocks, drafts, hear, notices, requests, undo } = setUp()
  drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
  undo.undoRecent()
  await pass()
  await requests[0]?.answer()
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  if (isSaved) await hear('updated', 'system', block('a', { value: 'theirs' }))
  undo.redoRecent()
  expect(blocks.records.get('a')!.is_removed).toBeUndefined()
  expect(notices).toEqual([expect.stringContaining('changed since')])
})

test("the removal of a colleague's draft can be redone after their window has signed that again", async () => {
  const { blocks, drafts, hear, notices, requests, undo } = setUp()
  const hers = block('a', { value: 'hers', modified_user: 'ines' })
  await hear('updated', 'theirs', hers)
  drafts.updateActionWithData({ ...hers, is_removed: true })
  await pass()
  await requests[0]!.answer()
  undo.undoRecent()
  await pass()
  await requests[1]!.answer()
  await hear('updated', 'theirs', hers)
  undo.redoRecent()
  expect([blocks.records.get('a')!.is_removed, notices]).toEqual([true, []])
})

test.each([
  ['and leaves the draft to them', 'ines'],
  ['which they have saved', undefined],
])('to undo refused texts gives back what a colleague has written there since, %s', async (_, author) => {
  const { blocks, drafts, edit, hear, notices, requests, undo, valueOf } = setUp()
  // Part of the block is the operator's, and saved.
  const saved = block('a', { label: 'mine' })
  drafts.updateActionWithData(saved)
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', saved)
  for (const value of ['refused', 'refused again']) {
    edit('a', value)
    await pass()
    await requests.at(-1)!.fail(refusal('a'))
  }
  const theirs = { ...saved, value: 'theirs' }
  await hear('updated', 'theirs', { ...theirs, modified_user: 'ines' })
  if (!author) await hear('updated', 'system', theirs)
  expect(valueOf('a')).toBe('refused again')
  undo.undoRecent()
  expect(valueOf('a')).toBe('refused')
  undo.undoRecent()
  await pass()
  expect([valueOf('a'), blocks.records.get('a')!.modified_user]).toEqual(['theirs', author])
  await pass(5000)
  expect([drafts.isPending('a'), requests.length, notices]).toEqual([false, 3, []])
})

const ATTRIBUTE = { key: 'id', value: 'mine' }
test.each<[does: string, mine: Partial<ActionRecord>, theirs: Partial<ActionRecord>]>([
  ['has done the same', { value: 'same' }, { value: 'same' }],
  ['has removed the block too', { is_removed: true }, { is_removed: true }],
  ['has removed the block', { value: 'mine' }, { is_removed: true }],
  ['has drawn the same wire', { out_pins: [wire('b', 'o', 'i')] }, { out_pins: [wire('b', 'o', 'i')] }],
  ['has added to the same list', { attributes: [ATTRIBUTE] }, { attributes: [{ key: 'title', value: 'theirs' }] }],
])('of a refused edit nothing is left once it is undone, where a colleague %s', async (_, mine, theirs) => {
  const { blocks, drafts, hear, notices, requests, undo } = setUp()
  drafts.updateActionWithData({ ...blocks.records.get('a')!, ...mine })
  await pass()
  await requests[0]!.fail(refusal('a'))
  const draft = { ...theirs, modified_user: 'ines' }
  await hear('updated', 'theirs', block('a', draft))
  undo.undoRecent()
  await pass()
  expect(blocks.records.get('a')).toMatchObject(draft)
  // It is nobody else's draft, so nobody else has to hear what becomes of it.
  await hear('undo', 'theirs', block('a'))
  expect([drafts.isPending('a'), requests.length, notices.filter((text) => !text.includes('changed since'))]).toEqual([
    false,
    1,
    [],
  ])
})

test.each<[what: string, isSaved: boolean, happens: (editor: Editor) => unknown]>([
  ['', false, () => {}],
  [
    ', and a colleague has written the removal along',
    false,
    ({ hear }) => hear('updated', 'theirs', { ...THEIRS, is_removed: true }),
  ],
  [
    ', and the removal was saved while there was no connection',
    true,
    ({ drafts }) => drafts.readBetweenWrites(async () => [block('b'), block('c')]),
  ],
])(
  'a block whose removal was undone stays, though the cluster refuses that at first%s',
  async (_, isSaved, happens) => {
    const editor = setUp()
    const { blocks, drafts, journal, requests, undo } = editor
    if (isSaved) journal.savePoint.put(block('a'))
    drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
    await pass()
    await requests[0]!.answer()
    undo.undoRecent()
    await pass()
    await requests[1]!.fail(refusal('a'))
    await happens(editor)
    void drafts.retryHeldWrites()
    await pass()
    expect([requests.length, blocks.records.get('a')!.is_removed]).toEqual([3, undefined])
  },
)

test('a block whose removal is saved in the moment in which that is undone stays as a new one', async () => {
  const { blocks, drafts, hear, journal, requests, undo } = setUp()
  journal.savePoint.put(block('a'))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
  await pass()
  await requests[0]!.answer()
  undo.undoRecent()
  await hear('removed', 'system', block('a'))
  await pass()
  const stateOf = ({ is_removed, is_created, modified_user: by }: ActionRecord) => [is_removed, is_created, by]
  const unsaved = [undefined, true, 'me']
  expect([blocks.records.get('a')!, requests[1]!.body[0]!].map(stateOf)).toEqual([unsaved, unsaved])
})

test('to undo an edit does not bring a block back that a colleague has removed since', async () => {
  const { blocks, edit, hear, notices, requests, undo } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'mine', is_removed: true, modified_user: 'ines' }))
  undo.undoRecent()
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', is_removed: true, modified_user: 'ines' })
  expect(notices.at(-1)).toContain('changed since')
})

test('an edit that came after the end of the session goes once the operator has signed in again', async () => {
  const { drafts, edit, hub, requests } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.fail(new Error('SCOPE_ACCESS_FORBIDDEN'))
  await pass(60_000)
  expect([requests.length, drafts.hasSessionEnded()]).toEqual([1, true])
  hub.emit('user', { username: 'me' })
  await pass()
  expect(requests[1]!.body).toMatchObject([{ value: 'mine' }])
})

test('whoever wrote a text that a pending edit replaces has worked on the draft, too', async () => {
  const { drafts, edit, hear } = setUp()
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { value: 'hers', modified_user: 'ines' }))
  expect([...drafts.othersIn(['a'])]).toEqual([['ines', 1]])
})

test.each([
  ['after', 'hers'],
  ['before', 'hers'],
  ['before', undefined],
])('a removal that comes %s an edit is undone stays (%s)', async (when, value) => {
  const { blocks, edit, hear, journal, notices, requests, undo } = setUp()
  const removed = block('a', { value, modified_user: 'ines', is_removed: true })
  if (value) blocks.put([block('a', { value, modified_user: 'ines' })])
  else journal.savePoint.put(blocks.records.get('a')!)
  edit('a', 'mine')
  if (when === 'before') await hear('updated', 'theirs', removed)
  undo.undoRecent()
  if (when === 'after') await hear('updated', 'theirs', removed)
  await pass()
  const { is_removed, modified_user } = blocks.records.get('a')!
  expect([requests.length, notices, is_removed, modified_user]).toEqual([0, [], true, 'ines'])
})

test('a removal that two have made can be undone by either', async () => {
  const { blocks, drafts, hear, undo } = setUp()
  drafts.updateActionWithData(block('b', { is_removed: true }))
  await hear('updated', 'theirs', block('b', { is_removed: true, modified_user: 'ines' }))
  undo.undoRecent()
  expect(blocks.records.get('b')!.is_removed).toBeFalsy()
})

test('a removal can be done again where others had worked on the block before, but not where they have since', async () => {
  const { blocks, drafts, hear, notices, requests, undo } = setUp()
  const isRemoved = () => blocks.records.get('a')!.is_removed
  blocks.put([block('a', { value: 'hers', modified_user: 'ines' })])
  drafts.updateActionWithData({ ...blocks.records.get('a')!, is_removed: true })
  undo.undoRecent()
  undo.redoRecent()
  expect([isRemoved(), notices]).toEqual([true, []])
  undo.undoRecent()
  await pass()
  // It is still her draft.
  expect([requests.length, blocks.records.get('a')!.modified_user]).toEqual([0, 'ines'])
  await hear('updated', 'theirs', block('a', { value: 'hers again', modified_user: 'ines' }))
  undo.redoRecent()
  expect([isRemoved(), notices]).toEqual([undefined, [expect.stringContaining('changed since')]])
})

test('what an edit has replaced that is reset at once is no news, unless the reset fails', async () => {
  const { edit, hear, notices, requests, reset } = setUp()
  for (const isReset of [true, false]) {
    edit('a', `mine ${isReset}`)
    await hear('updated', 'theirs', block('a', { value: `theirs ${isReset}`, modified_user: 'ines' }))
    void reset()
    await pass(0)
    await requests.at(-1)!.answer()
    expect(requests.at(-1)!.path).toContain('/unsaved/')
    if (isReset) await requests.at(-1)!.answer()
    else await requests.at(-1)!.fail(new Error('It failed'))
    if (isReset) await hear('undo', 'mine', block('a'))
  }
  expect(notices.filter((text) => text.includes('replaced'))).toEqual([expect.stringContaining('“theirs false”')])
})

test('one undo passes over all that others have changed since, and takes back nothing older unasked', async () => {
  const { edit, undo, valueOf, hear, requests, notices } = setUp()
  for (const value of [1, 2]) edit('b', value)
  for (const value of [1, 2, 3]) edit('a', value)
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'system', block('a', { value: 'restored' }))
  const before = notices.length
  undo.undoRecent()
  expect([valueOf('a'), valueOf('b'), notices.length - before]).toEqual(['restored', 2, 1])
  undo.undoRecent()
  expect([valueOf('b'), notices.length - before]).toEqual([1, 1])
})

test.each([
  ['while the blocks are being read', { isLoading: true }, []],
  ['where they could not be read', { loadError: 'The cluster did not answer.' }, []],
  ['on an older copy', { servingFromCache: true }, [block('a')]],
])('undo %s loses no step', (_, behind, shown) => {
  const { blocks, edit, state, undo, valueOf } = setUp()
  edit('a', 1)
  edit('a', 2)
  const newest = blocks.records.get('a')!
  blocks.remove(['a'])
  blocks.put(shown)
  Object.assign(state, behind)
  undo.undoRecent()
  blocks.put([newest])
  Object.assign(state, { isLoading: false, loadError: '', servingFromCache: false })
  undo.undoRecent()
  expect(valueOf('a')).toBe(1)
})

test('undo removes a wire from both blocks, and leaves what a colleague did to another pin', async () => {
  const { drafts, blocks, undo, hear, requests } = setUp()
  const [a, b] = [blocks.records.get('a')!, blocks.records.get('b')!]
  const joined = [
    { ...a, out_pins: [wire('b', 'o', 'i')] },
    { ...b, in_pins: [wire('a', 'o', 'i')] },
  ]
  drafts.updateActions(joined, { kind: 'connect', description: 'Connected actions' })
  await pass()
  await requests[0]!.answer()
  const in_pins = [wire('a', 'o', 'i'), { in_id: 'x', value: 1 }]
  await hear('updated', 'theirs', { ...blocks.records.get('b')!, in_pins })
  undo.undoRecent()
  expect([blocks.records.get('a')!.out_pins, blocks.records.get('b')!.in_pins]).toEqual([[], in_pins.slice(1)])
})

test('a modal whose first attribute is taken back is as it was saved, without markup of its own', () => {
  const { drafts, blocks, journal } = setUp()
  const saved = block('a', { type: 'uicomponent_modal', outlet: 'details' })
  journal.savePoint.put(saved)
  blocks.put([{ ...saved, html: '<div title="A"></div>', attributes: [{ key: 'title', value: 'A' }] }])
  drafts.updateActionWithData({ ...saved, html: '<div></div>', elements: ['main'], custom_pins: [] })
  expect(blocks.records.get('a')).toEqual(saved)
})

test('whose edit replaces what a colleague has set meanwhile hears whose it was, and so does the colleague', async () => {
  const { drafts, edit, hear, hub, notices, requests, said } = setUp()
  for (const guid of ['a', 'b', 'c']) edit(guid, 'mine')
  const by = { modified_user: 'ines' }
  await hear('updated', 'theirs', block('a', { value: 'theirs', ...by }), block('b', { label: 'theirs', ...by }))
  await hear('updated', 'theirs', block('c', { value: 'mine', ...by }))
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual([expect.stringMatching(/replaced what ines .* “theirs”/)])
  expect(said).toMatchObject([
    { event: 'edit-replaced', message: { to: 'ines', blocks: [{ guid: 'a', was: 'theirs' }] } },
  ])

  for (const guid of ['a', 'b']) edit(guid, 'theirs')
  const lost = ['mine', 'mine too'].map((was, at) => ({ guid: 'ab'[at], was }))
  const message = { blocks: lost, kind: 'overridden', username: 'ines', firstname: 'Ines', lastname: 'Duarte' }
  for (const to of ['me', 'tomas']) drafts.broadcastReplaced({ message: { ...message, to } })
  expect(notices.slice(1)).toEqual([
    expect.stringMatching(/^Ines Duarte replaced what you .* 1 more .* “mine”, “mine too”/),
  ])
  // The notice goes before a long text is read.
  expect(drafts.validation.dropped).toMatchObject(lost)

  // Once the texts stand again, it is no news any more.
  const closed: unknown[] = []
  hub.on('notifications:close', ({ id }) => closed.push(id))
  edit('b', 'mine too')
  expect([drafts.validation.dropped, closed]).toMatchObject([[lost[0]], []])
  for (const value of ['other', 'mine']) edit('a', value)
  expect([drafts.validation.dropped, closed]).toEqual([[], [expect.any(String)]])
})

test('a notice of several lost texts names only those that are still lost, and does not come again once it has gone', async () => {
  const { drafts, edit, notices } = setUp()
  const blocks = ['first', 'second', 'third'].map((was, at) => ({ guid: 'abc'[at], was }))
  drafts.broadcastReplaced({ message: { to: 'me', kind: 'overridden', username: 'ines', blocks } })
  edit('a', 'first')
  await pass(8000)
  edit('b', 'second')
  expect(notices).toEqual([
    expect.stringMatching(/2 more .* “first”, “second”, “third”$/),
    expect.stringMatching(/1 more .* was: “second”, “third”$/),
  ])
})

test.each<[how: string, back: (editor: Editor) => unknown, again: (editor: Editor) => unknown]>([
  ['by a redo', ({ undo }) => undo.undoRecent(), ({ undo }) => undo.redoRecent()],
  ['when that is undone', ({ edit }) => edit('a', 'theirs'), ({ undo }) => undo.undoRecent()],
])("a colleague's text that comes back, and is taken away again %s, is told again", async (_, back, again) => {
  const editor = setUp()
  const { edit, hear, notices, requests, said, valueOf } = editor
  async function settle(): Promise<void> {
    await pass()
    await requests.at(-1)!.answer()
  }
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  await settle()
  back(editor)
  await settle()
  expect([valueOf('a'), notices.length, said.length]).toEqual(['theirs', 1, 1])
  again(editor)
  await settle()
  expect([valueOf('a'), notices, said]).toEqual(['mine', [notices[0], notices[0]], [said[0], said[0]]])
  // What is typed over a text that was there to be seen is no news.
  back(editor)
  await settle()
  edit('a', 'newer')
  await settle()
  expect([notices.length, said.length]).toEqual([2, 2])
})

test('what a colleague writes over an edit before that has an answer stands, with what was edited here since', async () => {
  const { blocks, drafts, edit, hear, requests, said, valueOf } = setUp()
  edit('a', 'mine')
  edit('b', 'mine')
  await pass()
  drafts.updateActionWithData({ ...blocks.records.get('b')!, label: 'since' })
  const written = (value: string, modified_user: string) =>
    ['a', 'b'].map((guid) => block(guid, { value, modified_user }))
  await hear('updated', 'mine', ...written('mine', 'me'))
  await hear('updated', 'theirs', ...written('theirs', 'ines'))
  await requests[0]!.answer()
  await pass()
  expect([valueOf('a'), valueOf('b')]).toEqual(['theirs', 'theirs'])
  expect(requests.slice(1).map(({ body }) => body)).toMatchObject([[{ value: 'theirs', label: 'since' }]])
  expect(said).toEqual([])
})

/** A write is on its way, and a colleague's edit of the same text was made after it, but came before. */
async function meetNewer({ drafts, edit, hear, told }: Editor): Promise<void> {
  edit('a', 'mine')
  await pass()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  const newer = { guid: 'a', fields: { value: hashOf(JSON.stringify('theirs')) } }
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { username: 'ines', blocks: [newer] } })
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
}

test('whose text was replaced hears it, also where a third one has written it along', async () => {
  const editor = setUp()
  const { drafts, edit, notices, requests, said } = editor
  edit('a', 'mine')
  const blocks = [{ guid: 'a', fields: { value: hashOf(JSON.stringify('hers')) } }]
  for (const username of ['ines', 'tomas'])
    drafts.toldEdits.hear({ websocket_id: `of ${username}`, message: { username, blocks } })
  await readRows(editor, block('a', { value: 'hers', label: 'his', modified_user: 'tomas' }))
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual([expect.stringMatching(/replaced what ines .* “hers”$/)])
  expect(said).toMatchObject([{ message: { to: 'ines', blocks: [{ guid: 'a', was: 'hers' }] } }])
})

test('nobody hears of a value that they had set earlier, and a colleague sets anew', async () => {
  const { drafts, edit, hear, requests, said } = setUp()
  async function write(username: string, value: unknown): Promise<void> {
    const blocks = [{ guid: 'a', fields: { value: hashOf(JSON.stringify(value)) } }]
    drafts.toldEdits.hear({ websocket_id: `of ${username}`, message: { username, blocks } })
    await hear('updated', `of ${username}`, block('a', { value, modified_user: username }))
  }
  await write('ines', true)
  await write('ines', false)
  await pass(60_000)
  edit('a', 'mine')
  await write('tomas', true)
  await pass()
  await requests[0]!.answer()
  expect(said).toMatchObject([{ message: { to: 'tomas' } }])
})

test('an edit that a slow write brings after a newer one of a colleague replaces nothing, and both hear whose stands', async () => {
  const editor = setUp()
  const { drafts, hear, notices, requests, said } = editor
  await meetNewer(editor)
  await requests[0]!.answer()
  expect([notices, said]).toEqual([[], []])
  // Her window writes it over the slow write.
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  expect(notices).toEqual([expect.stringMatching(/^ines replaced what you had changed .* “mine”$/)])
  const message = { to: 'ines', kind: 'replaced', blocks: [{ guid: 'a', was: 'mine' }] }
  expect(said).toMatchObject([{ event: 'edit-replaced', message }])

  const other = { ...message, to: 'me', username: 'ines', blocks: [{ guid: 'a', was: 'hers' }] }
  drafts.broadcastReplaced({ message: other })
  expect(notices[1]).toMatch(/^Your edit of .* replaced what ines .* “hers”$/)
})

test('it replaces nothing either where the window of the colleague was idle, and is back', async () => {
  const editor = setUp()
  const { drafts, notices, requests, said } = editor
  await meetNewer(editor)
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  drafts.broadcastJoined({ websocket_id: 'theirs' })
  await requests[0]!.answer()
  expect([notices, said]).toEqual([[], []])
})

test('nor is it lost to the newer one once the colleague has reset that', async () => {
  const editor = setUp()
  const { hear, notices, requests, valueOf } = editor
  await meetNewer(editor)
  await hear('undo', 'theirs', block('a'))
  await requests[0]!.answer()
  expect([valueOf('a'), notices]).toEqual(['mine', []])
})

test("an edit that replaces an earlier text of one's own, which a colleague has only brought back, is no news", async () => {
  const { drafts, edit, hear, notices, requests, said } = setUp()
  edit('a', 'earlier')
  await pass()
  await requests[0]!.answer()
  await hear('undo', 'theirs', block('a'))
  await pass(30_000)
  edit('a', 'mine')
  // Written from a canvas that had not heard of the reset.
  const theirs = block('a', { value: 'earlier', label: 'theirs', modified_user: 'ines' })
  await drafts.readBetweenWrites(async () => [theirs, block('b'), block('c')])
  await pass()
  await requests[1]!.answer()
  expect([notices.filter((text) => text.includes('replaced')), said]).toEqual([[], []])
})

test("what a reset brought back is nobody's change", async () => {
  const { blocks, edit, hear, journal, notices, requests } = setUp()
  journal.savePoint.put(block('a', { value: 'saved' }))
  blocks.put([block('a', { value: 'draft', modified_user: 'ines' })])
  edit('a', 'mine')
  await hear('updated', 'theirs', block('a', { value: 'saved', note: 'hers', modified_user: 'ines' }))
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual([])
})

test('an edit that the cluster refuses replaces nothing until it is repaired', async () => {
  const { drafts, edit, hear, notices, requests, said } = setUp()
  const by = { modified_user: 'ines' }
  for (const guid of ['a', 'b', 'c']) edit(guid, 'mine')
  await pass()
  await requests[0]!.fail(refusal('a', 'b', 'c'))
  for (const value of ['the', 'theirs']) await hear('updated', 'theirs', block('a', { value, ...by }))
  await hear('updated', 'theirs', block('b', { value: 'theirs', ...by }), block('c', { is_removed: true, ...by }))
  expect([notices, said]).toEqual([[], []])
  edit('b', 'theirs')
  void drafts.retryHeldWrites()
  await pass(0)
  await requests[1]!.answer()
  expect(notices.toSorted()).toEqual([
    expect.stringMatching(/^Your edit of “value_default” replaced what ines .* It was: “theirs”$/),
    expect.stringMatching(/^ines had removed .* Your edit keeps it/),
  ])
  expect(said).toMatchObject([{ message: { kind: 'overridden', blocks: [{ guid: 'a' }] } }])
})

test('who types on in a refused text hears whose text that replaced, and so does the colleague', async () => {
  const { blocks, drafts, edit, hear, notices, requests, said } = setUp()
  edit('a', 'refused')
  await pass()
  await requests[0]!.fail(refusal('a'))
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  const begun = blocks.records.get('a')!
  drafts.updateActionWithData({ ...begun, value: 'repaired' }, { begun })
  await pass()
  await requests[1]!.answer()
  expect(notices).toEqual([expect.stringMatching(/replaced what ines .* “theirs”$/)])
  expect(said).toMatchObject([{ message: { to: 'ines', kind: 'overridden', blocks: [{ guid: 'a', was: 'theirs' }] } }])
})

test('an edit that a colleague has saved along leaves no draft without work', async () => {
  const { blocks, edit, hear, requests } = setUp()
  edit('a', 'mine')
  await hear('updated', 'system', block('a', { value: 'mine' }))
  await pass()
  expect([requests[0]?.body[0]?.modified_user, blocks.records.get('a')!.modified_user]).toEqual([undefined, undefined])
  expect(sentIn(requests[0])).toBe('a=mine')
})

test('so do both after a write without an answer, of what that has brought to the cluster nobody', async () => {
  const { edit, hear, notices, requests } = setUp()
  const by = { modified_user: 'ines' }
  for (const value of ['older', 'mine']) {
    for (const guid of ['a', 'b']) edit(guid, value)
    await pass()
    await requests.at(-1)!.fail(new NoAnswerError())
  }
  await hear('updated', 'theirs', block('a', { value: 'theirs', ...by }))
  await hear('updated', 'theirs', block('b', { value: 'older', label: 'theirs', ...by }))
  await pass()
  await requests.at(-1)!.answer()
  expect(notices).toEqual([expect.stringMatching(/replaced what ines .* “theirs”/)])
})

test('a colleague puts right what an earlier connection of theirs has brought late', async () => {
  const { blocks, edit, hear } = setUp()
  const copy = (note: string) => block('a', { note, modified_user: 'tomas' })
  await hear('updated', 'of tomas', copy('older'))
  await hear('updated', 'of tomas', copy('newer'))
  await pass(6000)
  edit('a', 'mine')
  await hear('updated', 'of tomas', copy('older'))
  await hear('updated', 'of tomas, connected again', copy('newer'))
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', note: 'newer' })
})

test('a colleague who takes their own change back is not taken for one who had not heard of it', async () => {
  const { blocks, edit, hear, requests } = setUp()
  const tomas = { modified_user: 'tomas' }
  edit('a', 'mine')
  await pass()
  await requests[0]!.fail(new NoAnswerError())
  await hear('updated', 'theirs', block('a', { note: 'his', ...tomas }))
  await pass(6000)
  await hear('updated', 'theirs', block('a', tomas))
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine' })
  expect(blocks.records.get('a')!.note).toBeUndefined()
})

test("a colleague's text that gives way is no longer seen as being typed", async () => {
  const { blocks, edit, hear } = setUp()
  edit('a', 'mine')
  const changed: unknown[] = []
  blocks.onChange((changes) => void changed.push(...changes.map(({ guid, after }) => [guid, after?.value])))
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  expect(changed).toEqual([['a', 'mine']])
})

test('who ends typing hears whose text came meanwhile, but not of one that was there before', async () => {
  const { blocks, drafts, hear, notices, requests } = setUp()
  const write = async () => {
    await pass()
    await requests.at(-1)!.answer()
  }
  const draft = block('c', { value: 'draft', modified_user: 'ines' })
  blocks.put([draft])
  await hear('undo', 'theirs', block('c', { value: 'saved' }))
  drafts.updateActionWithData({ ...blocks.records.get('c')!, value: 'mine' }, { begun: draft })
  const begun = blocks.records.get('a')!
  const theirs = { value: 'theirs', modified_user: 'ines' }
  await hear('updated', 'theirs', block('a', theirs), block('b', theirs))
  drafts.updateActionWithData({ ...blocks.records.get('b')!, value: 'mine' }, { begun: blocks.records.get('b') })
  await write()
  expect(notices).toEqual([])
  // Of another field than the one that gives way.
  await hear('updated', 'theirs', block('a', { ...theirs, label: 'Named', modified_user: 'tomas' }))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, value: 'mine' }, { begun })
  await write()
  expect(notices).toEqual([expect.stringMatching(/replaced what ines .* “theirs”/)])
})

test('who types in the same field of two windows hears which text gave way, and of no other edit there', async () => {
  const { blocks, drafts, edit, hear, notices, requests, said } = setUp()
  const begun = blocks.records.get('a')!
  edit('c', 'here')
  const there = { value: 'there', modified_user: 'me' }
  await hear('updated', 'my other window', block('a', there), block('b', there), block('c', there))
  edit('b', 'here')
  drafts.updateActionWithData({ ...blocks.records.get('a')!, value: 'here' }, { begun })
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual([expect.stringMatching(/^Your text in .* replaced what you .* another window.* “there”$/)])
  expect(said).toEqual([])
})

test('who types on while their reset is on its way has replaced nothing that it brings back', async () => {
  const { blocks, drafts, edit, hear, notices, requests, reset } = setUp()
  await hear('updated', 'theirs', block('a', { value: 'theirs', modified_user: 'ines' }))
  const saved = block('a', { value: 'theirs' })
  await hear('updated', 'system', saved)
  edit('a', 'mine')
  await pass()
  await requests.at(-1)!.answer()
  void reset()
  await pass(0)
  const begun = blocks.records.get('a')!
  await hear('undo', 'mine', saved)
  await requests.at(-1)!.answer()
  drafts.updateActionWithData({ ...blocks.records.get('a')!, value: 'mine, typed on' }, { begun })
  await pass()
  await requests.findLast(({ path }) => path.endsWith('bulkunsaved'))!.answer()
  expect(notices).toEqual([])
})

test('who drags a block that a colleague removes and saves hears whose removal it was, and hears it once', async () => {
  const { blocks, drafts, edit, hear, notices, requests } = setUp()
  const saved = ['a', 'b'].map((guid) => block(guid, { label: guid }))
  blocks.put(saved)
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  const removed = saved.map((one) => ({ ...one, is_removed: true, modified_user: 'ines' }))
  await hear('updated', 'theirs', ...removed)
  const dragged = removed.map(({ _meta }) => blocks.records.get(_meta.guid)!)
  await hear('removed', 'system', ...removed)
  drafts.tellGone(dragged)
  expect(notices.map((text) => text.replace(/, .*/, ''))).toEqual([
    'ines removed “a”',
    'ines removed “a”',
    'ines removed “b”',
  ])
})

test('who resets a new block while they drag it hears nothing of that', async () => {
  const { blocks, drafts, hear, notices, requests } = setUp()
  const dragged = ['me', 'ines'].map((user) => block(user, { label: user, is_created: true, modified_user: user }))
  blocks.put(dragged)
  await hear('removed', 'mine', dragged[0]!)
  await hear('removed', 'theirs', dragged[1]!)
  drafts.tellGone(dragged)
  await requests[0]?.answer([])
  expect(notices).toEqual([expect.stringContaining('ines removed “ines”')])
})

test('who has removed a block hears that a colleague who still edited it brought it back', async () => {
  const { blocks, hear, notices } = setUp()
  blocks.put([block('a', { is_removed: true, modified_user: 'me' })])
  await hear('removed', 'system', block('a'))
  await hear('updated', 'theirs', block('a', { label: 'Needed', modified_user: 'ines' }))
  expect([notices, blocks.records.has('a')]).toEqual([[expect.stringContaining('ines works on “Needed”')], true])
})

test('who keeps a block that a colleague has removed hears that its wires are gone', async () => {
  const { blocks, edit, hear, journal, notices, requests } = setUp()
  const wired = block('a', { out_pins: [wire('b', 'o', 'i')] })
  journal.savePoint.put(wired)
  blocks.put([wired])
  await hear('updated', 'theirs', block('a', { is_removed: true, modified_user: 'ines' }))
  edit('a', 1)
  // This one is edited in the moment in which it is removed.
  blocks.put([block('b', { out_pins: [wire('c', 'o', 'i')] })])
  edit('b', 1)
  await hear('updated', 'theirs', block('b', { is_removed: true, modified_user: 'tomas' }))
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual(
    ['ines', 'tomas'].map((who) => expect.stringMatching(`${who} had removed .* without its wires`)),
  )
})

test('an edit keeps a block that a colleague has removed, and to undo the edit removes nothing', async () => {
  const { blocks, edit, undo, hear, requests, notices } = setUp()
  await hear('updated', 'theirs', block('a', { is_removed: true, modified_user: 'ines' }))
  edit('a', 1)
  await pass()
  expect(requests[0]!.body[0]).not.toHaveProperty('is_removed')
  await requests[0]!.answer()
  expect(notices).toEqual(['ines had removed “value_default”. Your edit keeps it.'])
  undo.undoRecent()
  expect(blocks.records.get('a')!.is_removed).toBeUndefined()
})

test('a wire to a block that has gone is taken out by whoever has work at its other end', async () => {
  const { blocks, drafts, hear, requests } = setUp()
  drafts.updateActions([
    block('a', { out_pins: [wire('b', 'o', 'i')] }),
    block('b', { in_pins: [wire('a', 'o', 'i')] }),
  ])
  await pass()
  await requests[0]!.answer()
  await hear('removed', 'theirs', block('b'))
  await pass()
  expect([blocks.records.get('a')!.out_pins, requests.at(-1)!.body]).toMatchObject([[], [{ out_pins: [] }]])
})

test('of two wires that were drawn to one pin in the same moment only one is left, on both of its blocks', async () => {
  const { blocks, drafts, hear, requests } = setUp()
  const wired = (from: string, modified_user?: string) => [
    block(from, { out_pins: [wire('c', 'o', 'i')], modified_user }),
    block('c', { in_pins: [wire(from, 'o', 'i')], modified_user }),
  ]
  drafts.updateActions(wired('a'))
  await hear('updated', 'theirs', ...wired('b', 'ines'))
  await pass()
  await requests[0]!.answer()
  await pass(1000)
  const pinsOf = (guid: string) => ['in_pins', 'out_pins'].map((side) => blocks.records.get(guid)![side])
  expect(['a', 'b', 'c'].map(pinsOf)).toMatchObject([
    [[], [{}]],
    [[], []],
    [[{ action_guid: 'a' }], []],
  ])
  expect(requests.at(-1)!.body).toMatchObject([{ _meta: { guid: 'b' }, out_pins: [] }])
})

test('a wire that one takes off while another brings it back is on both of its blocks or on none', async () => {
  const { blocks, edit, hear, requests } = setUp()
  const old = [block('b', { out_pins: [wire('c', 'o', 'old')] }), block('c', { out_pins: [wire('b', 'o', 'old')] })]
  blocks.put([block('a', { out_pins: [wire('b', 'o', 'i')] }), ...old])
  edit('a', 1)
  await hear('updated', 'theirs', block('b', { in_pins: [wire('a', 'o', 'i')], modified_user: 'ines' }))
  await hear('updated', 'theirs', block('b', { modified_user: 'ines' }))
  await pass()
  await requests[0]!.answer()
  await pass(2000)
  expect(['a', 'c'].map((guid) => blocks.records.get(guid)!.out_pins.length)).toEqual([0, 1])
  expect(requests.at(-1)!.body).toMatchObject([{ _meta: { guid: 'a' }, out_pins: [] }])
})

test('an edit takes back nothing that only some colleagues had heard of', async () => {
  const { blocks, edit, hear, requests } = setUp()
  const [ines, tomas] = [{ modified_user: 'ines' }, { modified_user: 'tomas' }]
  await hear('updated', 'of ines', block('a', { note: 'hers', ...ines }))
  edit('a', 1)
  // Sent before he heard of her.
  await hear('updated', 'of tomas', block('a', { other: 'his', ...tomas }))
  expect(blocks.records.get('a')).toMatchObject({ value: 1, note: 'hers', other: 'his' })
  await pass()
  await requests[0]!.answer()
  // The canvas has his alone again, and then comes what he made of both.
  await hear('updated', 'of ines', block('b', { note: 'hers', ...ines }))
  await hear('updated', 'of tomas', block('b', { other: 'his', ...tomas }))
  edit('b', 2)
  await hear('updated', 'of ines', block('b', { note: 'hers', third: 'hers too', ...ines }))
  expect(blocks.records.get('b')).toMatchObject({ value: 2, note: 'hers', other: 'his', third: 'hers too' })
})

test.each([
  ['brings back an older text of somebody else', 'older', 'hers'],
  ['has a text of its own', 'his', 'his'],
])('a slow write of a colleague that %s', async (_, note, expected) => {
  const { blocks, edit, hear, notices, requests } = setUp()
  const [ines, tomas] = [{ modified_user: 'ines' }, { modified_user: 'tomas' }]
  await hear('updated', 'of ines', block('a', { note: 'older', ...ines }))
  await hear('updated', 'of ines', block('a', { note: 'hers', ...ines }))
  await hear('updated', 'of tomas', block('a', { note: 'hers', other: 'his', ...tomas }))
  await pass(8000)
  edit('a', 'mine')
  await hear('updated', 'of tomas', block('a', { note, other: 'newest', ...tomas }))
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', note: expected, other: 'newest' })
  await pass()
  await requests[0]!.answer()
  expect(notices).toEqual([])
})

test('a colleague switches back what was switched here, while another edit of the block is on its way', async () => {
  const { blocks, drafts, edit, hear, requests, told } = setUp()
  const copy = (active: boolean) => block('a', { active, modified_user: 'ines' })
  await hear('updated', 'theirs', copy(true))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, active: false })
  await pass()
  await requests[0]!.answer()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  edit('a', 'mine')
  const fields = { active: hashOf('true') }
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  await hear('updated', 'theirs', copy(true))
  expect(blocks.records.get('a')).toMatchObject({ value: 'mine', active: true })
})

test('a colleague who undoes their edit is not taken for one who goes on from an old copy of this window', async () => {
  const { blocks, edit, hear, requests } = setUp()
  const copy = (fields: object) => block('a', { modified_user: 'ines', ...fields })
  edit('a', 'mine')
  await pass()
  await hear('updated', 'theirs', copy({ note: 'hers' }))
  // It had been sent before her edit was heard of.
  await requests[0]!.answer()
  await hear('updated', 'theirs', copy({ value: 'mine' }))
  expect(blocks.records.get('a')!.note).toBeUndefined()
})

test('what a lost connection has cost comes back with the colleague who still has it', async () => {
  const { blocks, drafts, edit, hear, readAgain } = setUp()
  const tomas = { other: 'his', modified_user: 'tomas' }
  await hear('updated', 'of ines', block('a', { note: 'hers', modified_user: 'ines' }))
  // He had sent it before he heard of her, and couldn't send it again.
  const rows = [block('a', tomas), block('b'), block('c')] as unknown as Awaited<ReturnType<typeof getActions>>
  await readAgain(drafts.readBetweenWrites(async () => rows))
  edit('a', 1)
  await hear('updated', 'of tomas, connected again', block('a', { ...tomas, note: 'hers' }))
  expect(blocks.records.get('a')).toMatchObject({ value: 1, note: 'hers', other: 'his' })
})

test("what was reset does not come into a colleague's draft, also where the reset was not heard of", async () => {
  const { blocks, drafts, edit, hub, journal, readAgain, requests, reset } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  drafts.updateActionWithData({ ...blocks.records.get('a')!, width: 300, note: 'mine' })
  await pass()
  await requests[0]!.answer()
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  const resetting = reset()
  await pass(0)
  await requests[1]!.answer()
  await resetting
  const theirs = block('a', { value: 'theirs', modified_user: 'ines' })
  await readAgain(drafts.readBetweenWrites(async () => [theirs, block('b'), block('c')]) as never)
  await pass()
  expect(blocks.records.get('a')).toEqual(theirs)
  expect(requests.filter(({ path }) => path.includes('bulkunsaved'))).toHaveLength(1)
})

test('of a block that is edited while its reset is on its way only those edits stay', async () => {
  const { blocks, drafts, edit, hear, notices, requests, reset } = setUp()
  const type = (fields: object) => drafts.updateActionWithData({ ...blocks.records.get('a')!, ...fields })
  await hear('updated', 'theirs', block('a', { note: 'hers', modified_user: 'ines' }))
  edit('a', 'mine')
  await pass()
  const resetting = reset()
  type({ label: 'typed while the last write had no answer' })
  await pass()
  await requests[0]!.answer()
  await requests[1]!.answer()
  type({ other: 'typed while the reset had none' })
  await pass()
  await hear('undo', 'mine', block('a'))
  expect(requests[2]!.path).toBe('blueprintactions/unsaved/bp')
  await requests[2]!.answer()
  await resetting
  await pass()
  const left = block('a', {
    blueprint_guid: 'bp',
    label: 'typed while the last write had no answer',
    other: 'typed while the reset had none',
    modified_user: 'me',
  })
  expect([blocks.records.get('a'), notices]).toEqual([left, []])
  expect(requests.slice(3).map(({ body }) => body)).toEqual([[{ ...left, ...SIZE }]])
})

test('what is edited while a reset waits does not go before it with a refused write that is sent again', async () => {
  const { edit, requests, reset } = setUp()
  edit('a', 'mine')
  await pass()
  void reset()
  edit('a', 'since')
  await requests[0]!.fail(new Error('INTERNAL_ERROR'))
  await pass()
  expect(requests.map(sentIn)).toEqual(['a=mine', 'a=mine'])
})

test('nor does it bring back what was reset a moment ago', async () => {
  const { blocks, edit, hear } = setUp()
  await hear('updated', 'of tomas', block('a', { note: 'his', modified_user: 'tomas' }))
  await hear('undo', 'of ines', block('a'))
  edit('a', 1)
  await hear('updated', 'of ines', block('a', { other: 'hers', modified_user: 'ines' }))
  expect(blocks.records.get('a')).toMatchObject({ value: 1, other: 'hers' })
  expect(blocks.records.get('a')).not.toHaveProperty('note')
})

test("what a colleague did to a block that is written from here is signed with the operator's name", async () => {
  const { blocks, edit, hear, journal } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 1)
  await pass()
  edit('a', undefined)
  await hear('updated', 'theirs', block('a', { note: 'hers', modified_user: 'ines' }))
  expect(blocks.records.get('a')).toMatchObject({ note: 'hers', modified_user: 'me' })
})

test("an edit that is undone before it goes leaves a colleague's draft to them", async () => {
  const { blocks, edit, hear, journal, requests } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 1)
  edit('a', undefined)
  await hear('updated', 'theirs', block('a', { note: 'hers', modified_user: 'ines' }))
  await pass()
  expect([blocks.records.get('a'), requests]).toMatchObject([{ note: 'hers', modified_user: 'ines' }, []])
})

test('work from before this page is nobody’s once it is taken back', async () => {
  const { drafts, edit, readAgain, requests } = setUp()
  const stored = { ...block('a', { value: 'saved' }), unsaved: block('a', { value: 'draft', modified_user: 'me' }) }
  await readAgain(drafts.readBetweenWrites(() => Promise.resolve([stored] as never)))
  edit('a', 'saved')
  await pass()
  expect(requests[0]!.body).toEqual([block('a', { value: 'saved', ...SIZE })])
})

test('a reset brings back no wire to a block that was removed since', async () => {
  const { blocks, drafts, hear, requests } = setUp()
  drafts.updateActionWithData(block('b', { is_removed: true }))
  await hear('undo', 'theirs', block('a', { out_pins: [wire('b', 'o', 'i')] }))
  expect(['a', 'b'].map((guid) => blocks.records.get(guid))).toMatchObject([{ out_pins: [] }, { in_pins: [] }])
  await pass()
  expect(requests.at(-1)!.body).toMatchObject([{ is_removed: true }, { out_pins: [] }])
})

const fromA = { in_pins: [wire('a', 'o', 'i')] }
const toB = { out_pins: [wire('b', 'o', 'i')] }

test.each([
  ['', () => {}],
  [', also where a block is edited meanwhile', ({ edit }: Editor) => edit('a', 1)],
])('where a colleague has saved half of what is reset, the wires fit again%s', async (_, prepare) => {
  const editor = setUp()
  const { blocks, hear, journal, requests } = editor
  const saved = block('a', { out_pins: [wire('gone', 'o', 'i'), ...toB.out_pins] })
  blocks.put([block('c', fromA)])
  journal.savePoint.put(saved)
  journal.savePoint.put(block('c', fromA))
  prepare(editor)
  await hear('undo', 'mine', saved)
  const toBoth = { out_pins: [...toB.out_pins, wire('c', 'o', 'i')] }
  expect(['a', 'b', 'c'].map((guid) => blocks.records.get(guid))).toMatchObject([toBoth, fromA, fromA])
  await pass()
  expect(requests.at(-1)!.body).toMatchObject([toBoth, fromA])
})

/** A wire from a to b that is saved at a, and at b is part of a draft. */
async function halfSaved(draft: Partial<ActionRecord> = {}) {
  const editor = setUp()
  const { blocks, drafts, journal, requests } = editor
  journal.savePoint.put(block('a', toB))
  drafts.updateActions([block('a', toB), block('b', fromA)])
  await pass()
  await requests[0]!.answer()
  blocks.put([block('a', { ...toB, ...draft }), block('b', { ...fromA, label: 'his', modified_user: 'tomas' })])
  return editor
}

test.each([
  ['from whoever resets it', 'mine', {}, 0],
  ['from whoever has work at the other end', 'theirs', { modified_user: 'me' }, 0],
  ['from whoever drew the wire, where neither of them does it', 'theirs', { modified_user: 'ines' }, 1000],
])(
  'a reset leaves a wire that is saved at its other end, and the block gets its own end back %s',
  async (_, sender, draft, ms) => {
    const { blocks, hear, notices, requests } = await halfSaved(draft)
    await hear('undo', sender, block('b'))
    await pass(ms)
    expect(['a', 'b'].map((guid) => blocks.records.get(guid))).toMatchObject([toB, fromA])
    await pass(5000)
    expect(requests.slice(1).map(({ body }) => body)).toMatchObject([[{ _meta: { guid: 'b' }, ...fromA }]])
    // The operator has only drawn the wire, and that is still there.
    expect(notices).toEqual([expect.stringMatching(/^A wire was left on only one/)])
  },
)

test.each([
  ['has another wire by now', { in_pins: [wire('c', 'o', 'i')] }, type(['i'], [])],
  ['is gone', { in_pins: [] }, type([], [])],
])('a wire that is saved at one end goes with a reset of the other, where its pin %s', async (_, saved, definition) => {
  const { blocks, hear, journal, types } = await halfSaved()
  blocks.put([block('c', { out_pins: [wire('b', 'o', 'i')] })])
  // Saved after the other end.
  if (saved.in_pins.length) journal.savePoint.put(block('b', saved))
  Object.assign(types.types, { value_default: definition })
  await hear('undo', 'mine', block('b', saved))
  expect(['a', 'b'].map((guid) => blocks.records.get(guid))).toMatchObject([{ out_pins: [] }, saved])
})

const fromC = { in_pins: [wire('c', 'o', 'i')] }
const wiresOf = ({ in_pins, out_pins }: ActionRecord) => ({ in_pins, out_pins })

test.each([
  ['led elsewhere', 'whoever has saved that', 'me', 'tomas', 0],
  ['led elsewhere', 'whoever has reset it, once those who saved that have left', 'robin', 'me', 1000],
  ['cut', 'whoever has saved that', 'me', 'tomas', 0],
  ['cut', 'whoever has reset it, once those who saved that have left', 'robin', 'me', 1000],
])('a reset brings no wire back that was %s and saved so at its other end: %s sees to it', async (what, _, ...rest) => {
  const { blocks, hear, journal, notices, requests } = setUp()
  const [saver, resetter, ms] = rest
  const [ofC, ofB] = what === 'cut' ? [{}, {}] : [toB, fromC]
  const saved = [block('c', ofC), block('a')]
  blocks.onChange(journal.savePoint.follow)
  blocks.put([block('a', toB), block('b', fromA), block('c')])
  blocks.put(saved.map((one) => ({ ...one, modified_user: saver })))
  blocks.put([block('b', { ...ofB, label: 'new', modified_user: resetter })])
  blocks.put(saved)
  await hear('undo', resetter === 'me' ? 'mine' : 'theirs', block('b', fromA))
  await pass(ms)
  const wires = [...saved, block('b', ofB)].map(wiresOf)
  expect(['c', 'a', 'b'].map((guid) => wiresOf(blocks.records.get(guid)!))).toEqual(wires)
  await pass(5000)
  expect(requests.map(({ body }) => body)).toMatchObject([[{ _meta: { guid: 'b' }, ...ofB }]])
  expect(notices).toEqual([expect.stringMatching(/^A wire was left on only one/)])
})

test('who may not save gets no draft by a reset that leaves a wire half', async () => {
  const { blocks, hear, journal, requests } = setUp((right) => right !== 'setting_save_blueprints')
  journal.savePoint.put(block('b'))
  journal.savePoint.put(block('a', toB))
  blocks.put([block('a', toB), block('b', { ...fromA, modified_user: 'me' })])
  await hear('undo', 'mine', block('b'))
  await pass(5000)
  expect([blocks.records.get('b')!.modified_user, requests]).toEqual([undefined, []])
})

test('nor by one that brings back a wire to a block that is gone, and the next edit leaves that out', async () => {
  const { blocks, edit, hear, journal, requests } = setUp((right) => right !== 'setting_save_blueprints')
  blocks.remove(['a'])
  journal.savePoint.put(block('b', fromA))
  blocks.put([block('b', { modified_user: 'me' })])
  await hear('undo', 'mine', block('b', fromA))
  await pass(5000)
  expect([blocks.records.get('b')!.modified_user, requests]).toEqual([undefined, []])
  edit('b', 1)
  await pass()
  expect(requests.map(({ body }) => body)).toMatchObject([[{ value: 1, in_pins: [] }]])
})

const pinsChanged = (action_guid: string, side: 'in' | 'out', before: object[], after: object[]) => ({
  action_guid,
  type: `changed_${side}_pins`,
  previous_value: JSON.stringify(before),
  current_value: JSON.stringify(after),
})
const drawnAtC = pinsChanged('c', 'out', [], toB.out_pins)
const cutAtA = pinsChanged('a', 'out', toB.out_pins, [])
const drawnAtB = pinsChanged('b', 'in', [], fromA.in_pins)
const fromGone = { in_pins: [wire('gone', 'o', 'i')] }
const drawnToGone = pinsChanged('c', 'in', [], fromGone.in_pins)
const removed = (action_guid: string) => ({ action_guid, type: 'removed_action' })

/** A window that comes when a wire from a to b stands on b only, and hears what the saves have done, the newest first. */
async function openedHalf(ofC: Partial<ActionRecord>, saves: object[][]) {
  const editor = setUp()
  const { blocks, drafts, journal, requests } = editor
  blocks.remove(['a', 'b', 'c'])
  blocks.onChange(journal.savePoint.follow)
  blocks.put([block('a'), block('b', fromA), block('c', ofC)])
  void drafts.halfWires.look()
  await requests[0]!.answer(saves.map((noticeable_changes, at) => ({ _meta: { created: 9 - at }, noticeable_changes })))
  return editor
}

test.each([
  ['led elsewhere', toB, [[drawnAtC, cutAtA], [drawnAtB]], [block('b', fromC)]],
  ['cut', {}, [[cutAtA], [drawnAtB]], [block('b')]],
  ['drawn', {}, [[drawnAtB], [cutAtA]], [block('a', toB)]],
  ['left half by something that no save tells', {}, [[drawnAtB, pinsChanged('a', 'out', [], toB.out_pins)]], []],
  ['left half before the oldest save', fromGone, [], []],
  ['drawn to a new block that was reset since', fromGone, [[drawnToGone]], [block('c')]],
  ['left by the removal of its other block', fromGone, [[removed('gone')]], [block('c')]],
])('a wire that was %s, and saved so on one block only, before the blueprint was opened', async (_, ofC, saves, to) => {
  const { notices, requests } = await openedHalf(ofC, saves)
  await pass(5000)
  expect(requests.slice(1).map(({ body }) => body.map(wiresOf))).toEqual(to.length ? [to.map(wiresOf)] : [])
  expect(notices).toHaveLength(to.length)
})

test.each<[what: string, ofB: Partial<ActionRecord>, heard: [string, string, ActionRecord], change: object]>([
  ['reset', { label: 'hers', modified_user: 'ines' }, ['undo', 'theirs', block('b', fromA)], cutAtA],
  ['removal', fromA, ['removed', 'system', block('a')], removed('a')],
])('who has worked on neither block mends what a %s leaves, where nobody else does', async (_, ofB, heard, change) => {
  const { blocks, hear, journal, requests } = setUp()
  blocks.onChange(journal.savePoint.follow)
  blocks.put([block('a')])
  blocks.put([block('b', ofB)])
  await hear(...heard)
  await pass(10_000)
  await requests[0]!.answer([{ _meta: { created: 9 }, noticeable_changes: [change] }])
  await pass(5000)
  expect(requests.slice(1).map(({ body }) => body.map(wiresOf))).toEqual([[wiresOf(block('b'))]])
})

test.each([
  [
    'others come too: the last one mends it',
    ({ drafts }: Editor) => drafts.halfWires.hearFound({ websocket_id: 'last' }),
  ],
  ['one of its blocks is edited', ({ edit }: Editor) => edit('b', 1)],
])('a half wire from before stays as it is where in the next moment %s', async (_, meanwhile) => {
  const editor = await openedHalf(toB, [[drawnAtC, cutAtA], [drawnAtB]])
  const { blocks, drafts, said } = editor
  expect(said).toMatchObject([{ event: 'wires-found' }])
  drafts.halfWires.hearFound({ websocket_id: 'mine' })
  meanwhile(editor)
  await pass(5000)
  expect(['a', 'b', 'c'].map((guid) => wiresOf(blocks.records.get(guid)!))).toEqual(
    [block('a'), block('b', fromA), block('c', toB)].map(wiresOf),
  )
})

test('a wire that the operator has drawn goes with the block at its other end, also where that went unheard', async () => {
  const { blocks, drafts, requests } = setUp()
  drafts.updateActions([block('a', toB), block('b', fromA)])
  await pass()
  await requests[0]!.answer()
  blocks.remove(['b'])
  await pass(1000)
  expect(wiresOf(blocks.records.get('a')!)).toEqual(wiresOf(block('a')))
})

test.each([
  ['text', { value: 'mine' }, { value: 'hers' }, false],
  ['text, also in a slow write', { value: 'mine' }, { value: 'hers' }, true],
  ['place', { position: [32, 32] }, { position: [64, 64] }, false],
])(
  'an undo gives way to a text or place that a colleague sets in the same moment: a %s',
  async (_, mine, hers, isSlow) => {
    const { blocks, drafts, hear, journal, notices, requests, told, undo } = setUp()
    journal.savePoint.put(block('a'))
    drafts.updateActionWithData(block('a', mine as object))
    await pass()
    await requests[0]!.answer()
    const fields = { value: hashOf('"hers"') }
    drafts.broadcastEdited({ websocket_id: 'theirs', message: { username: 'ines', blocks: [{ guid: 'a', fields }] } })
    undo.undoRecent()
    if (isSlow) {
      await pass()
      drafts.broadcastEdited({ websocket_id: 'mine', message: told.at(-1)!.message })
      await requests[1]!.answer()
    }
    await hear('updated', 'theirs', block('a', { ...(hers as object), modified_user: 'ines' }))
    await pass(20_000)
    expect(blocks.records.get('a')).toMatchObject({ ...hers, modified_user: 'ines' })
    // Afterwards the undo is no news.
    expect([requests.length, notices.length]).toEqual(isSlow ? [2, 0] : [1, 1])
  },
)

test.each([
  ['text', {}, { value: 'hers' }, 'value', ''],
  ['cut wire', { out_pins: [wire('c', 'o', 'i')] }, {}, 'out_pins', JSON.stringify([wire('c', 'o', 'i')])],
])(
  'a removal on its way stands although a colleague undoes their edit: a %s',
  async (_, saved, edited, field, text) => {
    const { blocks, drafts, hear, notices, requests } = setUp()
    const hers = block('a', { ...edited, modified_user: 'ines' })
    await hear('updated', 'theirs', hers)
    drafts.updateActionWithData({ ...hers, is_removed: true })
    await pass()
    const told = { guid: 'a', fields: { [field]: hashOf(text) }, undone: [field] }
    drafts.broadcastEdited({ websocket_id: 'theirs', message: { username: 'ines', blocks: [told] } })
    await hear('updated', 'theirs', block('a', saved))
    for (let sent = 0; sent < requests.length; sent++) await requests[sent]!.answer().then(() => pass())
    const removed = { is_removed: true, out_pins: [] }
    expect([blocks.records.get('a'), requests.at(-1)!.body[0]]).toMatchObject([removed, removed])
    expect([blocks.records.get('a')!.value, notices]).toEqual([undefined, []])
  },
)

test.each([
  ['text', {}, { value: 'mine' }],
  ['cut wire', { out_pins: [wire('c', 'o', 'i')] }, { out_pins: [] }],
])("a colleague's removal stays theirs to save, although an undo is on its way: a %s", async (_, saved, edited) => {
  const { blocks, drafts, hear, journal, requests, undo } = setUp()
  blocks.put([block('a', saved)])
  journal.savePoint.put(block('a', saved))
  drafts.updateActionWithData(block('a', edited))
  await pass()
  await requests[0]!.answer()
  undo.undoRecent()
  await pass()
  await hear('updated', 'theirs', block('a', { ...edited, is_removed: true, modified_user: 'ines' }))
  await requests[1]!.answer()
  await pass()
  expect(blocks.records.get('a')).toMatchObject({ is_removed: true, modified_user: 'ines' })
})

test.each([
  ['written along is written again, and stays one’s own', {}, 1],
  ['done, too, is theirs', { is_removed: hashOf('true') }, 0],
])('a removal that a colleague has %s', async (_, fields, written) => {
  const { drafts, hear, requests } = setUp()
  drafts.updateActionWithData(block('a', { is_removed: true }))
  await pass()
  await requests[0]!.answer()
  drafts.broadcastEdited({ websocket_id: 'theirs', message: { username: 'ines', blocks: [{ guid: 'a', fields }] } })
  await hear('updated', 'theirs', block('a', { is_removed: true, modified_user: 'ines' }))
  await pass(2500)
  const again = { _meta: { guid: 'a' }, is_removed: true, modified_user: 'me' }
  expect(requests.slice(1)).toMatchObject(Array.from({ length: written }, () => ({ body: [again] })))
})

test('wires that come back in another order leave no draft', () => {
  const { blocks, drafts, journal } = setUp()
  const [toB, toC] = [wire('b', 'o', 'i'), wire('c', 'o', 'i')]
  journal.savePoint.put(block('a', { out_pins: [toB, toC] }))
  for (const out_pins of [[toC], [toC, toB]]) drafts.updateActionWithData(block('a', { out_pins }))
  expect(blocks.records.get('a')).toEqual(block('a', { out_pins: [toB, toC] }))
})

test('a removal on its way stands although a colleague takes back their own of the same block', async () => {
  const { blocks, drafts, hear, notices, requests } = setUp()
  drafts.updateActionWithData(block('a', { is_removed: true }))
  await pass()
  await hear('updated', 'theirs', block('a', { is_removed: true, modified_user: 'ines' }))
  await hear('updated', 'theirs', block('a'))
  for (let sent = 0; sent < requests.length; sent++) await requests[sent]!.answer().then(() => pass())
  expect([blocks.records.get('a')!.is_removed, requests.at(-1)!.body[0]!.is_removed, notices]).toEqual([true, true, []])
})

test("a late removal by a colleague who has left stays theirs, where one's own edit was undone since", async () => {
  const { blocks, drafts, edit, hear, journal, requests, told, undo } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  undo.undoRecent()
  await pass()
  drafts.broadcastEdited({ websocket_id: 'mine', message: told.at(-1)!.message })
  await requests[1]!.answer()
  await hear('updated', 'theirs', block('a', { value: 'mine', is_removed: true, modified_user: 'ines' }))
  await pass(20_000)
  expect([blocks.records.get('a'), requests.length]).toMatchObject([{ is_removed: true, modified_user: 'ines' }, 2])
})

test('what the editor works out for a function brings no start back that somebody has removed and saved', async () => {
  const { blocks, drafts, hear, requests } = setUp()
  drafts.updateActionWithData(block('a', { function_return_guids: ['b'] }))
  await hear('removed', 'system', block('a'))
  await pass(5000)
  const writes = requests.filter(({ path }) => path === 'blueprintactions/bulkunsaved')
  expect([blocks.records.has('a'), writes]).toEqual([false, []])
})

test.each([
  ['goes after the page was loaded again', {}, true],
  ['stays where somebody has changed and saved it since', { value: 'theirs' }, undefined],
])('a block whose removal is redone %s', (_, since, isRemoved) => {
  const earlier = setUp()
  earlier.drafts.updateActionWithData(block('a', { is_removed: true }))
  earlier.undo.undoRecent()
  const { blocks, journal, undo } = setUp()
  journal.restore(earlier.journal.content())
  blocks.put([block('a', since)])
  undo.redoRecent()
  expect(blocks.records.get('a')!.is_removed).toBe(isRemoved)
})

test('a removal that is undone at once is no news, also where a colleague has saved the block by then', async () => {
  const { drafts, hear, notices, requests, said, undo } = setUp()
  const hers = { ...block('a', { value: 'hers' }) }
  await hear('updated', 'theirs', { ...hers, modified_user: 'ines' })
  drafts.updateActionWithData({ ...hers, is_removed: true })
  await hear('updated', 'system', hers)
  undo.undoRecent()
  await pass(5000)
  for (const request of requests) await request.answer()
  expect([said, notices]).toEqual([[], []])
})

test("a colleague undoes their edit of one's own draft: it stays one's own", async () => {
  const { blocks, edit, hear, requests } = setUp()
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  const write = (value: string) => hear('updated', 'theirs', block('a', { value, modified_user: 'ines' }))
  for (const time of [1, 2]) {
    await write('hers')
    await write('mine')
    await pass(2500)
    expect(sentIn(requests[time])).toBe('a=mine')
    expect(blocks.records.get('a')).toMatchObject({ value: 'mine', modified_user: 'me' })
    await requests[time]!.answer()
  }
  // Where her window writes the same once more, they don't go on for good.
  await write('mine')
  await pass(5000)
  expect(requests).toHaveLength(3)
})

test('a colleague undoes their part of a draft: what is left is the operator’s alone, and so is the draft', async () => {
  const { blocks, drafts, hear, journal, requests } = setUp()
  journal.savePoint.put(block('a', { blueprint_guid: 'bp' }))
  await hear('updated', 'theirs', block('a', { value: 'hers', modified_user: 'ines' }))
  drafts.updateActionWithData({ ...blocks.records.get('a')!, label: 'mine' })
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'theirs', block('a', { label: 'mine', modified_user: 'ines' }))
  await pass(2500)
  expect(requests[1]!.body).toMatchObject([{ label: 'mine', modified_user: 'me' }])
})

test('of two who find a half wire in the same moment one mends it, though both hear of the other', async () => {
  const { drafts, requests } = await openedHalf({}, [[cutAtA], [drawnAtB]])
  for (const websocket_id of ['theirs', 'mine']) drafts.halfWires.hearFound({ websocket_id })
  await pass(5000)
  expect(requests.slice(1)).toHaveLength(1)
})

test.each([
  ['removed the block before it', [block('a', { is_removed: true }), block('b')]],
  [
    'put another block between',
    [block('a', { out_pins: [wire('c', 'o', 'i')] }), block('b', fromC), block('c', { ...fromA, ...toB })],
  ],
])('who has %s hears of no loss when a colleague resets a block', async (_, edited) => {
  const { blocks, drafts, hear, journal, notices, requests } = setUp()
  blocks.onChange(journal.savePoint.follow)
  blocks.put([block('a', toB), block('b', fromA)])
  drafts.updateActions(edited)
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'theirs', { ...edited[1]!, label: 'his', modified_user: 'tomas' })
  for (const one of edited) if (one !== edited[1]) await hear(one.is_removed ? 'removed' : 'updated', 'system', one)
  await hear('undo', 'theirs', block('b', fromA))
  expect(notices.filter((text) => text.startsWith('tomas'))).toEqual([])
})

test('who has taken a wire off hears of a reset that brings it back', async () => {
  const { blocks, drafts, hear, notices, requests } = setUp()
  const wired = [block('a', toB), block('b', fromA)]
  blocks.put(wired)
  drafts.updateActions([block('a'), block('b')])
  await pass()
  await requests[0]!.answer()
  await hear('updated', 'theirs', block('b', { label: 'his', modified_user: 'tomas' }))
  await hear('undo', 'theirs', wired[1]!)
  expect(notices).toEqual([expect.stringMatching(/^tomas reset/)])
})

test('what was reset or removed while there was no connection is told once the blocks are read again', async () => {
  const { drafts, edit, journal, requests, notices } = setUp()
  for (const guid of ['a', 'b', 'c']) journal.savePoint.put(block(guid))
  for (const guid of ['a', 'b', 'c']) edit(guid, 'mine')
  await pass()
  await requests[0]!.answer()
  const saved = { value: 'mine', label: 'saved with more' }
  // Somebody has opened a draft of it since, and changed nothing.
  const draft = { ...saved, modified_user: 'ines' }
  await drafts.readBetweenWrites(async () => [block('a'), block('b', { ...saved, unsaved: block('b', draft) })])
  await requests.at(-1)!.answer([])
  expect(notices).toEqual([expect.stringMatching(/no connection “value_default” and 1 more,/)])
  expect(drafts.validation.dropped.map(({ guid }) => guid)).toEqual(['a', 'c'])
})

test.each([
  ['not where a late write had, for a moment', { value: 'mine' }, 0],
  ['where nobody brings it back', null, 1],
  ['also where the block is edited meanwhile', { label: 'theirs' }, 1],
])('work that seems reset after a lost connection is told as lost a while later: %s', async (_, since, count) => {
  const { drafts, edit, hear, journal, notices, readAgain, requests } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  // A colleague takes back an edit of their own, and hasn't heard of this one.
  const fields = { note: hashOf('') }
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: [{ guid: 'a', fields }] } })
  const read = async () => [block('a'), block('b'), block('c')] as unknown as Rows
  // The connection is lost again before the first answer comes to the canvas.
  await drafts.readBetweenWrites(read)
  await readAgain(drafts.readBetweenWrites(read))
  await requests.at(-1)!.answer([])
  if (since) await hear('updated', 'theirs', block('a', { ...since, modified_user: 'ines' }))
  await pass(10_000)
  expect(notices.filter((text) => text.includes('no connection'))).toHaveLength(count)
})

test.each<[string, Partial<ActionRecord>, unknown[]]>([
  ['a colleague has moved and saved it', { value: 'mine', position: [64, 64] }, []],
  ['it was reset', {}, [expect.stringMatching(/no connection .* was changed back or removed\. It was: “mine”/)]],
])('what is heard after a lost connection, before the blocks were read again: %s', async (_, fields, told) => {
  const { edit, hear, hub, journal, notices, requests } = setUp()
  journal.savePoint.put(block('a'))
  edit('a', 'mine')
  await pass()
  await requests[0]!.answer()
  hub.emit('connection:socket:changed', 'mine', 'mine again')
  await hear('updated', 'system', block('a', fields))
  await requests[1]?.answer([savedBy('ines', 'a')])
  expect(notices).toEqual(told)
})

test('a block that was added while the blocks were read again is not missing from them', async () => {
  const { drafts, blocks, notices } = setUp()
  await drafts.readBetweenWrites(async () => {
    const rows = [...blocks.records.values()]
    blocks.put([block('new', { is_created: true, modified_user: 'me' })])
    return rows
  })
  expect(notices).toEqual([])
})

test('one that was added before that, while other windows were asked what was missed, is', async () => {
  const { blocks, drafts, hub, notices, requests } = setUp()
  for (const connection of ['closed', 'open'] as const) hub.emit('connection:state', connection)
  const reading = drafts.readBetweenWrites(async () => [block('a'), block('b'), block('c')])
  await pass(0)
  blocks.put([block('new', { is_created: true, modified_user: 'me' })])
  await pass(300)
  await reading
  await requests[0]?.answer([])
  expect(notices).toEqual([expect.stringMatching(/^While there was no connection .* changed back or removed\.$/)])
})

test('what colleagues removed, or used, while there was no connection goes on as with one', async () => {
  const { blocks, drafts, edit, notices, requests, said } = setUp()
  const toC = { out_pins: [wire('c', 'o', 'i')] }
  blocks.put(['a', 'b', 'd'].map((guid) => block(guid, toC)))
  edit('a', 'from the train')
  const removed = { is_removed: true, out_pins: [] }
  drafts.updateActions(['b', 'd'].map((guid) => ({ ...blocks.records.get(guid)!, ...removed })))
  const used = block('b', { ...toC, label: 'Needed', modified_user: 'tomas' })
  await drafts.readBetweenWrites(async () => [used, block('c')])
  await pass()
  expect(requests[0]!.body).toMatchObject([
    { _meta: { guid: 'a' }, value: 'from the train', out_pins: [] },
    { _meta: { guid: 'b' }, label: 'Needed' },
  ])
  for (const copy of requests[0]!.body) expect(copy.is_removed).toBeFalsy()
  await requests[0]!.answer()
  await requests[1]!.answer([savedBy('tomas', 'c'), savedBy('ines', 'a')])
  expect(blocks.records.has('d')).toBe(false)
  expect(notices.toSorted()).toEqual([
    expect.stringMatching(/^ines had removed .* without its wires/),
    expect.stringMatching(/^tomas works on “Needed”, which you had removed/),
  ])
  expect(said).toMatchObject([{ message: { to: 'tomas', kind: 'bare', blocks: [{ guid: 'b' }] } }])
})

test('without a connection no block is added, and the operator hears it', async () => {
  const { drafts, hub, notices, requests } = setUp()
  hub.emit('connection:state', 'closed')
  expect(await drafts.storeAction({ type: 'value_default' })).toBeUndefined()
  expect([requests, notices]).toEqual([[], [expect.stringContaining('with a connection')]])
  hub.emit('connection:state', 'open')
  void drafts.storeAction({ type: 'value_default' })
  await pass(0)
  expect([requests.length, drafts.isLosing()]).toEqual([1, false])
  hub.emit('connection:state', 'closed')
  expect(drafts.isLosing()).toBe(true)
})

test('a colleague resets the neighbour of a block with work of mine: their wire is on both of them again', async () => {
  const { blocks, hear, edit, requests } = setUp()
  const joined = [
    block('a', { out_pins: [wire('b', 'o', 'i')] }),
    block('b', { in_pins: [wire('a', 'o', 'i')] }),
  ] as const
  blocks.put(joined)
  await hear(
    'updated',
    'theirs',
    block('a', { modified_user: 'ines' }),
    block('b', { is_removed: true, modified_user: 'ines' }),
  )
  edit('b', 'needed')
  await pass()
  await requests[0]!.answer()
  await hear('undo', 'theirs', joined[0])
  expect(blocks.records.get('b')).toMatchObject({ value: 'needed', in_pins: joined[1].in_pins })
  await hear('undo', 'theirs', block('a'))
  expect(blocks.records.get('b')!.in_pins).toEqual([])
})

test('what is added bit by bit is one step: it goes with all its wires, unless others have worked on it', async () => {
  const { blocks, drafts, undo, hear, requests } = setUp()
  const step = { description: 'Pasted 2 actions' }
  for (const guid of ['x', 'y']) {
    const made = drafts.storeAction({ type: 'value_default' }, step)
    await pass(0)
    await requests
      .at(-1)!
      .answer({ ...block(guid), unsaved: { ...block(guid), is_created: true, modified_user: 'me' } })
    await made
  }
  const [x, y] = ['x', 'y'].map((guid) => blocks.records.get(guid)!) as [ActionRecord, ActionRecord]
  const toX = { ...y, in_pins: [wire('x', 'o', 'i')] }
  drafts.updateActions([{ ...x, out_pins: [wire('y', 'o', 'i')] }, toX], { step })
  await pass()
  await requests.at(-1)!.answer()
  const standing = () => [...blocks.records.values()].flatMap(({ _meta, is_removed }) => (is_removed ? [] : _meta.guid))

  undo.undoRecent()
  expect([standing(), blocks.records.get('x')!.out_pins]).toEqual([['a', 'b', 'c'], []])
  undo.redoRecent()
  expect([standing(), blocks.records.get('y')!.in_pins]).toEqual([['a', 'b', 'c', 'x', 'y'], toX.in_pins])

  await pass()
  await requests.at(-1)!.answer()
  await hear('updated', 'theirs', { ...blocks.records.get('y')!, label: 'Used', modified_user: 'ines' })
  const { modified_user: _, is_created: _created, ...saved } = blocks.records.get('y')!
  await hear('updated', 'system', saved as ActionRecord)
  undo.undoRecent()
  expect([standing(), blocks.records.get('y')!.in_pins]).toEqual([['a', 'b', 'c', 'y'], []])
})

/** Two blocks that were asked for together, at places of their own. */
async function pasteTwo() {
  const page = setUp()
  const places = [
    [32, 64],
    [32, 320],
  ] as const
  const made = (guid: string, place: 0 | 1) =>
    block(guid, { is_created: true, modified_user: 'me', position: places[place] })
  const wanted = places.map((position) => ({ type: 'value_default', position }))
  const count = vi.fn()
  const asked = page.drafts.storeActions(wanted, { description: 'Pasted 2 actions' }, count)
  await pass(0)
  const standing = () =>
    [...page.blocks.records.values()].flatMap(({ _meta, is_removed }) => (is_removed ? [] : _meta.guid)).slice(3)
  return { ...page, asked, count, made, standing }
}

test('blocks that were asked for together come together, one is refused, and one undo takes them back', async () => {
  const { asked, hear, made, notices, requests, standing, undo } = await pasteTwo()
  await hear('created', 'mine', made('x', 0))
  await requests[0]!.answer(made('x', 0))
  expect(standing()).toEqual([])
  await requests[1]!.fail(new Error('INVALID_BODY'))
  expect((await asked).map((one) => one?._meta.guid)).toEqual(['x', undefined])
  expect([standing(), notices]).toEqual([['x'], [expect.stringContaining('1 of 2 blocks could not be added')]])
  undo.undoRecent()
  expect(standing()).toEqual([])
})

test('when the connection is cut among them, one look at the cluster tells which are there', async () => {
  const { asked, hear, made, requests, standing } = await pasteTwo()
  for (const request of requests.slice(0, 2)) void request.fail(new NoAnswerError())
  await pass()
  expect(requests.slice(2).map(({ path }) => path)).toEqual(['blueprintactions/search'])
  await requests[2]!.answer([made('x', 0)])
  await requests[3]!.answer(made('y', 1))
  expect((await asked).map((one) => one?._meta.guid)).toEqual(['x', 'y'])
  // The first request for it comes after all.
  await hear('created', 'mine', made('late', 1))
  expect([standing(), requests.length]).toEqual([['x', 'y'], 4])
})

test('undo takes back what is still being made, not what was done before; a reset takes what it has met', async () => {
  const { asked, count, edit, hear, made, requests, standing, undo, valueOf } = await pasteTwo()
  edit('a', 1)
  undo.undoRecent()
  expect(valueOf('a')).toBeUndefined()
  undo.undoRecent()
  expect(await asked).toEqual([undefined, undefined])
  await requests[0]!.answer(made('x', 0))
  await hear('removed', 'mine', made('y', 1))
  await requests[1]!.answer(made('y', 1))
  await pass()
  expect([standing(), count.mock.calls]).toEqual([[], []])
  const written = requests.at(-1)!.body.filter(({ is_removed }) => is_removed)
  expect(written.map(({ _meta }) => _meta.guid)).toEqual(['x'])
})

test('a block that a colleague removes right after it was wired here stays removed when the blocks are read again', async () => {
  const { blocks, drafts, hear, requests, told } = setUp()
  const [out, into] = [{ out_pins: [wire('b', 'o', 'i')] }, { in_pins: [wire('a', 'o', 'i')] }]
  drafts.updateActions([block('a', out), block('b', into)])
  await pass()
  drafts.toldEdits.hear({ websocket_id: 'mine', message: told[0]!.message })
  await requests[0]!.answer()
  await hear('updated', 'system', block('a', out), block('b', into))

  const by = { modified_user: 'ines' }
  const theirs = [block('a', by), block('b', { ...by, is_removed: true })]
  const none = hashOf('[]')
  const edits = [
    { guid: 'a', fields: { out_pins: none } },
    { guid: 'b', fields: { in_pins: none, is_removed: hashOf('true') } },
  ]
  drafts.toldEdits.hear({ websocket_id: 'theirs', message: { blocks: edits } })
  await hear('updated', 'theirs', ...theirs)
  await drafts.readBetweenWrites(async () => theirs)
  drafts.broadcastLeft({ websocket_id: 'theirs' })
  await pass(20_000)
  expect(requests).toHaveLength(1)
  expect(blocks.records.get('b')!.is_removed).toBe(true)
})
