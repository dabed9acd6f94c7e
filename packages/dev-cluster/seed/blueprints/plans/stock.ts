/*
 * Keeps stock figures up to date from a supplier's list, and works with prices: discounts, a
 * seasonal price, and stored rules that can be added, looked up and passed on. The stock plan
 * fetches the list on a schedule and calls sync_product for every line in it. The price plans
 * share one storage, so a rule that comes in through the POST endpoint can be found through the
 * GET endpoint, and its creation also starts the call to the partner. One more plan holds blocks
 * in an outdated form.
 */
import type { Step } from '../generator'

/**
 * Runs for one line of the supplier's list. The document is looked up by sku, and only the
 * search's found way leads on, so a sku without a document causes no write. The new stock is put
 * into the object that was found, which is then saved, so the update starts from the stored
 * document and not from the supplier's line. The check comes after the save and is strict: a stock
 * of 4 is logged as running low, a stock of 5 is not.
 */
const product: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'sync_product', context: 'item:object, index:number' }],
  ['entry', 'object_field_getter_multiple', { object: 'start.item' }, { fields: 'sku, stock' }],
  ['same', 'query_bool_term', { value: 'entry.sku' }, { fields: 'sku' }],
  ['products', 'storage', {}, { storages: ['products'] }],
  ['known', 'function_search', { flow: 'start', storage: 'products', query: 'same' }, { storages: ['products'] }],
  ['counted', 'object_update_fields', { object: 'known.object', stock: 'entry.stock' }, { fields: 'stock' }],
  [
    'keep',
    'function_update_document',
    { flow: 'known.found', storage: 'products', object: 'counted' },
    { storages: ['products'] },
  ],
  ['least', 'number_default', {}, { default_value: '5' }],
  ['few', 'condition_lower', { first: 'entry.stock', second: 'least' }],
  ['check', 'elseif', { flow: 'keep', condition: 'few' }],
  ['low', 'function_log', { flow: 'check', value: 'entry.sku' }, { label: 'Running low' }],
]

/**
 * An answer below 300 goes through check.flow to the loop; any other status that reaches the check
 * takes the second way and sends the e-mail. So 299 is still handled as a list, and 300 is
 * reported. The loop calls sync_product through its execute_function pin, handing over an item and
 * an index, the same names that the product plan declares in its context. The object of the answer
 * must have its entries under lines.
 */
const fetch: readonly Step[] = [
  ['every', 'schedule_repeating_event', { interval: '=15 minutes' }],
  ['address', 'value_system_setting', {}, { system_setting_key: 'supplier.url' }],
  ['answer', 'function_http_request', { flow: 'every', url: 'address' }],
  ['fine', 'condition_lower', { first: 'answer.status', second: 300 }],
  ['otherwise', 'condition_is_true'],
  ['check', 'elseif', { flow: 'answer', condition: 'fine', condition_extended_0000_condition: 'otherwise' }],
  ['list', 'object_field_getter_multiple', { object: 'answer.object' }, { fields: 'lines' }],
  ['each', 'function_foreach', { flow: 'check.flow', array: 'list.lines' }],
  ['sync', 'function_custom_execute_from_trigger', { execute_function: 'each' }, { function: 'sync_product' }],
  [
    'alarm',
    'function_email',
    { flow: 'check.flow_extended_0000', to: '=stock@haldenmoss.example', subject: '=No stock list' },
    { label: 'Report the failure' },
  ],
]

/**
 * The note about four requests an hour belongs to the interval in the fetch plan: 60 minutes
 * divided by 15 makes exactly four, so a shorter interval would go over that limit. With
 * satisfies, the notes are checked as steps right here while keeping their own narrower type.
 */
export const STOCK = {
  product,
  fetch,
  notes: [
    ['title', 'comment_title', {}, { value: 'Every quarter of an hour', width: 480 }],
    ['mind', 'comment_warning_icon'],
    ['why', 'comment_block', {}, { value: 'The supplier allows four requests an hour.', width: 800 }],
  ] satisfies Step[],
}

/**
 * The rate follows from the place of the brand in the list, 20 - 5 * i: own gets 20, garden 15 and
 * tools 10. A brand outside the list takes the default way and gets 0. The brands are written
 * twice, in the options of the switch and in the list that makes the steps, and each return is
 * wired to a pin named after its brand, such as brand.flow_own. Both lists must hold the same
 * names, but only the order of the second one sets the rates.
 */
const discount: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'discount_for', is_public: true, pins: 'product:object' }],
  ['product', 'object_field_getter_multiple', { object: 'start.product' }, { fields: 'brand, price' }],
  ['brand', 'switch', { flow: 'start', value: 'product.brand' }, { options: ['own', 'garden', 'tools'] }],
  ...['own', 'garden', 'tools'].flatMap((brand, i): Step[] => [
    [`${brand} rate`, 'number_default', {}, { default_value: String(20 - 5 * i) }],
    [
      `${brand} done`,
      'function_return',
      { flow: `brand.flow_${brand}`, rate: `${brand} rate` },
      { pins: 'rate:number' },
    ],
  ]),
  ['none', 'number_default', {}, { default_value: '0' }],
  ['done', 'function_return', { flow: 'brand.default', rate: 'none' }, { pins: 'rate:number' }],
]

/**
 * The month is compared as text of two digits, so April has to be written 04 and not 4. April
 * gives Sowing weeks and October gives Leaf weeks; in the other months neither condition is true.
 * The name is worked out through value wires alone, while the price goes through round_price on
 * the flow, and the return waits for that call before it hands back both.
 */
const season: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'season_price', pins: 'price:float' }],
  ['now', 'date_currentdate'],
  ['month', 'date_format', { date: 'now', format: '=MM' }],
  ['spring', 'condition_equals', { first: 'month', second: '=04' }],
  ['autumn', 'condition_equals', { first: 'month', second: '=10' }],
  ['sowing', 'value_default', {}, { value: 'Sowing weeks' }],
  ['leaves', 'value_default', {}, { value: 'Leaf weeks' }],
  [
    'name',
    'value_elseif',
    {
      condition: 'spring',
      value: 'sowing',
      condition_extended_0000_condition: 'autumn',
      value_extended_0000_value: 'leaves',
    },
  ],
  ['round', 'function_custom_execute', { flow: 'start', price: 'start.price' }, { function: 'round_price' }],
  [
    'done',
    'function_return',
    { flow: 'round', price: 'round.price', name: 'name' },
    { pins: 'price:number, name:value' },
  ],
]

/**
 * The one place where these plans name their storage. Several steps use this very object as their
 * fields, so changing it in place would change them all; the event step spreads it to put its own
 * event beside it. A rule is only found, and only told to the partner, as long as adding, finding
 * and telling name the same storage.
 */
const RULES = { storages: ['price_rules'] }

/**
 * The limit is checked before anything is stored. A discount of 25 passes, since the condition
 * asks for higher than 25, while 26 is refused with status 422 and ends there. On the second way
 * the whole body is stored, not just the brand and discount that were read from it, and the answer
 * carries the created document with status 201.
 */
const add: readonly Step[] = [
  ['request', 'on_startup_register_uri_post', {}, { event: 'prices/rules', version: 'v1' }],
  ['body', 'httpconnection_get_body', { connection: 'request' }],
  ['rule', 'object_field_getter_multiple', { object: 'body' }, { fields: 'brand, discount' }],
  ['most', 'number_default', {}, { default_value: '25' }],
  ['high', 'condition_higher', { first: 'rule.discount', second: 'most' }],
  ['otherwise', 'condition_is_true'],
  ['check', 'elseif', { flow: 'request', condition: 'high', condition_extended_0000_condition: 'otherwise' }],
  ['refuse', 'httpconnection_respond', { flow: 'check.flow', connection: 'request', status: 422 }],
  ['rules', 'storage', {}, RULES],
  ['keep', 'function_create_document', { flow: 'check.flow_extended_0000', storage: 'rules', object: 'body' }, RULES],
  ['answer', 'httpconnection_respond', { flow: 'keep', connection: 'request', object: 'keep', status: 201 }],
]

/**
 * Looks up the rules whose brand equals the brand parameter of the request. The search gives an
 * array, while the respond step takes an object, so the result is wrapped first: two matching
 * rules come back as one object with two entries under lines.
 */
const find: readonly Step[] = [
  ['request', 'on_startup_register_uri_get', {}, { event: 'prices/rules', version: 'v1' }],
  ['brand', 'httpconnection_get_parameter', { connection: 'request', name: '=brand' }],
  ['same', 'query_bool_term', { value: 'brand' }, { fields: 'brand' }],
  ['rules', 'storage', {}, RULES],
  ['search', 'function_search_documents', { flow: 'request', storage: 'rules', query: 'same' }, RULES],
  ['found', 'object_new_fields', { lines: 'search' }, { fields: 'lines' }],
  ['answer', 'httpconnection_respond', { flow: 'search', connection: 'request', object: 'found' }],
]

/**
 * Starts from the creation of a document in the rules storage, not from the endpoint, so it also
 * runs for rules that are stored by another flow. The new document itself is the object sent to
 * the partner. The log follows the call on the flow because it writes the status of that answer.
 */
const tell: readonly Step[] = [
  ['stored', 'storage_event', {}, { event: 'document_created', ...RULES }],
  ['address', 'value_system_setting', {}, { system_setting_key: 'partner.url' }],
  ['call', 'function_http_request', { flow: 'stored', url: 'address', object: 'stored' }],
  ['log', 'function_log', { flow: 'call', value: 'call.status' }, { label: 'Answer of the partner' }],
]

/**
 * An id of 67 characters, 64 zeros followed by a00. The lost step uses it as the action_guid at
 * the far end of its wire, so it must not become the id of a block that is really laid out, or the
 * wire would no longer point to nothing.
 */
const GONE = `${'0'.repeat(64)}a00`

/** Blocks as older studios left them: with an old type name, a pin id with a blank, a wire to a block that is gone. */
const faulty: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'old_price', pins: 'price:object' }],
  ['rules', 'storage', {}, { storages: ['price_rules'] }],
  ['keep', 'function_new_document', { flow: 'start', storage: 'rules', object: 'start.price' }],
  [
    'done',
    'function_return',
    { flow: 'keep' },
    { custom_pins: [{ id: 'final price', type: 'number', state: 'final price' }] },
  ],
  [
    'lost',
    'number_default',
    {},
    { default_value: '19', out_pins: [{ action_guid: GONE, type: 'number', out_id: 'number', in_id: 'first' }] },
  ],
]

/**
 * The faulty plan is exported beside the others but has to keep its old form: bringing its type
 * name, pin id or wire up to date would take away the very cases it holds. The discount and season
 * plans are started by name, add and find by a request, and tell by a storage event.
 */
export const PRICES = { discount, season, add, find, tell, faulty }
