import type { Cluster } from '../cluster'
import { seedAssets } from './assets'
import { seedBannedIps } from './banned-ips'
import { seedAudit } from './audit'
import { seedBlueprints } from './blueprints'
import { seedDomains } from './domains'
import { seedHints } from './hints'
import { seedHomeDevices } from './home-devices'
import { seedLocalDevices } from './local-devices'
import { seedNodes } from './nodes'
import { seedNodeSettings } from './node-settings'
import { seedProviders } from './providers'
import { seedQueue } from './queue'
import { seedReactComponents } from './react-components'
import { seedReplays } from './replays'
import { seedRequests } from './requests'
import { seedSettings } from './settings'
import { seedSnapshots } from './snapshots'
import { seedSystemLogs } from './system-logs'
import { seedTranslations } from './translations'
import { seedUsers } from './users'

/** The first data of a cluster, in the order in which one part names another. */
export function fill(cluster: Cluster): void {
  const first = [seedUsers, seedNodeSettings, seedNodes, seedSettings, seedTranslations, seedAssets]
  const devices = [seedLocalDevices, seedHomeDevices]
  const blueprints = [seedReactComponents, seedBlueprints, seedSnapshots, seedHints, seedReplays, seedAudit]
  for (const seed of [...first, ...devices, ...blueprints]) seed(cluster)
  for (const seed of [seedRequests, seedBannedIps]) seed(cluster)
  const blueprints = [seedReactComponents, seedBlueprints, seedSnapshots, seedHints, seedReplays]
  const running = [seedDomains, seedProviders, seedQueue, seedSystemLogs]
  for (const seed of [...first, ...devices, ...blueprints, ...running]) seed(cluster)
}
