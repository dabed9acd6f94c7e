// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Auth, type UserRecord } from '../session/auth'
import { NoAnswerError } from '../cluster/cluster-rest'
import { eventhub } from '../events/eventhub'
import { signInFromPreview } from './preview-sign-in'
import { SessionStore } from '../session/session-store'

const page = vi.hoisted(() => ({ isFramed: (): boolean => true }))
vi.mock('./embed-preview', () => page)

const settled = vi.fn()
const showLogin = vi.fn()
const draw = vi.fn()
let stop = () => {}

async function receive(data: unknown, origin = 'http://localhost:4000'): Promise<void> {
  window.dispatchEvent(new MessageEvent('message', { data, origin }))
  await vi.advanceTimersByTimeAsync(0)
}

beforeEach(() => {
  vi.useFakeTimers()
  eventhub.on('show-login', showLogin)
  eventhub.on('kelm-preview-blocks', draw)
  stop = signInFromPreview(settled)
})
afterEach(() => {
  stop()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  eventhub.off('show-login', showLogin)
  eventhub.off('kelm-preview-blocks', draw)
  for (const spy of [settled, showLogin, draw]) spy.mockClear()
  Auth.removeAccesstoken()
})

it('signs in with the token of a page on this machine', async () => {
  vi.spyOn(Auth, 'getUser').mockResolvedValue({})
  await receive({ type: 'kelm-preview', token: '1-a' })
  await vi.advanceTimersByTimeAsync(8000)
  expect([Auth.getAccesstoken(), settled.mock.calls.length, showLogin.mock.calls.length]).toEqual(['1-a', 1, 0])
})

it('drops a token that does not sign in, and shows the sign-in page', async () => {
  vi.spyOn(Auth, 'getUser').mockRejectedValue(new Error('TOKEN_EXPIRED'))
  await receive({ type: 'kelm-preview', token: '1-a' })
  expect([Auth.getAccesstoken(), settled.mock.calls.length, showLogin.mock.calls.length]).toEqual([false, 1, 1])
})

it('draws blocks without a token too, and asks for the sign-in page after 8 seconds', async () => {
  await receive({ type: 'kelm-preview', blocks: [{ guid: 'b' }] })
  expect(draw).toHaveBeenCalledWith(window.__kelmPreviewBlocks)
  expect(showLogin).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(8000)
  expect([settled.mock.calls.length, showLogin.mock.calls.length]).toEqual([1, 1])
})

it("signs in with the window's own token when nobody sends one", async () => {
  vi.spyOn(Auth, 'getUser').mockResolvedValue({})
  Auth.setAccesstoken('1-own')
  await vi.advanceTimersByTimeAsync(8000)
  expect([Auth.getAccesstoken(), settled.mock.calls.length, showLogin.mock.calls.length]).toEqual(['1-own', 1, 0])
})

it.each<[string, () => Promise<UserRecord>, boolean]>([
  ['answers', () => Promise.resolve({}), true],
  ['is gone', () => Promise.reject(new NoAnswerError()), true],
  ['says nothing', () => new Promise(() => {}), true],
  ['refuses', () => Promise.reject(new Error('TOKEN_EXPIRED')), false],
])('in a window of its own it signs in with the saved session: the cluster %s', async (_, answer, signsIn) => {
  stop()
  vi.spyOn(page, 'isFramed').mockReturnValueOnce(false)
  vi.spyOn(SessionStore, 'get').mockResolvedValue({ host: '', username: 'ines', token: '1-saved' })
  vi.spyOn(Auth, 'getUser').mockImplementation(answer)
  stop = signInFromPreview(settled)
  await vi.advanceTimersByTimeAsync(5000)
  expect([Auth.getAccesstoken(), settled.mock.calls.length, showLogin.mock.calls.length]).toEqual(
    signsIn ? ['1-saved', 1, 0] : [false, 1, 1],
  )
})

it.each([
  ['https://elsewhere.example', { type: 'kelm-preview', token: '1-a', blocks: [] }],
  ['http://localhost:4000', { type: 'other', token: '1-a', blocks: [] }],
  ['http://localhost:4000', null],
])('ignores what %s sends: %j', async (origin, data) => {
  await receive(data, origin)
  expect([Auth.getAccesstoken(), draw.mock.calls.length]).toEqual([false, 0])
})
