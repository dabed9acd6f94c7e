/*
 * Runs saves against a fake cluster on fake timers, and checks what is sent, what stays the
 * operator's own change and which notices appear. The setup joins real blocks, journal, changed
 * actions and connection to stubbed drafts and a stubbed cluster. A typical test puts blocks,
 * starts a save without awaiting it, lets time pass and then settles the recorded requests by
 * hand. Awaiting the save while a request is still open would hang, since neither the answers nor
 * the clock move by themselves.
 */
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { ClusterSocket } from '#core/cluster/cluster-socket'
import { createEventhub } from '#core/events/eventhub'
import { createNotify } from '#core/notices/notify'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ref } from 'vue'
import { createBlocks } from '../../ground/blocks'
import { createContributors } from '../drafts/contributors'
import { emptyValidationState, setMark } from '../drafts/validation-state'
import { createLifetime } from '#core/events/lifetime'
import { createPeople } from '../../ground/people'
import { block, wire } from '../../ground/test-blocks'
import { createChangedActions } from './changed-actions'
import { createConnection } from './connection'
import { createJournal } from '../journal/journal'
import { createSave, notSavedText } from './save'

/** A cluster that answers a save when the test tells it to. */
function setUp({ held = [] as string[], waiting = [] as string[], canSave = true, timelineMode = false } = {}) {
  const hub = createEventhub()
  const notices: string[] = []
  hub.on('notifications:open', ({ body }) => void notices.push(String(body)))
  const blocks = createBlocks()
  const journal = createJournal()
  // Subscribed before the first block is put, so that the save point follows the changes from the
  // start, as in createHistory.
  blocks.onChange(journal.savePoint.follow)
  // The operator is "me" throughout. A block with another modified_user is a colleague's unsaved
  // work, and one without any stands for the saved state.
  const changes = createChangedActions({ blocks, username: () => 'me' })
  const asked: { guids: string[]; answer(result?: unknown): void; fail(error: Error): void }[] = []
  const cluster = {
    // Requests are recorded in the order they are sent, so asked[1] is the second attempt of a
    // save that was sent again. An answer without an argument resolves to {}, which names no
    // failed block.
    request: (_method: string, _path: string, { body }: { body: { guids: string[] } }) =>
      new Promise((answer, fail) => asked.push({ guids: body.guids, answer: (result = {}) => answer(result), fail })),
  }
  const validation = emptyValidationState()
  // A held block is marked red as well, because the wording for a refused block depends on the
  // mark: without it, the block counts as one that met an error.
  for (const guid of held) {
    validation.held.add(guid)
    setMark(validation, guid, 'red', [])
  }
  const drain = vi.fn(async () => true)
  /** The number of the newest write of a block. */
  const written = new Map<string, number>()
  const state = { timelineMode, blueprint: { _meta: { guid: 'bp' }, title: 'Orders', tags: [] } } as never
  const drafts = {
    drain,
    hasSessionEnded: () => false,
    // Held blocks are pending but not on their way. Both functions read the arrays anew at every
    // call, so a test that empties `waiting` changes their answers from then on.
    isPending: (guid: string) => [...held, ...waiting].includes(guid),
    isOnItsWay: (guid: string) => waiting.includes(guid),
    ...createContributors({ blocks, journal, state, username: () => 'me' }, { getItem: () => null, setItem() {} }),
    updateBlueprint: async () => {},
    writeOf: (guid: string) => written.get(guid),
    validation,
  }
  const lifetime = createLifetime()
  const { save } = createSave({
    blocks,
    changes,
    hub,
    journal,
    canSave: () => canSave,
    isReadOnly: ref(timelineMode) as never,
    connection: createConnection(hub, lifetime),
    notify: createNotify(hub),
    people: createPeople(),
    cluster: cluster as never,
    drafts: drafts as never,
    state,
  })
  // Without a user the field is left out altogether, so put('a') looks like the block after
  // somebody's save or reset.
  const put = (guid: string, modified_user?: string, value?: unknown) =>
    blocks.put([block(guid, { ...(modified_user && { modified_user }), value })])
  return {
    asked,
    blocks,
    drain,
    hub,
    leave: lifetime.dispose,
    notices,
    put,
    save,
    written,
    own: () => [...changes.selfChangedActions],
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  // The socket state is static and outlives a test. Left at "closed", it would make the saves of
  // later tests wait for a connection.
  ClusterSocket.state = undefined
})
/**
 * Even pass() with 0 ms is needed: it runs the timers that are due and the promise steps that
 * bring a save to its request.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

test('a save without an answer is sent again with what was changed meanwhile; its late answer is nothing', async () => {
  const { asked, put, save, notices, own } = setUp()
  put('a', 'me', 1)
  const saving = save()
  void save()
  // The first attempt is given ten seconds. After 9,999 ms there is one request despite two calls
  // of save, and the next millisecond brings the second, which also takes in b.
  await pass(9_999)
  expect(asked.map(({ guids }) => guids)).toEqual([['a']])
  put('a', 'me', 2)
  put('b', 'me')
  await pass(1)
  expect(asked[1]?.guids).toEqual(['a', 'b'])
  // The first request was given up, so its late answer neither marks b as failed nor counts a as
  // saved.
  asked[0]!.answer({ failed: { b: 'full' } })
  await pass()
  expect([own(), notices]).toEqual([['a', 'b'], []])
  // This edit comes after the second request was sent, so the answer covers a but leaves the newer
  // b as an own change.
  put('b', 'me', 'newer')
  asked[1]!.answer()
  await saving
  expect([own(), notices]).toEqual([['b'], ['Successfully saved']])
})

test.each([
  ['wrote it anew', 'draft', 'Saved, except 1 block changed meanwhile.'],
  ['undid it', undefined, 'Successfully saved'],
])('who %s while the save was under way hears what became of that', async (_, who, text) => {
  const { asked, put, save, notices, written } = setUp()
  put('a', 'me')
  const saving = save()
  await pass()
  // In the second row `who` is undefined: the block is put without a user and a value, as after an
  // undo, and the answer below falls back to {}.
  put('a', who && 'me', who && 'newer')
  written.set('a', 1)
  asked[0]!.answer(who && { failed: { a: 'theirs' } })
  await pass(2000)
  await saving
  expect(notices).toEqual([text])
})

test('what a colleague has taken over meanwhile is not saved with the second attempt, and called so', async () => {
  const { asked, blocks, put, save, notices } = setUp()
  put('a', 'me')
  put('b', 'me')
  const saving = save()
  await pass()
  // The first request named a and b. By the time it is repeated, b belongs to ines, so it is
  // dropped from the request and counted in the notice instead.
  put('b', 'ines')
  await pass(10_000)
  expect(asked[1]?.guids).toEqual(['a'])
  asked[1]!.answer()
  await pass(2000)
  await saving
  expect(blocks.records.get('b')?.modified_user).toBe('ines')
  expect(notices).toEqual(['Saved. 1 pending change belongs to another user, who has to save it.'])
})

test.each([
  ['a moment before the save, which the cluster refuses then,', true],
  ['before the save is sent', false],
])('a block that a colleague went on with %s is saved with theirs', async (_, isSent) => {
  const { asked, put, save, notices } = setUp()
  put('a', 'me')
  const saving = save()
  // Taken over before any time passes, the block is no longer the operator's when the save would
  // be sent. No request goes out, which is why the answer below is optional and the expected count
  // is Number(false), 0.
  if (!isSent) put('a', 'ines')
  await pass()
  asked[0]?.answer({ failed: { a: 'message=The unsaved work on this block belongs to ines.' } })
  put('a', 'ines')
  // Half a second later there is still no notice: the save waits to see what becomes of the
  // colleague's work. Success is told once the block arrives without a user.
  await pass(500)
  expect(notices).toEqual([])
  put('a')
  await pass(100)
  await saving
  expect([asked.length, notices]).toEqual([Number(isSent), ['Successfully saved']])
})

test('a block that a colleague takes over and resets is not called saved', async () => {
  const { put, save, notices } = setUp()
  put('a', undefined, 'before')
  put('a', 'me', 'mine')
  const saving = save()
  put('a', 'ines', 'mine')
  await pass(500)
  // The value is back to "before", so the colleague threw the work away. The missing user alone
  // would look like a save; the value tells the two apart.
  put('a', undefined, 'before')
  await pass(100)
  await saving
  expect(notices).toEqual([])
})

test('an edit that had to take in what a colleague did goes to the cluster before the save', async () => {
  const waiting = ['a']
  const { asked, drain, put, save } = setUp({ waiting })
  // The first drain leaves the edit waiting. The second empties the array and returns true, as 1 >
  // 0, so the request follows two drains.
  drain.mockResolvedValueOnce(true).mockImplementationOnce(async () => waiting.splice(0).length > 0)
  put('a', 'me')
  const saving = save()
  await pass()
  expect([drain.mock.calls.length, asked.length]).toEqual([2, 1])
  asked[0]!.answer()
  await saving
})

test('a cluster that never answers ends the save, and the changes are still there', async () => {
  const { asked, put, save, notices, own } = setUp()
  put('a', 'me')
  void save()
  await pass(60_000)
  expect([asked.length, own(), notices]).toEqual([3, ['a'], [expect.stringContaining('Your changes are still here.')]])
})

test('a save waits for the connection, however long, and is not refused by its own predecessor', async () => {
  const { asked, hub, put, save, notices } = setUp()
  put('a', 'me')
  const saving = save()
  await pass()
  asked[0]!.fail(new NoAnswerError())
  hub.emit('connection:state', 'closed')
  // Ten minutes without a connection bring no further attempt. The second request goes out when
  // the connection is open again.
  await pass(600_000)
  expect(asked).toHaveLength(1)
  hub.emit('connection:state', 'open')
  await pass()
  // The lock may stem from the first attempt, whose answer was lost. So DRAFT_LOCKED leads to a
  // third request here and not to a notice.
  asked[1]!.fail(new Error('DRAFT_LOCKED'))
  await pass(10_000)
  asked[2]!.answer()
  await saving
  expect(notices).toEqual(['Successfully saved'])
})

test('who leaves before the connection is back hears that nothing was saved', async () => {
  const { asked, hub, leave, notices, put, save } = setUp()
  put('a', 'me')
  hub.emit('connection:state', 'closed')
  const saving = save()
  await pass()
  // Ending the lifetime that the connection was made with releases the waiting save, which then
  // ends with a notice and without a request.
  leave()
  await saving
  expect([asked, notices]).toEqual([[], [expect.stringMatching(/^You left “Orders” before .* still unsaved/)]])
})

test.each([
  ['is lost before it is sent', 'open'],
  ['was lost before the blueprint was opened', 'closed'],
] as const)('a save whose connection %s waits for what others did meanwhile', async (_, before) => {
  // Has to be set before setUp creates the connection: in the "closed" row no event tells of the
  // loss before the save starts.
  ClusterSocket.state = before
  const { asked, hub, put, save } = setUp()
  put('a', 'me')
  const saving = save()
  if (before === 'open') hub.emit('connection:state', 'closed')
  await pass()
  expect(asked).toHaveLength(0)
  hub.emit('connection:state', 'open')
  await pass()
  asked[0]!.answer()
  await saving
})

test.each([
  ['', ['ines', 'me'], [], []],
  [', also of a block with a newer edit', ['ines', 'me'], [], ['a']],
  [', also where they came while it was under way', ['me'], ['ines', 'me', undefined], []],
])('a save that takes work of a colleague along says whose%s', async (_, before, meanwhile, waiting) => {
  const { asked, put, save, notices } = setUp({ waiting })
  // The index serves as the value, so that successive puts of the same block differ from each
  // other.
  before.forEach((who, at) => put('a', who, at))
  const saving = save()
  await pass()
  meanwhile.forEach((who, at) => put('a', who, `later ${at}`))
  asked[0]!.answer()
  await saving
  expect(notices).toEqual([expect.stringContaining('ines worked on this block too')])
})

test.each([
  ['drawn', false, {}],
  ['cut', true, {}],
  ['removed with its block', true, { is_removed: true }],
])(
  'of a wire that was %s, and whose other end is unsaved work of a colleague, the save says so',
  async (_, isCut, ofA) => {
    const { asked, blocks, save, notices } = setUp()
    // A wire is noted at both of its ends, so a, b and c have to agree. For a cut, the wired
    // blocks come first and the bare ones follow.
    const wired = [
      block('a', { out_pins: [wire('b', 'o', 'i'), wire('c', 'o', 'i')] }),
      block('b', { in_pins: [wire('a', 'o', 'i')] }),
      block('c', { in_pins: [wire('a', 'o', 'i')] }),
    ]
    const bare = [block('a', ofA), block('b'), block('c')]
    const [before, after] = isCut ? [wired, bare] : [bare, wired]
    blocks.put([...before, block('d')])
    // By index, a and b are the operator's and c is ines's. The wire from a to b is thus saved
    // whole, while the one from a to c still lacks its other end.
    blocks.put(after.map((one, index) => ({ ...one, modified_user: ['me', 'me', 'ines'][index]! })))
    // Work of others without a wire that changed is nobody's concern.
    blocks.put([block('d', { modified_user: 'tomas', value: 'new' })])
    const saving = save()
    await pass()
    asked[0]!.answer()
    await saving
    expect(notices).toEqual([
      expect.stringMatching(/^Successfully saved. Some wires change only once unsaved work of ines is saved/),
    ])
  },
)

test('what was made and removed again is nothing to save, and goes along with the next change', async () => {
  const { asked, blocks, put, save, notices, own } = setUp()
  for (const [guid, modified_user] of Object.entries({ mine: 'me', hers: 'ines' }))
    blocks.put([block(guid, { modified_user, is_created: true, is_removed: true })])
  await save()
  // Created and removed without a save in between, "mine" doesn't count as a change, so the save
  // sends and says nothing. It is sent along once a is changed, and then leaves the records;
  // "hers" stays.
  expect([own(), asked, notices]).toEqual([[], [], []])
  put('a', 'me')
  const saving = save()
  await pass()
  expect(asked[0]?.guids).toEqual(['a', 'mine'])
  asked[0]!.answer()
  await saving
  expect([...blocks.records.keys()]).toEqual(['hers', 'a'])
})

test('a save that a return to a snapshot has overtaken is no success', async () => {
  const { asked, put, save, notices } = setUp()
  put('a', undefined, 'saved')
  put('a', 'me', 'mine')
  const saving = save()
  await pass()
  // The block is back at its saved value before the answer comes, so there is no change left that
  // could be called saved.
  put('a', undefined, 'saved')
  asked[0]!.answer()
  await saving
  expect(notices).toEqual([])
})

test('only what the cluster stored counts as saved', async () => {
  const { asked, blocks, put, save, notices, own } = setUp({ held: ['held'] })
  for (const guid of ['a', 'held', 'full']) put(guid, 'me')
  blocks.put([block('gone', { modified_user: 'me', is_removed: true })])
  const saving = save()
  await pass()
  asked[0]!.answer({ failed: { full: 'message=No room' } })
  await pass(2000)
  await saving
  // Of the four blocks, a is saved and no longer an own change, and the removed one leaves the
  // records once its removal is stored. The held and the refused block stay own changes.
  expect([own(), blocks.records.has('gone')]).toEqual([['held', 'full'], false])
  expect(notices[0]).toContain('1 block was not saved because Kelm refused it')
})

test.each([
  [['me'], 'DRAFT_CHANGED', 'Could not save changes: the blueprint changed while it was being saved. Try again.'],
  [['me'], 'toString', 'Could not save changes: Kelm did not accept the save. Your changes are still here.'],
  [['ines'], '', 'the 1 pending change belongs to another user, who has to save it.'],
  [['ines', 'ines'], '', 'the 2 pending changes belong to another user, who has to save them.'],
])('changes of %j, refused with "%s": %s', async (users, code, notice) => {
  const { asked, put, save, notices } = setUp()
  users.forEach((user, index) => put(String(index), user))
  const saving = save()
  await pass()
  // The error's message carries the code. In the rows where all changes are a colleague's there is
  // no request to fail, hence the optional call.
  asked[0]?.fail(new Error(code))
  await saving
  expect(notices).toEqual([expect.stringContaining(notice)])
})

test.each([
  ['without the right', { canSave: false }, 'permissions'],
  ['in the timeline', { timelineMode: true }, 'Close it to save'],
])('%s nothing is sent, and the operator hears why', async (_, options, reason) => {
  const { asked, put, save, notices } = setUp(options)
  put('a', 'me')
  await save()
  expect([asked.length, notices]).toEqual([0, [expect.stringContaining(reason)]])
})

test('an error of the cluster is not called a refusal', () => {
  const validation = emptyValidationState()
  for (const guid of ['a', 'b', 'c']) validation.held.add(guid)
  expect(notSavedText(validation, 0)).toMatch(/^Saved. 3 blocks were not saved because Kelm has an error/)
  expect(notSavedText({ ...validation, isForbidden: true }, 0)).toMatch(/because your account may not change/)
  // One mark splits the three held blocks: a is now told as refused, while b and c remain with the
  // error.
  setMark(validation, 'a', 'red', [])
  expect(notSavedText(validation, 0)).toMatch(/1 block was .* refused it.* 2 blocks were .* has an error/)
})
