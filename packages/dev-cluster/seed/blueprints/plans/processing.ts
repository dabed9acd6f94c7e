/*
 * Describes how a batch order is taken in, priced, offered to a carrier, stored and answered, with
 * a very large text sent on for the most expensive ones. The batch folds its lines with add_line,
 * which gets the running sum and one line: a sum of 100 with 3 pieces at 20 becomes 160. In that
 * function the first true condition wins, so 991 pieces are stored as an order and 990 are not,
 * yet both add to the sum. Its last way logs the quantity's error and returns the sum unchanged.
 * The catalogue steps continue from worth, a step of the batch.
 */
import type { Step } from '../generator'

/** Adds one line to the sum; a line of more than 990 pieces becomes an order of its own. */
const line: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'add_line', context: 'accumulator:number, item:object' }],
  ['line', 'object_field_getter_multiple', { object: 'start.item' }, { fields: 'quantity, price' }],
  ['quantity', 'number_from_value', { value: 'line.quantity' }],
  ['amount', 'number_multiply', { first: 'quantity.number', second: 'line.price' }],
  ['sum', 'number_add', { number_extended_0000: 'start.accumulator', number_extended_0001: 'amount' }],
  ['most', 'number_default', {}, { default_value: '990' }],
  ['large', 'condition_higher', { first: 'quantity.number', second: 'most' }],
  ['readable', 'condition_equals', { first: 'quantity.error', second: '=' }],
  ['otherwise', 'condition_is_true'],
  [
    'check',
    'elseif',
    {
      flow: 'start',
      condition: 'large',
      condition_extended_0000_condition: 'readable',
      condition_extended_0001_condition: 'otherwise',
    },
  ],
  ['entry', 'object_new_fields', { quantity: 'quantity.number', total: 'amount' }, { fields: 'quantity, total' }],
  ['orders', 'storage', {}, { storages: ['orders'] }],
  [
    'keep',
    'function_create_document',
    { flow: 'check.flow', storage: 'orders', object: 'entry' },
    { storages: ['orders'] },
  ],
  ['kept', 'function_return', { flow: 'keep', accumulator: 'sum' }, { pins: 'accumulator:number' }],
  [
    'added',
    'function_return',
    { flow: 'check.flow_extended_0000', accumulator: 'sum' },
    { pins: 'accumulator:number' },
  ],
  ['skip', 'function_log', { flow: 'check.flow_extended_0001', value: 'quantity.error' }, { label: 'Skipped' }],
  ['skipped', 'function_return', { flow: 'skip', accumulator: 'start.accumulator' }, { pins: 'accumulator:number' }],
]

/**
 * Wires set the order of the work: lines are summed, tax is added, the price is rounded, and the
 * country picks a way. A net sum of 100 gives 21 tax and 121 gross, which goes to round_price. For
 * NL and BE the flow goes through near to the carrier, then stores the summary and answers 201
 * with the stored document. The status step tries its conditions in order, and the last one is
 * plain true, so it falls back on waits. The check on the price comes after the answer, so the
 * caller needn't wait for what follows it; exactly 1,000,000 does not count as much.
 */
const batch: readonly Step[] = [
  ['request', 'on_startup_register_uri_post', {}, { event: 'orders/batch', scopes: ['orders_edit'], version: 'v1' }],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['buyer', 'object_field_getter_multiple', { object: 'body' }, { fields: 'number, customer, lines' }],
  ['count', 'array_length', { array: 'buyer.lines' }],
  ['net', 'function_reduce', { flow: 'request', array: 'buyer.lines' }],
  ['add', 'function_custom_execute_from_trigger', { execute_function: 'net' }, { function: 'add_line' }],
  ['rate', 'float_default', {}, { default_value: '0.21' }],
  ['tax', 'number_multiply', { first: 'net.value', second: 'rate' }],
  ['gross', 'number_add', { number_extended_0000: 'net.value', number_extended_0001: 'tax' }],
  ['price', 'function_custom_execute', { flow: 'net', price: 'gross' }, { function: 'round_price' }],
  ['country', 'value_system_setting', {}, { system_setting_key: 'shop.country' }],
  ['where', 'switch', { flow: 'price', value: 'country' }, { options: ['NL', 'BE'] }],
  ['near', 'function_log', { flow: 'where.flow_NL', value: 'country' }, { label: 'Goes with the carrier' }],
  ['far', 'function_log', { flow: 'where.default', value: 'country' }, { label: 'No carrier goes there' }],
  // Nobody filled in the carrier's address.
  ['carrier', 'function_http_request', { flow: 'near', url: '=carrier address', object: 'body' }],
  ['told', 'condition_equals', { first: 'carrier.error', second: '=' }],
  ['state', 'value_default', {}, { value: 'shipped' }],
  ['waits', 'value_default', {}, { value: 'waits for the carrier' }],
  ['always', 'condition_is_true'],
  [
    'status',
    'value_elseif',
    {
      condition: 'told',
      value: 'state',
      condition_extended_0000_condition: 'always',
      value_extended_0000_value: 'waits',
    },
  ],
  [
    'summary',
    'object_new_fields',
    {
      number: 'buyer.number',
      customer: 'buyer.customer',
      quantity: 'count',
      total: 'price.price',
      status: 'status',
    },
    { fields: 'number, customer, quantity, total, status' },
  ],
  ['orders', 'storage', {}, { storages: ['orders'] }],
  [
    'stored',
    'function_create_document',
    { flow: 'carrier', storage: 'orders', object: 'summary' },
    { storages: ['orders'] },
  ],
  ['console', 'function_log', { flow: 'stored', value: 'summary' }],
  ['answer', 'httpconnection_respond', { flow: 'console', connection: 'request', object: 'stored', status: 201 }],
  ['much', 'condition_higher', { first: 'price.price', second: 1_000_000 }],
  ['worth', 'elseif', { flow: 'answer', condition: 'much' }],
]

/**
 * Wires one source to ten pins, value_extended_0000 up to value_extended_0009, so a join repeats
 * its text ten times. The pin number has four digits only because i stays below ten; a greater
 * length would give names such as value_extended_00010. In the catalogue each join reads the one
 * before it, and the first, having none, falls back on row. The lengths run 500, 5,000, 50,000,
 * 500,000 and 5,000,000, so one more name in that list would make the text ten times as long
 * again.
 */
const ten = (from: string) => Object.fromEntries(Array.from({ length: 10 }, (_, i) => [`value_extended_000${i}`, from]))

/** Fifty characters, ten times as many with every step: five million in the end. */
const catalogue: readonly Step[] = [
  ['row', 'value_default', {}, { value: 'SPADE-100;Spade with ash handle;39.50;EUR;in stock' }],
  ...['ten', 'hundred', 'thousand', 'many', 'catalogue'].map((name, i, names): Step => [
    name,
    'value_join',
    ten(names[i - 1] ?? 'row'),
  ]),
  ['parcel', 'object_new_fields', { note: 'catalogue' }, { fields: 'note' }],
  ['partner', 'value_system_setting', {}, { system_setting_key: 'partner.url' }],
  ['pass', 'function_http_request', { flow: 'worth', url: 'partner', object: 'parcel' }],
]

/**
 * The batch finds the line plan by its event name add_line, but the catalogue's last step is wired
 * to worth by step name. Catalogue and batch therefore have to be laid out as one set of steps,
 * with names that don't clash.
 */
export const PROCESSING = { line, batch, catalogue }
