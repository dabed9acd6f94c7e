import type { Resource } from '../routes'
import { applications } from './applications'
import { assets } from './assets'
import { auditLogs } from './audit'
import { bannedIps } from './banned-ips'
import { blockTypes } from './block-types'
import { blocks } from './blocks'
import { blueprintLibrary } from './blueprint-library'
import { blueprints } from './blueprints'
import { clusterStats } from './cluster-stats'
import { codeEditor } from './code-editor'
import { coreUpgrade } from './core-upgrade'
import { entity } from './entity'
import { fieldValidations } from './field-validations'
import { hints } from './hints'
import { homeAutomation } from './home-automation'
import { intel } from './intel'
import { layout } from './layout'
import { liveLogs } from './live-logs'
import { localDevices } from './local-devices'
import { nodeSettings } from './node-settings'
import { nodes } from './nodes'
import { oauth } from './oauth'
import { presence } from './presence'
import { providers } from './providers'
import { queue } from './queue'
import { reactComponents } from './react-components'
import { running } from './running'
import { session } from './session'
import { settings } from './settings'
import { snapshots } from './snapshots'
import { storages } from './storages'
import { systemLogs } from './system-logs'
import { templates } from './templates'
import { textForm } from './text-form'
import { translations } from './translations'
import { userActivity } from './user-activity'
import { usergroups } from './usergroups'
import { users } from './users'

export const resources: readonly Resource[] = [
  session,
  presence,
  users,
  nodeSettings,
  nodes,
  liveLogs,
  auditLogs,
  assets,
  blueprints,
  blocks,
  layout,
  snapshots,
  textForm,
  blockTypes,
  blueprintLibrary,
  settings,
  storages,
  translations,
  clusterStats,
  hints,
  intel,
  running,
  reactComponents,
  codeEditor,
  localDevices,
  homeAutomation,
  oauth,
  bannedIps,
  providers,
  queue,
  systemLogs,
  entity,
  coreUpgrade,
  usergroups,
  applications,
  userActivity,
  templates,
  fieldValidations,
]
