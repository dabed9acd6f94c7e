// Flows of eleven blocks each, of which the large blueprints are made.

import type { Part, Step } from './generator'

/** Addresses and functions are named after the noun, and after where they belong if several have the same. */
type Pattern = (noun: string, storages: string[], name?: string) => readonly Step[]

const addressOf = (noun: string, name?: string): string => (name ? `${name}/${noun}` : noun)

/** An endpoint that takes something in, unless it is too small. */
const take: Pattern = (noun, storages, name) => [
  ['request', 'on_startup_register_uri_post', {}, { event: addressOf(noun, name), version: 'v1' }],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['details', 'object_field_getter_multiple', { object: 'body' }, { fields: 'number, customer, total' }],
  ['least', 'number_default', {}, { default_value: '1' }],
  ['enough', 'condition_higher', { first: 'details.total', second: 'least' }],
  ['check', 'elseif', { flow: 'request', condition: 'enough' }],
  ['now', 'date_currentdate'],
  ['entry', 'object_update_fields', { object: 'body', ordered_at: 'now' }, { fields: 'ordered_at' }],
  ['place', 'storage', {}, { storages }],
  ['store', 'function_create_document', { flow: 'check', storage: 'place', object: 'entry' }, { storages }],
  ['answer', 'httpconnection_respond', { flow: 'store', connection: 'request', object: 'store', status: 201 }],
]

/** A function that keeps a document, and marks the large ones. */
const keep: Pattern = (noun, storages, name) => [
  ['start', 'trigger_custom_function', {}, { event: `keep_${noun}_${name}`, pins: 'entry:object' }],
  ['details', 'object_field_getter_multiple', { object: 'start.entry' }, { fields: 'number, customer, total' }],
  ['limit', 'number_default', {}, { default_value: '500' }],
  ['large', 'condition_higher', { first: 'details.total', second: 'limit' }],
  ['check', 'elseif', { flow: 'start', condition: 'large' }],
  ['checked', 'value_default', {}, { value: `${noun} to check` }],
  [
    'entry',
    'object_update_fields',
    { object: 'start.entry', status: 'checked', customer: 'details.customer' },
    { fields: 'status, customer' },
  ],
  ['place', 'storage', {}, { storages }],
  ['store', 'function_update_document', { flow: 'check', storage: 'place', object: 'entry' }, { storages }],
  ['log', 'function_log', { flow: 'store', value: 'details.number' }],
  [
    'done',
    'function_return',
    { flow: 'log', entry: 'store', total: 'details.total' },
    { pins: 'entry:object, total:number' },
  ],
]

/** An endpoint that finds what came in lately. */
const find: Pattern = (noun, storages, name) => [
  ['request', 'on_startup_register_uri_get', {}, { event: addressOf(noun, name), version: 'v1' }],
  ['number', 'httpconnection_get_parameter', { connection: 'request', name: '=number' }],
  ['same', 'query_bool_term', { value: 'number' }, { fields: 'number' }],
  ['now', 'date_currentdate'],
  ['since', 'date_add', { date: 'now', days: -30 }],
  ['recent', 'query_bool_range_date', { from: 'since' }, { fields: 'ordered_at' }],
  ['all', 'query_bool_must', { query_extended_0000: 'same', query_extended_0001: 'recent' }],
  ['place', 'storage', {}, { storages }],
  ['search', 'function_search_documents', { flow: 'request', storage: 'place', query: 'all' }, { storages }],
  ['found', 'object_new_fields', { lines: 'search' }, { fields: 'lines' }],
  ['answer', 'httpconnection_respond', { flow: 'search', connection: 'request', object: 'found' }],
]

/** Mails the list of what came in since yesterday, if anything did. */
export const report: Pattern = (noun, storages) => [
  ['every', 'schedule_repeating_event', { interval: '=1 day' }],
  ['now', 'date_currentdate'],
  ['yesterday', 'date_add', { date: 'now', days: -1 }],
  [
    'recent',
    'query_bool_range_date',
    { from: 'yesterday', to: 'now' },
    { fields: noun === 'parcel' ? 'shipped_at' : 'ordered_at' },
  ],
  ['place', 'storage', {}, { storages }],
  ['search', 'function_search_documents', { flow: 'every', storage: 'place', query: 'recent' }, { storages }],
  ['count', 'array_length', { array: 'search' }],
  ['some', 'condition_higher', { first: 'count', second: 0 }],
  ['check', 'elseif', { flow: 'search', condition: 'some' }],
  ['list', 'object_new_fields', { name: `=New ${noun} list`, lines: 'search' }, { fields: 'name, lines' }],
  [
    'mail',
    'function_email_postmark',
    { flow: 'check', to: '=office@haldenmoss.example', object: 'list' },
    { template_name: 'List of the day', label: `Mail the ${noun} list` },
  ],
]

/** Tells another system of a new document. */
const pass: Pattern = (noun, storages) => [
  ['stored', 'storage_event', {}, { event: 'document_created', storages }],
  ['details', 'object_field_getter_multiple', { object: 'stored' }, { fields: 'number, customer, total, status' }],
  [
    'words',
    'value_join',
    {
      value_extended_0000: 'details.number',
      value_extended_0001: 'details.customer',
      value_extended_0002: 'details.status',
    },
  ],
  [
    'message',
    'object_new_fields',
    { number: 'details.number', customer: 'details.customer', total: 'details.total', status: 'details.status' },
    { fields: 'number, customer, total, status' },
  ],
  ['address', 'value_system_setting', {}, { system_setting_key: 'partner.url' }],
  ['call', 'function_http_request', { flow: 'stored', url: 'address', object: 'message' }],
  ['fine', 'condition_lower', { first: 'call.status', second: 300 }],
  ['otherwise', 'condition_is_true'],
  ['check', 'elseif', { flow: 'call', condition: 'fine', condition_extended_0000_condition: 'otherwise' }],
  ['log', 'function_log', { flow: 'check.flow', value: 'words' }],
  [
    'failed',
    'function_log',
    { flow: 'check.flow_extended_0000', value: 'details.number' },
    { label: `${noun} not passed on` },
  ],
]

const PATTERNS = [keep, pass, find, pass, keep, report, keep, pass, pass]
const NOUNS = { order: 'orders', invoice: 'invoices', parcel: 'parcels', return: 'returns', customer: 'customers' }

/** Makes so many flows, different ones next to each other. `name` is part of their functions and addresses. */
export function flows(count: number, from: number, name: string): Part[] {
  return Array.from({ length: count }, (_, i) => {
    const [noun, storage] = Object.entries(NOUNS)[(from + i) % 5]!
    return { steps: PATTERNS[(from + i) % PATTERNS.length]!(noun, [storage], name) }
  })
}

const JOBS = { 'take in': take, find, 'pass on': pass, report }

/** A frame for each kind of thing, by its storage, with a flow for each of these jobs. `more` goes behind its name. */
export const jobsOn = (things: Record<string, string>, jobs: readonly (keyof typeof JOBS)[], more = ''): Part[] =>
  Object.entries(things).map(([noun, storage]) => ({
    frame: noun[0]!.toUpperCase() + noun.slice(1) + more,
    parts: jobs.map((job) => ({ steps: JOBS[job](noun, [storage]) })),
  }))
