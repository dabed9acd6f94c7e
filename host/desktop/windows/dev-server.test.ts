import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDevServer, resolveDevUrl } from './dev-server'
import { createFakePage } from '../../lib/runtime-fake'

const published = { url: 'http://localhost:6000/x', pid: 7 }

test.each([
  ['the address that was set', { set: 'https://dev.example:1/path' }, 'https://dev.example:1'],
  ['the published one after an unusable setting', { set: 'ftp://dev.example' }, 'http://localhost:6000'],
  [
    'the published one without a process id',
    { file: '{"url":"http://localhost:6001"}', alive: false },
    'http://localhost:6001',
  ],
  ['the usual one after a dead server', { alive: false }, 'http://localhost:5173'],
  ['the usual one after a half-written file', { file: '{"url":"http://loc' }, 'http://localhost:5173'],
])('the development server: %s', (_, given, expected) => {
  const { set, file, alive }: { set?: string; file?: string; alive?: boolean } = given
  const env = { STUDIO_DEV_URL: set }
  const readFile = () => file ?? JSON.stringify(published)
  expect(resolveDevUrl({ env, readFile, isProcessAlive: () => alive ?? true })).toBe(expected)
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('every window waits for the server by itself and ends on its own route', async () => {
  let up = false
  const dev = createDevServer({ resolve: () => 'http://localhost:5173', reachable: async () => up })
  const [a, b, closed] = [createFakePage(), createFakePage(), createFakePage()]
  dev.load(a, '/a.example/home')
  dev.load(b, '/b.example/home')
  dev.load(closed, '')
  await vi.advanceTimersByTimeAsync(1800)
  dev.stop(closed)
  up = true
  await vi.advanceTimersByTimeAsync(600)
  expect(a.loads.map((url) => url.slice(0, 5))).toEqual(['data:', 'http:'])
  expect([a.url(), b.url()]).toEqual(['http://localhost:5173/a.example/home', 'http://localhost:5173/b.example/home'])
  expect(closed.loads).toHaveLength(1)

  up = false
  dev.lost(a, 'ERR_CONNECTION_REFUSED (-102)')
  expect(decodeURIComponent(a.url())).toContain('ERR_CONNECTION_REFUSED (-102)')
  up = true
  await vi.advanceTimersByTimeAsync(2100)
  expect(a.url()).toBe('http://localhost:5173/a.example/home')
  expect(vi.getTimerCount()).toBe(0)
})
