import { address } from '#components/format/address'
import { valueAt } from '#components/format/row'
import { isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import type { ClusterSocket } from '#core/cluster/cluster-socket'
import { isObject, messageOf, textOf } from '#libs/values'
import { shallowReactive } from 'vue'
import { isBusy, judge, reportOf, type UpgradeReport } from './upgrade-report'
import { progressAt, stepAt } from './upgrade-steps'

/** A version that the cluster offers. A request for it sends it back as it came. */
export interface CoreVersion {
  file: string
  /** The release, a hyphen and the hash of its build. */
  version: string
  /** Unix seconds */
  timestamp?: number
}

export const isCoreVersion = (entry: unknown): entry is CoreVersion =>
  isObject(entry) && typeof entry.file === 'string' && typeof entry.version === 'string'

export interface Clock {
  now(): number
  /** Acts after some time. The returned function calls it off. */
  after(ms: number, act: () => void): () => void
}

export interface UpgradeWatchOptions {
  request: typeof ClusterSocket.request
  /** The connection to the cluster on which the page was opened. */
  connection: { isOpen(): boolean; renew(): void }
  clock: Clock
  /** Tells whether a lost connection is to be expected, as while the node restarts. */
  expectOutage(isExpected: boolean): void
}

/** The ways in which a watch can end. `over`: nothing has begun, so the dialog goes away. */
const ENDS = {
  completed: { phase: 'completed', progress: 100, message: '' },
  failed: { phase: 'ready', message: 'Upgrade failed. Please check the node logs for more information.' },
  unconfirmed: {
    phase: 'ready',
    message: 'The upgrade could not be confirmed. Please check which version the node runs before you try again.',
  },
  busy: { phase: 'ready', message: 'This node is already being upgraded. Please wait until that has ended.' },
  refused: {
    phase: 'over',
    message: 'Failed to download upgrade package. Please try again or contact support.',
  },
  notBegun: { phase: 'over', message: 'An error occurred during the upgrade process. Please try again.' },
} as const

const PAUSE_MS = 3000
/** The longest time for an answer. A request may wait for a connection far longer than its answer is of use here. */
const ANSWERED_WITHIN_MS = 5000
const MOST_UNCLEAR = 10

const AT_REST = {
  phase: 'ready' as 'ready' | 'running' | 'completed' | 'over',
  target: null as CoreVersion | null,
  status: '',
  /** In percent. */
  progress: 0,
  wasAway: false,
  startedAt: 0,
  endedAt: 0,
}

interface Watched {
  ip: string
  target: CoreVersion
  before: UpgradeReport | null
  /** Did the cluster take the request? null while it owes the answer, false when there will be none. */
  isTaken: boolean | null
  unclear: number
  asking: Promise<boolean> | null
  cancel(): void
}

/** Upgrades one node at a time, until the result is proven or can't be. Answers that come later change nothing. */
export function createUpgradeWatch({ request, connection, clock, expectOutage }: UpgradeWatchOptions) {
  const upgrade = shallowReactive({ ...AT_REST, message: '', code: '' })
  let current: Watched | null = null
  /** The latest request for an upgrade, by node. Closing the dialog doesn't take it back. */
  const requests = new Map<string, Promise<void>>()

  function show(status: string): void {
    upgrade.progress = progressAt(status, upgrade.progress)
    upgrade.status = status
  }

  /** Leaves the watch, whatever its end. */
  function leave(): void {
    if (!current) return
    current.cancel()
    current = null
    expectOutage(false)
  }

  function end(own: Watched, how: keyof typeof ENDS, code = ''): void {
    if (own === current) {
      leave()
      Object.assign(upgrade, ENDS[how], { code, endedAt: clock.now() })
    } else if (!current) Object.assign(upgrade, { message: ENDS[how].message, code })
  }

  /** Asks the cluster for something. A refusal is an answer too, and gives null. */
  function get(path: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const cancel = clock.after(ANSWERED_WITHIN_MS, () => reject(new NoAnswerError()))
      request('GET', path)
        .then(resolve, (error) => (isNoAnswer(error) ? reject(error) : resolve(null)))
        .finally(cancel)
    })
  }

  async function read(ip: string): Promise<UpgradeReport | null> {
    if (!connection.isOpen()) return null
    try {
      const [status, active, nodes] = await Promise.all([
        get(address`_system/core/upgrade_status/${ip}`),
        get('_system/core/active_version'),
        get('_system/nodes'),
      ])
      return reportOf(ip, { status, active, nodes })
    } catch {
      return null
    }
  }

  /** Looks at the node once. True when it is at work, false when nobody could tell. */
  async function look(own: Watched): Promise<boolean> {
    // A report that was asked for before the request was taken may still tell of an earlier upgrade.
    const isTaken = own.isTaken === true
    const now = await read(own.ip)
    if (own !== current) return true
    if (!now) {
      upgrade.wasAway = true
      show('RESTARTING')
      return false
    }
    const verdict = judge({ before: own.before!, now, target: own.target.version, isTaken })
    if (verdict === 'completed' || verdict === 'failed') end(own, verdict)
    else if (stepAt(now.status) >= 0 || verdict === 'working') show(now.status)
    return verdict !== 'unclear'
  }

  /** Looks at the node, one look at a time. Whoever asks meanwhile gets the same answer. */
  const lookOnce = (own: Watched) => (own.asking ??= look(own).finally(() => (own.asking = null)))

  async function follow(own: Watched): Promise<void> {
    if (!connection.isOpen()) connection.renew()
    const isClear = await lookOnce(own)
    if (own !== current) return
    // While the request itself is open, the cluster is at work on it.
    own.unclear = isClear || own.isTaken === null ? 0 : own.unclear + 1
    if (own.unclear >= MOST_UNCLEAR) end(own, 'unconfirmed')
    else own.cancel = clock.after(PAUSE_MS, () => void follow(own))
  }

  async function ask(own: Watched, earlier: Promise<void> | undefined): Promise<void> {
    const { ip, target } = own
    if (earlier) {
      await earlier
      if (own !== current) return
    }
    own.before = await read(ip)
    // The connection may be lost by now, or the window at another cluster. Then the request must not be sent later.
    if (!own.before || !connection.isOpen()) return end(own, 'notBegun')
    if (isBusy(own.before)) return end(own, 'busy')
    if (own === current) own.cancel = clock.after(PAUSE_MS, () => void follow(own))
    try {
      const answer = await request('POST', address`_system/core/upgrade/${ip}`, { body: { version: target } })
      own.isTaken = true
      if (textOf(valueAt(answer, 'status')) === 'UPGRADE_FAILED') end(own, 'refused')
    } catch (error) {
      own.isTaken = false
      // Without an answer the upgrade may have begun. The node itself tells.
      if (isNoAnswer(error)) return
      const now = await read(ip)
      end(own, now && isBusy(now) ? 'busy' : 'notBegun', messageOf(error))
    }
  }

  return {
    upgrade,

    async start(ip: string, target: CoreVersion): Promise<void> {
      if (current) return
      const fresh = { before: null, isTaken: null, unclear: 0, asking: null, cancel: () => {} }
      const own: Watched = (current = { ip, target, ...fresh })
      Object.assign(upgrade, AT_REST, { phase: 'running', target, message: '', code: '', startedAt: clock.now() })
      show('UPGRADE_REQUESTED')
      expectOutage(true)
      const asked = ask(own, requests.get(ip))
      requests.set(ip, asked)
      await asked
    },

    /** Looks at the node at once, since something has happened that may concern it. */
    lookNow(): void {
      if (current?.before) void lookOnce(current)
    },

    /** Ends the watch. The node goes on by itself. */
    stop(): void {
      leave()
      Object.assign(upgrade, AT_REST)
    },
  }
}

export type UpgradeWatch = ReturnType<typeof createUpgradeWatch>
