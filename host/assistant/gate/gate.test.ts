import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { GateOptions } from './gate'
import { textResult } from './runs'
import { guid, startGate } from './test-gate'

const [A, B] = [guid('a'), guid('b')]
const HELPER: Partial<GateOptions> = { helperRules: () => ({ share: [A] }) }
const LANE: Partial<GateOptions> = { laneOn: () => ({ title: 'Mail', running: true }) }

// Each call would be stopped by two neighbouring checks: the sentence tells which of them comes first.
test.each<[string, object, Partial<GateOptions>, RegExp]>([
  ['studio_step', { wrong: 1 }, HELPER, /You are a helper/],
  ['studio_unknown', { wrong: 1 }, {}, /not available in the Kelm Studio Assistant/],
  ['bp_push', { wrong: 1, macros: 'x' }, {}, /`wrong` is not an argument/],
  ['bp_push', { macros: 'x', blueprintGuid: B }, HELPER, /Macro libraries are not available/],
  ['stage_flow', { blueprintGuid: B }, { ...HELPER, ...LANE }, /not part of your job/],
  ['apply_flow', { blueprintGuid: B, confirm: true }, LANE, /A helper is working .*“Mail”/],
  ['simulate_flow', { blueprintGuid: A, body: { actions: [] } }, {}, /`actions` cannot be part of a test body/],
  ['apply_flow', { blueprintGuid: A, confirm: true }, {}, /a change is staged as a draft/],
  ['publish_staged', {}, {}, /Say which blueprint to publish/],
  ['bp_push', { path: 'forged.blueprint' }, {}, /says which blueprint it belongs to/],
  ['publish_staged', { blueprintGuid: A }, LANE, /belongs to the helper working on “Mail”/],
  ['stage_flow', { blueprintGuid: A }, {}, /Nothing has been agreed/],
])('%s with %j stops at the first check', async (name, args, options, sentence) => {
  const { outcome, sent, asked, events } = startGate(options)
  expect(await outcome(name, args)).toMatch(sentence)
  expect([sent, asked, events]).toEqual([[], [], []])
})

test('reads run without a plan; a started plan covers what it names, and asks about the rest', async () => {
  const { call, plan, sent, asked, events, outcome } = startGate()
  await call('get_flow', { blueprintGuid: B })
  await plan({ storages: ['orders'] })
  await call('stage_flow', { blueprintGuid: A })
  await call('create_storage', { name: 'Orders' })
  expect(asked.map(({ kind }) => kind)).toEqual(['plan'])
  expect(sent.at(-1)!.args).toEqual({ name: 'Orders', expect_cluster: 'env:a.example', confirm_prod: true })
  await call('create_storage', { name: 'mails\n\u200b' })
  expect(asked.at(-1)).toMatchObject({ kind: 'call', facts: { reason: 'storage-not-in-plan', storage: 'mails' } })
  await call('run_production', { blueprintGuid: A, actionGuids: ['b'], confirm: true })
  expect(asked.at(-1)).toMatchObject({ kind: 'call', facts: { reason: 'live-call', starts: 'Start b' } })
  expect(events.filter(({ type }) => type === 'plan-ready')).toHaveLength(2)
  expect(await outcome('studio_step', { step: 2 })).toContain('true')
  expect(await outcome('studio_step', { step: 3 })).toContain('steps 1 to 2')
})

test('a step is called a change if it is one, whatever the name of its tool says', async () => {
  const { call, plan, events } = startGate()
  await plan({ create: ['Returns'] })
  await call('create_blueprint', { title: 'Returns' })
  await call('create_blueprint', { title: 'Returns', confirm: true })
  for (const action of ['list', 'restore']) await call('blueprint_snapshot', { blueprintGuid: A, action })
  const steps = events.flatMap((event) => (event.type === 'tool-finished' ? event.tool : []))
  expect(steps).toEqual(['dry_run', 'create_blueprint', 'blueprint_snapshot', 'undo_last_apply'])
})

test('a publish is asked about with the draft that is there, and runs once, for that draft alone', async () => {
  const { call, outcome, cluster, sent, asked, decideBy, gate, events } = startGate()
  const publish = { blueprintGuid: A, confirm_prod: true, guids: ['x'] }
  await Promise.all([call('publish_staged', publish), call('publish_staged', publish)])
  expect([asked.length, sent.length]).toEqual([1, 1])
  const told = ['approval-needed', 'approval-settled', 'tool-started', 'tool-finished']
  expect(events.map(({ type }) => type)).toEqual(told)
  expect(sent[0]!.args).toEqual({
    blueprintGuid: A,
    expect_cluster: 'env:a.example',
    confirm_prod: true,
    expected_update_hashes: { a: 'r1' },
  })
  // The same again is answered from memory.
  await call('publish_staged', publish)
  expect([asked.length, sent.length]).toEqual([1, 1])

  cluster.draft = { prints: ['a:2'], revisions: { a: 'r2' } }
  decideBy(({ id, digest }) => {
    cluster.draft = { prints: ['a:3'], revisions: { a: 'r3' } }
    queueMicrotask(() => gate.answer(id, digest, true))
    return null
  })
  expect(await outcome('publish_staged', publish)).toMatch(/changed while the operator was looking/)
  // A cluster that is gone has changed nothing.
  decideBy(({ id, digest }) => {
    cluster.draft = { prints: ['unreadable'], revisions: null }
    queueMicrotask(() => gate.answer(id, digest, true))
    return null
  })
  expect(await outcome('publish_staged', publish)).toMatch(/could not read the revisions/)
  decideBy(() => true)
  cluster.draft = { prints: ['a:4'], revisions: null }
  expect(await outcome('publish_staged', publish)).toMatch(/could not read the revisions/)
  // Nor was the operator told that somebody knew what was in it.
  expect(asked.map(({ facts }) => facts.readable)).toEqual([true, true, true, false])
  expect(sent).toHaveLength(1)
  // Whoever said yes sees that nothing came of it.
  expect(events.at(-1)).toMatchObject({ type: 'tool-finished', tool: 'publish_staged', ok: false })
})

test('a publish that failed is asked about again, and goes out with the next yes', async () => {
  const { call, asked, sent, cluster } = startGate()
  cluster.answer = () => textResult('{"error":"INTERNAL_ERROR","committed":false}')
  await call('publish_staged', { blueprintGuid: A })
  cluster.answer = () => textResult('{"ok":true}')
  const publish = () => call('publish_staged', { blueprintGuid: A })
  expect([await publish(), await publish()]).toEqual([textResult('{"ok":true}'), textResult('{"ok":true}')])
  expect([asked.length, sent.length]).toEqual([2, 2])
})

test('a publish of what somebody else has taken over is not asked about', async () => {
  const taken = { readable: true, created: 0, updated: 0, removed: 0, byOthers: 1 }
  const { outcome, asked, sent } = startGate({ publishFacts: async () => taken })
  expect(await outcome('publish_staged', { blueprintGuid: A })).toMatch(/no draft of yours/)
  expect([asked, sent]).toEqual([[], []])
})

test('the tick on the plan’s card publishes each blueprint once, and no message of the model does', async () => {
  const { plan, call, asked, sent } = startGate()
  await plan({ publish: true }, { publishWhenReady: true })
  await call('publish_staged', { blueprintGuid: A })
  expect([asked.length, sent.length]).toEqual([1, 1])
  await call('publish_staged', { blueprintGuid: A })
  expect([asked.length, sent.length]).toEqual([2, 2])
})

test("a conversation discards its own draft by its plan, and another one's only with a yes to that", async () => {
  let earlier: string[] | null = null
  const { plan, call, asked, sent, decideBy, outcome } = startGate({ adoptable: async () => earlier })
  await plan()
  await call('discard_staged', { blueprintGuid: A })
  expect([asked.length, sent.length]).toEqual([1, 1])
  earlier = ['x', 'y']
  await call('discard_staged', { blueprintGuid: A })
  expect(asked.at(-1)).toMatchObject({ kind: 'call', facts: { discards: 2, blocks: 'Draft x,y' } })
  expect(sent[1]!.args.guids).toEqual(earlier)
  decideBy(() => false)
  expect(await outcome('discard_staged', { blueprintGuid: A })).toMatch(/declined/)
  expect(sent).toHaveLength(2)
})

test('a push is held to the blueprint that it was judged by, and reaches no other', async () => {
  const files = { exists: () => false, readFile: () => JSON.stringify({ blueprint: A }) }
  const { plan, call, sent } = startGate({ files })
  await plan()
  await call('bp_push', { path: 'a.blueprint', cascade: true, replace_draft: true })
  expect(sent[0]!.args).toEqual({ path: 'a.blueprint', blueprintGuid: A, expect_cluster: 'env:a.example' })
})

test('a yes that the core did not use is good for one repeat, until a stop', async () => {
  const { call, asked, cluster, sent, gate, clock } = startGate()
  cluster.answer = () => textResult('{"gate_blocked":true,"committed":false}')
  const publish = () => call('publish_staged', { blueprintGuid: A })
  await publish()
  await publish()
  expect([asked.length, sent.length]).toEqual([1, 2])
  await publish()
  expect(asked).toHaveLength(2)
  gate.stopTurn('conv-1')
  await publish()
  expect(asked).toHaveLength(3)
  clock.time += 600_000
  await publish()
  expect(asked).toHaveLength(4)
  gate.stopTurn('conv-1')
  // The core's answer comes after the stop.
  cluster.answer = () => (gate.stopTurn('conv-1'), textResult('{"gate_blocked":true,"committed":false}'))
  await publish()
  await publish()
  expect(asked).toHaveLength(6)
})

test('a test goes out for the blocks that were judged; one that reaches outside is asked about', async () => {
  const { plan, call, outcome, cluster, sent, asked } = startGate()
  await plan()
  await call('simulate_flow', { blueprintGuid: B })
  expect(sent[0]!.args.expected_update_hashes).toEqual({ a: 'r1' })
  cluster.graph = { types: ['sms_send'], revisions: { a: 'r2' } }
  await call('simulate_flow', { blueprintGuid: A })
  await call('simulate_flow', { blueprintGuid: A })
  expect(asked.at(-1)!.facts).toMatchObject({ reason: 'test-can-reach-outside', outside: ['sms_send'] })
  expect([asked.length, sent.length]).toEqual([2, 2])
  // The yes was to these blocks, whatever is staged meanwhile.
  expect(sent[1]!.args.expected_update_hashes).toEqual({ a: 'r2' })
  // Other blocks, another question.
  cluster.graph = { types: ['sms_send'], revisions: { a: 'r3' } }
  await call('simulate_flow', { blueprintGuid: A })
  expect(asked).toHaveLength(3)

  const graphs = [
    { types: ['math_add'], revisions: { a: 'r4' } },
    { types: ['sms_send'], revisions: { a: 'r5' } },
  ]
  const racing = startGate({ graphOf: async () => graphs.shift()! })
  await racing.plan()
  expect(await racing.outcome('simulate_flow', { blueprintGuid: A })).toMatch(/changed just now and can reach outside/)
  expect(await outcome('simulate_flow', {})).toMatch(/ok/)
})

test('a yes to a test is one to the blocks that its card named, also where the cluster compares none', async () => {
  const { plan, outcome, cluster, sent, asked, decideBy, gate } = startGate()
  await plan()
  const graphs = [
    { types: ['zebraconnection_print_label'], revisions: { a: 'r1' } },
    { types: ['function_email'], revisions: { a: 'r1' } },
    // The same mail to somebody else.
    { types: ['function_email'], revisions: { a: 'r2' } },
  ]
  const swap = () => void (cluster.graph = graphs.shift()!)
  swap()
  decideBy(({ id, digest }) => {
    swap()
    queueMicrotask(() => gate.answer(id, digest, true))
    return null
  })
  for (const _ of [1, 2])
    expect(await outcome('simulate_flow', { blueprintGuid: A })).toMatch(/changed just now and reaches outside/)
  expect(asked.slice(1).map(({ facts }) => facts.outside)).toEqual([
    ['zebraconnection_print_label'],
    ['function_email'],
  ])
  expect(sent).toEqual([])
})

test('a run for real is asked about with the published blocks that reach outside, and goes out for no others', async () => {
  const published = { types: ['math_add', 'function_email'] as unknown[] | null, revisions: { mail: 'to Ann' } }
  const staged = { types: ['math_add'], revisions: null }
  const { plan, call, outcome, asked, sent, decideBy, gate } = startGate({
    graphOf: async (_grant, _blueprint, _starts, isForReal) => (isForReal ? { ...published } : staged),
  })
  await plan()
  const run = (who: string) => ['run_production', { blueprintGuid: A, body: { who }, confirm: true }] as const
  await call(...run('Ann'))
  expect(asked.at(-1)!.facts).toMatchObject({ reason: 'live-call', outside: ['function_email'] })
  expect(sent).toHaveLength(1)

  for (const changed of [{ revisions: { mail: 'to all' } }, { types: ['function_email', 'sms_send'] }]) {
    decideBy(({ id, digest }) => {
      Object.assign(published, changed)
      queueMicrotask(() => gate.answer(id, digest, true))
      return null
    })
    expect(await outcome(...run('Bo'))).toMatch(/changed just now and reaches outside/)
  }
  decideBy(() => true)
  published.types = null
  await call(...run('Cy'))
  // What nobody can read may do anything.
  expect(asked.at(-1)!.facts.outside).toEqual(['unknown'])
})

test('after a stop no change that came in before is sent, and what was open is taken back', async () => {
  const { plan, call, outcome, cluster, sent, asked, gate, decideBy, events, plans } = startGate()
  await plan({}, { publishWhenReady: true })
  let finish!: () => void
  cluster.answer = () => new Promise((resolve) => (finish = () => resolve(textResult('{}'))))
  const first = call('stage_flow', { blueprintGuid: A })
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  const second = outcome('stage_flow', { blueprintGuid: A })
  decideBy(() => null)
  const asking = outcome('delete_actions', { blueprintGuid: A, confirm: true })
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  expect(gate.stopTurn('conv-1')).toBe(1)
  expect(sent[0]!.context.signal!.aborted).toBe(true)
  finish()
  await first
  expect(await Promise.all([second, asking])).toEqual([
    'This step did not run because the turn was stopped.',
    'This step did not run because the turn was stopped.',
  ])
  expect([sent.length, plans.usePublishGrant('conv-1', A)]).toEqual([1, false])
  const started = events.filter(({ type }) => type === 'tool-started')
  expect(events.filter(({ type }) => type === 'tool-finished')).toHaveLength(started.length)
})

test('an approved change to a draft is asked about anew, since the words may mean another change by then', async () => {
  const { plan, call, asked, sent } = startGate()
  await plan()
  for (const _ of 'twice') await call('stage_flow', { blueprintGuid: B })
  expect([asked.length, sent.length]).toEqual([6, 5])
})

test('a yes starts the plan that was shown, and a newer plan takes the question for the older one back', async () => {
  const { gate, grant, decideBy, asked, plans } = startGate()
  decideBy(() => null)
  const propose = (summary: string) =>
    gate.callTool(grant, 'studio_propose_plan', { summary, steps: ['x'] }).then(
      ({ content }) => JSON.stringify(content),
      (error: Error) => error.message,
    )
  const older = propose('Older')
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  const newer = propose('Newer')
  expect(await older).toMatch(/did not run/)
  expect(gate.answer(asked[0]!.id, asked[0]!.digest, true)).toEqual({ ok: false, reason: 'gone' })
  expect(plans.current('conv-1')).toMatchObject({ summary: 'Newer', approved: false })
  gate.answer(asked[1]!.id, asked[1]!.digest, true, { publishWhenReady: true })
  expect(await newer).toMatch(/started the plan/)
  expect(plans.current('conv-1')).toMatchObject({ approved: true, publishGranted: true })
})

test('data answers get an id of the studio’s own, and hidden text is taken out', async () => {
  const { call, cluster, log } = startGate()
  cluster.answer = () => textResult('{"result_id":"r9","total":"1\u200b"}')
  expect(await call('storage_query', { query: 'x' })).toEqual(textResult('{"result_id":"r1","total":"1"}'))
  expect(log.lines).toHaveLength(2)
})

test('the model is shown neither arguments that are the studio’s, nor tools that nobody judged', async () => {
  const { gate, grant } = startGate()
  const tools = await gate.listTools(grant)
  const named = (name: string) => tools.find((tool) => tool.name === name)?.inputSchema as { properties: object }
  expect(Object.keys(named('publish_staged').properties)).not.toContain('confirm_prod')
  expect(Object.keys(named('bp_push').properties)).toContain('path')
  expect(tools.slice(-2).map(({ name }) => name)).toEqual(['studio_propose_plan', 'studio_step'])
  const helper = await startGate(HELPER).gate.listTools(grant)
  expect(helper).toHaveLength(tools.length - 2)
})

test('a call goes through while another conversation reads the list of tools', async () => {
  const { call, gate, grant, cluster, sent } = startGate()
  let answer = () => {}
  cluster.listed = new Promise((resolve) => (answer = resolve))
  const calling = call('get_flow', { blueprintGuid: B })
  await setImmediate()
  const listing = gate.listTools({ ...grant, conversation: 'conv-2' })
  answer()
  await Promise.all([calling, listing])
  expect(sent).toHaveLength(1)
})
