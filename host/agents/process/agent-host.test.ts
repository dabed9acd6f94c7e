import { join } from 'node:path'
import { beforeEach, expect, it, vi } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import { createAgentHost } from './agent-host'
import type { AgentHostOptions, AgentStart } from './types'

const HOST = 'kelm.example'
const CRASHED = 'agent crashed (exit code 137)'

beforeEach(() => void vi.useFakeTimers())

/** Processes that answer when the test says so. */
function setUp(options: Partial<AgentHostOptions> = {}) {
  const started: (AgentStart & { posts: Record<string, unknown>[]; killed: boolean })[] = []
  const log = recordingLog()
  const get = vi.fn((host: string) => (host.startsWith('nobody') ? null : { host, username: 'op', token: 'secret-1' }))
  const agents = createAgentHost({
    entryPath: '/app/agent.js',
    userDataPath: '/data',
    vault: { get },
    fetch,
    log,
    platform: 'linux',
    parentEnv: { PATH: '/bin', HOME: '/home/op', NODE_OPTIONS: '--require /evil.js', KELM_POLL: 'on' },
    start(given) {
      const child = { ...given, posts: [] as Record<string, unknown>[], killed: false }
      started.push(child)
      return {
        post(message) {
          structuredClone(message)
          child.posts.push(message as Record<string, unknown>)
        },
        kill: () => void (child.killed = true),
      }
    },
    ...options,
  })
  const die = () => started.at(-1)!.onExit(137)
  const answer = (id: unknown, text = 'done') =>
    started.at(-1)!.onMessage({ id, ok: true, result: { content: [{ type: 'text', text }] } })
  return { agents, started, log, get, die, answer }
}

it('starts one process for a cluster, with nothing inherited that could steer it', async () => {
  const { agents, started, answer } = setUp()
  const one = agents.callTool('Kelm.Example', 'get_flow', { guid: 'a' })
  const other = agents.callTool(HOST, 'get_flow', { guid: 'b' })
  const [{ env, folder, posts, onMessage }] = started as [(typeof started)[0]]
  expect(started).toHaveLength(1)
  expect(folder).toBe(join('/data/clusters', HOST, 'agent-state'))
  expect(env).toEqual({
    PATH: '/bin',
    HOME: '/home/op',
    KELM_BASE_URL: 'https://kelm.example',
    KELM_TOKEN: 'secret-1',
    KELM_CACHE_DIR: join('/data/clusters', HOST, 'cache'),
    KELM_STATE_DIR: folder,
    KELM_POLL: 'off',
  })
  answer(posts[1]!.id, 'b')
  answer(posts[0]!.id, 'a')
  expect((await one).content).toEqual([{ type: 'text', text: 'a' }])
  expect((await other).content).toEqual([{ type: 'text', text: 'b' }])
  onMessage({ id: 7, ok: false, error: 'late' })
  onMessage({ kind: 'ready' })
  expect(agents.status(HOST)).toEqual({ running: true, ready: true, restarts: 0, lastError: null })
})

it.each([
  ['get_flow', [], {}, 'Tool arguments have to be a JSON object.'],
  ['get_flow', { __unparsedToolInput: {} }, {}, /as plain JSON/],
  ['bp_pull', {}, {}, /not available from a studio page/],
  ['bp_pull', { dir: '..' }, { surface: 'external' as const, roots: ['/nowhere'] }, /has to be inside the workspace/],
  ['get_flow', {}, { conversation: '../up' }, 'not a conversation key'],
  ['publish_staged', { blueprint_guid: 'a' }, { conversation: 'talk-0001' }, /has to name the blueprint/],
])('refuses %s with %j and %j before any process holds a token', async (name, args, context, reason) => {
  const { agents, started, get } = setUp()
  await expect(agents.callTool(HOST, name, args, context)).rejects.toThrow(reason)
  expect(started).toHaveLength(0)
  expect(get).not.toHaveBeenCalled()
})

it('starts nothing without a session, and for no host that could be a path', async () => {
  const { agents, started } = setUp()
  await expect(agents.listTools('nobody.example')).rejects.toThrow('no session for nobody.example')
  await expect(agents.listTools('../up')).rejects.toThrow('invalid cluster host: ../up')
  expect(await agents.endConversation(HOST, 'talk-0001')).toBe(false)
  expect(started).toHaveLength(0)
  agents.stopAll()
})

it('settles every call when the process dies, then rests, and gives up after three deaths in a row', async () => {
  const { agents, started, get, die } = setUp()
  const calls = [agents.callTool(HOST, 'get_flow'), agents.listTools(HOST)]
  const settled = Promise.allSettled(calls)
  started[0]!.onMessage({ kind: 'ready' })
  die()
  expect(await settled).toMatchObject([{ reason: { message: CRASHED } }, { reason: { message: CRASHED } }])
  expect(agents.status(HOST)).toEqual({ running: false, ready: false, restarts: 0, lastError: CRASHED })

  get.mockClear()
  vi.advanceTimersByTime(1999)
  await expect(agents.listTools(HOST)).rejects.toThrow(CRASHED)
  expect(get).not.toHaveBeenCalled()

  for (const restarts of [1, 2]) {
    vi.advanceTimersByTime(2000)
    const call = agents.listTools(HOST).catch(String)
    expect(agents.status(HOST)).toMatchObject({ running: true, restarts, lastError: CRASHED })
    die()
    await call
  }
  vi.advanceTimersByTime(3_600_000)
  await expect(agents.listTools(HOST)).rejects.toThrow(CRASHED)
  expect(started).toHaveLength(3)

  agents.stop(HOST)
  void agents.listTools(HOST).catch(String)
  expect(agents.status(HOST)).toEqual({ running: true, ready: false, restarts: 0, lastError: null })
})

it('hears nothing more from a process that it ended, also while the next one runs', async () => {
  const { agents, started, log } = setUp()
  const waiting = agents.listTools(HOST)
  agents.stop('KELM.example')
  await expect(waiting).rejects.toThrow('agent stopped')
  expect(started[0]!.killed).toBe(true)

  const next = agents.listTools(HOST)
  started[0]!.onMessage({ id: started[1]!.posts[0]!.id, ok: true, tools: [] })
  started[0]!.onExit(143)
  expect(agents.status(HOST)).toMatchObject({ running: true, lastError: null })

  started[1]!.onMessage({ kind: 'fatal', error: 'no credentials' })
  await expect(next).rejects.toThrow('no credentials')
  expect(started[1]!.killed).toBe(true)
  started[1]!.onExit(143)
  expect(agents.status(HOST)).toMatchObject({ running: false, lastError: 'no credentials' })
  expect(log.lines.join('\n')).not.toContain('secret-1')
})

it('gives up on one slow call alone, and drops its late answer', async () => {
  const { agents, started, log, answer } = setUp({ callTimeoutMs: 5000 })
  const slow = agents.callTool(HOST, 'get_flow')
  const refused = expect(slow).rejects.toThrow('the agent for kelm.example did not answer within 5 seconds')
  vi.advanceTimersByTime(4000)
  const other = agents.callTool(HOST, 'get_flow')
  vi.advanceTimersByTime(1000)
  await refused
  answer(started[0]!.posts[0]!.id)
  expect(log.lines.at(-1)).toContain('nothing is waiting on')
  answer(started[0]!.posts[1]!.id)
  expect((await other).content).toHaveLength(1)
  expect(started[0]!.killed).toBe(false)
})

it('passes a Stop on, and leaves the answer to the call itself', async () => {
  const { agents, started, answer } = setUp()
  const stop = new AbortController()
  const call = agents.callTool(HOST, 'get_flow', {}, { signal: stop.signal })
  const [{ id }] = started[0]!.posts as [{ id: number }]
  stop.abort()
  expect(started[0]!.posts.at(-1)).toEqual({ kind: 'cancel', target: id })
  answer(id)
  await call
  // A function can't be copied to the process, so nothing may wait for an answer.
  await expect(agents.callTool(HOST, 'get_flow', { f: () => {} })).rejects.toThrow(/clone/)
  const late = agents.callTool(HOST, 'get_flow', {}, { signal: stop.signal })
  expect(started[0]!.posts.at(-1)).toMatchObject({ kind: 'cancel' })
  agents.stopAll()
  await expect(late).rejects.toThrow('agent stopped')
})
