import { listOf, valueAt } from '#components/format/row'
import { textOf } from '#libs/values'
import { stepAt } from './upgrade-steps'

/** The cluster's report on one node and its upgrade at one moment. Texts are empty if the cluster doesn't tell them. */
export interface UpgradeReport {
  /** The progress of the node's last upgrade. The node may go on telling it long after. */
  status: string
  /** The version text that the cluster runs. */
  active: string
  /** The release that the node itself runs. `hash` is its build. */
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

/** Is an upgrade under way, whoever asked for it? A node that runs has restarted, whatever its status says. */
export const isBusy = ({ status, isUp }: UpgradeReport): boolean =>
  stepAt(status) >= 0 && !(status === 'RESTARTING' && isUp)

export type Verdict = 'completed' | 'failed' | 'working' | 'unclear'

interface Evidence {
  before: UpgradeReport
  now: UpgradeReport
  /** The version text that was asked for. */
  target: string
  /** The cluster had taken the request before this report was asked for. */
  isTaken: boolean
}

/** Judges by a report what has become of an upgrade. The report `before` is from before the upgrade was asked for. */
export function judge({ before, now, target, isTaken }: Evidence): Verdict {
  const { status } = now
  // Without news the node may still tell how an earlier upgrade ended.
  const isNews = status !== '' && status !== before.status
  if (status === 'FAILED' && (isTaken || isNews)) return 'failed'
  // A request without an answer may be lost, and the upgrade may be a colleague's, to another version.
  if (status === 'COMPLETED' && (isTaken || (isNews && now.active === target))) return 'completed'
  if (isNews && status !== 'COMPLETED' && status !== 'RESTARTING') return 'working'
  return isActivated(before, now, target) ? 'completed' : 'unclear'
}

/** Does the node run the target version? An upgrade of another node may also have made that version active. */
function isActivated(before: UpgradeReport, now: UpgradeReport, target: string): boolean {
  const isOtherRelease = Boolean(before.release && now.release) && before.release !== now.release
  const isOtherBuild = Boolean(before.hash && now.hash) && before.hash !== now.hash
  return now.active === target && before.active !== '' && before.active !== target && (isOtherRelease || isOtherBuild)
}
