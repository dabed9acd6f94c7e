import type { CacheRecord, CanvasState } from '#libs/records'
import type { Page } from '#runtime/types'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeRuntime } from '../../lib/runtime-fake'
import type { FakeWindow } from '../../lib/runtime-fake'
import { createHiddenWindows } from './hidden-window'
import { createOffscreenRender } from './offscreen-render'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const READY: CanvasState = { path: '', host: 'a', blueprint: 'canvas', canvasReady: true, rendered: 2 }
const RECORD = { guid: 'g', title: 'Mail', category: 'page', updated: 1, actions: [{ type: 'a' }, { type: 'b' }] }

/** The page's part in each step of a picture. Tests let single steps go wrong. */
const steps = {
  record: RECORD as CacheRecord | { actions: null } | null,
  load: (win: FakeWindow) => win.page.emit('loaded'),
  state: READY,
  rendered: 2,
  fit: async (): Promise<CanvasState> => READY,
  capture: async () => ({ png: new Uint8Array([1, 2, 3]), width: 1600, height: 1000 }),
}

async function render(changed: Partial<typeof steps> = {}) {
  const { record, load, state, rendered, fit, capture } = { ...steps, ...changed }
  const { runtime } = createFakeRuntime()
  const made: FakeWindow[] = []
  const asked: unknown[] = []
  const create = createHiddenWindows({
    addressOf: (route) => `kelm-studio://app${route}`,
    windows: {
      create(options) {
        const win = runtime.windows.create(options)
        made.push(win)
        win.page.capture = capture
        setTimeout(load, 0, win)
        return win
      },
    },
  })
  const { render } = createOffscreenRender({
    createHiddenWindow: create,
    cache: { get: async () => record as CacheRecord | null },
    canvas: {
      state: async () => state,
      blocks: async (_: Page, blocks) => (asked.push(blocks), { ...READY, rendered }),
      fit: async (_: Page, target) => (asked.push(target), fit()),
      select: async (_: Page, target) => (asked.push(target), READY),
    },
  })
  const request = { cluster: 'A', blueprint: 'g', target: { guids: ['x'] }, select: true }
  const result = render(request).catch((error: Error) => error.message)
  await vi.advanceTimersByTimeAsync(60_000)
  return { result: await result, made, asked }
}

test('draws the cached blocks in a window that nobody sees', async () => {
  const { result, made, asked } = await render()
  expect(result).toEqual({
    data: 'AQID',
    mimeType: 'image/png',
    width: 1600,
    height: 1000,
    blueprint: 'g',
    title: 'Mail',
    actions: 2,
  })
  expect(made[0]!.page.loads).toEqual(['kelm-studio://app/a/blueprints/view/canvas'])
  expect([made[0]!.options.hidden, made[0]!.destroyed]).toEqual([true, true])
  expect(asked).toEqual([RECORD.actions, { guids: ['x'] }, { guids: ['x'] }])
})

test('a browser that starts slowly takes nothing from the time of the page', async () => {
  const load = (win: FakeWindow): void => {
    setTimeout(win.emit, 15_000, 'opened')
    setTimeout(win.page.emit, 30_000, 'loaded')
  }
  expect((await render({ load })).result).toMatchObject({ blueprint: 'g' })
})

const failing = (message: string) => () => Promise.reject(new Error(message))
const MISSING =
  'blueprint g is not in the desktop cache for A — open it once in the studio or let sync finish, then try again'

test.each<[string, Partial<typeof steps>]>([
  [MISSING, { record: null }],
  [MISSING, { record: { actions: null } }],
  [
    'the offscreen window could not load: ERR_FAILED',
    { load: (win) => win.page.emit('load-failed', { text: 'ERR_FAILED' }) },
  ],
  ['the offscreen window did not finish loading in time', { load: () => {} }],
  [
    'the canvas never mounted offscreen — is there a saved session for this cluster?',
    { state: { ...READY, canvasReady: false } },
  ],
  [
    'the canvas rendered none of the cached actions — the cache entry may be stale or the action types unavailable',
    { rendered: 0 },
  ],
  ['the canvas did not finish framing', { fit: failing('the canvas did not finish framing') }],
  ['the offscreen window gave no picture within 15 seconds', { capture: () => new Promise(() => {}) }],
])('"%s" leaves no window behind', async (message, changed) => {
  const { result, made } = await render(changed)
  expect([result, made.length]).toEqual([message, message === MISSING ? 0 : 1])
  expect(made.every((win) => win.destroyed)).toBe(true)
})
