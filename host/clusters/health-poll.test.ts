import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProbeResult } from '#libs/records'
import { createHealthPoll, hostsOnScreen, POLL_INTERVAL_MS } from './health-poll'
import type { HealthChange } from './health-poll'
import { isAppSchemeUrl } from '../lib/request-host'
import { recordingLog } from '../lib/test-tools'
import { createFakeRuntime } from '../lib/runtime-fake'

const UP: ProbeResult = { ok: true, status: 200, info: null }
const BUSY: ProbeResult = { ok: false, status: 503, info: null }

function pollOf(hosts: string[]) {
  const state = { hosts, answers: {} as Record<string, ProbeResult | Error>, probed: [] as string[] }
  const changes: HealthChange[] = []
  const log = recordingLog()
  const probe = async (host: string): Promise<ProbeResult> => {
    state.probed.push(host)
    const answer = state.answers[host] ?? UP
    if (answer instanceof Error) throw answer
    return answer
  }
  const poll = createHealthPoll({ probe, hosts: () => state.hosts, onChange: (x) => void changes.push(x), log })
  return { poll, state, changes, log }
}

test('only a cluster that goes away or comes back is told, and its first probe tells nothing', async () => {
  const { poll, state, changes, log } = pollOf(['a', 'b'])
  state.answers = { b: BUSY }
  await poll.pass()
  expect([changes, [...poll.snapshot()]]).toEqual([
    [],
    [
      ['a', true],
      ['b', false],
    ],
  ])

  state.answers = { a: new Error('gone') }
  await poll.pass()
  await poll.pass()
  expect(changes).toEqual([
    { host: 'a', ok: false },
    { host: 'b', ok: true },
  ])
  expect(log.lines).toEqual(['info: cluster a became unreachable', 'info: cluster b is reachable again'])

  state.hosts = ['b']
  await poll.pass()
  expect([...poll.snapshot().keys()]).toEqual(['b'])
  Object.assign(state, { hosts: ['a', 'b'], answers: {} })
  await poll.pass()
  expect(changes).toHaveLength(2)
})

test('a pass that outlasts the interval is not joined by another', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let answer: (result: ProbeResult) => void = () => {}
  const probe = vi.fn(() => new Promise<ProbeResult>((resolve) => (answer = resolve)))
  const poll = createHealthPoll({ probe, hosts: () => ['a'], onChange: () => {}, log: recordingLog() })
  poll.start()
  poll.start()
  await vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS - 1)
  expect(probe).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS * 2)
  expect(probe).toHaveBeenCalledTimes(1)
  answer(UP)
  await vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS)
  expect(probe).toHaveBeenCalledTimes(2)
  poll.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('watched are the clusters that windows stand on, each once', () => {
  const { runtime } = createFakeRuntime()
  for (const route of ['/b.example/home', '/A.example/x', '/a.example/y', '/']) {
    void runtime.windows.create({}).page.load(`kelm-studio://app${route}`)
  }
  void runtime.windows.create({}).page.load('data:text/html,stopped')
  void runtime.windows.create({}).page.load('https://c.example/login?redirect=studio')
  expect(hostsOnScreen(runtime.windows, isAppSchemeUrl)).toEqual(['b.example', 'a.example'])
})
