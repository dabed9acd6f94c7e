// What can be asked of the cluster's own records, beside the documents in storages.

interface Resource {
  path: string
  /** The fields that are texts. */
  texts: string
}

/** Records that can be counted. */
export const SYSTEM: Readonly<Record<string, Resource>> = {
  apihistory: {
    path: 'apihistory',
    texts:
      'method uri type host request_host thread ip ip_country ip_city ip_continent user_guid user_agent browser device_os',
  },
  system_logs: { path: '_system/systemlogs', texts: 'fn node machine message' },
  queue: {
    path: 'queue',
    texts:
      'state service request from created_by_host hostname metadata.queue_title payload.blueprint_guid payload.function',
  },
  blueprintactivity: { path: 'blueprintactivity', texts: 'type blueprint_guid user_guid name blueprints.title' },
  blueprintchanges: {
    path: 'blueprintchanges',
    texts: 'type blueprint_guid blueprint_title message created_by.user_guid created_by.user.name',
  },
}

/** Records that can be looked up. */
export const LISTED: Readonly<Record<string, string>> = {
  ...Object.fromEntries(Object.entries(SYSTEM).map(([name, { path }]) => [name, path])),
  blueprints: 'blueprints',
  users: 'users',
  usergroups: '_system/usergroups',
  user_activity: '_system/user-activity',
  storages: '_system/storages',
  settings: '_system/system_key_value',
  assets: '_system/assets',
  translations: '_system/language',
  issues: '_system/hints',
}
