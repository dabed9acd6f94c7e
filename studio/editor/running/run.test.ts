import { expect, test, vi } from 'vitest'
import { NoAnswerError } from '#core/cluster/cluster-rest'
import { createRun } from './run'

function setUp() {
  const steps: string[] = []
  const answers: { resolve(answer: unknown): void; reject(error: Error): void }[] = []
  const request = vi.fn((method: string, path: string) => {
    steps.push(`${method} ${path}`)
    return new Promise((resolve, reject) => answers.push({ resolve, reject }))
  })
  const settings = { simType: 'simulation' }
  const drain = vi.fn(async () => {
    steps.push('drafts')
    return true
  })
  const notify = vi.fn()
  const engine = createRun({
    notify,
    drafts: { drain },
    clock: () => 40,
    state: { blueprint: { _meta: { guid: 'bp' } } } as never,
    cluster: { request, websocket_id: '' } as never,
    runSettings: { settings, checkSimulating: () => ({ _meta: { guid: 'start' } }), runRequest: () => ({}) } as never,
    performance: { forgetTimes() {}, loadPerformanceBaselines: async () => {} },
    draw: (paths) => steps.push(`draw ${paths.map(({ session }) => session)}`),
    clear: () => steps.push('clear'),
  })
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const start = async () => {
    void engine.startSimulating()
    await settle()
  }
  const answer = async (at: number, ...sessions: string[]) => {
    const paths = sessions.map((simulation_id) => ({ simulation_id, values: {}, flow: [] }))
    answers[at]!.resolve({ paths })
    await settle()
  }
  return { steps, answers, settings, drain, notify, engine, settle, start, answer, run: engine.run }
}

test('drafts are written first, and the last path names the session', async () => {
  const { steps, start, answer, run, engine } = setUp()
  await start()
  expect([run.issimulating, run.simulateRunning]).toEqual([true, false])
  await answer(0, 'one', 'two')
  expect([run.simulateRunning, run.simulatingSessionId, run.simulationtime]).toEqual([true, 'two', 0])
  engine.stopSimulating()
  const path = 'blueprints/simulating'
  expect(steps).toEqual(['drafts', `POST ${path}`, 'draw one,two', `DELETE ${path}/data/two`, 'clear'])
})

test.each([
  ['simulation', 'blueprints/simulating'],
  ['debug', 'blueprints/simulating'],
  ['production', 'blueprints/production'],
])('a run in mode %s goes to %s, a replay to its own path', async (mode, path) => {
  const { steps, settings, start, engine, settle } = setUp()
  settings.simType = mode
  await start()
  void engine.replayTrafficEvent('e 1')
  await settle()
  expect(steps.filter((step) => step.startsWith('POST'))).toEqual([
    `POST ${path}`,
    'POST blueprintactions/replay-events/bp/e%201/replay',
  ])
})

test('a run without an answer, or without a session, can be stopped; its late answer is let go', async () => {
  const { steps, start, answer, run, engine } = setUp()
  await start()
  engine.stopSimulating()
  expect(run.issimulating).toBe(false)
  await start()
  await answer(0, 'late')
  expect([run.simulateRunning, steps.at(-1)]).toEqual([false, 'DELETE blueprints/simulating/data/late'])
  await answer(1)
  engine.stopSimulating()
  expect([run.issimulating, steps.slice(-2)]).toEqual([false, ['draw ', 'clear']])
})

test('a live run stays in view until its answer: nothing can call it back', async () => {
  const { steps, settings, start, answer, engine, run } = setUp()
  settings.simType = 'production'
  await start()
  engine.stopSimulating()
  engine.restartSimulating()
  expect([run.issimulating, steps]).toEqual([true, ['drafts', 'POST blueprints/production']])
  await answer(0, 'one')
  expect(run.simulateRunning).toBe(true)
  engine.stopSimulating()
  expect(run.issimulating).toBe(false)
})

test.each([
  [new Error('START_BLOCK_NOT_FOUND'), 'not saved'],
  [new NoAnswerError(), 'still be at work'],
])('what %s means for a live run is said in words: %s', async (error, words) => {
  const { answers, settings, start, settle, notify } = setUp()
  settings.simType = 'production'
  await start()
  answers[0]!.reject(error)
  await settle()
  expect(notify.mock.calls[0]![0].text).toContain(words)
})

test('a stop that the cluster refuses clears the canvas all the same', async () => {
  const { steps, answers, start, answer, run, engine, settle } = setUp()
  await start()
  await answer(0, 'one')
  engine.stopSimulating()
  answers[1]!.reject(new Error('GONE'))
  await settle()
  expect([run.issimulating, steps.at(-1)]).toEqual([false, 'clear'])
})

test.each([
  [new Error('START_BLOCK <b>'), 'START_BLOCK <b>'],
  [new NoAnswerError(), 'the cluster did not answer'],
])('a run that fails says so: %s', async (error, words) => {
  const { answers, start, settle, notify, run } = setUp()
  await start()
  answers[0]!.reject(error)
  await settle()
  expect(run.issimulating).toBe(false)
  expect(notify).toHaveBeenCalledExactlyOnceWith({ text: `The run failed: ${words}`, tone: 'red' })
})

test('nothing runs on blocks that the cluster has in an older state', async () => {
  const { steps, drain, start, notify, run } = setUp()
  drain.mockResolvedValue(false)
  await start()
  expect([run.issimulating, steps, notify.mock.calls.length]).toEqual([false, ['clear'], 1])
})

test('a run that is stopped while drafts wait for the connection never runs', async () => {
  const { steps, drain, start, engine, settle } = setUp()
  let connect: (isDone: boolean) => void
  drain.mockReturnValue(new Promise((resolve) => (connect = resolve)))
  await start()
  engine.stopSimulating()
  connect!(true)
  await settle()
  expect(steps).toEqual(['clear'])
})

test('a replay fails with the reason of the cluster, and leaves the telling to its panel', async () => {
  const { answers, engine, notify, settle } = setUp()
  const replay = engine.replayTrafficEvent('e')
  await settle()
  answers[0]!.reject(new Error('EVENT_GONE'))
  await expect(replay).rejects.toThrow('EVENT_GONE')
  expect(notify).not.toHaveBeenCalled()
})
