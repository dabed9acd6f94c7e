import type { Resource } from '../routes'
import { assets } from './assets'
import { liveLogs } from './live-logs'
import { nodeSettings } from './node-settings'
import { nodes } from './nodes'
import { presence } from './presence'
import { session } from './session'
import { users } from './users'

export const resources: readonly Resource[] = [session, presence, users, nodeSettings, nodes, liveLogs, assets]
