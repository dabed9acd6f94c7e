import { expect, onTestFinished, test, vi } from 'vitest'
import type { NotificationEvent } from '#libs/records'
import { openBridge, recordingLog } from '../lib/test-tools'
import { createNotifications, registerNotifications } from './notifications'
import { createFakeRuntime } from '../lib/runtime-fake'

const MINUTE = 60_000
const event = (type: string, host = 'a.example', more: Partial<NotificationEvent> = {}): NotificationEvent => ({
  type,
  host,
  title: '',
  body: '',
  count: 0,
  critical: false,
  ...more,
})

function setUp({ ownClock = false } = {}) {
  const { runtime } = createFakeRuntime()
  const clock = { now: 0 }
  const shown: { title: string; body: string; click(): void }[] = []
  const calls = { focusCluster: vi.fn(), setBadge: vi.fn(), bounce: vi.fn() }
  const show = vi.fn((banner: (typeof shown)[number]) => {
    shown.push(banner)
    return { close: () => {} }
  })
  const log = recordingLog()
  const service = createNotifications({
    banners: { show },
    windows: runtime.windows,
    log,
    ...(!ownClock && { now: () => clock.now }),
    ...calls,
  })
  const what = (...asked: Parameters<typeof event>): string | undefined => {
    const { error, ...flags } = service.notify(event(...asked))
    return (
      error ??
      Object.entries(flags)
        .filter(([, on]) => on)
        .map(([name]) => name)
        .join()
    )
  }
  return { runtime, clock, shown, show, log, service, what, ...calls }
}

test('a computer whose time is set back goes on telling', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { what } = setUp({ ownClock: true })
  what('health')
  vi.setSystemTime(Date.now() - 60 * MINUTE)
  vi.advanceTimersByTime(5 * MINUTE)
  expect(what('health')).toBe('delivered')
})

test('streams show one banner in five minutes for each cluster; deploys always show', () => {
  const { clock, what } = setUp()
  const seen = (at: number, type: string, host?: string) => {
    clock.now = at * MINUTE
    return what(type, host)
  }
  expect([seen(0, 'health'), seen(4, 'health'), seen(4, 'health', 'b'), seen(5, 'health'), seen(9, 'health')]).toEqual([
    'delivered',
    'throttled',
    'delivered',
    'delivered',
    'throttled',
  ])
  expect([seen(9, 'deploy'), seen(9, 'deploy'), seen(9, 'blueprint-changed')]).toEqual(Array(3).fill('delivered'))
})

test('with the cluster in front there is no banner, no bounce and no new span', () => {
  const { runtime, what, shown, bounce, focusCluster } = setUp()
  const win = runtime.windows.create({})
  void win.page.load('kelm-studio://app/A.example/home')
  win.focus()
  expect(what('health', 'a.EXAMPLE', { critical: true })).toBe('suppressed')
  expect(what('health', 'b.example')).toBe('delivered')
  win.state.minimized = true
  expect(what('health', 'A.example', { critical: true })).toBe('delivered')
  expect([shown.at(-1)!.title, bounce.mock.calls.length]).toEqual(['a.example', 1])
  shown.at(-1)!.click()
  expect(focusCluster).toHaveBeenCalledWith('a.example')
})

test('the badge is the sum of what waits on each cluster, also when nothing is shown', () => {
  const { what, setBadge, service, log } = setUp()
  what('conflicts', 'a', { count: 3 })
  what('conflicts', 'b', { count: 2 })
  for (const count of [0, -1, 1.5]) what('conflicts', 'a', { count })
  what('CONFLICTS', 'b', { count: 9 })
  expect(setBadge.mock.calls.flat()).toEqual([3, 5, 2, 2, 2])
  setBadge.mockImplementation(() => {
    throw new Error('no badge here')
  })
  expect([service.pendingConflicts(), service.pendingConflicts()]).toEqual([2, 2])
  expect(log.lines).toEqual(['warn: could not set the badge count: no badge here'])
})

test('a banner that fails says why and starts no span', () => {
  const { show, what, log } = setUp()
  show.mockImplementationOnce(() => {
    throw new Error('no service')
  })
  expect([what('health'), what('health')]).toEqual(['no service', 'delivered'])
  expect(log.lines).toEqual(['warn: could not show a notification: no service'])
})

test('of what a page sends only the known fields pass, each as what it has to be', async () => {
  const { service, shown, bounce } = setUp()
  const { bridge, ask } = openBridge()
  registerNotifications(bridge, service)
  const nothing = { delivered: false, suppressed: false, throttled: false }
  expect(await ask('notifyEvent', null)).toEqual({ ...nothing, error: 'unusable payload' })
  expect(await ask('notifyEvent', { type: 'deploy' })).toEqual({ ...nothing, error: 'missing host' })
  expect(await ask('notifyEvent', { type: 'reboot', host: 'a' })).toEqual({ ...nothing, error: 'unknown event type' })
  const sent = { type: 'deploy', host: 'a', title: { x: 1 }, body: 7, critical: 'yes', click: 'x' }
  expect(await ask('notifyEvent', sent)).toEqual({ ...nothing, delivered: true })
  expect([shown, bounce.mock.calls]).toEqual([[{ title: 'a', body: '7', click: expect.any(Function) }], []])
})
