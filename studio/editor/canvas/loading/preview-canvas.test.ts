// @vitest-environment happy-dom
import { createEventhub } from '#core/events/eventhub'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLifetime } from '#core/events/lifetime'
import { block } from '../../ground/test-blocks'
import { testGround } from '../../ground/test-ground'
import { createPreviewCanvas } from './preview-canvas'

// The test browser measures no text.
vi.mock('../../ground/text-width', () => ({ createTextWidth: () => () => 0 }))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** `known`: the block types that this browser has; `answers`: how the cluster answers when it is asked for types. */
function setUp(known: readonly string[], answers: () => Promise<void>) {
  const hub = createEventhub()
  const ground = testGround({ cluster: {}, hub })
  const types = {
    types: Object.fromEntries(known.map((type) => [type, {}])),
    ensureRegistryLoaded: async () => {},
    loadTypesFromCache: answers,
  } as never
  const canvas = { canvasSettled: async () => {}, focusAction: vi.fn(), view: { goToCenter: vi.fn() } as never }
  const open = createPreviewCanvas({ ...ground, hub, types, canvas }, createLifetime())
  const drawn = new Promise<number>((resolve) =>
    hub.on('blueprint:preview-blocks-complete', ({ rendered }) => resolve(rendered)),
  )
  return { open, hub, drawn, shown: () => [...ground.blocks.records.keys()] }
}
const handed = [block('a', { type: 'known' }), block('b', { type: 'unheard_of' })]

test('blocks that arrive while the canvas opens stay', async () => {
  const answers = [new Promise<void>((resolve) => setTimeout(resolve, 1000)), Promise.resolve()]
  const { open, hub, drawn, shown } = setUp(['known', 'unheard_of'], () => answers.shift()!)
  const opened = open()
  hub.emit('kelm-preview-blocks', handed)
  await vi.advanceTimersByTimeAsync(1000)
  await opened
  expect([await drawn, shown()]).toEqual([2, ['a', 'b']])
})

test('blocks that others replace before they are drawn are not told as drawn', async () => {
  const answers = [Promise.resolve(), Promise.resolve(), new Promise<void>((resolve) => setTimeout(resolve, 1000))]
  const { open, hub, drawn } = setUp(['known', 'unheard_of'], () => answers.shift()!)
  await open()
  hub.emit('kelm-preview-blocks', handed.slice(1))
  hub.emit('kelm-preview-blocks', handed)
  await vi.advanceTimersByTimeAsync(1000)
  expect(await drawn).toBe(2)
})

test('without the cluster it draws the blocks whose types are known', async () => {
  const { open, hub, drawn, shown } = setUp(['known'], () => new Promise(() => {}))
  void open()
  hub.emit('kelm-preview-blocks', handed)
  await vi.advanceTimersByTimeAsync(15_000)
  expect([await drawn, shown()]).toEqual([1, ['a']])
})
