import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createHostBridge } from '../../lib/bridge'
import { recordingLog } from '../../lib/test-tools'
import { APP_ORIGIN, isAppSchemeUrl } from '../../lib/request-host'
import { createFakeRuntime, senderOf } from '../../lib/runtime-fake'
import { previewScenario } from './preview'
import { startUpdater } from './start'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function studio(preview: string) {
  const fake = createFakeRuntime()
  const { runtime } = fake
  const log = recordingLog()
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: () => ({ kind: 'studio', cluster: null }),
    logger: () => log,
  })
  const win = runtime.windows.create({})
  void win.page.load(`${APP_ORIGIN}/a.example/home`)
  const onItemChanged = vi.fn()
  const ownsContents = (page: unknown) => page === win.page
  const updater = startUpdater({ runtime, bridge, preview, ownsContents, onItemChanged, log })
  const last = () => win.page.pushes('onUpdateEvent').at(-1)
  return { ...fake, updater, win, log, onItemChanged, last }
}

test.each([
  [' Ready ', false, 'ready'],
  ['ready', true, null],
  ['fast', false, null],
  [undefined, false, null],
])('preview %j, packaged: %j, plays %j', (value, packaged, scenario) => {
  expect(previewScenario(value, packaged)).toBe(scenario)
})

test('download: every window follows it for 39.2 seconds, the menu changes twice; then it stays ready', async () => {
  const { last, updater, onItemChanged, log, win } = studio('download')
  await vi.advanceTimersByTimeAsync(3000)
  expect(last()).toMatchObject({ state: 'downloading', version: '9.9.9', percent: 0 })
  await vi.advanceTimersByTimeAsync(39_199)
  expect(last()).toMatchObject({ state: 'downloading', percent: 99 })
  await vi.advanceTimersByTimeAsync(1)
  expect([last(), onItemChanged.mock.calls.length]).toMatchObject([{ state: 'downloaded' }, 2])
  const pushes = win.page.pushes('onUpdateEvent').length
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(win.page.pushes('onUpdateEvent')).toHaveLength(pushes)
  expect([updater.installNow(), log.lines]).toEqual([
    true,
    [
      'info: update preview: running the "download" scenario instead of the real feed',
      'info: update preview: Restart now would install 9.9.9 here; a preview only logs it.',
    ],
  ])
})

test('error: it stops at 62 percent, and once set aside the next try comes folded', async () => {
  const { last, updater } = studio('error')
  await vi.advanceTimersByTimeAsync(3000 + 24_399)
  expect(last()).toMatchObject({ state: 'downloading', percent: 61 })
  await vi.advanceTimersByTimeAsync(1)
  expect(last()).toMatchObject({ state: 'error', phase: 'download', version: '9.9.9', network: false })
  expect(updater.dismiss()).toBe(true)
  await vi.advanceTimersByTimeAsync(3_600_000 - 27_400)
  expect(last()).toMatchObject({ state: 'downloading', dismissed: true })
})

test('offline: each check says so at once', async () => {
  const { last, log } = studio('offline')
  await vi.advanceTimersByTimeAsync(3000)
  expect(last()).toMatchObject({ state: 'error', phase: 'check', network: true })
  const failure = 'warn: update check failed: net::ERR_INTERNET_DISCONNECTED'
  expect(log.lines.slice(1)).toEqual([failure, failure])
})

test('ready: the operator who asked may restart at once, and only the studio itself may do it for them', async () => {
  const { ask, win, boxes, answers, log, updater, runtime } = studio('ready')
  const from = senderOf(win.page)
  const cluster = senderOf(win.page, { url: 'https://a.example/login' })
  answers.push(1, 1, 0)
  updater.checkNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(boxes.map(({ message }) => message)).toEqual([
    'Kelm Studio 9.9.9 is available.',
    'Kelm Studio 9.9.9 is ready to install.',
  ])
  expect(log.lines).toHaveLength(1)
  updater.checkNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(log.lines).toHaveLength(2)

  expect(await ask(from, 'updateStatus')).toMatchObject({ state: 'downloaded', here: true })
  const popup = runtime.windows.create({})
  void popup.page.load(`${APP_ORIGIN}/a.example/popup`)
  expect(await ask(senderOf(popup.page), 'updateStatus')).toMatchObject({ here: false })
  expect([await ask(cluster, 'updateStatus'), await ask(cluster, 'installUpdate')]).toEqual([null, false])
  expect([await ask(from, 'installUpdate'), await ask(from, 'dismissUpdate')]).toEqual([true, true])
  expect(log.lines).toHaveLength(3)
})
