import type { Resource } from '../routes'
import { assets } from './assets'
import { blockTypes } from './block-types'
import { blocks } from './blocks'
import { blueprintLibrary } from './blueprint-library'
import { blueprints } from './blueprints'
import { clusterStats } from './cluster-stats'
import { hints } from './hints'
import { liveLogs } from './live-logs'
import { nodeSettings } from './node-settings'
import { nodes } from './nodes'
import { presence } from './presence'
import { session } from './session'
import { settings } from './settings'
import { users } from './users'

export const resources: readonly Resource[] = [
  ...[session, presence, users, nodeSettings, nodes, liveLogs, assets],
  ...[blueprints, blocks, blockTypes, blueprintLibrary, settings],
  ...[clusterStats, hints],
]
