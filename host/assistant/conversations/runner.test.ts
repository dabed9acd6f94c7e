import type { NewEvent } from '#libs/assistant/events'
import { expect, test, vi } from 'vitest'
import { recordingLog } from '../../lib/test-tools'
import type { Engine, SessionOptions } from '../engines/contract'
import { createGrants } from '../gate/grants'
import { createRunner, type RunnerOptions } from './runner'

/** A runner whose engine does what a test says. */
function startRunner(changed: Partial<RunnerOptions> = {}, { canInterrupt = true } = {}) {
  const sessions: (SessionOptions & { said: unknown[][]; killed: boolean })[] = []
  const events: string[] = []
  const removed: string[] = []
  const log = recordingLog()
  const grants = createGrants()
  const gate = { endTurn: vi.fn(), stopTurn: vi.fn(() => 0), endConversation: vi.fn() }
  const engine = {
    id: 'claude',
    perTurnChoice: false,
    session(options: SessionOptions) {
      const session = { ...options, said: [] as unknown[][], killed: false }
      sessions.push(session)
      return {
        start() {},
        send: (...message: unknown[]) => (session.said.push(message), true),
        ...(canInterrupt && { interrupt: () => true }),
        kill: () => void (session.killed = true),
      }
    },
  } as unknown as Engine
  let ids = 0
  const runner = createRunner({
    spawn: vi.fn(),
    pluginDir: '/plugin',
    parentEnv: {},
    engine: () => engine,
    engineById: (id) => (id === 'claude' ? engine : null),
    setupFor: () => ({
      engine: async () => ({ path: '/bin', version: '1.0.0' }),
      status: async () => ({ state: 'ready' }),
    }),
    sessionFor: () => ({ tools: null, keepFeatures: [], allowItems: [], preamble: '' }),
    choiceFor: () => ({ model: 'sonnet', effort: 'high' }),
    hasPending: () => false,
    grants,
    route: { start: async () => true, url: () => 'http://127.0.0.1:1/chat', stopIfIdle: async () => {} },
    gate,
    agentHost: { endConversation: async () => true },
    files: { mkdir: async () => {}, remove: async (path) => void removed.push(path) },
    conversationsDir: (cluster) => `/data/${cluster}/assistant`,
    agentStateDirFor: (cluster, conversation) => `/data/${cluster}/agent-state/${conversation}`,
    randomId: () => String(++ids).padStart(16, '0'),
    emit: (_, __, event: NewEvent) => void events.push([event.type, ...Object.values(event).slice(1)].join(' ')),
    ask: async () => ({ approved: true, declined: false, features: null }),
    log,
    ...changed,
  })
  const done = { type: 'turn-done', ok: true, stopped: false } as const
  return { runner, sessions, events, removed, grants, gate, log, done }
}

test('messages wait for the turn to end, and go on one by one', async () => {
  const { runner, sessions, events, done } = startRunner()
  const started = await runner.start('a', null)
  const conversation = (started as { conversation: string }).conversation
  expect(runner.send(conversation, 'x'.repeat(25_000))).toEqual({ ok: true, queued: false })
  expect((sessions[0]!.said[0]![0] as string).length).toBe(20_000)
  const waiting = ['1', '2', '3', '4', '5'].map((id) => runner.send(conversation, id, {}, id))
  expect(waiting.every((answer) => answer.ok && answer.queued)).toBe(true)
  expect(runner.send(conversation, '6')).toEqual({ ok: false, reason: 'queue-full' })
  expect(runner.send(conversation, ' ')).toEqual({ ok: false, reason: 'empty' })
  sessions[0]!.on.events([done, { type: 'text', text: 'late' }])
  expect(events).toEqual(['turn-done true false', 'message-started 1', 'text late'])
  expect(runner.mayAct(conversation)).toBe(true)
  runner.interrupt(conversation)
  expect(events.at(-1)).toBe('queue-cleared 2,3,4,5')
  // Whether or not the engine heeds the stop.
  expect([runner.busy(conversation), runner.mayAct(conversation)]).toEqual([true, false])
  sessions[0]!.on.events([done])
  expect([runner.busy(conversation), runner.interrupt(conversation)]).toEqual([false, false])
  runner.send(conversation, 'next')
  expect(runner.mayAct(conversation)).toBe(true)
})

test('a turn that can’t be interrupted ends with its process', async () => {
  const { runner, sessions, events, grants } = startRunner({}, { canInterrupt: false })
  await runner.start('a', 'conv-00000001')
  const [session] = sessions
  runner.send('conv-00000001', 'x')
  runner.send('conv-00000001', 'y', {}, 'waits')
  expect(runner.interrupt('conv-00000001')).toBe(true)
  expect([session!.killed, grants.resolve(session!.token), runner.busy('conv-00000001')]).toEqual([true, null, false])
  // The next message may come before the process has gone.
  const told = ['queue-cleared waits', 'turn-done false true', 'conversation-ended']
  expect(events).toEqual(told)
  session!.on.exit(null)
  expect(events).toEqual(told)
})

test('a stopped engine speaks for nobody at once, and a process that was replaced is not heard', async () => {
  const { runner, sessions, events, grants, gate } = startRunner()
  await runner.start('a', 'conv-00000001')
  const [first] = sessions
  first!.on.verified({ model: 'Sonnet', effort: 'high' })
  expect(runner.isVerified('conv-00000001')).toBe(true)
  runner.stop('conv-00000001')
  expect([grants.resolve(first!.token), first!.killed, runner.isVerified('conv-00000001')]).toEqual([null, true, false])
  expect(runner.send('conv-00000001', 'x')).toEqual({ ok: false, reason: 'no-conversation' })
  expect(await first!.on.ask({} as never)).toMatchObject({ approved: false })
  const ended = runner.whenEnded('conv-00000001')
  first!.on.exit(0)
  await ended
  expect(gate.endConversation).toHaveBeenCalledOnce()
  await runner.start('a', 'conv-00000001')
  first!.on.events([{ type: 'text', text: 'ghost' }])
  expect(events).toEqual(['engine claude Sonnet high', 'conversation-ended'])
})

test('an engine that started otherwise is ended, and one that dies ends its turn', async () => {
  const { runner, sessions, events } = startRunner()
  await runner.start('a', 'conv-00000001')
  sessions[0]!.on.refused('a shell')
  sessions[0]!.on.exit(null)
  expect(events.splice(0)).toEqual(['error engine-unchecked', 'conversation-ended'])
  await runner.whenEnded('conv-00000001')
  await runner.start('a', 'conv-00000001')
  runner.send('conv-00000001', 'x')
  sessions[1]!.on.exit(1)
  expect(events.splice(0)).toEqual(['error engine', 'turn-done false false', 'conversation-ended'])
  // One that has nothing to do has failed at nothing.
  await runner.whenEnded('conv-00000001')
  await runner.start('a', 'conv-00000001')
  sessions[2]!.on.exit(1)
  expect(events).toEqual(['conversation-ended'])
})

test('a cluster has four conversations and five helpers at work; an idle one gives way', async () => {
  const pending = new Set<string>()
  const { runner, sessions, done } = startRunner({ hasPending: (conversation) => pending.has(conversation) })
  for (const id of '1234') await runner.start('a', `conv-0000000${id}`)
  expect(await runner.start('a', 'conv-00000005')).toEqual({ ok: false, state: 'too-many' })
  expect(await runner.start('b', 'conv-00000005')).toMatchObject({ ok: true })
  expect(await runner.start('b', 'conv-00000001')).toEqual({ ok: false, state: 'failed' })
  runner.send('conv-00000002', 'work')
  sessions[1]!.on.events([done])
  expect(await runner.start('a', 'conv-00000006')).toMatchObject({ ok: true })
  for (const id of '12345') {
    await runner.start('a', `help-0000000${id}`, { helper: true })
    // One that waits for its job isn't idle.
    if (id !== '2') runner.send(`help-0000000${id}`, 'work')
    if (id === '3') sessions.at(-1)!.on.events([done])
  }
  expect(await runner.start('a', 'help-00000006', { helper: true })).toMatchObject({ ok: true })
  const killed = sessions.flatMap(({ killed, dir }) => (killed ? dir : []))
  expect(killed).toEqual(['/data/a/assistant/conv-00000002', '/data/a/assistant/help-00000003'])
  pending.add('help-00000006')
  expect(await runner.start('a', 'help-00000007', { helper: true })).toEqual({ ok: false, state: 'too-many' })
})

test('a start that fails, or is stopped on its way, leaves nothing behind', async () => {
  const unreachable = { start: async () => false, url: () => null, stopIfIdle: async () => {} }
  const failing = startRunner({ route: unreachable })
  expect(await failing.runner.start('a', null)).toEqual({ ok: false, state: 'failed' })
  expect(failing.removed).toHaveLength(2)
  await failing.runner.start('a', 'conv-00000001')
  expect([failing.removed.length, failing.grants.count()]).toEqual([2, 0])

  let open!: (isOpen: boolean) => void
  const slow = { ...unreachable, start: () => new Promise<boolean>((done) => void (open = done)) }
  const { runner, sessions, grants } = startRunner({ route: slow })
  const starting = runner.start('a', 'conv-00000001')
  await vi.waitFor(() => expect(open).toBeDefined())
  runner.stop('conv-00000001')
  open(true)
  expect(await starting).toEqual({ ok: false, state: 'failed' })
  expect([sessions.length, grants.count(), runner.isLive('conv-00000001')]).toEqual([0, 0, false])
})

test.each(['../..', 'Conv-1234', 'short', 'a/b-123456'])('files of %s are nobody’s', async (id) => {
  const { runner, removed } = startRunner()
  expect([await runner.forgetFiles('a', id), removed]).toEqual([false, []])
})
