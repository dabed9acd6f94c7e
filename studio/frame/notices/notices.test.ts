import type { SyncStatus, UpdateStatus } from '#libs/records'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSyncNotice, syncIndicatorVisible } from './sync-notice'
import { normalizeUpdateStatus, updateBarMode, updateBarText } from './update-notice'

test('only known fields of an update status pass, in bounds and on one line', () => {
  const untrusted = {
    state: 'error',
    version: 'v'.repeat(50),
    error: ' No\n space ',
    percent: 150,
    phase: 'boot',
    network: 1,
    dismissed: true,
  }
  expect(normalizeUpdateStatus(untrusted)).toEqual({
    state: 'error',
    version: `${'v'.repeat(37)}...`,
    error: 'No space',
    percent: 100,
    phase: null,
    network: false,
    dismissed: true,
  })
  const percents = [-5, 42.6, Number.NaN, '7', undefined]
  expect(percents.map((percent) => normalizeUpdateStatus({ state: 'idle', percent })?.percent)).toEqual([
    0,
    43,
    null,
    null,
    null,
  ])
  expect([{ state: 'checking' }, null, ['idle'], 'idle'].map(normalizeUpdateStatus)).toEqual(Array(4).fill(null))
})

test.each<[Partial<UpdateStatus>, string, string]>([
  [{ state: 'idle' }, 'none', ''],
  [{ state: 'manual' }, 'none', ''],
  [{ state: 'downloading', phase: 'download' }, 'progress', 'Downloading update'],
  [{ state: 'downloading', phase: 'install' }, 'progress', 'Preparing update'],
  [{ state: 'downloading', dismissed: true }, 'none', ''],
  [
    { state: 'downloaded', version: '2.1.0' },
    'ready',
    "Version 2.1.0 is downloaded. Restart to apply, or it'll install next time you quit.",
  ],
  [{ state: 'downloaded', dismissed: true }, 'badge', 'An update is ready to install'],
  [
    { state: 'error', phase: 'download' },
    'error',
    'The update could not be downloaded. Kelm Studio tries again at the next check.',
  ],
  [
    { state: 'error', phase: 'install', version: '2.1.0' },
    'error',
    'Version 2.1.0 could not be prepared to install. Kelm Studio tries again at the next check.',
  ],
  [{ state: 'error', phase: 'check' }, 'none', ''],
  [{ state: 'error', phase: 'download', network: true }, 'none', ''],
  [{ state: 'error', phase: 'download', dismissed: true }, 'none', ''],
])('%o shows as %s: %s', (fields, mode, text) => {
  const status = normalizeUpdateStatus(fields)!
  expect([updateBarMode(status, false), updateBarText(updateBarMode(status, false), status)]).toEqual([mode, text])
})

test('the folded card opens again', () => {
  expect(updateBarMode(normalizeUpdateStatus({ state: 'downloaded', dismissed: true }), true)).toBe('ready')
})

const sync = (state: SyncStatus['state'], host: string | null = 'a.example'): SyncStatus => ({
  state,
  done: 1,
  total: 9,
  host,
  lastError: null,
})
let push: (status: SyncStatus) => void
let answer: (status: SyncStatus) => void
let sut: ReturnType<typeof createSyncNotice>
const shows = (route = 'home') =>
  syncIndicatorVisible(sut.notice.state, sut.notice.revealRunning, sut.notice.dismissed, route)

beforeEach(() => {
  vi.useFakeTimers()
  sut = createSyncNotice({
    status: () => new Promise((resolve) => (answer = resolve)),
    onProgress: (listener) => {
      push = listener
      return () => {}
    },
  })
})
afterEach(() => {
  sut.dispose()
  vi.useRealTimers()
})

test('a sync pass shows after a moment; a dismissed one stays away until the next', () => {
  push(sync('running'))
  vi.advanceTimersByTime(1499)
  push(sync('running'))
  expect(shows()).toBe(false)
  vi.advanceTimersByTime(1)
  expect([shows(), shows('assistant_window')]).toEqual([true, false])
  sut.notice.dismissed = true
  push(sync('error', null))
  expect([shows(), sut.notice.host]).toEqual([false, 'a.example'])
  push(sync('paused'))
  expect(shows()).toBe(true)
  push(sync('running'))
  expect([shows(), sut.notice.dismissed]).toEqual([false, false])
  push(sync('idle'))
  vi.advanceTimersByTime(1500)
  expect(shows()).toBe(false)
})

test('an answer older than the last push is dropped', async () => {
  const asked = sut.poll()
  push(sync('paused'))
  push({ ...sync('idle'), state: 'asleep' as 'idle' })
  answer(sync('idle'))
  await asked
  expect(sut.notice.state).toBe('paused')
})
