/** The form's field of each permission, with the setting that holds it, in the order in which they are saved. */
export const PERMISSION_KEYS = {
  allow_run_prod: 'blueprints_allow_run_prod_button',
  allow_blueprints_edit: 'setting_edit_blueprints',
  is_root_user: 'is_root_user',
  allow_remove_blueprints: 'setting_remove_blueprints',
  allow_blueprints_save: 'setting_save_blueprints',
  manage_node_settings: 'manage_node_settings',
  manage_node_updates: 'manage_node_upgrades',
  setting_manage_users: 'setting_manage_users',
  manage_usergroups: 'manage_usergroups',
  setting_system_settings: 'setting_system_settings',
  setting_system_storages: 'setting_system_storages',
  setting_manage_oauth: 'setting_manage_oauth',
  setting_redis_keys: 'setting_redis_keys',
  setting_manage_domains: 'setting_manage_domains',
  setting_blueprint_view_all: 'setting_blueprint_view_all',
  setting_manage_components: 'setting_components_manage',
  system_cluster_stats: 'system_cluster_stats',
  manage_local_devices: 'manage_local_devices',
  setting_user_activity_view: 'setting_user_activity_view',
  setting_allow_login_as_user: 'allow_login_as_user',
  setting_allow_passwordless_login: 'allow_passwordless_login',
  setting_activate_blueprints: 'setting_activate_blueprints',
} as const

export type PermissionField = keyof typeof PERMISSION_KEYS

export const GROUPS = { admin: 'Admins', developer: 'Developers', employee: 'Employee', user: 'User' } as const

export interface PermissionRow {
  field: PermissionField | 'is_root'
  label: string
  description: string
  note?: string
  /** The permission groups that have this permission; without them all do. */
  groups?: readonly string[]
}

export interface PermissionSection {
  title: string
  description: string
  /** A Cluster Admin has every permission of the section, whatever the switches say. */
  isGrantedToAdmins: boolean
  rows: readonly PermissionRow[]
}

const DEVELOPERS = ['admin', 'developer']
const STAFF = [...DEVELOPERS, 'employee']

export const SECTIONS: readonly PermissionSection[] = [
  {
    title: 'Account level',
    description: 'Cluster-wide authority. Only cluster admins can change these.',
    isGrantedToAdmins: false,
    rows: [
      {
        field: 'is_root_user',
        label: 'Cluster Admin',
        description: 'General all-access, can be limited by settings.',
        note: 'Admins can only be appointed by admins.',
      },
      {
        field: 'is_root',
        label: 'Wildcard Scope',
        description: 'Overwrites scopes, when enabled, default all pages access.',
        note: 'Devs mostly will always require this.',
        groups: STAFF,
      },
    ],
  },
  {
    title: 'Blueprints',
    description: 'Viewing, editing, saving and running blueprints.',
    isGrantedToAdmins: true,
    rows: [
      {
        field: 'setting_blueprint_view_all',
        label: 'Blueprints: Access All',
        description: 'Can manage and view blueprints and storages of other users',
        note: 'This setting only has impact on devs.',
        groups: DEVELOPERS,
      },
      {
        field: 'allow_blueprints_edit',
        label: 'Staging Developer',
        description: 'Allowed to view, modify and simulate blueprints.',
        note: 'They can still modify, their changes can only be saved by devs with save access.',
        groups: DEVELOPERS,
      },
      {
        field: 'allow_blueprints_save',
        label: 'Production Developer',
        description: 'Allowed to modify and save blueprints into production.',
        note: 'This allows full control over blueprints.',
        groups: DEVELOPERS,
      },
      {
        field: 'allow_run_prod',
        label: 'Blueprints: Production Run',
        description: 'Can use the "Run production" button in blueprints.',
        note:
          'This only disables the button/function, ' +
          'any production page will still be executed on visit like any visitor.',
        groups: DEVELOPERS,
      },
      {
        field: 'setting_activate_blueprints',
        label: 'Blueprints: Activate blueprints',
        description: 'Can activate and deactivate blueprints.',
        note: 'This impacts database events, repeating events and pages.',
        groups: DEVELOPERS,
      },
      {
        field: 'allow_remove_blueprints',
        label: 'Blueprints: Remove',
        description: 'Allowed to remove blueprints, will be audit logged.',
        note: 'Removed blueprints will always only expire after 48 hours for security reasons.',
        groups: DEVELOPERS,
      },
    ],
  },
  {
    title: 'System & Cluster',
    description: 'Nodes, settings, storages, domains and cluster infrastructure.',
    isGrantedToAdmins: true,
    rows: [
      {
        field: 'manage_node_settings',
        label: 'Manage cluster settings',
        description: 'Allowed to view, create and modify cluster settings.',
        note: 'These settings are critical to your system.',
      },
      {
        field: 'manage_node_updates',
        label: 'Manage cluster updates',
        description: 'Allowed to view, update and rollback nodes.',
        note: 'These settings are critical to your system.',
      },
      {
        field: 'setting_system_settings',
        label: 'Manage system settings',
        description: 'Allowed to view, create and modify system settings.',
        note: 'Secure setting keys are audit logged on view.',
      },
      {
        field: 'setting_system_storages',
        label: 'Manage storages',
        description: 'Allowed to edit and delete existing storages.',
        note: 'This only impacts updating and removing.',
      },
      {
        field: 'setting_manage_domains',
        label: 'Manage domains',
        description: 'Allowed to manage domains within the cluster.',
        note: 'Domain changes may be performance impactful.',
      },
      {
        field: 'setting_manage_components',
        label: 'Manage Custom Components',
        description: 'Allowed to manage customer components within the cluster.',
        note: 'This allows for creation and modification of React components.',
      },
      {
        field: 'setting_redis_keys',
        label: 'Manage Cache',
        description: 'Allowed to view all cache keys.',
        note: 'Permissions to view and modify cache keys and their values',
        groups: DEVELOPERS,
      },
      {
        field: 'manage_local_devices',
        label: 'Manage Local Devices',
        description: 'Allowed to manage / view local devices.',
        note: 'Permissions to modify the local device ranges and see their information',
        groups: DEVELOPERS,
      },
      {
        field: 'system_cluster_stats',
        label: 'View Cluster Statistics',
        description: 'Allowed to view statistics of the cluster.',
        note: 'Provides full raw insights in the traffic, cpu, memory, ES and redis usage data.',
        groups: DEVELOPERS,
      },
    ],
  },
  {
    title: 'Users & Access',
    description: 'Managing other users and reviewing their activity.',
    isGrantedToAdmins: true,
    rows: [
      {
        field: 'setting_manage_users',
        label: 'Manage user permissions',
        description: 'Allowed to manage other users within the cluster.',
        note: 'Changing their password and updating their permissions, only admins can promote to admins.',
      },
      {
        field: 'manage_usergroups',
        label: 'Manage user groups',
        description: 'Allowed to manage user groups and assign users to groups.',
        note: "Group scopes merge into the member's session at login, so assigning a group grants its scopes.",
      },
      {
        field: 'setting_user_activity_view',
        label: 'See user activity',
        description: 'Allowed to see the user activity within the cluster.',
      },
    ],
  },
  {
    title: 'Login & Authentication',
    description: 'How this account can be signed in to.',
    isGrantedToAdmins: false,
    rows: [
      {
        field: 'setting_allow_login_as_user',
        label: 'Available for login-as',
        description: 'Allowing admins, devs and employees to login as this user.',
        note: 'Can be used to view pages and execute actions as it is this user.',
      },
      {
        field: 'setting_allow_passwordless_login',
        label: 'Allow passwordless login',
        description: 'Users can login using email / phone.',
        note: 'User can login without entering a password.',
      },
    ],
  },
]
