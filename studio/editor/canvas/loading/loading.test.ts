// @vitest-environment happy-dom
import 'fake-indexeddb/auto'
import { createChannels } from '#core/cluster/channels'
import { ClusterRest, NoAnswerError } from '#core/cluster/cluster-rest'
import { createEventhub } from '#core/events/eventhub'
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { emptyValidationState } from '../../edits/drafts/validation-state'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { locked, stubLocks } from '../../ground/test-locks'
import type { BlueprintRecord } from '../../model/records'
import { takeAhead } from './ahead'
import type { Rows } from './fetch-actions'
import { getCachedFlow } from './flow-cache'
import { createLoading } from './loading'

// The test browser measures no text.
vi.mock('../../ground/text-width', () => ({ createTextWidth: () => () => 0 }))

vi.mock('./ahead', () => ({ takeAhead: vi.fn(() => null) }))

const HOST = 'cluster.example'

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  vi.stubGlobal('requestIdleCallback', (run: IdleRequestCallback) =>
    run({ didTimeout: false, timeRemaining: () => 50 }),
  )
  localStorage.clear()
  stubLocks()
  ClusterRest.customHost = HOST
})

const stored = (guid: string, value: unknown, update_hash = String(value)) => ({
  ...block(guid, { value, blueprint_guid: 'bp' }),
  _meta: { guid, update_hash },
})

/** The cluster and the browser's storage stay, while pages come and go. */
function setUp() {
  const cluster = {
    rows: [stored('a', 1), stored('b', 1)] as unknown,
    /** Errors or delays that come in place of an answer, by path. */
    troubles: {} as Record<string, Error | Promise<unknown> | undefined>,
    heard: [] as string[],
  }
  async function request(_method: string, path: string, { body }: { body?: { scroll?: 1 } } = {}) {
    cluster.heard.push(path)
    const trouble = cluster.troubles[body?.scroll ? 'scroll' : path]
    if (trouble instanceof Error) throw trouble
    const late = await trouble
    if (late) return late
    if (path.startsWith('blueprints/')) return { _meta: { guid: path.split('/')[1] }, title: 'Orders' }
    if (path === 'blueprintactions/search') return cluster.rows
    if (path === 'blueprintactiontypes/search') return [{ type: 'value_default', _meta: { update_hash: '1' } }]
    return path === 'blueprintactiontypes/types' ? [{ type: 'value_default', _meta: { update_hash: '1' } }] : []
  }

  function visit(pending: string[] = []) {
    const hub = createEventhub()
    const notices: string[] = []
    hub.on('notifications:open', ({ body }) => notices.push(String(body)))
    const ground = testGround({ cluster: { request }, hub, coreVersion: 200100 })
    const view = { restore: vi.fn(), storePosition: vi.fn() }
    const isPending = (guid: string) => pending.includes(guid)
    const readBetweenWrites = <T>(read: () => Promise<T>) => read()
    const drafts = {
      drain: async () => true,
      isPending,
      onRenamed: () => () => {},
      putBackKept: async (reading: () => Promise<unknown>) => void (await reading()),
      putBackTyped: async () => {},
      toldContributors: { ask() {} },
      halfWires: { look: async () => {} },
      readBetweenWrites,
      validation: emptyValidationState(),
    }
    const subscribe = async (channel: string) => void cluster.heard.push(channel)
    const channels = createChannels({ hub, socket: { subscribe, unsubscribe: async () => {} } })
    const loading = createLoading({ ...ground, drafts, canvas: { view } as never }, channels)
    const shown = () => [...ground.blocks.records.values()].map(({ _meta, value }) => `${_meta.guid}${value}`).join(' ')
    return { ...ground, hub, loading, notices, shown, view, drafts }
  }

  /** Opens the blueprint once, so that the next visit finds a copy. */
  async function visitBefore(): Promise<void> {
    const { loading } = visit()
    await loading.open('bp')
    await vi.waitFor(async () => expect(await getCachedFlow(HOST, 'bp')).not.toBeNull())
    loading.dispose()
  }
  return { cluster, visit, visitBefore }
}

const SEARCH = 'blueprintactions/search'

test('the last copy is shown until the cluster answers; what is edited meanwhile stays', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.rows = [stored('a', 2), stored('b', 2), stored('c', 2)]
  let answer = () => {}
  cluster.troubles[SEARCH] = new Promise<void>((resolve) => (answer = resolve))

  const page = visit()
  const opened = page.loading.open('bp')
  await vi.waitFor(() => expect(page.state.isLoading).toBe(false))
  expect(page.shown()).toBe('a1 b1')
  expect(page.state.servingFromCache).toBe(true)
  page.blocks.put([{ ...page.blocks.records.get('b')!, value: 'mine' }])

  answer()
  await opened
  expect(page.shown()).toBe('a2 bmine c2')
  expect(page.state.servingFromCache).toBe(false)
  expect(page.view.restore).toHaveBeenCalledOnce()
  // Subscribed first, then asked: otherwise a change between the two would be missed.
  expect(cluster.heard.lastIndexOf('blueprintactions:updates:bp')).toBeLessThan(cluster.heard.lastIndexOf(SEARCH))
})

test('what was asked for ahead is not asked for again, unless it failed', async () => {
  const { cluster, visit } = setUp()
  localStorage.setItem(`${HOST}:blueprint-guid:bp`, 'bp')
  const record = Promise.resolve({ _meta: { guid: 'bp' }, title: 'Early', tags: [] } as unknown as BlueprintRecord)
  vi.mocked(takeAhead).mockReturnValueOnce({ record, rows: Promise.resolve([stored('a', 7)]) })
  const page = visit()
  await page.loading.open('bp')
  expect([page.shown(), page.state.blueprint?.title]).toEqual(['a7', 'Early'])
  expect(cluster.heard).not.toContain(SEARCH)

  const failed = Promise.reject(new NoAnswerError())
  vi.mocked(takeAhead).mockReturnValueOnce({ record: failed, rows: failed })
  const next = visit()
  await next.loading.open('bp')
  expect([next.shown(), next.state.blueprint?.title]).toEqual(['a1 b1', 'Orders'])
})

test('an answer that another way brings counts only as long as nothing was edited since', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  localStorage.setItem(`${HOST}:blueprint-guid:bp`, 'bp')
  let answer: (rows: Rows) => void = () => {}
  const record = Promise.resolve({ _meta: { guid: 'bp' }, title: 'Orders', tags: [] } as unknown as BlueprintRecord)
  vi.mocked(takeAhead).mockReturnValueOnce({ record, rows: new Promise((resolve) => (answer = resolve)) })
  const page = visit()
  const opened = page.loading.open('bp')
  await vi.waitFor(() => expect(page.shown()).toBe('a1 b1'))
  cluster.rows = [stored('a', 2)]
  page.hub.emit('broadcast', { event: 'guid-unsaved' })
  answer([stored('a', 1), stored('b', 1)])
  await opened
  expect(page.shown()).toBe('a2')
})

test('a block that is removed while the others are being described does not come back', async () => {
  const { cluster, visit } = setUp()
  let describe = () => {}
  cluster.troubles['blueprintactiontypes/types'] = new Promise<void>((resolve) => (describe = resolve))
  const page = visit()
  const opened = page.loading.open('bp')
  await vi.waitFor(() => expect(cluster.heard).toContain('blueprintactiontypes/types'))
  const change = { method: 'removed', data: { _meta: { guid: 'b' } } }
  page.hub.emit('broadcast', { event: 'guid-unsaved', message: change })
  describe()
  await opened
  expect(page.shown()).toBe('a1')

  // Another window brings the block back while this one has no connection.
  page.hub.emit('connection:state', 'closed')
  page.hub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(page.shown()).toBe('a1 b1'))
})

test('what was edited while the connection was away is there, also when it is back before the blueprint', async () => {
  const { cluster, visit } = setUp()
  const page = visit()
  let goOn = () => {}
  page.drafts.putBackKept = async (reading) => {
    await reading()
    await new Promise<void>((resolve) => (goOn = resolve))
  }
  const opened = page.loading.open('bp')
  await vi.waitFor(() => expect(page.shown()).toBe('a1 b1'))
  page.hub.emit('connection:state', 'closed')
  cluster.rows = [stored('a', 2)]
  page.hub.emit('connection:state', 'open')
  goOn()
  await opened
  await vi.waitFor(() => expect(page.shown()).toBe('a2'))
})

test('after a crash nothing is shown that lacks what was done last', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  await visit().loading.open('bp')
  // An editor of the same blueprint that closes properly doesn't hide that another one crashed.
  const beside = visit()
  await beside.loading.open('bp')
  beside.loading.dispose()
  locked.clear()
  cluster.rows = [stored('a', 2)]
  cluster.troubles[SEARCH] = new Promise((resolve) => setTimeout(resolve, 600))
  const page = visit()
  const put = vi.spyOn(page.blocks, 'put')
  // No block shows before the edits that are to come back were found.
  page.drafts.putBackKept = async (reading) => {
    await new Promise((resolve) => setTimeout(resolve, 800))
    expect(put).not.toHaveBeenCalled()
    await reading()
  }
  await page.loading.open('bp')
  expect(put.mock.calls.flat(2).map(({ value }) => value)).toEqual([2])
})

test('after a crash the copy is shown as soon as it is known that the cluster does not answer', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  await visit().loading.open('bp')
  locked.clear()
  cluster.troubles = { 'blueprints/bp': new Promise(() => {}), [SEARCH]: new Promise(() => {}) }
  const page = visit()
  void page.loading.open('bp')
  page.hub.emit('connection:state', 'closed')
  // Else it would come after five seconds.
  await vi.waitFor(() => expect(page.shown()).toBe('a1 b1'), 4000)
  page.loading.dispose()
})

test('a second window shows its copy as early as the first', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  await visit().loading.open('bp')
  cluster.troubles[SEARCH] = new Promise(() => {})
  const beside = visit()
  void beside.loading.open('bp')
  await vi.waitFor(() => expect(beside.shown()).toBe('a1 b1'), 4000)
})

test('the copy is left alone when the cluster answers at once', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.rows = [stored('a', 2)]
  const page = visit()
  const put = vi.spyOn(page.blocks, 'put')
  await page.loading.open('bp')
  expect(put.mock.calls.flat(2).map(({ value }) => value)).toEqual([2])
})

const failures: [name: string, path: string, error: Error, text: string][] = [
  ['a blueprint that is gone', 'blueprints/bp', new Error('DOCUMENT_NOT_FOUND'), 'not exist'],
  ['blocks that are refused', SEARCH, new Error('SEARCH_FAILED'), 'SEARCH_FAILED'],
  ['no answer', SEARCH, new NoAnswerError(), 'did not answer'],
]
test.each(failures)('%s is a failure and no empty blueprint', async (_name, path, error, text) => {
  const { cluster, visit } = setUp()
  cluster.troubles[path] = error
  const { loading, state } = visit()
  await loading.open('bp')
  expect(state.loadError).toContain(text)
  expect(state.blueprintTitleModal).toBe(false)

  cluster.troubles = {}
  await loading.reload()
  expect([state.loadError, state.isLoading]).toEqual(['', false])
})

test.each([
  ['a blueprint is shown together with the edits that this device kept', true, 'a1 bkept'],
  ['a database that does not answer keeps no blueprint from being shown', false, 'a1 b1'],
])('%s', async (_, answers, expected) => {
  const { blocks, drafts, loading, shown, state } = setUp().visit()
  const seen: string[] = []
  watch(
    () => state.isLoading,
    (isLoading) => void (isLoading || seen.push(shown())),
    { flush: 'sync' },
  )
  drafts.putBackKept = async (reading) => {
    await reading()
    if (!answers) return new Promise(() => {})
    await new Promise((resolve) => setTimeout(resolve, 20))
    blocks.put([{ ...blocks.records.get('b')!, value: 'kept' }])
  }
  await loading.open('bp')
  expect(seen).toEqual([expected])
})

test('a block that was drawn before the cluster told its time zone names it all the same', async () => {
  const { cluster, visit } = setUp()
  cluster.rows = [{ ...stored('a', 1), type: 'date_currentdate' }]
  let answer: (rows: unknown) => void
  cluster.troubles['_system/system_key_value/search'] = new Promise((resolve) => (answer = resolve))
  const { loading, shapes } = visit()
  await loading.open('bp')
  const named = () => shapes.of('a').settings.map(({ text }) => text)
  expect(named()).toContain('Timezone: UTC')
  answer!([{ value: 'Europe/Amsterdam' }])
  await vi.waitFor(() => expect(named()).toContain('Timezone: Europe/Amsterdam'))
})

test('without an answer the copy stands, and the next connection brings the rest', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.troubles = { [SEARCH]: new NoAnswerError() }
  cluster.rows = [stored('a', 1), stored('b', 3), stored('c', 3)]
  const page = visit(['a'])
  await page.loading.open('bp')
  expect([page.shown(), page.state.servingFromCache, page.state.loadError]).toEqual(['a1 b1', true, ''])

  cluster.troubles = {}
  cluster.rows = [stored('a', 3), stored('c', 3)]
  page.hub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(page.shown()).toBe('a1 c3'))
  expect(page.state.servingFromCache).toBe(false)
})

test('the copy also gives way when the cluster can read the blocks again', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.rows = [stored('a', 2)]
  cluster.troubles = { [SEARCH]: new Error('INTERNAL_ERROR') }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const page = visit()
  await page.loading.open('bp')
  expect([page.shown(), page.state.servingFromCache]).toEqual(['a1 b1', true])
  await vi.advanceTimersByTimeAsync(5000)
  cluster.troubles = {}
  await vi.advanceTimersByTimeAsync(5000)
  vi.useRealTimers()
  await vi.waitFor(() => expect([page.shown(), page.state.servingFromCache]).toEqual(['a2', false]))
})

test('the copy holds what was edited last, and gives way to what the cluster has', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  const pending: string[] = []
  const page = visit(pending)
  await page.loading.open('bp')
  pending.push('a')
  page.blocks.put([{ ...page.blocks.records.get('a')!, value: 'mine' }])
  window.dispatchEvent(new Event('beforeunload'))
  const kept = async () => (await getCachedFlow(HOST, 'bp'))!.actions[0]
  await vi.waitFor(async () => expect(await kept()).toMatchObject({ value: 'mine' }))

  cluster.troubles = { [SEARCH]: new NoAnswerError() }
  const next = visit()
  await next.loading.open('bp')
  expect(next.shown()).toBe('amine b1')
  cluster.troubles = {}
  next.hub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(next.shown()).toBe('a1 b1'))
})

test('a page that is asked again and again whether it may go copies its blocks only after a change', async () => {
  const { visit, visitBefore } = setUp()
  await visitBefore()
  const pending: string[] = []
  const page = visit(pending)
  await page.loading.open('bp')
  pending.push('a')
  const copied = vi.spyOn(IDBObjectStore.prototype, 'put')
  for (const value of ['first', 'second']) {
    page.blocks.put([{ ...page.blocks.records.get('a')!, value }])
    for (let asked = 0; asked < 3; asked++) window.dispatchEvent(new Event('beforeunload'))
    await vi.waitFor(async () => expect((await getCachedFlow(HOST, 'bp'))!.actions[0]).toMatchObject({ value }))
  }
  const values = copied.mock.calls.map(([flow]) => flow.actions?.[0].value)
  expect(values.filter((value) => value === 'first' || value === 'second')).toEqual(['first', 'second'])
})

test.each([
  ['the copy is shown', true, ''],
  ['and there is no copy, it says so', false, 'The cluster did not answer.'],
])('when the connection breaks while a blueprint opens, %s, and the next one opens it', async (_, hasCopy, text) => {
  const { cluster, visit, visitBefore } = setUp()
  if (hasCopy) await visitBefore()
  cluster.rows = [stored('a', 2)]
  cluster.troubles['blueprints/bp'] = new NoAnswerError()
  const page = visit()
  await page.loading.open('bp')
  expect([page.state.loadError, page.state.isLoading]).toEqual([text, false])

  cluster.troubles = {}
  page.hub.emit('connection:state', 'open')
  await vi.waitFor(() => expect([page.shown(), page.state.loadError]).toEqual(['a2', '']))
})

test.each([
  ['INTERNAL_ERROR', 'a1 b1', '', 1],
  ['DOCUMENT_NOT_FOUND', '', 'It does not exist on this cluster, or not any more.', 0],
])('a blueprint that is refused with %s shows of its copy: "%s"', async (code, shown, loadError, notices) => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.troubles['blueprints/bp'] = new Error(code)
  cluster.troubles[SEARCH] = new Error(code)
  const page = visit()
  await page.loading.open('bp')
  expect([page.shown(), page.state.loadError, page.state.isLoading]).toEqual([shown, loadError, false])
  expect(page.notices).toHaveLength(notices)
})

test('blocks that have been read stay when the rest of the blueprint gets no answer', async () => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.rows = [stored('a', 2)]
  let fail: (error: Error) => void
  cluster.troubles['blueprints/bp'] = new Promise((_, reject) => (fail = reject))
  const page = visit()
  const opened = page.loading.open('bp')
  await vi.waitFor(() => expect([page.shown(), page.state.servingFromCache]).toEqual(['a2', false]), 5000)
  fail!(new NoAnswerError())
  await opened
  expect([page.shown(), page.state.loadError]).toEqual(['a2', ''])
})

test.each([
  ['asks for its name', false],
  ['asks for nothing while the operator is adding a block', true],
])('an empty blueprint, as only the cluster can call it, %s, and the copy survives', async (_, isBegun) => {
  const { cluster, visit, visitBefore } = setUp()
  await visitBefore()
  cluster.rows = []
  const page = visit()
  const opened = page.loading.open('bp')
  page.state.isBegun = isBegun
  await opened
  expect([page.shown(), page.state.blueprintTitleModal]).toEqual(['', !isBegun])
  expect((await getCachedFlow(HOST, 'bp'))!.actions).toHaveLength(2)
})

const many = Array.from({ length: 5000 }, (_, index) => stored(`b${index}`, 1))
test.each([
  ['a full page', many, false],
  ['fewer than there are', { hits: 3, results: many.slice(0, 2) }, false],
  ['a full page of as many as there are', { hits: 5000, results: many }, true],
])('%s is read again if it may be cut off, and not shown if that fails', async (_, rows, isWhole) => {
  const { cluster, visit } = setUp()
  cluster.rows = rows
  cluster.troubles.scroll = new Error('TOO_MUCH')
  const page = visit()
  await page.loading.open('bp')
  const [count, error] = isWhole ? [5000, ''] : [0, 'The cluster says: TOO_MUCH']
  expect([page.blocks.records.size, page.state.loadError]).toEqual([count, error])
  if (!count) expect(await getCachedFlow(HOST, 'bp')).toBeNull()
})

test('blocks that came before the blueprint itself are asked for again when somebody has changed one since', async () => {
  const { cluster, visit } = setUp()
  const guid = `${'0'.repeat(64)}b01`
  let answer = () => {}
  cluster.troubles[`blueprints/${guid}`] = new Promise<void>((resolve) => (answer = resolve))
  const page = visit()
  const opened = page.loading.open(guid)
  await vi.waitFor(() => expect(cluster.heard).toContain(SEARCH))
  cluster.rows = [stored('a', 2)]
  page.hub.emit('broadcast', { event: 'guid-unsaved' })
  answer()
  await opened
  expect(page.shown()).toBe('a2')
})

test('edits wait for the blocks as soon as the connection is back', async () => {
  const { visit } = setUp()
  const { drafts, hub, loading } = visit()
  await loading.open('bp')
  const wait = vi.spyOn(drafts, 'readBetweenWrites')
  const askOthers = vi.spyOn(drafts.toldContributors, 'ask')
  hub.emit('connection:state', 'open')
  expect(wait).toHaveBeenCalledOnce()
  // When all is read.
  await vi.waitFor(() => expect(askOthers).toHaveBeenCalledOnce())
})

test('a blueprint that was removed while there was no connection stays to be seen', async () => {
  const { cluster, visit } = setUp()
  const { loading, shown } = visit()
  await loading.open('bp')
  cluster.troubles['blueprints/bp'] = new Error('DOCUMENT_NOT_FOUND')
  cluster.troubles[SEARCH] = Promise.resolve()
  const before = shown()
  await loading.refresh()
  expect([shown(), cluster.heard.at(-1)]).toEqual([before, 'blueprints/bp'])
})

test('a page that was left while it loaded does nothing more', async () => {
  const { cluster, visit } = setUp()
  let answer = () => {}
  cluster.troubles['blueprints/bp'] = new Promise<void>((resolve) => (answer = resolve))
  const page = visit()
  const opened = page.loading.open('bp')
  page.loading.dispose()
  answer()
  await opened
  expect(cluster.heard).not.toContain(SEARCH)
  expect(page.state.blueprint).toBeNull()
  expect(page.view.storePosition).not.toHaveBeenCalled()
})

test.each([
  ['was reset', false],
  ['was written', true],
])('what %s here while the question had to wait is no newer than its answer', async (_, isWritten) => {
  const { cluster, visit } = setUp()
  const pending: string[] = []
  const { blocks, drafts, hub, loading, shown } = visit(pending)
  await loading.open('bp')
  if (isWritten) pending.push('a')
  const putBack = vi.spyOn(drafts, 'putBackKept')
  let endWrites = () => {}
  const earlierWrites = new Promise<void>((resolve) => (endWrites = resolve))
  drafts.readBetweenWrites = (read) => earlierWrites.then(read)
  hub.emit('connection:state', 'closed')
  hub.emit('connection:state', 'open')
  await vi.waitFor(() => expect(putBack).toHaveBeenCalled())

  // The connection was not back for what a colleague did right after that.
  if (isWritten) pending.pop()
  else blocks.put([block('a', { value: 'reset' })])
  cluster.rows = [stored('a', 'theirs'), stored('b', 1)]
  endWrites()
  await vi.waitFor(() => expect(shown()).toBe('atheirs b1'))
})
