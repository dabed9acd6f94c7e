import type { ActionTypeDefinition, PinDef } from '../../model/records'

/* Block types that clusters may no longer describe, while old blueprints still have such blocks. With these
   definitions the blocks can be drawn and replaced. */

type Flags = Partial<PinDef>

/** Reads a pin from a text "id type label", where the label may contain blanks. */
function pin(line: string, flags: Flags = {}): PinDef {
  const [id = '', type = '', ...label] = line.split(' ')
  return { type, id, ...(label.length && { state: label.join(' ') }), ...flags }
}

const pins = (...lines: (string | PinDef)[]): PinDef[] =>
  lines.map((line) => (typeof line === 'string' ? pin(line) : line))

const optional: Flags = { optional: true }
const taking: Flags = { take_over_incoming_state: true }
const flow = 'flow flow'
const boost = pin('boost number boost (1.0)', optional)

const VALIDATE_FORM =
  'Validate form is used when there is a frontend involved. If a user sees a form in the frontend all the inputs and their validation will be saved in the backend. These saved inputs can be used to automatically validate the form for that user.'
const VALIDATION_ID = 'The validation id used in the inputs'
const SELECTOR = 'Selector to be used when this outlet is used multiple times within the current page.'
const MODEL = 'Optional. Returns full form when model is empty'
const CACHED =
  'The search will return cached results by default. To turn off this behaviour add the "Disable cache" option to your query'

const BOOL = ['query_bool_must', 'query_bool_must_not', 'query_bool_filter', 'query_bool_should']
const anyValue = () =>
  pins('value value String', 'array array Array', 'object object Object', 'number number Number', 'date date Date')
const created = (...ids: string[]) => ids.map((id) => ({ action_type: 'value_default', id }))

const TYPES: Record<string, ActionTypeDefinition> = {
  condition_and_not: {
    deprecated_from_version: 200100,
    base_group: 'condition',
    exact_match: ['and not'],
    create_more_pins: 'condition',
    group: 'condition',
    text: 'AND NOT',
    in_pins: [pin('condition_1 condition', taking), pin('condition_2 condition', taking)],
    out_pins: pins('condition condition'),
  },
  uicomponent_validate_form: {
    deprecated_from_version: 100601,
    base_group: 'User Interface',
    requires_outlet: true,
    info: VALIDATE_FORM,
    group: 'UI',
    text: 'validate form',
    in_pins: pins(
      flow,
      pin('value value Validation id', {
        optional: true,
        required: false,
        deprecated: true,
        deprecated_from_version: 110300,
        info: VALIDATION_ID,
      }),
      pin('selector value Selector', { optional: true, required: false, info: SELECTOR }),
    ),
    out_pins: pins(flow, 'condition condition success', 'array array failed'),
  },
  function_run_template: {
    base_group: 'function',
    group: 'function',
    text: 'run template',
    in_pins: pins(flow, 'translation value Translation', 'object object Object'),
    out_pins: pins(flow, 'template template Template'),
  },
  condition_not_empty: {
    base_group: 'boolean / condition',
    group: 'condition: string',
    text: 'is not empty',
    in_pins: anyValue(),
    out_pins: pins('condition condition'),
  },
  condition_empty: {
    base_group: 'boolean / condition',
    group: 'condition: string',
    text: 'is empty',
    in_pins: anyValue(),
    out_pins: pins('condition condition'),
  },
  object_variable_form: {
    base_group: 'form',
    group: 'form get',
    text: 'object',
    auto_create_subtype: created('form'),
    in_pins: pins('form value form id', pin('model value model', { optional: true, info: MODEL })),
    out_pins: pins('object object'),
  },
  number_variable_form: {
    group: 'form get',
    text: 'number',
    auto_create_subtype: created('model'),
    in_pins: pins('form value form id', 'model value model'),
    out_pins: pins('number number'),
  },
  condition_variable_form: {
    group: 'form get',
    text: 'condition',
    auto_create_subtype: created('model'),
    in_pins: pins('form value form id', 'model value model'),
    out_pins: pins('condition condition'),
  },
  value_variable_form: {
    group: 'form get',
    text: 'value',
    auto_create_subtype: created('form', 'model'),
    in_pins: pins('form value form id', 'model value model'),
    out_pins: pins('value value'),
  },
  function_apply_mutations: {
    group: 'object: actions',
    text: 'modify object (flow)',
    in_pins: pins(flow, 'object object object', 'mutations mutations mutations'),
    out_pins: pins(flow, 'object object object'),
  },
  function_add_to_array_variable_name: {
    group: 'mutate: variables',
    text: 'add to array variable',
    in_pins: pins(flow, 'variable value variable', 'array array array'),
    out_pins: pins(flow),
  },
  httpconnection_has_scope: {
    group: 'get',
    text: 'has scope',
    in_pins: pins('connection httpconnection', 'scopes array scopes', 'match_all condition Match all'),
    out_pins: pins('condition condition has scopes'),
  },
  mutations_create_variable_from_value: {
    group: 'variables',
    text: 'Push to mutations var',
    aliases: ['create mutations variable', 'update mutations variable', 'set mutations variable'],
    in_pins: pins(flow, 'variable value variable', 'value mutations value'),
    out_pins: pins(flow),
  },
  function_search_single_document: {
    group: 'storage',
    text: 'search single document',
    in_pins: pins(flow, 'storage storage Storage', pin('query query Query', { info: CACHED })),
    out_pins: pins(
      'found flow Found',
      'object object Object',
      'not_found flow Not found',
      'found_boolean condition Found',
    ),
  },
  function_document_get: {
    group: 'storage',
    text: 'get document',
    replace_with: 'function_get_document',
    in_pins: pins(flow, 'storage storage Storage', 'guid value guid'),
    out_pins: pins(
      'found flow Found',
      'object object Document',
      'not_found flow Not found',
      'conditionFound condition found',
    ),
  },
  query_bool_term_field: {
    group: 'query: term',
    text: 'field',
    field_selector: true,
    field_selector_type: 'in',
    should_originate_from: ['query_aggregation', ...BOOL, 'query_first_defined'],
    in_pins: [boost],
    out_pins: pins('query query'),
  },
  function_email: {
    group: 'email actions',
    text: 'send',
    in_pins: pins(
      flow,
      'subject value subject',
      'from value from',
      'to value to',
      'template template template',
      'file file file',
    ),
    out_pins: pins(flow),
  },
  array_data_table_columns: {
    group: 'GUI: Data Table',
    text: 'Table columns',
    create_more_pins: 'object',
    in_pins: pins('object object'),
    out_pins: pins('array array'),
  },
  object_data_table_column: {
    group: 'GUI: Data Table',
    text: 'Table column',
    in_pins: pins(
      'id value ID',
      'title value title',
      'selector value Selector',
      'width value Width',
      'object object Array find',
      'stats value Stats',
    ),
    out_pins: pins('object object'),
  },
  mutations_remove_by_field: {
    group: 'mutations',
    text: 'remove field',
    field_selector: true,
    in_pins: [],
    out_pins: pins('mutations mutations Mutations'),
  },
  object_field_exists: {
    group: 'get',
    text: 'field exists',
    field_selector: true,
    in_pins: pins('object object'),
    out_pins: pins('condition condition exists'),
  },
  number_autoincrement: {
    group: 'number',
    text: 'autoincrement number',
    label: true,
    in_pins: [],
    out_pins: pins('number number'),
  },
  function_mssql_open_connection: {
    group: 'mssql',
    text: 'open connection',
    in_pins: pins(flow, 'config value config'),
    out_pins: pins(flow, 'connection mssqlconnection connection', 'error value error'),
  },
  mutations_set_bp_field: {
    group: 'mutations',
    text: 'set field',
    field_selector: true,
    field_selector_type: 'in',
    in_pins: [],
    out_pins: pins('mutations mutations mutations'),
  },
  object_mutations: {
    group: 'object: actions',
    text: 'new object',
    system: true,
    aliases: 'modify object',
    create_more_pins: 'mutations',
    in_pins: pins('object object object', 'mutations mutations mutations'),
    out_pins: pins('object object object'),
  },
  object_field_getter: {
    group: 'get',
    text: 'by field',
    aliases: 'get field from object',
    field_selector: true,
    field_selector_type: 'out',
    in_pins: pins('object object'),
    out_pins: [],
  },
  query_bool_query_string: {
    group: 'query: query string',
    text: 'fields',
    should_originate_from: BOOL,
    in_pins: pins('fields array fields', 'search value search', 'or value operator (OR)'),
    out_pins: pins('query query'),
  },
  query_bool_prefix_string: {
    group: 'query: prefix',
    text: 'string',
    should_originate_from: BOOL,
    in_pins: pins('field value field', 'value value value', boost),
    out_pins: pins('query query'),
  },
  query_bool_wildcard_string: {
    group: 'query: wildcard',
    text: 'string',
    should_originate_from: BOOL,
    in_pins: pins('field value field', 'value value value', boost),
    out_pins: pins('query query'),
  },
  query_bool_range: {
    group: 'query: range',
    text: 'number',
    should_originate_from: BOOL,
    create_more_pins: 'query',
    in_pins: pins('field value field', 'query query query'),
    out_pins: pins('query query'),
  },
  user_has_scope: {
    group: 'user',
    text: 'has scope',
    in_pins: pins('user user User', 'scopes array scopes', 'match_all condition Match all'),
    out_pins: pins('has_scopes condition has scopes'),
  },
  user_is_root: {
    group: 'user',
    text: 'is root',
    in_pins: pins('user user User'),
    out_pins: pins('root condition is root'),
  },
  user_get_scopes: {
    group: 'user',
    text: 'get scope',
    in_pins: pins('user user User'),
    out_pins: pins('scopes array scopes'),
  },
  httpconnection_get_user: {
    group: 'get',
    text: 'user',
    in_pins: pins('connection httpconnection'),
    out_pins: pins('user user user'),
  },
  comment_warning: { group: 'comment', text: 'warning', in_pins: [], out_pins: [] },
}

export const LEGACY_TYPES: Readonly<Record<string, ActionTypeDefinition>> = Object.fromEntries(
  Object.entries(TYPES).map(([type, definition]) => [type, { deprecated: true, ...definition }]),
)
