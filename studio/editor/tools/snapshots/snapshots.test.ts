// @vitest-environment happy-dom
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { createEventhub } from '#core/events/eventhub'
import type { Notice } from '#core/notices/notify'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { blockHeight } from '../../canvas/renderer/transform'
import { block, type } from '../../ground/test-blocks'
import { firstPlace, movedBy, resizedBy } from './floating'
import { actionAt, actionDetail, transformOf, zoomedAt, type PreviewView } from './preview-view'
import { sizedBlocks } from './sized-blocks'
import {
  actionDrift,
  authorColor,
  authorInitials,
  authorName,
  dateOf,
  formatBytes,
  readSnapshot,
  unsavedWork,
} from './snapshot'
import { createSnapshots } from './snapshots'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const hub = createEventhub()
  const order: string[] = []
  const answers: Record<string, unknown> = { GET: [{ _meta: { guid: 's' }, action_count: 4 }] }
  async function request(method: string, path: string, { body }: { body?: object } = {}) {
    order.push(`${method} ${path} ${JSON.stringify(body) ?? ''}`.trim())
    if (answers[method] instanceof Error) throw answers[method]
    return answers[method]
  }
  const notices: Notice[] = []
  const drain = async () => order.push('what is pending') > 0
  const snapshots = createSnapshots({
    hub,
    notify: (notice: Notice) => notices.push(notice),
    cluster: { request } as never,
    drafts: { drain, updateBlueprint: async () => void order.push('summary') },
    panels: [],
    isReadOnly: { value: false } as never,
    state: { blueprint: { _meta: { guid: 'bp' }, tags: [] } } as never,
  })
  return { ...snapshots, answers, notices, order, hub }
}

test('a capture holds what was changed a moment ago, and a failed one keeps its label', async () => {
  const { answers, capture, createSnapshot, label, order, snapshots } = setUp()
  label.value = 'Friday'
  answers.POST = new Error('NO_SPACE')
  await createSnapshot()
  expect([capture.value?.state, capture.value?.subtitle, label.value]).toEqual(['failed', 'NO_SPACE', 'Friday'])
  // The remaining steps of the progress must not follow the failure.
  await vi.advanceTimersByTimeAsync(1000)
  expect(capture.value?.state).toBe('failed')

  answers.POST = { _meta: { guid: 's' }, action_count: 4, compressed_bytes: 2048 }
  await createSnapshot()
  expect(order.slice(-3)).toEqual([
    'what is pending',
    'POST blueprints/snapshots/bp {"label":"Friday"}',
    'GET blueprints/snapshots/bp',
  ])
  expect([capture.value?.subtitle, label.value, snapshots.value.length]).toEqual(['4 actions, 2.0 KB', '', 1])
  await vi.advanceTimersByTimeAsync(1600)
  expect(capture.value).toBeNull()
})

test('Enter twice in the field of the label takes one snapshot, however quickly the cluster answers', async () => {
  const { answers, createSnapshot, label, order } = setUp()
  answers.POST = { _meta: { guid: 's' } }
  const taken = () => order.filter((one) => one.startsWith('POST')).length
  label.value = 'Friday'
  await createSnapshot()
  await createSnapshot()
  expect(taken()).toBe(1)
  await vi.advanceTimersByTimeAsync(500)
  await createSnapshot()
  expect(taken()).toBe(2)
})

test('a restore tells what came back, and asks again after a failure', async () => {
  const { answers, close, confirmingRestore, notices, order, restoreSnapshot, active, hub } = setUp()
  hub.emit('bp:snapshots:toggle')
  confirmingRestore.value = 's'
  answers.POST = new Error('<img src=x>')
  await restoreSnapshot('s')
  expect(notices.at(-1)).toMatchObject({ title: 'Restore failed', text: '<img src=x>' })
  expect(confirmingRestore.value).toBe('s')

  answers.POST = { restored: [1, 2, 3], recreated: [4], removed: [], failed: { a: '', b: '' } }
  await restoreSnapshot('s')
  const text = '3 restored, 1 recreated, 0 removed, 2 FAILED'
  expect(notices.at(-1)).toMatchObject({ text, tone: 'yellow' })
  // A restore changes what the blueprint uses, so its summary is made anew.
  expect(order.at(-1)).toBe('summary')

  confirmingRestore.value = 's'
  close()
  expect([confirmingRestore.value, active.value]).toEqual([null, true])
  close()
  expect(active.value).toBe(false)
})

test('a capture without an answer is looked for before it counts as none', async () => {
  const { answers, capture, createSnapshot, label, loadSnapshots, order } = setUp()
  await loadSnapshots()
  label.value = 'Friday'
  answers.POST = new NoAnswerError()
  const lost = createSnapshot()
  await vi.advanceTimersByTimeAsync(2000)
  // The snapshot appears in the list later, since the cluster was still at work.
  answers.GET = [{ _meta: { guid: 'new' }, label: 'Friday', action_count: 7 }, { _meta: { guid: 's' } }]
  await vi.advanceTimersByTimeAsync(1000)
  await lost
  expect([capture.value?.subtitle, label.value]).toEqual(['7 actions', ''])

  label.value = 'Friday'
  const none = createSnapshot()
  await vi.advanceTimersByTimeAsync(13_000)
  await none
  expect([capture.value?.state, label.value]).toEqual(['failed', 'Friday'])
  expect(order.filter((one) => one.startsWith('POST'))).toHaveLength(2)
})

test("a restore without an answer is not said to have failed, and a colleague's isn't taken for it", async () => {
  const { answers, hub, notices, restoreSnapshot } = setUp()
  const ended = vi.fn()
  hub.on('bp:restore:ended', ended)
  answers.POST = new NoAnswerError()
  await restoreSnapshot('s')
  expect(ended).toHaveBeenCalledWith(null)
  expect(notices.at(-1)).toMatchObject({ title: 'The cluster did not answer', tone: 'yellow' })
})

test('a list that could not be read is no empty one', async () => {
  const { answers, loadError, loadSnapshots, snapshots } = setUp()
  answers.GET = new Error('INTERNAL_ERROR')
  await loadSnapshots()
  expect(loadError.value).toBe('INTERNAL_ERROR')
  answers.GET = [{ _meta: { guid: 's' } }]
  await loadSnapshots()
  expect([loadError.value, snapshots.value.length]).toEqual(['', 1])
})

test('a restore says beforehand whose unsaved work it drops', () => {
  const by = (modified_user?: string) => ({ modified_user })
  const nameOf = () => 'Ines Duarte'
  expect(unsavedWork([by('ines'), by(), by('me'), by('ines')], 'me', nameOf)).toBe(
    'Unsaved changes are dropped too, unless the snapshot has them: by Ines Duarte on 2 blocks, by you on 1 block.',
  )
  expect(unsavedWork([by()], 'me', nameOf)).toBe('')
})

test('the words of a card', () => {
  const sizes = [0, 1024, 1025, 1048576, 3 * 1048576].map(formatBytes)
  expect(sizes).toEqual(['0 B', '1024 B', '1.0 KB', '1024.0 KB', '3.0 MB'])
  expect([40, 43, 45].map((now) => actionDrift({ action_count: 43 }, now)?.label)).toEqual([
    '3 removed since',
    'Same count as now',
    '2 added since',
  ])
  expect(['Ines Maria Duarte', 'ines', '', ' '].map(authorInitials)).toEqual(['IM', 'IN', '?', '?'])
  expect(authorColor('Unknown')).toContain('hsl(74, 55%, 52%), hsl(104, 60%, 42%)')
  const by = (created_by: unknown) => authorName({ created_by })
  expect([by({ user: { lastname: 'Vale' } }), by({ username: 'robin' }), by(null)]).toEqual(['Vale', 'robin', ''])
  expect(dateOf(readSnapshot({ _meta: { guid: 's', created: 1717243505 } })!)).toBe('1 June 2024, 14:05:05')
})

test('the floating preview can always be reached', () => {
  const page = { width: 1600, height: 1000 }
  expect(firstPlace(page)).toEqual({ x: 160, y: 190, w: 880, h: 620 })
  const small = firstPlace({ width: 800, height: 600 })
  expect(small).toEqual({ x: 16, y: 100, w: 420, h: 400 })
  expect(movedBy(small, -9999, -9999, page)).toMatchObject({ x: -300, y: 0 })
  expect(movedBy(small, 9999, 9999, page)).toMatchObject({ x: 1520, y: 940 })
  expect(resizedBy(small, -999, -999)).toMatchObject({ w: 420, h: 300 })
})

test('a zoom leaves the block under the pointer in its place', () => {
  const fit = { ox: 100, oy: 50, scale: 0.5, offX: 10, offY: 20 }
  const size = { width: 800, height: 600 }
  const pointer = { x: 123, y: 456 }
  const under = (view: PreviewView) => {
    const { ox, oy, scale, offX, offY } = transformOf(fit, view, size)
    return [(pointer.x - offX) / scale + ox, (pointer.y - offY) / scale + oy].map(Math.round)
  }
  const start = { zoom: 2, panX: 30, panY: -40 }
  for (const zoom of [0.1, 1, 5, 99]) expect(under(zoomedAt(start, zoom, pointer, size))).toEqual(under(start))
  expect(zoomedAt(start, 99, pointer, size).zoom).toBe(12)
})

test('names the block that lies on top, and what tells it apart', () => {
  const blocks = [
    block('below', { position: [10, 10] }),
    block('above', { position: [20, 20], name: '', value: 0, event: 'x'.repeat(99) }),
    block('frame', { type: 'group', position: [0, 0], width: 900, height: 900 }),
  ]
  const at = (x: number, y: number) => actionAt(blocks, { x, y })?._meta.guid
  expect([at(30, 30), at(12, 12), at(800, 800), at(901, 0)]).toEqual(['above', 'below', 'frame', undefined])
  expect(actionDetail(blocks[1]!)).toBe('x'.repeat(80))
})

test.each([
  ['nothing', {}],
  ['what was measured long ago', { placeholder_height: 99 }],
  ['nonsense', { placeholder_height: 'tall' }],
  ['how high the field for its text is', { height: 40 }],
])('a picture has room for all pins of a block whose record says %s', (_, said) => {
  const types = { value_default: type(['a', 'b', 'c', 'd', 'e', 'f'], []) }
  const [drawn] = sizedBlocks([block('a', said)], types, () => 50)
  expect(blockHeight(drawn!)).toBeGreaterThan(6 * 31)
})
