import { listOf, valueAt } from '#components/format/row'
import { textOf } from '#libs/values'
import { stepAt } from './upgrade-steps'

/** What the cluster says about one node and its upgrade at one moment; empty texts for what it doesn't say. */
export interface UpgradeReport {
  /** How far the node's last upgrade has come, of which it may go on telling long after. */
  status: string
  /** The version text that the cluster runs. */
  active: string
  /** What the node itself runs. */
  release: string
  hash: string
  isUp: boolean
}

interface Answers {
  status: unknown
  active: unknown
  nodes: unknown
}

export function reportOf(ip: string, { status, active, nodes }: Answers): UpgradeReport {
  const node = listOf(nodes).find((one) => valueAt(one, 'internal_ip') === ip)
  return {
    status: textOf(valueAt(status, 'status')),
    active: textOf(valueAt(active, 'current')),
    release: textOf(valueAt(node, 'version')),
    hash: textOf(valueAt(node, 'hash')).replace(/^unknown$/, ''),
    isUp: valueAt(node, 'state') === 'up',
  }
}

/** Whether an upgrade is under way, whoever asked for it. A node that runs has restarted, whatever its status says. */
export const isBusy = ({ status, isUp }: UpgradeReport): boolean =>
  stepAt(status) >= 0 && !(status === 'RESTARTING' && isUp)

export type Verdict = 'completed' | 'failed' | 'working' | 'unclear'

interface Evidence {
  before: UpgradeReport
  now: UpgradeReport
  /** The version text that was asked for. */
  target: string
  /** The cluster had taken the request before it was asked. */
  isTaken: boolean
}

/** What a report tells about the upgrade that was asked for after the report `before`. */
export function judge({ before, now, target, isTaken }: Evidence): Verdict {
  const { status } = now
  // Otherwise the node may still tell how an earlier upgrade ended.
  const isNews = status !== '' && status !== before.status
  if (status === 'FAILED' && (isTaken || isNews)) return 'failed'
  // A request that nobody answered may be lost, and the upgrade a colleague's, to another version.
  if (status === 'COMPLETED' && (isTaken || (isNews && now.active === target))) return 'completed'
  if (isNews && status !== 'COMPLETED' && status !== 'RESTARTING') return 'working'
  return isActivated(before, now, target) ? 'completed' : 'unclear'
}

/** The version may also have become active by an upgrade of another node: then this one still runs what it ran. */
function isActivated(before: UpgradeReport, now: UpgradeReport, target: string): boolean {
  const isOtherRelease = Boolean(before.release && now.release) && before.release !== now.release
  const isOtherBuild = Boolean(before.hash && now.hash) && before.hash !== now.hash
  return now.active === target && before.active !== '' && before.active !== target && (isOtherRelease || isOtherBuild)
}
