import { ApiError } from '../errors'
import { merge } from '../merge'
import { requirePermission } from '../rights'
import { recordIn, type Resource } from '../routes'
import type { Stored } from '../store'
import type { ClusterNode } from './nodes'

export interface CoreVersion {
  file: string
  version: string
  timestamp: number
  /** When the cluster began to run it. */
  activated?: number
  /** How an upgrade to it ends, where that isn't well. */
  ends?: string
}

const STEPS = [
  'UPGRADE_REQUESTED',
  'DOWNLOADING_VERSION',
  'EXTRACTING_ZIP',
  'MAKING_BACKUPS',
  'INSTALLING_PACKAGES',
  'CLEANING_CACHE',
  'RESTARTING',
]
const FAILS_AT = 'INSTALLING_PACKAGES'
const PACE_MS = 3000
/** The steps of a restart, in which nobody reaches the cluster. */
const RESTART_STEPS = 2
const FOREVER_MS = 24 * 3_600_000

export const coreUpgrade: Resource = ({ store, channels, played, goDown, onEnd }) => {
  const versions = store.collection<CoreVersion>('coreversions')
  const nodes = store.collection<ClusterNode>('nodes')
  /** The step of each node's upgrade, by the internal address of the node. */
  const statuses = new Map<string, string>()
  const timers = new Set<NodeJS.Timeout>()
  onEnd(() => timers.forEach(clearTimeout))

  const pause = (ms: number) => new Promise((resolve) => timers.add(setTimeout(resolve, ms)))
  const active = () => versions.all().toSorted((a, b) => (b.activated ?? 0) - (a.activated ?? 0))[0]!
  const nodeAt = (ip: string | undefined) => {
    const node = nodes.all().find((one) => one.internal_ip === ip)
    if (!node) throw new ApiError('DOCUMENT_NOT_FOUND')
    return node
  }
  const change = (ip: string, fields: Partial<ClusterNode>) => {
    const { _meta, ...node } = nodeAt(ip)
    nodes.replace(_meta.guid, { ...node, ...fields })
  }

  function tell(ip: string, status: string): void {
    statuses.set(ip, status)
    channels.publish('_system', 'core_upgrade', {}, 'system', { type: 'node_upgrade', status })
  }

  function activate(ip: string, { _meta, ...target }: Stored<CoreVersion>): void {
    const [release = '', hash = ''] = target.version.split('-')
    versions.replace(_meta.guid, { ...target, activated: store.seconds() })
    change(ip, { version: release, hash: hash.slice(0, 16) })
    played.info = merge(played.info, { core: { version: `v${release}` } })
  }

  async function upgrade(ip: string, target: Stored<CoreVersion>): Promise<void> {
    const { ends = target.ends ?? 'completed', pace = PACE_MS } = played.upgrade
    played.upgrade = {}
    for (const status of STEPS) {
      if (status === 'RESTARTING') change(ip, { state: 'restarting' })
      tell(ip, status)
      if (status === FAILS_AT && ends === 'failed') {
        await pause(pace)
        return tell(ip, 'FAILED')
      }
      if (status !== 'RESTARTING') await pause(pace)
    }
    if (ends === 'silent') return goDown(FOREVER_MS)
    goDown(RESTART_STEPS * pace)
    await pause(RESTART_STEPS * pace)
    change(ip, { state: 'up', alive_since: store.seconds() })
    // The old version knows nothing of an upgrade.
    if (ends === 'old-version') return void statuses.delete(ip)
    activate(ip, target)
    await pause(pace)
    tell(ip, 'COMPLETED')
  }

  return {
    'GET _system/core/versions': ({ user }) => {
      requirePermission(user, 'manage_node_upgrades')
      return versions.all().map(({ file, version, timestamp }) => ({ file, version, timestamp }))
    },
    'GET _system/core/active_version': () => {
      const { version, activated } = active()
      return { current: version, timestamp: activated }
    },
    'GET _system/core/upgrade_status/:ip': ({ user, params }) => {
      requirePermission(user, 'manage_node_upgrades')
      return { status: statuses.get(nodeAt(params.ip).internal_ip!) ?? '' }
    },
    'POST _system/core/upgrade/:ip': (call) => {
      requirePermission(call.user, 'manage_node_upgrades')
      const ip = nodeAt(call.params.ip).internal_ip!
      const { file } = (recordIn(call).version ?? {}) as Partial<CoreVersion>
      const target = versions.all().find((one) => one.file === file)
      if (!target) throw new ApiError('INVALID_BODY', { reason: 'The cluster does not offer this version' })
      if (STEPS.includes(statuses.get(ip) ?? '')) throw new ApiError('UPGRADE_ALREADY_RUNNING', {}, 409)
      if ((played.upgrade.ends ?? target.ends) === 'refused') {
        played.upgrade = {}
        return { status: 'UPGRADE_FAILED' }
      }
      void upgrade(ip, target)
      return { status: statuses.get(ip) }
    },
  }
}
