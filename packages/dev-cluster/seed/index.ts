import type { Cluster } from '../cluster'
import { seedAccess } from './access'
import { seedAssets } from './assets'
import { seedAudit } from './audit'
import { seedBannedIps } from './banned-ips'
import { seedBlueprints } from './blueprints'
import { seedCoreVersions } from './core-versions'
import { seedDomains } from './domains'
import { seedFieldValidations } from './field-validations'
import { seedHints } from './hints'
import { seedHomeDevices } from './home-devices'
import { seedIntel } from './intel'
import { seedLocalDevices } from './local-devices'
import { seedNodeSettings } from './node-settings'
import { seedNodes } from './nodes'
import { seedProviders } from './providers'
import { seedQueue } from './queue'
import { seedReactComponents } from './react-components'
import { seedRequests } from './requests'
import { seedSettings } from './settings'
import { seedSnapshots } from './snapshots'
import { seedSystemLogs } from './system-logs'
import { seedTemplateFiles } from './templates'
import { seedTranslations } from './translations'
import { seedUsers } from './users'

/** The first data of a cluster, in the order in which one part names another. */
const SEEDS: readonly ((cluster: Cluster) => void)[] = [
  seedUsers,
  seedNodeSettings,
  seedNodes,
  seedSettings,
  seedTranslations,
  seedAssets,
  seedLocalDevices,
  seedHomeDevices,
  seedReactComponents,
  seedBlueprints,
  seedTemplateFiles,
  seedSnapshots,
  seedHints,
  seedIntel,
  seedAudit,
  seedRequests,
  seedBannedIps,
  seedDomains,
  seedProviders,
  seedQueue,
  seedSystemLogs,
  seedCoreVersions,
  seedAccess,
  seedFieldValidations,
]

export function fill(cluster: Cluster): void {
  for (const seed of SEEDS) seed(cluster)
}
