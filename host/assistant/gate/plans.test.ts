import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { createPlans, normalisePlan, PUBLISH_GRANT_MS, type ProposedPlan } from './plans'

const guid = (letter: string) => `${letter.repeat(64)}a00`
const [A, B, C] = [guid('a'), guid('b'), guid('c')]

const planned = (fields: Record<string, unknown> = {}): ProposedPlan => {
  const made = normalisePlan({ summary: 'Change the mail', steps: ['Look'], blueprints: [A], ...fields })
  if (!made.ok) throw new Error(made.error)
  return made.plan
}
function started(fields: Record<string, unknown> = {}, edits: Record<string, unknown> | null = null) {
  const clock = { time: 0 }
  const plans = createPlans({ now: () => clock.time })
  plans.propose('c', planned(fields))
  plans.approve('c', edits)
  const ask = (name: string, cls: string, call: object = {}) => {
    const verdict = plans.check('c', { name, cls, ...call })
    return verdict.verdict === 'ask' ? verdict.reason : verdict.verdict
  }
  return { plans, clock, ask }
}

test.each([
  [[], 'A plan is an object with a summary and steps.'],
  [{ summary: ' \n\u0000 ' }, /one-sentence summary/],
  [{ summary: 'x', steps: ['', { title: '\t' }] }, /at least one step/],
  [{ summary: 'x', steps: Array(21).fill('a') }, /more than 20 steps/],
  [{ summary: 'x', steps: ['a'], blueprints: [A, `${'a'.repeat(64)}`] }, /"a{64}" is not one/],
  [{ summary: 'x', steps: ['a'], blueprints: [Object.create(null)] }, /"" is not one/],
  [{ summary: 'x', steps: ['a'], create: Array.from({ length: 21 }, (_, at) => `${at}`) }, /too many things/],
])('a plan that is no plan is refused: %j', (raw, error) => {
  expect(normalisePlan(raw)).toEqual({ ok: false, error: expect.stringMatching(error) })
})

test('a plan keeps what it names once, in one line each', () => {
  expect(
    planned({ steps: ['a\n b', { title: 'c' }], blueprints: [A, A], create: [{ name: 'X' }, 'X', ''], tests: 'SAFE' }),
  ).toEqual({
    summary: 'Change the mail',
    steps: [{ title: 'a  b' }, { title: 'c' }],
    blueprints: [A],
    create: ['X'],
    storages: [],
    tests: 'safe',
    publish: false,
  })
})

test.each([
  ['reads', 'get_flow', 'read', {}, 'allow'],
  ['a covered draft', 'stage_flow', 'stage', { blueprintGuid: A }, 'allow'],
  ['another draft', 'stage_flow', 'stage', { blueprintGuid: B }, 'blueprint-not-in-plan'],
  ['a draft of nothing', 'stage_flow', 'stage', {}, 'blueprint-not-in-plan'],
  ['a harmless test anywhere', 'bp_test', 'test', { blueprintGuid: B, outbound: false }, 'allow'],
  ['a test that nobody has judged', 'bp_test', 'test', { blueprintGuid: A }, 'test-can-reach-outside'],
  ['a storage by its name', 'create_storage', 'live', { args: { name: ' ORDERS ' } }, 'allow'],
  ['another storage', 'create_storage', 'live', { args: { name: '' } }, 'storage-not-in-plan'],
  ['a live call', 'call_endpoint', 'live', {}, 'live-call'],
  ['a publish', 'publish_staged', 'live', { blueprintGuid: A }, 'publish'],
  ['a new class', 'x', 'new', {}, 'unclassified'],
])('a started plan and %s', (_, name, cls, call, expected) => {
  expect(started({ storages: ['orders'] }).ask(name, cls, call)).toBe(expected)
})

test('tests reach out only where the plan said so, on its own blueprints', () => {
  const outbound = started({ tests: 'outbound' })
  expect(outbound.ask('bp_test', 'test', { blueprintGuid: A })).toBe('allow')
  expect(outbound.ask('bp_test', 'test', { blueprintGuid: B })).toBe('test-can-reach-outside')
  expect(started({ tests: 'none' }).ask('bp_test', 'test', { outbound: false })).toBe('tests-not-in-plan')
})

test('a name in the plan covers one new blueprint, and what is made of it', () => {
  const { plans, ask } = started({ create: ['Returns', 'returns'] })
  const made = () => ask('create_blueprint', 'live', { args: { title: ' RETURNS ' } })
  expect([made(), made(), made()]).toEqual(['allow', 'allow', 'create-not-in-plan'])
  plans.noteCreated('c', 'x')
  plans.noteCreated('c', C)
  expect(ask('stage_flow', 'stage', { blueprintGuid: C })).toBe('allow')
  expect(plans.current('c')!.created).toEqual([C])
})

test('without a start there is no plan, and a new proposal takes the last start away', () => {
  const { plans, ask } = started({}, { publishWhenReady: true })
  plans.propose('c', planned())
  expect(ask('stage_flow', 'stage', { blueprintGuid: A })).toBe('no-plan')
  expect(plans.current('c')).toMatchObject({ approved: false, publishGranted: false })
  plans.end('c')
  expect([plans.approve('c'), plans.current('c'), ask('publish_staged', 'live')]).toEqual([false, null, 'publish'])
})

test('edits at the start only take away', () => {
  const given = { blueprints: [A, B], tests: 'safe', publish: true }
  const edited = (edits: object) => {
    const { blueprints, tests, publish } = started(given, edits as never).plans.current('c')!
    return { blueprints, tests, publish }
  }
  expect(edited({ blueprints: [C, B], tests: 'outbound', publish: true })).toEqual({
    blueprints: [B],
    tests: 'safe',
    publish: true,
  })
  expect(edited({ tests: 'none', publish: false })).toEqual({ blueprints: [A, B], tests: 'none', publish: false })
})

test('the publish grant holds for an hour, once for each covered blueprint, and only with a tick', () => {
  const { plans, clock } = started({ blueprints: [A, B, C] }, { publishWhenReady: true })
  const use = (blueprint: string | null) => plans.usePublishGrant('c', blueprint)
  expect([use(A), use(A), use(guid('d')), use(null)]).toEqual([true, false, false, false])
  clock.time = PUBLISH_GRANT_MS - 1
  expect(use(B)).toBe(true)
  clock.time = PUBLISH_GRANT_MS
  expect(use(C)).toBe(false)
  expect(started({}, { publishWhenReady: 1 }).plans.usePublishGrant('c', A)).toBe(false)
  const stopped = started({}, { publishWhenReady: true }).plans
  expect([stopped.withdrawPublishGrant('c'), stopped.usePublishGrant('c', A)]).toEqual([true, false])
})

test('in whatever order plans and edits come: edits only take away, and a tick publishes each blueprint once', () => {
  const some = fc.subarray([A, B, C])
  const tests = fc.constantFrom('none', 'safe', 'outbound')
  const fields = { blueprints: some, tests, publish: fc.boolean() }
  const plan = fc.record(fields)
  const edits = fc.record({ ...fields, publishWhenReady: fc.boolean() }, { requiredKeys: [] })
  const step = fc.oneof(
    plan.map((propose) => ({ propose })),
    edits.map((start) => ({ start })),
    fc.constantFrom(A, B, C).map((publish) => ({ publish })),
    fc.constant({ stop: true }),
  )
  const reach = (value: string) => ['none', 'safe', 'outbound'].indexOf(value)
  fc.assert(
    fc.property(fc.array(step, { maxLength: 30 }), (steps) => {
      const plans = createPlans()
      let proposed = planned({ blueprints: [] })
      /** What the last tick still allows. */
      let left: string[] = []
      for (const one of steps) {
        if ('propose' in one) plans.propose('c', (proposed = planned(one.propose)))
        if ('start' in one) plans.approve('c', one.start)
        if ('stop' in one) plans.withdrawPublishGrant('c')
        const now = plans.current('c')
        if ('publish' in one) {
          expect(plans.usePublishGrant('c', one.publish)).toBe(left.includes(one.publish))
          left = left.filter((blueprint) => blueprint !== one.publish)
        } else left = 'start' in one && one.start.publishWhenReady && now ? now.blueprints : []
        if (!now) continue
        expect(proposed.blueprints).toEqual(expect.arrayContaining(now.blueprints))
        expect(reach(now.tests)).toBeLessThanOrEqual(reach(proposed.tests))
        expect(now.publish && !proposed.publish).toBe(false)
      }
    }),
  )
})
