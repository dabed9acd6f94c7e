/*
 * Lays out the blocks of a customer portal as plain data: a home page, a list of orders, an
 * order's details and a profile that can be saved. Within a plan a step is known by its first
 * entry, and later steps wire to it by that name, or to one of its pins as in order.number. Plans
 * reach each other through event names instead: the orders list selects order_row, and the profile
 * runs save_profile. Nothing runs here; the lists are gathered into frames and exported together
 * with some loose notes.
 */
import type { Part, Step } from '../generator'

/**
 * Gives a page its event and a Dutch url in the shape that the page steps spread into their
 * fields. For example, address('portal', 'portaal') returns event 'portal' and an l10n list with
 * one entry, language 'nl' and url 'portaal'. Scopes and other fields are written after the
 * spread, so a key of the same name there would win.
 */
const address = (event: string, nl: string) => ({ event, l10n: [{ language: 'nl', url: nl }] })

/**
 * Called once its name, order_row, is selected by the orders list, so the event must keep that
 * name. The three fields are read from the row, each gets a component of its own, and the return
 * step hands them back under the same names. These names also stand in the columns step of the
 * orders list; a column that is renamed or added has to change in the getter, the return and that
 * list together.
 */
const row: readonly Step[] = [
  ['start', 'trigger_custom_function', {}, { event: 'order_row', context: 'row:object' }],
  ['order', 'object_field_getter_multiple', { object: 'start.row' }, { fields: 'number, status, total' }],
  ['number', 'component_text', { content: 'order.number' }],
  ['status', 'component_text', { content: 'order.status' }],
  ['total', 'component_number', { content: 'order.total' }],
  [
    'done',
    'uicomponent_rowrender_return',
    { flow: 'start', number: 'number', status: 'status', total: 'total' },
    { fields: 'number, status, total' },
  ],
]

/**
 * The search is narrowed before it runs: the customer variable feeds a term query on the customer
 * field, and that query goes into the search. The flow passes from page to search to show, so the
 * table has its array by the time the page is rendered, while the connection still comes straight
 * from the page step. The grid takes its first column from the plain column pin and further ones
 * from column_extended_0000 and onwards, which puts title, search box and table in that order.
 */
const orders: readonly Step[] = [
  [
    'page',
    'uicomponent_page',
    {},
    { ...address('portal/orders', 'portaal/bestellingen'), scopes: ['portal'], show_search: true },
  ],
  ['places', 'storage', {}, { storages: ['orders'] }],
  ['customer', 'value_variable', {}, { label: 'customer' }],
  ['own', 'query_bool_term', { value: 'customer' }, { fields: 'customer' }],
  ['search', 'function_search_documents', { flow: 'page', storage: 'places', query: 'own' }, { storages: ['orders'] }],
  ['columns', 'fielddefinitions_get_multiple', {}, { fields: 'number, status, total' }],
  ['row', 'inpinfunction_select', {}, { function: 'order_row' }],
  ['table', 'component_datatable', { array: 'search', rowrender: 'row', 'co-fields-columns': 'columns' }],
  ['title', 'component_translate_key', {}, { value: 'portal.orders.title' }],
  ['find', 'component_searchbar'],
  [
    'grid',
    'component_bootstrap_grid_row_with_columns',
    { column: 'title', column_extended_0000: 'find', column_extended_0001: 'table' },
  ],
  ['show', 'uicomponent_render_page', { flow: 'search', connection: 'page', uicomponent: 'grid' }],
]

/**
 * The card and the refresh step are tied by the outlet name order, not by a wire, so both must
 * change together. The modal itself has another outlet, details. The flow opens the modal first,
 * then refreshes the card in it, and shows the notification last.
 */
const details: readonly Step[] = [
  ['open', 'state_flow_modal', {}, { event: 'order-details' }],
  ['card', 'component_custom_order_card', {}, { outlet: 'order' }],
  [
    'modal',
    'uicomponent_modal',
    { flow: 'open', uicomponent: 'card' },
    { sub_type: 'uicomponent_modal', outlet: 'details' },
  ],
  ['refresh', 'uicomponent_refresh', { flow: 'modal' }, { outlet: 'order' }],
  ['told', 'uicomponent_notification', { flow: 'refresh', value: '=Up to date' }],
]

/**
 * Started by the profile page through the event name save_profile. The profile object arrives as a
 * pin of the start step and goes whole into the update, with no selection of fields in between.
 * The return waits for the update through its flow wire and hands back no value.
 */
const save: readonly Step[] = [
  ['start', 'state_trigger_custom_function', {}, { event: 'save_profile', pins: 'profile:object' }],
  ['customers', 'storage', {}, { storages: ['customers'] }],
  ['keep', 'function_update_document', { flow: 'start', storage: 'customers', object: 'start.profile' }],
  ['done', 'function_return', { flow: 'keep' }],
]

/**
 * The form's state pin feeds the render step, and the save step hangs on the flow that comes out
 * of rendering. Its function name must equal the event of the save plan, since no wire joins the
 * two.
 */
const profile: readonly Step[] = [
  ['page', 'state_page', {}, { ...address('portal/profile', 'portaal/profiel'), scopes: ['portal'] }],
  ['who', 'user_current'],
  ['form', 'state_form_fields', {}, { fields: 'name, email, phone' }],
  ['show', 'state_render_page', { flow: 'page', connection: 'page', state: 'form.state' }],
  ['save', 'state_run_function', { flow: 'show' }, { function: 'save_profile' }],
]

/**
 * Open to the scope *public, where the orders and profile pages ask for portal. The two
 * placeholders in the html match the fields of the text object, so note shows the cached news and
 * labels shows the list of goods. Renaming a field means changing the fields text, the wire and
 * the placeholder. The news is only read from its key here; no step in this plan fills it.
 */
const home: readonly Step[] = [
  ['page', 'web_page', {}, { ...address('portal', 'portaal'), scopes: ['*public'] }],
  ['news', 'value_cached', {}, { redis_key: 'portal:news' }],
  ['goods', 'array_values_default', {}, { fields: ['Spades', 'Shears', 'Barrows'] }],
  ['text', 'object_new_fields', { note: 'news', labels: 'goods' }, { fields: 'note, labels' }],
  [
    'show',
    'web_render',
    { flow: 'page', connection: 'page', object: 'text' },
    { html: '<main>{{ note }} {{ labels }}</main>' },
  ],
]

/**
 * These steps have no wires and take no part in any flow, which is why they stay outside the
 * framed plans. Their empty third entry keeps the fields in fourth place.
 */
const notes: readonly Step[] = [
  ['title', 'comment_title', {}, { value: 'What customers see', width: 250 }],
  ['mind', 'comment_warning_icon'],
  ['texts', 'comment_block', {}, { value: 'Every text is there in English and Dutch.', width: 270 }],
  ['banner', 'component_img_asset', {}, { value: '/public/portal/banner.svg', event: 'banner.svg' }],
]

/**
 * Each plan gets a frame title here. The plans marked isFirst open a page or a modal themselves;
 * the two without the mark begin with a function trigger and run when another plan calls them by
 * name.
 */
const pages: readonly Part[] = [
  { frame: 'Home page', steps: home, isFirst: true },
  { frame: 'One row of the orders', steps: row },
  { frame: 'Orders of a customer', steps: orders, isFirst: true },
  { frame: 'Details of an order', steps: details, isFirst: true },
  { frame: 'Save the profile', steps: save },
  { frame: 'Profile', steps: profile, isFirst: true },
]

/**
 * The two lists differ in shape: pages holds parts with a frame and steps, while notes is a bare
 * list of steps.
 */
export const PORTAL = { pages, notes }
