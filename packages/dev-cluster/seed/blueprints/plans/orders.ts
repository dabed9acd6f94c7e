import type { Step } from '../generator'

const reserve: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'reserve_stock', is_public: true, pins: 'order:object' }],
  ['order', 'object_field_getter_multiple', { object: 'start.order' }, { fields: 'lines' }],
  ['count', 'array_length', { array: 'order.lines' }],
  ['places', 'storage', {}, { storages: ['stock'] }],
  [
    'keep',
    'function_update_document',
    { flow: 'start', storage: 'places', object: 'start.order' },
    { storages: ['stock'] },
  ],
  ['done', 'function_return', { flow: 'keep', reserved: 'count' }, { pins: 'reserved:number' }],
]

const customer: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'find_customer', is_public: true, pins: 'email:value' }],
  ['same', 'query_bool_term', { value: 'start.email' }, { fields: 'email' }],
  ['customers', 'storage', {}, { storages: ['customers'] }],
  ['search', 'function_search', { flow: 'start', storage: 'customers', query: 'same' }, { storages: ['customers'] }],
  ['done', 'function_return', { flow: 'search.found', customer: 'search.object' }, { pins: 'customer:object' }],
  ['none', 'function_log', { flow: 'search.not_found', value: 'start.email' }, { label: 'Unknown customer' }],
]

const amount: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'format_amount', is_public: true, pins: 'amount:value' }],
  ['currency', 'value_system_setting', {}, { system_setting_key: 'shop.currency' }],
  ['text', 'value_join', { separator: '= ', value_extended_0000: 'currency', value_extended_0001: 'start.amount' }],
  ['done', 'function_return', { flow: 'start', text: 'text' }, { pins: 'text:value' }],
]

const round: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'round_price', is_public: true, pins: 'price:float' }],
  ['rounded', 'number_round', { float: 'start.price', decimals: 2 }],
  ['done', 'function_return', { flow: 'start', price: 'rounded' }, { pins: 'price:number' }],
]

const count: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'count_stock', is_public: true, pins: 'sku:value' }],
  ['kept', 'value_cached', {}, { redis_key: 'stock:{sku:value}', pins: 'redis-pin-sku:value' }],
  ['number', 'number_from_value', { value: 'kept' }],
  ['done', 'function_return', { flow: 'start', stock: 'number' }, { pins: 'stock:number' }],
]

const warn: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'warn_buyer', pins: 'sku:value' }],
  ['mail', 'function_email', { flow: 'start', to: '=buyer@haldenmoss.example', subject: 'start.sku' }],
  ['done', 'function_return', { flow: 'mail' }],
]

const address: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'check_address', is_public: true, pins: 'address:object' }],
  ['parts', 'object_field_getter_multiple', { object: 'start.address' }, { fields: 'street, postcode, city' }],
  ['line', 'value_join', { value_extended_0000: 'parts.street', value_extended_0001: 'parts.city' }],
  ['empty', 'condition_equals', { first: 'parts.postcode', second: '=' }],
  [
    'done',
    'function_return',
    { flow: 'start', line: 'line', missing: 'empty' },
    { pins: 'line:value, missing:condition' },
  ],
]

/** Functions that other blueprints call; the last two stay private. */
export const SHARED = [reserve, customer, amount, round, count, address, warn]

const intake: readonly Step[] = [
  ['request', 'on_startup_register_uri_post', {}, { event: 'orders', scopes: ['orders_edit'], version: 'v1' }],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['order', 'object_field_getter_multiple', { object: 'body' }, { fields: 'number, customer, total' }],
  ['smallest', 'number_default', {}, { default_value: '25', draft: { default_value: '30', modified_user: 'ines' } }],
  ['enough', 'condition_higher', { first: 'order.total', second: 'smallest' }],
  ['otherwise', 'condition_is_true'],
  ['check', 'elseif', { flow: 'request', condition: 'enough', condition_extended_0000_condition: 'otherwise' }],
  ['new', 'value_default', {}, { value: 'new' }],
  ['now', 'date_currentdate'],
  [
    'entry',
    'object_update_fields',
    { object: 'body', status: 'new', ordered_at: 'now' },
    { fields: 'status, ordered_at' },
  ],
  ['orders', 'storage', {}, { storages: ['orders'] }],
  [
    'keep',
    'function_create_document',
    { flow: 'check.flow', storage: 'orders', object: 'entry' },
    { storages: ['orders'] },
  ],
  ['console', 'function_log', { flow: 'keep', value: 'order.number' }],
  ['reserve', 'function_custom_execute', { flow: 'console', order: 'keep' }, { function: 'reserve_stock' }],
  ['answer', 'httpconnection_respond', { flow: 'reserve', connection: 'request', object: 'keep', status: 201 }],
  ['refuse', 'httpconnection_respond', { flow: 'check.flow_extended_0000', connection: 'request', status: 422 }],
]

const notify: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'notify_warehouse', pins: 'order:object' }],
  ['details', 'object_field_getter_multiple', { object: 'start.order' }, { fields: 'number, customer' }],
  ['words', 'value_default', {}, { value: 'New order ', draft: { value: 'To pack: ', modified_user: 'demo - AI' } }],
  ['subject', 'value_join', { value_extended_0000: 'words', value_extended_0001: 'details.number' }],
  ['to', 'value_system_setting', {}, { system_setting_key: 'warehouse.email' }],
  ['mail', 'function_email', { flow: 'start', to: 'to', subject: 'subject' }],
  ['sent', 'function_log', { flow: 'mail', value: 'details.number' }],
  ['done', 'function_return', { flow: 'sent', number: 'details.number' }, { pins: 'number:value' }],
]

const stored: readonly Step[] = [
  ['stored', 'storage_event', {}, { event: 'document_created', storages: ['orders'] }],
  ['tell', 'function_custom_execute', { flow: 'stored', order: 'stored' }, { function: 'notify_warehouse' }],
  ['customer', 'object_field_getter_multiple', { object: 'stored' }, { fields: 'email' }],
  ['who', 'function_custom_execute', { flow: 'tell', email: 'customer.email' }, { function: 'find_customer' }],
  ['told', 'function_log', { flow: 'who', value: 'tell.number' }],
]

const notes: readonly Step[] = [
  ['title', 'comment_title', {}, { value: 'Orders from the shop', width: 250 }],
  ['mind', 'comment_warning_icon'],
  ['ask', 'comment_chat', {}, { comment_messages: [message('ines', 'Should the carrier hear of new orders too?')] }],
]

function message(username: string, text: string) {
  return { username, text, timestamp: 1_798_000_000 }
}

export const INTAKE = { intake, notify, stored, notes }

export const INVOICE: readonly Step[] = [
  ['stored', 'storage_event', {}, { event: 'document_created', storages: ['invoices'] }],
  ['invoice', 'object_field_getter_multiple', { object: 'stored' }, { fields: 'number, email, total' }],
  ['layout', 'template_document', {}, { template_name: 'Invoice mail' }],
  ['paper', 'file_from_template', { flow: 'stored', template: 'layout', object: 'stored' }],
  ['amount', 'function_custom_execute', { flow: 'paper', amount: 'invoice.total' }, { function: 'format_amount' }],
  ['words', 'value_default', {}, { value: 'Your invoice' }],
  ['subject', 'value_join', { separator: '= ', value_extended_0000: 'words', value_extended_0001: 'amount.text' }],
  [
    'mail',
    'function_email',
    { flow: 'amount', to: 'invoice.email', subject: 'subject', template: 'layout', file: 'paper' },
  ],
  ['sent', 'function_log', { flow: 'mail', value: 'invoice.number' }, { label: 'Invoice sent' }],
]

export const LABELS: readonly Step[] = [
  ['request', 'on_startup_register_uri_post', {}, { event: 'returns/label', version: 'v1' }],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['sender', 'object_field_getter_multiple', { object: 'body' }, { fields: 'email, address' }],
  ['who', 'function_custom_execute', { flow: 'request', email: 'sender.email' }, { function: 'find_customer' }],
  ['where', 'function_custom_execute', { flow: 'who', address: 'sender.address' }, { function: 'check_address' }],
  ['parcel', 'object_new_fields', { customer: 'where.line' }, { fields: 'customer' }],
  ['carrier', 'carrierconnection_create_label', { flow: 'where', object: 'parcel' }],
  ['print', 'zebraconnection_print_label', { flow: 'carrier', file: 'carrier', copies: 1 }],
  ['terms', 'file_custom', {}, { assets: [{ type: 'application/pdf', name: 'return-terms.pdf', assets_guid: '' }] }],
  ['also', 'zebraconnection_print_label', { flow: 'print', file: 'terms' }],
  ['entry', 'object_new_fields', { tracking: 'carrier.tracking' }, { fields: 'tracking' }],
  ['returns', 'storage', {}, { storages: ['returns'] }],
  [
    'keep',
    'function_create_document',
    { flow: 'also', storage: 'returns', object: 'entry' },
    { storages: ['returns'] },
  ],
  ['answer', 'httpconnection_respond', { flow: 'keep', connection: 'request', object: 'keep', status: 201 }],
]
