import { NoAnswerError } from '#core/cluster/cluster-rest'
import { expect, it } from 'vitest'
import { createUpgradeWatch, type Clock } from './upgrade-watch'

const IP = '10.0.0.11'
const TARGET = { file: 'new.zip', version: '2.0.0-bbbb' }
const OLD = { status: '', active: '1.0.0-aaaa', version: '1.0.0', hash: 'aaaa', state: 'up' }
const NEW = { active: TARGET.version, version: '2.0.0', hash: 'bbbb' }
const AWAY = { isAway: true }
const SILENT = { isSilent: true }

type Moment = Partial<typeof OLD> & { isAway?: boolean; isSilent?: boolean }
interface Story {
  /** The cluster's state at each look. The last one stays. */
  says: readonly Moment[]
  /** The cluster's answer to the request for an upgrade; "later" waits for `answer`. */
  takes?: unknown
}

const settle = () => new Promise((resolve) => setTimeout(resolve))

function createClock() {
  let now = 1_000_000
  let timers: { at: number; act: () => void }[] = []
  const clock: Clock = {
    now: () => now,
    after(ms, act) {
      const timer = { at: now + ms, act }
      timers.push(timer)
      return () => void (timers = timers.filter((other) => other !== timer))
    },
  }
  async function pass(ms: number): Promise<void> {
    const end = now + ms
    for (await settle(); ; await settle()) {
      const [next] = timers.toSorted((a, b) => a.at - b.at)
      if (!next || next.at > end) break
      timers = timers.filter((other) => other !== next)
      now = next.at
      next.act()
    }
    now = end
  }
  return { clock, pass }
}

function play({ says, takes = { status: 'UPGRADE_REQUESTED' } }: Story) {
  const { clock, pass } = createClock()
  const moments = [...says]
  let moment: Moment = {}
  const calls: string[] = []
  const outage: boolean[] = []
  let answer: (answer: unknown) => void = () => {}
  let nodesHeld: Promise<void> | undefined
  const answers: Record<string, () => unknown> = {
    [`_system/core/upgrade_status/${IP}`]: () => ({ status: moment.status }),
    '_system/core/active_version': () => ({ current: moment.active }),
    '_system/nodes': () => [{ internal_ip: '10.0.0.99' }, { internal_ip: IP, ...moment }],
  }
  async function request(method: string | undefined, path: string): Promise<never> {
    calls.push(`${method} ${path}`)
    if (moment.isSilent) return new Promise(() => {})
    if (method === 'POST') {
      const taken = takes === 'later' ? await new Promise((resolve) => (answer = resolve)) : takes
      if (taken instanceof Error) throw taken
      return taken as never
    }
    const said = answers[path]!()
    if (path === '_system/nodes') await nodesHeld
    return said as never
  }
  const watch = createUpgradeWatch({
    request,
    clock,
    connection: {
      isOpen() {
        return !moment.isAway
      },
      renew() {},
    },
    expectOutage: (isExpected) => void outage.push(isExpected),
  })
  /** Moves the cluster on to its next state, once in the time between two looks. */
  const go = () => void (moment = { ...OLD, ...(moments.length > 1 ? moments.shift() : moments[0]) })
  go()
  return {
    watch,
    calls,
    outage,
    pass,
    go,
    answer: (given: unknown) => answer(given),
    /** Holds back the list of nodes until the returned function is called. */
    holdNodes() {
      let release = () => {}
      nodesHeld = new Promise((resolve) => (release = resolve))
      return () => release()
    },
  }
}

const CONFIRM = expect.stringContaining('could not be confirmed')
const ERROR = 'An error occurred during the upgrade process. Please try again.'
const earlier = { status: 'COMPLETED' }

const stories: Record<string, Story & { ends: object; isAsked?: boolean }> = {
  'the node says so': {
    says: [
      {},
      { status: 'DOWNLOADING_VERSION' },
      { status: 'RESTARTING' },
      AWAY,
      AWAY,
      { ...NEW, status: 'COMPLETED' },
    ],
    ends: { phase: 'completed', progress: 100, message: '' },
  },
  'it came back with the new version and says nothing': {
    says: [{}, { status: 'CLEANING_CACHE' }, AWAY, NEW],
    ends: { phase: 'completed' },
  },
  'it failed': {
    says: [{ status: 'FAILED' }, { status: 'FAILED' }],
    ends: { phase: 'ready', message: 'Upgrade failed. Please check the node logs for more information.' },
  },
  'it came back with the old version': {
    says: [{}, { status: 'CLEANING_CACHE' }, AWAY, {}],
    ends: { phase: 'ready', message: CONFIRM },
  },
  'it came back with the old version, and another node runs the new one': {
    says: [{}, { status: 'CLEANING_CACHE' }, AWAY, { active: TARGET.version }],
    ends: { phase: 'ready', message: CONFIRM },
  },
  'it never came back': { says: [{}, { status: 'RESTARTING' }, AWAY], ends: { phase: 'ready', message: CONFIRM } },
  'the package could not be had': {
    says: [{}],
    takes: { status: 'UPGRADE_FAILED' },
    ends: { phase: 'over', message: 'Failed to download upgrade package. Please try again or contact support.' },
  },
  'the cluster refused': {
    says: [{}],
    takes: new Error('INSUFFICIENT_PERMISSIONS'),
    ends: { phase: 'over', message: ERROR, code: 'INSUFFICIENT_PERMISSIONS' },
  },
  'the request got no answer, and had begun': {
    says: [earlier, AWAY, { status: 'EXTRACTING_ZIP' }, { status: 'RESTARTING' }, AWAY, { ...NEW, ...earlier }],
    takes: new NoAnswerError(),
    ends: { phase: 'completed' },
  },
  'the request got no answer, and the node was upgraded to what somebody else chose': {
    says: [
      {},
      { status: 'EXTRACTING_ZIP' },
      AWAY,
      { ...earlier, active: '3.0.0-cccc', version: '3.0.0', hash: 'cccc' },
    ],
    takes: new NoAnswerError(),
    ends: { phase: 'ready', message: CONFIRM },
  },
  'the request got no answer, and the node only tells of an earlier upgrade': {
    says: [earlier, AWAY, earlier],
    takes: new NoAnswerError(),
    ends: { phase: 'ready', message: CONFIRM },
  },
  'somebody else upgrades this node': {
    says: [{ status: 'INSTALLING_PACKAGES' }],
    ends: { phase: 'ready', message: expect.stringContaining('already being upgraded') },
    isAsked: false,
  },
  'the cluster is there and answers nothing': {
    says: [{}, { status: 'RESTARTING' }, SILENT],
    ends: { phase: 'ready', message: CONFIRM },
  },
  'there is no connection': { says: [AWAY], ends: { phase: 'over', message: ERROR }, isAsked: false },
}

it.each(Object.entries(stories))('an upgrade ends: %s', async (_, { ends, isAsked = true, ...story }) => {
  const { watch, calls, outage, pass, go } = play(story)
  void watch.start(IP, TARGET)
  await pass(1000)
  for (let look = 0; look < 40 && watch.upgrade.phase === 'running'; look++) {
    go()
    await pass(3000)
  }
  expect(watch.upgrade).toMatchObject(ends)
  expect(outage).toEqual([true, false])
  expect(calls.filter((call) => call.startsWith('POST')).length).toBe(isAsked ? 1 : 0)
  const before = calls.length
  await pass(60_000)
  expect(calls.length).toBe(before)
})

it('refused because a colleague was quicker: the upgrade of the colleague is not taken for this one', async () => {
  const { watch, calls, pass, go, answer } = play({ says: [{}, { status: 'DOWNLOADING_VERSION' }], takes: 'later' })
  void watch.start(IP, TARGET)
  await pass(0)
  go()
  watch.lookNow()
  await pass(0)
  answer(new Error('UPGRADE_ALREADY_RUNNING'))
  await pass(0)
  expect(watch.upgrade).toMatchObject({ phase: 'ready', message: expect.stringContaining('already being upgraded') })
  expect(calls.filter((call) => call.startsWith('POST')).length).toBe(1)
})

it('what the node told before the cluster took the request is about an earlier upgrade', async () => {
  const { watch, pass, answer, holdNodes } = play({ says: [earlier], takes: 'later' })
  void watch.start(IP, TARGET)
  await pass(0)
  const release = holdNodes()
  watch.lookNow()
  answer({ status: 'UPGRADE_REQUESTED' })
  await pass(0)
  release()
  await pass(0)
  expect(watch.upgrade.phase).toBe('running')
})

it('closing the dialog takes nothing back, and nobody asks again while the cluster still owes an answer', async () => {
  const { watch, calls, outage, pass, go, answer } = play({ says: [{}, { status: 'EXTRACTING_ZIP' }], takes: 'later' })
  const requests = () => calls.filter((call) => call.startsWith('POST')).length
  void watch.start(IP, TARGET)
  watch.stop()
  await pass(0)
  expect([requests(), outage]).toEqual([1, [true, false]])
  void watch.start(IP, TARGET)
  await pass(10_000)
  expect([requests(), watch.upgrade.phase]).toEqual([1, 'running'])
  go()
  answer({ status: 'UPGRADE_REQUESTED' })
  await pass(0)
  expect([requests(), watch.upgrade.message]).toEqual([1, expect.stringContaining('already being upgraded')])
})

it('asks for nothing once the connection is lost: it would be sent when nobody expects it', async () => {
  const { watch, calls, pass, go, holdNodes } = play({ says: [{}, AWAY] })
  const release = holdNodes()
  void watch.start(IP, TARGET)
  watch.stop()
  go()
  release()
  await pass(60_000)
  expect(calls.filter((call) => call.startsWith('POST'))).toEqual([])
  expect(watch.upgrade.message).toBe(ERROR)
})

it('a refusal is told even when the dialog was closed before', async () => {
  const { watch, pass, answer } = play({ says: [{}], takes: 'later' })
  void watch.start(IP, TARGET)
  await pass(0)
  watch.stop()
  answer({ status: 'UPGRADE_FAILED' })
  await pass(0)
  expect(watch.upgrade).toMatchObject({ phase: 'ready', message: expect.stringContaining('Failed to download') })
})

it('one that takes long is followed to its end, however often the connection is lost', async () => {
  const says = Array.from({ length: 20 }, () => [{ status: 'INSTALLING_PACKAGES' }, AWAY, AWAY]).flat()
  const { watch, pass, go } = play({ says: [{}, ...says] })
  void watch.start(IP, TARGET)
  for (let look = 0; look < 60; look++) {
    go()
    await pass(3000)
  }
  expect(watch.upgrade.phase).toBe('running')
})

it('looks once at a time, whatever the cluster tells everybody, and an answer after the dialog was closed is none', async () => {
  const { watch, calls, outage, pass, go } = play({ says: [{}, SILENT, { ...NEW, status: 'COMPLETED' }] })
  const looks = () => calls.filter((call) => call.includes('upgrade_status')).length
  watch.lookNow()
  expect(looks()).toBe(0)
  void watch.start(IP, TARGET)
  await pass(1000)
  go()
  for (let told = 0; told < 5; told++) watch.lookNow()
  await pass(4900)
  expect(looks()).toBe(2)
  go()
  watch.lookNow()
  watch.stop()
  await pass(60_000)
  expect([watch.upgrade.phase, looks(), outage]).toEqual(['ready', 2, [true, false]])
})
