// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import type { StudioEvents } from '#core/events/studio-events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createScene } from '../../canvas/scene'
import { createDrafts } from '../../edits/drafts/drafts'
import { createJournal } from '../../edits/journal/journal'
import { createUndo } from '../../edits/history/undo'
import type { ActionRecord } from '../../model/records'
import { createShapes } from '../../ground/shapes'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { createRemoveActions } from '../../canvas/wiring/remove-action'
import { createLayout } from './layout'
import type { LayoutBarRecord } from './records'

interface Request {
  path: string
  body: Record<string, unknown>
  answer(result?: unknown): Promise<void>
  fail(error: unknown): Promise<void>
}

interface ShownBar {
  bar: LayoutBarRecord
  canUndo: boolean
  [event: string]: unknown
}

const LAYOUT = 'blueprintactions/layout/bp'
const WRITE = 'blueprintactions/bulkunsaved'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  dispose()
  vi.useRealTimers()
})
let dispose = () => {}

/** The whole room with real blocks, drafts and undo, and a cluster that answers when the test tells it to. */
function setUp() {
  const requests: Request[] = []
  const settle = async () => void (await vi.advanceTimersByTimeAsync(0))
  const cluster = {
    websocket_id: 'mine',
    request: (_method: string, path: string, { body }: { body?: unknown } = {}) =>
      new Promise<unknown>((resolve, reject) => {
        const answer = (result: unknown = {}) => (resolve(result), settle())
        const fail = (error: unknown) => (reject(error), settle())
        // What is told to other windows waits for no answer.
        if (!path.includes('/realtime/')) requests.push({ path, body: body as Record<string, unknown>, answer, fail })
      }),
  }
  const hub = createEventhub()
  const may = { edit: true }
  const ground = testGround({ cluster, hub, mayEdit: () => may.edit })
  vi.spyOn(ground.types, 'getType').mockResolvedValue(null)
  Object.assign(ground.state, { isLoading: false, blueprint: { _meta: { guid: 'bp' }, tags: [] } })
  const journal = createJournal()
  const drafts = createDrafts({ ...ground, journal })
  const shapes = createShapes({
    blocks: ground.blocks,
    typeOf: () => undefined,
    textWidth: () => 10,
    coreVersion: () => 0,
    isAlone: () => false,
  })
  const first = { ...ground, shapes, journal, drafts }
  const scene = createScene({ ...first, changed() {}, moved() {} })
  const seen = { left: 0, top: 0, right: 900, bottom: 900 }
  const canvas = {
    scene,
    stage: { redraw() {}, seenBox: () => seen, cardSize: () => ({ width: 0, height: 0 }) },
    overlays: [],
    gestures: [],
    camera: { toCanvas: vi.fn() },
  }
  const history = createUndo(first)
  const wiring = { removeActions: createRemoveActions(first) }
  const remote = { canvasFit: vi.fn(async (_target?: unknown) => {}), showDraftBar() {} }
  const layout = createLayout({ ...first, canvas, history, wiring, remote })
  dispose = layout.dispose

  const { blocks, panels, selection } = ground
  blocks.put([block('a'), block('b', { position: [0, 320] }), block('f', { type: 'group', width: 600, height: 300 })])
  const barPanel = panels.at(-2)!.component as () => { props: ShownBar } | null
  const shownBar = () => barPanel()?.props
  return {
    blocks,
    canvas,
    drafts,
    history,
    hub,
    journal,
    layout,
    may,
    remote,
    requests,
    selection,
    state: ground.state,
    bar: () => shownBar()?.bar,
    canUndo: () => shownBar()?.canUndo,
    press: (event: string) => (shownBar()![event] as () => void)(),
    run: async (request: Partial<StudioEvents['bp:layout'][0]> = { scope: ['a', 'b'] }) => (
      hub.emit('bp:layout', { mode: 'tidy', ...request }),
      settle()
    ),
    placeOf: (guid: string) => blocks.records.get(guid)?.position,
    drawnAt: (guid: string) => [canvas.scene.blocks.get(guid)!.y, canvas.scene.blocks.get(guid)!.x],
    edit: (guid: string, value: unknown) => drafts.updateActionWithData({ ...blocks.records.get(guid)!, value }),
    sent: (at: number) => requests[at]!.body as unknown as ActionRecord[],
  }
}

test('writes that wait go first, and the layout is asked for once they are answered', async () => {
  const { edit, run, requests, placeOf, bar, canUndo, press } = setUp()
  edit('a', 1)
  await run()
  expect(requests.map(({ path }) => path)).toEqual([WRITE])
  edit('b', 1)
  await requests[0]!.answer()
  expect(requests.map(({ path }) => path)).toEqual([WRITE, WRITE])
  await requests[1]!.answer()
  const sizes = { a: { h: expect.any(Number) } }
  expect(requests[2]).toMatchObject({ path: LAYOUT, body: { mode: 'tidy', scope: ['a', 'b'], sizes } })
  await requests[2]!.answer({ positions: { a: [64, 64], b: [0, 320], gone: [1, 1] } })
  expect([placeOf('a'), bar()?.headline, canUndo()]).toEqual([[64, 64], 'Tidied 1 block.', true])
  press('onUndo')
  expect([placeOf('a'), bar()]).toEqual([[0, 0], undefined])
})

test.each([
  ['stays where some of them are still seen', [64, 64], []],
  ['goes with them where all have left it', [-900, 0], [[{ guids: ['a', 'b'] }]]],
])('the view of a layout %s', async (_, position, shown) => {
  const { run, requests, remote } = setUp()
  for (const mode of ['arrange', 'tidy'] as const) {
    await run({ mode })
    await requests.at(-1)!.answer({ positions: { a: position, b: [-900, 600] } })
    expect(remote.canvasFit.mock.calls).toMatchObject(shown)
    remote.canvasFit.mockClear()
  }
})

test('writes that are never answered keep a layout from starting', async () => {
  const { edit, run, requests, bar } = setUp()
  edit('a', 1)
  await run()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(requests.every(({ path }) => path === WRITE)).toBe(true)
  expect(bar()).toMatchObject({ state: 'error', retry: true, headline: expect.stringContaining('still being saved') })
})

test('what is edited while the cluster works is written again, at its new place', async () => {
  const { edit, run, requests, sent } = setUp()
  await run()
  edit('a', 'typed meanwhile')
  await vi.advanceTimersByTimeAsync(500)
  await requests[1]!.answer()
  await requests[0]!.answer({ positions: { a: [64, 64], b: [64, 640] } })
  await vi.advanceTimersByTimeAsync(500)
  expect(requests).toHaveLength(3)
  expect(sent(2)).toMatchObject([{ _meta: { guid: 'a' }, value: 'typed meanwhile', position: [64, 64] }])
})

test('the news of the new places may come before the answer', async () => {
  const { blocks, run, requests, placeOf, bar, press } = setUp()
  await run()
  blocks.put([block('a', { position: [64, 64], modified_user: 'me' })])
  await requests[0]!.answer({ positions: { a: [64, 64] } })
  expect(bar()?.headline).toBe('Tidied 1 block.')
  press('onUndo')
  expect(placeOf('a')).toEqual([0, 0])
})

test('a preview draws places and sizes, and changes nothing until it is kept', async () => {
  const { canvas, run, requests, placeOf, drawnAt, layout, bar, blocks } = setUp()
  const answer = {
    positions: { a: [64, 96] },
    frames: { f: { position: [32, 32], width: 900, height: 500 } },
    unwired: ['b'],
    new_frames: [{ staged: false }],
  }
  await run({ mode: 'arrange' })
  expect(requests[0]!.body).toMatchObject({ mode: 'arrange', dry_run: true })
  await requests[0]!.answer(answer)
  expect(bar()).toMatchObject({ headline: 'Arrange would move 2 blocks.', notes: ['1 block is wired to nothing.'] })
  expect([drawnAt('a'), placeOf('a')]).toEqual([
    [64, 96],
    [0, 0],
  ])
  expect(canvas.scene.blocks.get('f')!.shape).toMatchObject({ width: 900, height: 500 })
  // A colleague's edit reaches the block during the preview.
  blocks.put([{ ...blocks.records.get('a')!, value: 'theirs' }])
  expect([drawnAt('a'), layout.marksOf('a')]).toEqual([[64, 96], { 'is-layout-preview': true }])

  layout.cancelLayoutPreview()
  expect([drawnAt('a'), canvas.scene.blocks.get('f')!.shape.width, bar()]).toEqual([[0, 0], 600, undefined])

  await run({ mode: 'arrange' })
  await requests[1]!.answer(answer)
  void layout.keepLayoutPreview()
  await vi.advanceTimersByTimeAsync(0)
  expect(requests[2]!.body).not.toHaveProperty('dry_run')
  const frame = block('new', { type: 'group', width: 300, height: 200, is_created: true, modified_user: 'me' })
  const document = { _meta: frame._meta, unsaved: frame }
  await requests[2]!.answer({ ...answer, new_frames: [{ staged: true, document }] })
  expect([placeOf('a'), blocks.records.get('f')!.width, blocks.records.has('new')]).toEqual([[64, 96], 900, true])
})

test('one step takes back the moves and the frame; deleted blocks come back by a step of their own', async () => {
  const { blocks, run, requests, bar, press, canUndo, edit, journal } = setUp()
  await run({ scope: ['a', 'b'] })
  const fields = { guid: 'new', name: 'Wired to nothing', position: [0, 0], width: 300, height: 200 }
  blocks.put([block('called')])
  await requests[0]!.answer({ positions: { a: [64, 64] }, unwired: ['a', 'b', 'called'], new_frames: [fields] })
  expect(bar()?.unwired).toMatchObject({ text: '3 blocks are wired to nothing.', frames: ['new'] })
  // Meanwhile one of them gets a value, and another a caller.
  const caller = block('caller', { function: { _meta: { guid: 'called' } } })
  blocks.put([{ ...blocks.records.get('b')!, in_pins: [{ in_id: 'value', value: 1 }] }, caller])
  press('onDeleteUnwired')
  const removed = () => ['a', 'b', 'called', 'new'].filter((guid) => blocks.records.get(guid)!.is_removed)
  expect([removed(), bar()?.notes]).toEqual([['a', 'new'], ['Deleted 1 block that was wired to nothing.']])
  expect(journal.next('undo')!.description).toBe('Delete 1 unwired block')
  press('onUndo')
  expect(removed()).toEqual([])

  await run({ scope: ['a', 'b'] })
  await vi.advanceTimersByTimeAsync(0)
  await requests.at(-1)!.answer()
  await requests.at(-1)!.answer({ positions: { a: [640, 64] } })
  expect(canUndo()).toBe(true)
  edit('b', 'later')
  expect(canUndo()).toBe(false)
})

test.each<[way: string, takeBack: (room: ReturnType<typeof setUp>) => void]>([
  ['an undo', ({ history }) => history.undoRecent()],
  ['a reset', ({ journal }) => journal.clear()],
  ["a colleague's reset", ({ blocks }) => blocks.put([block('a')])],
])('the bar goes with a layout that is taken back by %s', async (_, takeBack) => {
  const room = setUp()
  const { run, requests, bar, edit, history, blocks, placeOf } = room
  await run()
  await requests[0]!.answer({ positions: { a: [64, 64] }, unwired: ['a', 'b'] })
  edit('b', 'later')
  history.undoRecent()
  expect(bar()?.headline).toBe('Tidied 1 block.')
  // A colleague saves it.
  blocks.put([block('a', { position: placeOf('a') })])
  expect(bar()?.headline).toBe('Tidied 1 block.')
  takeBack(room)
  expect(bar()).toBeUndefined()
})

test.each([
  ['the right to edit was lost while writes were answered', true, undefined],
  ['it was lost while the cluster laid out', false, expect.stringContaining('left edit mode')],
])('%s', async (_, isBefore, headline) => {
  const { edit, run, requests, may, placeOf, bar } = setUp()
  edit('a', 1)
  await run()
  if (isBefore) may.edit = false
  await requests[0]!.answer()
  may.edit = false
  await requests[1]?.answer({ positions: { a: [64, 64] } })
  expect([requests.length, placeOf('a'), bar()?.headline]).toEqual([isBefore ? 1 : 2, [0, 0], headline])
})

test.each([
  [{ error: 'METHOD_NOT_ALLOWED' }, "The current version of Kelm Core doesn't support the Tidy feature yet.", false],
  [new Error('Cannot POST /x'), "The current version of Kelm Core doesn't support the Tidy feature yet.", false],
  [{ error: 'BLUEPRINT_HAS_NO_ACTIONS' }, 'There are no blocks to tidy.', true],
  [null, 'Tidy failed: unknown error', true],
  ['late', 'Kelm Core did not answer in time. Reload the blueprint to see what was staged.', true],
])('the cluster refuses with %j', async (error, headline, retry) => {
  const { run, requests, bar } = setUp()
  await run()
  if (error === 'late') await vi.advanceTimersByTimeAsync(90_000)
  else await requests[0]!.fail(error)
  // The bar asks the cluster for its version, which fails too.
  for (const { path, fail } of requests) if (path === 'info') await fail(new Error())
  await vi.advanceTimersByTimeAsync(0)
  expect(bar()).toMatchObject({ state: 'error', headline, retry })
})

test.each([
  ['a selection', { scope: 'selection' as const }, ['a', 'b'], { scope: ['a', 'b'] }],
  ['one selected block', { scope: 'selection' as const }, ['a'], { dry_run: true }],
  ["a frame's blocks", { frame: 'f' }, [], { scope: ['a', 'b', 'f'] }],
  ['a frame that is not here', { frame: 'x' }, [], { dry_run: true }],
])('%s is laid out', async (_, request, selected, body) => {
  const { run, requests, selection } = setUp()
  selection.select(selected)
  await run(request)
  const { sizes: _sizes, ...asked } = requests[0]!.body
  expect(asked).toEqual({ mode: 'tidy', ...body })
})
