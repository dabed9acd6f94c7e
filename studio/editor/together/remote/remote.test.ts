// @vitest-environment happy-dom
import type { CanvasContext } from '#core/events/canvas-context'
import { createEventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import { createCamera } from '../../canvas/camera'
import type { Gesture, Press } from '../../canvas/pointer'
import { createScene } from '../../canvas/scene'
import { createSelection } from '../../ground/selection'
import { createSettled } from '../../canvas/settled'
import { createState } from '../../ground/state'
import { createShapes } from '../../ground/shapes'
import { block } from '../../ground/test-blocks'
import { createRemote } from './remote'

let dispose = () => {}
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  dispose()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function setUp() {
  const hub = createEventhub()
  const { state } = createState(false)
  Object.assign(state, { isLoading: false, blueprint: { _meta: { guid: 'bp' }, title: 'Orders', tags: [] } })
  const blocks = createBlocks()
  const known = { typeOf: () => undefined, textWidth: () => 10, coreVersion: () => 0, isAlone: () => false }
  const shapes = createShapes({ blocks, ...known })
  const scene = createScene({ blocks, shapes, changed() {}, moved() {} })
  const camera = createCamera()
  const gestures: Gesture[] = []
  const size = { width: 1000, height: 800, ratio: 1 }
  const seenBox = () => ({ left: 0, top: 0, right: 1000, bottom: 800 })
  const stage = { size, seenBox, redraw() {}, draw: vi.fn() }
  const elements = { has: () => true }
  const canvasSettled = createSettled({ camera, scene, stage, elements })
  const canvas = { camera, scene, stage, gestures, overlays: [], canvasSettled }
  const drafts = { drain: vi.fn(async () => true) }
  const selection = createSelection()
  const ground = { hub, state, blocks, shapes, selection, panels: [], username: () => 'me' }
  const remote = createRemote({ ...ground, canvas, drafts } as never)
  dispose = remote.dispose
  const heard: Record<string, unknown[]> = {}
  for (const event of ['blueprint:fit-complete', 'blueprint:select-complete', 'assistant:canvas-context'] as const)
    hub.on(event, (payload: unknown) => void (heard[event] ??= []).push(payload))
  const context = () => heard['assistant:canvas-context']?.at(-1) as CanvasContext
  return { hub, state, blocks, camera, drafts, gestures, heard, remote, selection, stage, context }
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('a minimised window, which has no frames, frames blocks and tells so too', async () => {
  vi.stubGlobal('requestAnimationFrame', () => 1)
  const { hub, blocks, camera, heard, stage } = setUp()
  const frame = { type: 'group', width: 2000, height: 1000 }
  blocks.put([block('near', { ...frame, position: [100, 200] }), block('far', { ...frame, position: [9000, 9000] })])
  hub.emit('blueprint:fit', { guid: 'near', padding: 0.1 })
  await pass(1000)
  expect(heard['blueprint:fit-complete']).toEqual([{ scale: 0.4, guids: ['near'] }])
  const { x, y, zoom } = camera.view
  expect([Math.round(x + 1200 * zoom), Math.round(y + 600 * zoom), stage.draw.mock.calls.length]).toEqual([500, 400, 1])
})

test.each([
  ['all blocks', {}, 1],
  ['a flow, of which it knows nothing', { flow: 'f' }, 1],
  ['blocks that are not here', { guids: ['gone'] }, 0],
])('framing %s is answered %i times', async (_, target, times) => {
  const { hub, blocks, heard } = setUp()
  blocks.put([block('a')])
  hub.emit('blueprint:fit', target)
  await pass(1000)
  expect(heard['blueprint:fit-complete'] ?? []).toHaveLength(times)
})

test('marked blocks join the context, until the operator presses the canvas', async () => {
  const { hub, blocks, gestures, heard, remote, selection, context } = setUp()
  blocks.put([block('a'), block('b')])
  selection.select(['b'])
  hub.emit('blueprint:select', ['a', 'b', 'gone'])
  await pass(1000)
  expect([heard['blueprint:select-complete'], context().selection]).toEqual([[{ guids: ['a', 'b'] }], ['b', 'a']])
  expect(remote.marksOf('a')).toMatchObject({ 'canvas-selected': true })
  for (const gesture of gestures) gesture({ event: { button: 0, ctrlKey: false } } as Press)
  await pass(1000)
  expect([heard['blueprint:select-complete']!.at(-1), context().selection]).toEqual([{ guids: [] }, ['b']])
})

test("agents' drafts are counted, marked, and forgotten once they are saved or edited by hand", async () => {
  const { blocks, context, remote } = setUp()
  const own = block('a', { modified_user: 'me - AI' })
  blocks.put([own, block('b', { modified_user: 'ines - AI' }), block('c', { modified_user: ' - AI' })])
  await pass(120)
  expect([context().draft, remote.marksOf('c')]).toMatchObject([{ count: 2, own: false }, { 'is-agent-draft': false }])
  blocks.put([block('b', { modified_user: 'me' })])
  await pass(120)
  expect([context().draft, remote.marksOf('b')]).toMatchObject([{ count: 1, own: true }, { 'is-agent-draft': false }])
  blocks.put([block('a')])
  expect(remote.marksOf('a')).toMatchObject({ 'is-agent-draft': false, 'is-draft-published': true })
  await pass(440)
  expect([context().draft, remote.marksOf('a')['is-draft-published']]).toEqual([null, undefined])
})

test("an agent's draft on a blueprint that a colleague removes is told as such again when that is restored", async () => {
  const { state, blocks, context } = setUp()
  blocks.put([block('a', { modified_user: 'me - AI' })])
  await pass(120)
  for (const [isGone, draft] of [
    [true, null],
    [false, { count: 1, own: true }],
  ] as const) {
    state.isGone = isGone
    await pass(0)
    expect(context().draft).toEqual(draft)
  }
})

test('blocks that an agent makes appear one after another', async () => {
  const { blocks, remote } = setUp()
  const guids = ['a', 'b', 'c']
  blocks.put(guids.map((guid) => block(guid, { modified_user: 'me - AI' })))
  const entering = () => guids.filter((guid) => remote.marksOf(guid)['is-draft-enters'])
  await pass(0)
  expect(entering()).toEqual(['a'])
  await pass(60)
  expect(entering()).toEqual(['a', 'b'])
  await pass(60)
  expect(entering()).toEqual(guids)
  await pass(280)
  expect(entering()).toEqual([])
})

test('before the Assistant writes to this blueprint, what waits here is written', () => {
  const { hub, drafts } = setUp()
  const wait = vi.fn()
  hub.emit('assistant:canvas-flush', { blueprint: 'other', wait })
  expect(wait).not.toHaveBeenCalled()
  hub.emit('assistant:canvas-flush', { blueprint: 'bp', wait })
  expect([wait.mock.calls.length, drafts.drain.mock.calls.length]).toEqual([1, 1])
})
