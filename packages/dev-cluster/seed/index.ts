import type { Cluster } from '../cluster'
import { seedBlueprints } from './blueprints'
import { seedHints } from './hints'
import { seedNodes } from './nodes'
import { seedNodeSettings } from './node-settings'
import { seedReplays } from './replays'
import { seedSettings } from './settings'
import { seedSnapshots } from './snapshots'
import { seedTranslations } from './translations'
import { seedUsers } from './users'

/** The first data of a cluster, in the order in which one part names another. */
export function fill(cluster: Cluster): void {
  const first = [seedUsers, seedNodeSettings, seedNodes, seedSettings, seedTranslations]
  for (const seed of [...first, seedBlueprints, seedSnapshots, seedHints, seedReplays]) seed(cluster)
}
