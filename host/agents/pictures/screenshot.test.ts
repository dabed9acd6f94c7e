import type { CanvasState } from '#libs/records'
import type { Page } from '#runtime/types'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeRuntime } from '../../lib/runtime-fake'
import { recordingLog } from '../../lib/test-tools'
import { createScreenshot } from './screenshot'
import type { CaptureRequest } from './screenshot'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const GUID = `${'a'.repeat(64)}b12`
const PNG = { png: new Uint8Array([1, 2, 3]), width: 800, height: 600 }
const PICTURE = { data: 'AQID', mimeType: 'image/png', width: 800, height: 600 }
const request = { cluster: 'A.example', blueprint: null, target: null, fit: true, select: false }
const onCanvas = (blueprint: string): CanvasState => ({
  path: `/a.example/blueprints/view/${blueprint}`,
  host: 'a.example',
  blueprint,
  canvasReady: true,
})
const ELSEWHERE: CanvasState = { path: '/a.example/home', host: null, blueprint: null, canvasReady: false }

function setUp(shown: CanvasState) {
  const { runtime } = createFakeRuntime()
  const win = runtime.windows.create({})
  win.page.capture = async () => PNG
  const window = { shown, asked: [] as unknown[], navigate: (_route: string): void => {} }
  const canvas = {
    state: async () => window.shown,
    fit: async (_: Page, target: unknown) => (window.asked.push(['fit', target, window.shown]), window.shown),
    select: async (_: Page, target: unknown) => (window.asked.push(['select', target]), window.shown),
  }
  const log = recordingLog()
  const screenshot = createScreenshot({
    windows: { windowFor: (host) => (host === 'A.example' ? win : null) },
    navigate(_, route) {
      window.asked.push(route)
      window.navigate(route)
    },
    canvas,
    log,
  })
  const capture = async (more: Partial<CaptureRequest> = {}) => {
    const taken = screenshot.capture({ ...request, ...more }).catch((error: Error) => error.message)
    await vi.advanceTimersByTimeAsync(60_000)
    return taken
  }
  return { capture, window, win, log }
}

test('pictures what the window shows, framed and marked', async () => {
  const { capture, window } = setUp(onCanvas(GUID))
  const picture = { ...PICTURE, blueprint: GUID }
  expect(await capture({ blueprint: GUID, target: { guids: ['x'] }, select: true })).toEqual(picture)
  expect(await capture({ fit: false, select: true })).toEqual(picture)
  expect(window.asked).toEqual([
    ['fit', { guids: ['x'] }, window.shown],
    ['select', { guids: ['x'] }],
  ])
})

test('a window that shows something else goes there, and is waited for until it shows the newest version', async () => {
  const { capture, window, log } = setUp(ELSEWHERE)
  const onItsWay = [{ canvasReady: false }, { isCopy: true }, {}].map((now) => ({ ...onCanvas(GUID), ...now }))
  window.navigate = () => onItsWay.forEach((state, i) => setTimeout(() => (window.shown = state), i * 5000))
  expect(await capture({ blueprint: GUID })).toEqual({ ...PICTURE, blueprint: GUID })
  expect(window.asked).toEqual([`/a.example/blueprints/view/${GUID}`, ['fit', null, onItsWay[2]]])
  expect(log.lines).toEqual([`info: capturing ${GUID} on A.example - navigating the window there first`])
})

test('pictures that are asked for at once show one blueprint each', async () => {
  const { capture, window } = setUp(onCanvas(GUID))
  window.navigate = (route) => void setTimeout(() => (window.shown = onCanvas(route.split('/').at(-1)!)), 100)
  const [b, c] = ['b', 'c'].map((letter) => `${letter.repeat(64)}b12`) as [string, string]
  const taken = await Promise.all([b, GUID, c].map((blueprint) => capture({ blueprint })))
  expect(taken).toMatchObject([{ blueprint: b }, { blueprint: GUID }, { blueprint: c }])
})

test('an agent of one cluster gets no picture of another, to which the operator has gone on in the window', async () => {
  const { capture, window } = setUp({ ...onCanvas(GUID), host: 'b.example' })
  expect(await capture({ target: { guids: ['x'] }, select: true })).toBe(
    'that window is not showing a blueprint canvas',
  )
  expect(window.asked).toEqual([])
})

test.each([GUID, null])('an operator who leaves meanwhile is not pictured on another page (%#)', async (blueprint) => {
  const { capture, window, win } = setUp(onCanvas(GUID))
  win.page.capture = async () => {
    window.shown = ELSEWHERE
    return PNG
  }
  expect(await capture({ blueprint })).toBe('the operator went to another page meanwhile')
})

test("the Assistant's panel is cut off, and not pictured while it opens", async () => {
  const { capture, window, win } = setUp({ ...onCanvas(GUID), besidePanel: 0.7 })
  const taken: unknown[] = []
  win.page.capture = async (share) => (taken.push(share), PNG)
  expect(await capture()).toMatchObject(PICTURE)
  expect(taken).toEqual([0.7])
  window.shown = onCanvas(GUID)
  win.page.capture = async () => ((window.shown = { ...onCanvas(GUID), besidePanel: 0.7 }), PNG)
  expect(await capture()).toContain('opened the Assistant')
  window.shown = { ...onCanvas(GUID), besidePanel: 0 }
  expect(await capture()).toContain('panel covers')
})

test('an operator who stays is not pictured with another blueprint', async () => {
  const { capture, window } = setUp(onCanvas('mine'))
  expect(await capture({ blueprint: GUID })).toBe('the blueprint did not finish loading in time')
  expect(window.asked).toEqual([`/a.example/blueprints/view/${GUID}`])
})

test.each(['canvas', '../../settings', 'fc984a28'])('"%s" is no blueprint, and the operator stays', async (name) => {
  const { capture, window } = setUp(onCanvas('mine'))
  expect(await capture({ blueprint: name })).toBe('that is not a usable blueprint reference')
  expect(window.asked).toEqual([])
})

test('every other failure has its own sentence', async () => {
  const { capture, window, win } = setUp(ELSEWHERE)
  expect(await capture()).toBe('that window is not showing a blueprint canvas')
  window.shown = { ...onCanvas(GUID), isHidden: true }
  expect(await capture({ blueprint: GUID })).toBe('that window is not showing a blueprint canvas')
  expect(window.asked).toEqual([])
  window.shown = onCanvas('g')
  win.page.capture = async () => ({ ...PNG, width: 0 })
  expect(await capture()).toBe('the window produced an empty capture')
  win.page.capture = () => new Promise(() => {})
  expect(await capture()).toBe('the window gave no picture within 15 seconds')
  const missing = 'no KELM Studio window is open for b — open the cluster first'
  expect(await capture({ cluster: 'b' })).toBe(missing)
  win.destroy()
  expect(await capture()).toBe('no KELM Studio window is open for A.example — open the cluster first')
})
