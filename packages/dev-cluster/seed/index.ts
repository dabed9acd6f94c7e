import type { Cluster } from '../cluster'
import { seedBlueprints } from './blueprints'
import { seedHints } from './hints'
import { seedNodes } from './nodes'
import { seedNodeSettings } from './node-settings'
import { seedSettings } from './settings'
import { seedUsers } from './users'

/** The first data of a cluster, in the order in which one part names another. */
export function fill(cluster: Cluster): void {
  for (const seed of [seedUsers, seedNodeSettings, seedNodes, seedSettings, seedBlueprints, seedHints]) seed(cluster)
}
