import type { Pages } from '#core/routes'

/** What each page of the route table is loaded from. A page that isn't listed shows that it is not built yet. */
export const pages: Pages = {
  HomeDashboard: () => import('./admin/dashboards/HomeDashboard.vue'),
  AuditLogs: () => import('./admin/monitoring/audit/AuditLogs.vue'),
  HistoryPopup: () => import('./admin/monitoring/history/HistoryPopup.vue'),
  BlueprintGroupOverview: () => import('./admin/blueprints/BlueprintGroupOverview.vue'),
  BlueprintView: () => import('./editor/BlueprintView.vue'),
  SnapshotPreviewStandalone: () => import('./editor/snapshots/SnapshotPreviewStandalone.vue'),
  BlueprintoAuth: () => import('./editor/pickers/oauth/BlueprintoAuth.vue'),
  ActionsearchRedirect: () => import('./admin/blueprints/ActionsearchRedirect.vue'),
  RemovedBlueprints: () => import('./admin/blueprints/RemovedBlueprints.vue'),
  BlueprintFields: () => import('./admin/blueprints/BlueprintFields.vue'),
  BlueprintFieldsDetails: () => import('./admin/blueprints/BlueprintFieldsDetails.vue'),
  ActionsBlockSearch: () => import('./admin/blueprints/block-search/ActionsBlockSearch.vue'),
  UnusedFlows: () => import('./admin/blueprints/block-search/UnusedFlows.vue'),
  DeprecatedActionsSearch: () => import('./admin/blueprints/block-search/DeprecatedActionsSearch.vue'),
  ConsoleStandalone: () => import('./editor/console/ConsoleStandalone.vue'),
  SimulationValueStandalone: () => import('./editor/value-windows/SimulationValueStandalone.vue'),
  UsersOverview: () => import('./admin/users/UsersOverview.vue'),
  UserForm: () => import('./admin/users/UserForm.vue'),
  StoragesOverview: () => import('./admin/storages/StoragesOverview.vue'),
  StoragesInfo: () => import('./admin/storages/StoragesInfo.vue'),
  APIHistoryOverview: () => import('./admin/monitoring/requests/APIHistoryOverview.vue'),
  APIHistoryDetails: () => import('./admin/monitoring/requests/APIHistoryDetails.vue'),
  BannedIps: () => import('./admin/monitoring/requests/BannedIps.vue'),
}
