import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { UpdateStatus } from '#libs/records'
import { recordingLog } from '../../lib/test-tools'
import { describeOutcome, errorText, isNetworkError } from './texts'
import type { UpdateOutcome } from './texts'
import { createUpdater } from './updater'
import type { AutoUpdater, UpdateEvents } from './updater'

const SECOND = 1000
const HOUR = 3600 * SECOND
const offline = new Error('net::ERR_INTERNET_DISCONNECTED')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** An updater over a client whose events the test gives; a status reads as "downloading 2 40% download". */
function updaterOn(platform: NodeJS.Platform, isPackaged = true) {
  const handlers: { [K in keyof UpdateEvents]?: (payload: UpdateEvents[K]) => void } = {}
  const statuses: string[] = []
  const outcomes: UpdateOutcome[] = []
  const log = recordingLog()
  let accept = () => {}
  const autoUpdater: AutoUpdater = {
    downloads: false,
    installsOnQuit: false,
    setFeed: vi.fn(),
    on: (event, handler) => void Object.assign(handlers, { [event]: handler }),
    check: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
  }
  const words = ({ state, version, percent, phase, network, dismissed }: UpdateStatus): string =>
    [state, version, percent === null ? null : `${percent}%`, phase, network && 'network', dismissed && 'folded']
      .filter(Boolean)
      .join(' ')
  const updater = createUpdater({
    autoUpdater,
    nativeUpdater: { on: (_, handler) => void (accept = handler) },
    isPackaged,
    platform,
    broadcast: (status) => void statuses.push(words(status)),
    notify: (outcome) => void outcomes.push(outcome),
    log,
  })
  const started = updater.start()
  return {
    updater,
    started,
    autoUpdater,
    outcomes,
    log,
    statuses,
    found: (version: string) => handlers['update-available']!({ version }),
    nothing: () => handlers['update-not-available']!(),
    progress: (...percents: number[]) => percents.forEach((percent) => handlers['download-progress']!({ percent })),
    downloaded: (version: string) => handlers['update-downloaded']!({ version }),
    fail: (error: unknown) => handlers.error!(error),
    accept: () => accept(),
    status: () => words(updater.status()),
    /** What was pushed since the last time. */
    pushed: () => statuses.splice(0),
  }
}

test.each<[NodeJS.Platform, boolean, string]>([
  ['darwin', false, 'unsupported'],
  ['linux', true, 'manual'],
])('on %s, packaged: %j, it is "%s" and never asks the feed', (platform, packaged, state) => {
  const { updater, started, autoUpdater, status } = updaterOn(platform, packaged)
  expect([started, updater.checkNow(), updater.installNow(), updater.dismiss(), status()]).toEqual([
    false,
    false,
    false,
    false,
    state,
  ])
  vi.advanceTimersByTime(HOUR)
  expect([autoUpdater.check, autoUpdater.setFeed].map((call) => vi.mocked(call).mock.calls)).toEqual([[], []])
})

test('it checks five seconds after the start and then every hour of it, until it is stopped', () => {
  const { updater, autoUpdater } = updaterOn('win32')
  const checks = (after: number) => {
    vi.advanceTimersByTime(after)
    return vi.mocked(autoUpdater.check).mock.calls.length
  }
  expect([checks(5 * SECOND - 1), checks(1), checks(HOUR - 5 * SECOND), checks(HOUR)]).toEqual([0, 1, 2, 3])
  expect([updater.start(), autoUpdater.downloads, autoUpdater.installsOnQuit]).toEqual([false, true, true])
  updater.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('a ready update survives checks that find it again or fail, but not the loss of its own file', () => {
  const { updater, found, progress, downloaded, fail, pushed, log } = updaterOn('win32')
  found('2')
  progress(42.7, 41, Number.NaN)
  found('2')
  progress(130, 50)
  downloaded('2')
  expect(pushed()).toEqual([
    'downloading 2 0% download',
    'downloading 2 42% download',
    'downloading 2 100% download',
    'downloaded 2',
  ])
  found('2')
  downloaded('2')
  fail(offline)
  expect([pushed(), updater.installNow()]).toEqual([[], true])

  found('2')
  fail(new Error('status 500'))
  expect([pushed(), updater.installNow()]).toEqual([['error 2 download'], false])
  expect(log.lines).toEqual([
    'warn: update check failed: net::ERR_INTERNET_DISCONNECTED',
    'warn: update check failed: status 500',
  ])
})

test('on macOS an update is ready when the system holds it, and stays so when a newer one fails', () => {
  const { found, downloaded, accept, progress, fail, pushed, status } = updaterOn('darwin')
  accept()
  found('2')
  downloaded('2')
  progress(50)
  accept()
  expect(pushed()).toEqual(['downloading 2 0% download', 'downloading 2 100% install', 'downloaded 2'])
  found('2')
  fail(offline)
  expect(pushed()).toEqual([])
  found('3')
  fail(offline)
  expect(pushed()).toEqual(['downloading 3 0% download', 'downloaded 2'])
  found('3')
  downloaded('3')
  fail(new Error('not signed'))
  expect(status()).toBe('error 3 install')
})

test('what was set aside stays folded; what is new does not', () => {
  const { updater, found, downloaded, fail, pushed } = updaterOn('win32')
  expect(updater.dismiss()).toBe(false)
  found('2')
  fail(offline)
  expect([updater.dismiss(), updater.dismiss()]).toEqual([true, false])
  found('2')
  downloaded('2')
  expect(updater.dismiss()).toBe(true)
  found('3')
  downloaded('3')
  found('2')
  downloaded('2')
  expect(pushed()).toEqual([
    'downloading 2 0% download',
    'error 2 download network',
    'error 2 download network folded',
    'downloading 2 0% download folded',
    'downloaded 2',
    'downloaded 2 folded',
    'downloading 3 0% download',
    'downloaded 3',
    'downloading 2 0% download folded',
    'downloaded 2 folded',
  ])
})

test('the operator gets one answer to a check, and a word before a download', async () => {
  const { updater, found, nothing, downloaded, accept, fail, outcomes, autoUpdater } = updaterOn('darwin')
  const told = () => outcomes.splice(0).map((outcome) => Object.values(outcome).join(' '))
  nothing()
  expect([told(), updater.checkNow(), updater.checkNow()]).toEqual([[], true, true])
  nothing()
  nothing()
  expect(told()).toEqual(['latest'])

  updater.checkNow()
  found('2')
  updater.checkNow()
  found('2')
  downloaded('2')
  expect(told()).toEqual(['downloading 2'])
  accept()
  expect(told()).toEqual(['downloaded 2'])
  updater.checkNow()
  found('2')
  expect(told()).toEqual(['downloaded 2'])

  vi.mocked(autoUpdater.check).mockImplementationOnce(async () => {
    fail(offline)
    throw offline
  })
  updater.checkNow()
  await vi.advanceTimersByTimeAsync(0)
  expect(told()).toEqual(['failed check 2 net::ERR_INTERNET_DISCONNECTED'])
})

test.each([
  ['Cannot parse: rawData: <x>secret', 'Cannot parse'],
  ['status 200 (<html><body>Sign in', 'status 200'],
  ['a < b\nat x', 'a < b'],
  ['<!DOCTYPE html>', 'Unknown error'],
  ['', 'Unknown error'],
  ['x'.repeat(400), `${'x'.repeat(297)}...`],
])('of the error %j the operator reads %j', (message, text) => {
  expect(errorText(new Error(message))).toBe(text)
})

test('a passing network failure is known by its code or its words', () => {
  const refused = Object.assign(new Error('no'), { code: 'ECONNREFUSED' })
  const errors = [refused, 'Socket Hang Up', new Error('status 500'), null]
  expect(errors.map(isNetworkError)).toEqual([true, true, false, false])
})

test('the box names the version, and offers a restart only when there is something to install', () => {
  const box = (outcome: UpdateOutcome) => {
    const { message, detail, buttons } = describeOutcome(outcome, '3.3.0')
    return [message, detail!.split('\n').at(-1), buttons.length]
  }
  const byHand = 'You are still on 3.3.0. If this keeps happening, install the new version by hand.'
  const failed = { kind: 'failed', error: 'x', version: '4.0.0' } as const
  expect([
    box({ kind: 'downloaded', version: '4.0.0' }),
    box({ ...failed, phase: 'check' }),
    box({ ...failed, phase: 'install' }),
    box({ ...failed, phase: 'download', version: null }),
  ]).toEqual([
    ['Kelm Studio 4.0.0 is ready to install.', 'Restart now to update, or it installs the next time you quit.', 2],
    ['Kelm Studio could not check for updates.', 'Check your connection and try again.', 1],
    ['Kelm Studio could not prepare version 4.0.0 to install.', byHand, 1],
    ['Kelm Studio could not download the update.', byHand, 1],
  ])
})
