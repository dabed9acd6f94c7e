import type { Cluster } from '../cluster'
import type { CoreVersion } from '../resources/core-upgrade'
import type { ClusterNode } from '../resources/nodes'
import { DAY } from '../store'

/** The versions on offer, the newest first, as real clusters list them. */
const OFFERED: readonly (Pick<CoreVersion, 'ends'> & { release: string; hash: string; days: number })[] = [
  { release: '21.0.0', hash: 'c41d09e6b7f25a3380d1aa', days: 1 },
  { release: '20.5.1', hash: '7be2f0146cd98e5523ab04', days: 6, ends: 'failed' },
  { release: '20.5.0', hash: '1f86c3a9d47e02b5960fce', days: 20, ends: 'refused' },
]
const OLDER = { release: '20.3.7', hash: 'e05a72d8316bc4f947aa18', days: 140 }

export function seedCoreVersions({ store }: Cluster): void {
  const { version: release, hash } = store.collection<ClusterNode>('nodes').all()[0]!
  const running = { release, hash: `${hash}a1c9e3`, days: 90, activated: store.ago(12 * DAY) }
  for (const { release, hash, days, ...more } of [...OFFERED, running, OLDER]) {
    const version = `${release}-${hash}`
    const entry = { file: `kelm-core-${version}.zip`, version, timestamp: store.ago(days * DAY), ...more }
    store.collection<CoreVersion>('coreversions').seed(entry)
  }
}
