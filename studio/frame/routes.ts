import type { RouteComponent, RouteLocation, RouteMeta, RouteRecordRaw } from 'vue-router'

/** Every address of the studio and the page it shows. The order carries no meaning: the most specific pattern wins. */
const PAGES = {
  // Dashboards and traffic
  '/': 'HomeDashboard',
  '/:host/': 'HomeDashboard',
  '/:host/home': 'HomeDashboard',
  '/:host/dashboard': 'HomeDashboard',
  '/:host/usage': 'ClusterUsage',
  '/:host/node-usage': 'NodeUsage',
  '/:host/memory-usage': 'MemoryUsage',
  '/:host/audit': 'AuditLogs',
  '/:host/history/:guid/:type': 'HistoryPopup',
  '/:host/apihistory': 'APIHistoryOverview',
  '/:host/apihistory/details/:guid': 'APIHistoryDetails',
  '/:host/traffic/requests': 'APIHistoryOverview',
  '/:host/traffic/insights': 'TrafficInsights',
  '/:host/traffic/map': 'TrafficMap',
  '/:host/banned-ips': 'BannedIps',

  // Blueprints
  '/:host/blueprints/:guid?': 'BlueprintGroupOverview',
  '/:host/blueprints/view/:guid': 'BlueprintView',
  '/:host/blueprints/create': 'BlueprintView',
  '/:host/blueprint/create': 'BlueprintView',
  '/:host/blueprints/snapshot/:guid/preview': 'SnapshotPreviewStandalone',
  '/:host/blueprints/console/:guid': 'ConsoleStandalone',
  '/:host/blueprints/simulation-value': 'SimulationValueStandalone',
  '/:host/blueprints/redirect-to-action/:guid': 'ActionsearchRedirect',
  '/:host/oauth': 'BlueprintoAuth',
  '/:host/removed/blueprints': 'RemovedBlueprints',
  '/:host/blueprinttags': 'BlueprintTags',
  '/:host/bpfields': 'BlueprintFields',
  '/:host/bpfields/:id': 'BlueprintFieldsDetails',
  '/:host/tools/actionsearch': 'ActionsBlockSearch',
  '/:host/tools/unused-flows': 'UnusedFlows',
  '/:host/tools/deprecated-actions': 'DeprecatedActionsSearch',

  // Assistant and agents
  '/:host/assistant': 'AssistantWindow',
  '/:host/studio/agents': 'AgentAccess',
  '/:host/ai/intel/overview': 'IntelOverview',
  '/:host/ai/intel/library': 'IntelLibrary',

  // User interfaces
  '/:host/components': 'ReactComponents',
  '/:host/components/create': 'ReactComponentForm',
  '/:host/components/edit/:guid': 'ReactComponentForm',
  '/:host/components/editor/:guid': 'ReactComponentEditor',
  '/:host/codeeditor/:guid': 'CodeEditor',
  '/:host/translations': 'TranslationsOverview',
  '/:host/translations/create/': 'TranslationForm',
  '/:host/translations/edit/:key': 'TranslationForm',
  '/:host/pages/overview': 'PagesOverview',
  '/:host/modals': 'StatemodalsList',
  '/:host/templates': 'TemplatesPageOverview',
  '/:host/templates/create': 'TemplatesPageEdit',
  '/:host/templates/:guid': 'TemplatesPageEdit',
  '/:host/templates/revisions/:guid': 'PageRevisions',
  '/:host/templates/:guid/files': 'TemplateFilesOverview',
  '/:host/templates/:guid/inpins': 'TemplatePageInpins',
  '/:host/templates/:guid/pages': 'TemplateFilePages',
  '/:host/assets': 'AssetsOverview',
  '/:host/assets/:dir': 'AssetsOverview',

  // Cluster management and settings
  '/:host/system-issues/:guid': 'SystemIssues',
  '/:host/threads': 'ThreadsOverview',
  '/:host/endpoints': 'EndpointsView',
  '/:host/storageevents': 'StorageEventList',
  '/:host/systemlogs': 'SystemLogs',
  '/:host/systemlogs/details/:guid': 'SystemLogDetail',
  '/:host/live-logs': 'SystemLogStream',
  '/:host/domains': 'DomainsOverview',
  '/:host/domains/create': 'DomainsCreate',
  '/:host/domains/edit/:domain': 'DomainsCreate',
  '/:host/domains/edit/entity/templates': 'DomainsCreate',
  '/:host/queue/overview': 'QueueOverview',
  '/:host/queue/:id': 'QueueItemDetails',
  '/:host/wizard': 'WizardPage',
  '/:host/service-providers': 'ServiceProvidersOverview',
  '/:host/node-settings': 'NodeSettings',
  '/:host/node-update': 'NodeUpdates',

  // Users, access and data
  '/:host/users/overview': 'UsersOverview',
  '/:host/users/create': 'UserForm',
  '/:host/users/view/:guid': 'UserForm',
  '/:host/user/details/:guid': 'UserActivityDetails',
  '/:host/user-activity': 'UserActivityOverview',
  '/:host/usergroups': 'UsergroupsOverview',
  '/:host/usergroups/create': 'UsergroupsUpsert',
  '/:host/usergroups/:guid': 'UsergroupsUpsert',
  '/:host/authentication-groups': 'AuthenticationGroupsOverview',
  '/:host/authentication-groups/create': 'AuthenticationGroupsUpsert',
  '/:host/authentication-groups/:guid': 'AuthenticationGroupsUpsert',
  '/:host/auth/applications': 'ApplicationsView',
  '/:host/auth/applications/add-method': 'ApplicationAddMethod',
  '/:host/auth/applications/add-client': 'ApplicationAddClient',
  '/:host/settings': 'SettingsOverview',
  '/:host/settings/create': 'SettingsCreate',
  '/:host/settings/edit/:guid': 'SettingsEdit',
  '/:host/storages/overview': 'StoragesOverview',
  '/:host/storages/:guid': 'StoragesInfo',
  '/:host/redis/keys': 'RedisKeys',
  '/:host/redis/keys/:key': 'RedisKeyDetails',

  // Devices and home automation
  '/:host/devices/ip-ranges': 'IPRangesOverview',
  '/:host/devices/create-range': 'IPRangesCreate',
  '/:host/devices/label-printers': 'LabelPrinters',
  '/:host/devices/cobots': 'Cobots',
  '/:host/home-automation/devices': 'HomeAssistDevices',
  '/:host/home-automation/devices/:id': 'HomeAssistDevice',
  '/:host/home-automation/integrations': 'HomeAssistIntegrations',
  '/:host/home-automation/dashboard': 'HomeAssistDashboard',
  '/:host/home-automation/rooms': 'HomeAssistRooms',
  '/:host/home-automation/adopt': 'HomeAssistAdopt',
  '/:host/home-automation/alerts': 'HomeAssistAlerts',

  // The frame's own
  '/:host/access_token/:token': 'AccessTokenHandler',
  '/:host/:pathMatch(.*)*': 'NotFound404',
} as const

type Path = keyof typeof PAGES
export type PageName = (typeof PAGES)[Path]

/** A page, or what loads it on the first visit. */
export type PageSource = RouteComponent | (() => Promise<unknown>)
export type Pages = Partial<Record<PageName, PageSource>>

const REDIRECTS: Record<string, string> = {
  '/:host/ai/intel': 'ai/intel/overview',
  '/:host/home-automation': 'home-automation/devices',
  '/:host/devices/home': 'home-automation/devices',
  '/:host/devices/home/:id': 'home-automation/devices/:id',
  '/:host/devices/integrations': 'home-automation/integrations',
}

const NAMES: Partial<Record<Path, string>> = {
  '/': 'old_root',
  '/:host/': 'root',
  '/:host/home': 'home',
  '/:host/dashboard': 'home_dashboard',
  '/:host/audit': 'auditlogs',
  '/:host/node-usage': 'node-usage',
  '/:host/memory-usage': 'memory-usage',
  '/:host/usage': 'usage',
  '/:host/assistant': 'assistant_window',
  '/:host/queue/overview': 'queueOverview',
  '/:host/queue/:id': 'queueDetails',
}

declare module 'vue-router' {
  interface RouteMeta {
    /** The page stands alone, without side menu and overlays. */
    notfound?: true
    /** The page has the window to itself, without the side menu. Any page does when its address asks so. */
    hidesidebar?: true
    /** The address carries a credential, so it is never reported, remembered or opened from outside. */
    secret?: true
    /** A sign-in that comes in between goes on with this page. */
    resumes?: true
  }
}

const META: Partial<Record<PageName, RouteMeta>> = {
  AccessTokenHandler: { notfound: true, secret: true },
  AssistantWindow: { hidesidebar: true },
  BlueprintView: { hidesidebar: true },
  BlueprintoAuth: { secret: true, resumes: true, hidesidebar: true },
  ConsoleStandalone: { hidesidebar: true },
  NotFound404: { notfound: true },
  SimulationValueStandalone: { hidesidebar: true },
  SnapshotPreviewStandalone: { hidesidebar: true },
}

/** `missing` is shown for every page that `pages` doesn't have yet. */
export function createRoutes(pages: Pages, missing: RouteComponent): RouteRecordRaw[] {
  const views = (Object.entries(PAGES) as [Path, PageName][]).map(([path, page]): RouteRecordRaw => ({
    path,
    name: NAMES[path],
    meta: META[page],
    component: (pages[page] ?? missing) as RouteComponent,
  }))
  const redirects = Object.entries(REDIRECTS).map(([path, target]): RouteRecordRaw => ({
    path,
    redirect: ({ params }: RouteLocation) =>
      `/${segment(params.host)}/${target.replace(':id', () => segment(params.id))}`,
  }))
  return [...views, ...redirects]
}

const segment = (param: string | string[] | undefined) => encodeURIComponent(String(param ?? ''))
