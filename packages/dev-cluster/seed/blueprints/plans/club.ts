import type { Part, Step } from '../generator'

const members: readonly Step[] = [
  [
    'request',
    'on_startup_register_uri_post',
    {},
    { event: 'club/members', version: 'v1', scopes: ['club_edit'], description: 'Takes in new members.' },
  ],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['names', 'object_field_getter_multiple', { object: 'body' }, { fields: 'email, lines' }],
  ['customers', 'storage', {}, { storages: ['customers'] }],
  [
    'keep',
    'function_create_documents',
    { flow: 'request', storage: 'customers', array: 'names.lines' },
    { storages: ['customers'] },
  ],
  ['member', 'object_define_reference', { object: 'body' }, { value: 'member' }],
  [
    'look',
    'function_parallel',
    { flow: 'keep', f1_email: 'names.email', f2_amount: '=0' },
    { function: ['find_customer', 'format_amount'] },
  ],
  ['answer', 'httpconnection_respond', { flow: 'look', connection: 'request', object: 'body', status: 201 }],
]

const points: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'add_points', is_public: true, pins: 'customer:value' }],
  ['name', 'value_default', {}, { value: 'points' }],
  ['each', 'value_system_setting', {}, { system_setting_key: 'orders.smallest' }],
  ['remember', 'value_create_variable_from_value', { flow: 'start', variable: 'name', value: 'each' }],
  ['points', 'value_variable', {}, { label: 'points' }],
  ['changes', 'mutations_set_bp_field_multiple', { total: 'points' }, { fields: 'total' }],
  ['customers', 'storage', {}, { storages: ['customers'] }],
  [
    'add',
    'function_update_document_mutations',
    { flow: 'remember', storage: 'customers', guid: 'start.customer', mutations: 'changes' },
    { storages: ['customers'] },
  ],
  ['done', 'function_return', { flow: 'add', points: 'points' }, { pins: 'points:value' }],
]

const leaving: readonly Step[] = [
  ['removed', 'storage_event', {}, { event: 'document_removed', storages: ['customers'] }],
  ['member', 'object_use_reference', {}, { value: 'member' }],
  ['told', 'function_log', { flow: 'removed', value: 'removed' }, { label: 'Left the club' }],
  ['every', 'schedule_repeating_event', { interval: '=1 week' }],
  ['email', 'query_bool_term', { value: '=' }, { fields: 'email' }],
  ['customers', 'storage', {}, { storages: ['customers'] }],
  [
    'clean',
    'function_remove_documents',
    { flow: 'every', storage: 'customers', query: 'email' },
    { storages: ['customers'] },
  ],
]

const pages: readonly Step[] = [
  ['terms', 'state_flow_modal', {}, { event: 'club-terms', description: 'What members agree to.' }],
  [
    'page',
    'state_page',
    {},
    { event: 'club/join', l10n: [{ language: 'nl', url: 'club/lid-worden' }], scopes: ['portal'] },
  ],
  ['title', 'state_translate_key', {}, { value: 'club.join.title' }],
  ['show', 'state_render_page', { flow: 'page', connection: 'page', state: 'title' }],
  ['read', 'state_open_modal', { flow: 'show' }, { modal: 'club-terms' }],
  ['order', 'function_execute_state_modal', { flow: 'read' }, { modal: 'order-details' }],
  ['refresh', 'uicomponent_refresh', { flow: 'order' }, { outlet: 'club-card' }],
  ['again', 'inpinfunction_redirect_page', {}, { page: 'club/join' }],
  ['profile', 'inpinfunction_redirect_page', {}, { page: 'portal/profile' }],
  ['send', 'generalevent_api_link', {}, { api: 'club/members' }],
  ['buy', 'generalevent_api_link', {}, { api: 'orders' }],
  ['news', 'value_cached', {}, { redis_key: 'portal:news' }],
]

/** A blueprint whose blocks refer to each other in every way there is, within it and across others. */
export const CLUB: readonly Part[] = [
  { frame: 'Take in members', steps: members },
  { frame: 'Points', steps: points },
  { frame: 'Leaving', steps: leaving },
  { frame: 'Pages', steps: pages },
]
