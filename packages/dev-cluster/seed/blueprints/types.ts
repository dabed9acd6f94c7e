/*
 * Builds the catalogue of block types that logic flows can use, from a compact text table and a
 * set of additions. Each row gives a type name, a title, the pins going in and coming out around
 * an arrow, then options and a description. Headings in square brackets group the rows, and a row
 * that starts with a plus carries on the one above it. What doesn't fit in a row, such as aliases
 * and details of single pins, is keyed by type name and handed to typesIn along with the table.
 * Steps in the plans use these type and pin names, so renaming one here affects them too.
 */
import { pinsIn, typesIn, type Extras } from './notation'

/**
 * Every key repeats a type name from the table below, so a type that is renamed there must be
 * renamed here as well. The pins listed for function_reduce and function_foreach are what a called
 * function has to accept: add_line takes an accumulator and an item, sync_product an item and an
 * index. Aliases need not be unique, as save stands under both creating and updating a document.
 * Deprecated types get no entry here; their rows name the successor, as function_new_document does
 * with function_create_document.
 */
const EXTRAS: Extras = {
  function_reduce: {
    pins: { execute_function: { custom_function_required_pins: pinsIn('accumulator:value, item:value') } },
  },
  function_foreach: {
    aliases: ['loop'],
    pins: { execute_function: { custom_function_required_pins: pinsIn('item:object, index:number') } },
  },
  function_search_documents: {
    aliases: ['find'],
    pins: { order: { forced: true, forced_options: ['asc', 'desc', { value: 'score', group: 'Best match first' }] } },
  },
  function_log: { pins: { label: { hide_unused: true } } },
  function_email: {
    aliases: ['mail', 'email'],
    auto_create_subtype: [{ action_type: 'value_default', id: 'subject', method: 'in', body: { value: '' } }],
  },
  storage_event: { aliases: ['document created', 'document updated', 'document removed', 'document saved'] },
  function_wait: { aliases: ['delay', 'pause', 'sleep'] },
  function_create_document: { aliases: ['save', 'store', 'insert'] },
  function_update_document: { aliases: ['save'] },
  function_remove_document: { aliases: ['delete'] },
  function_http_request: { aliases: ['fetch', 'http'] },
  number_add: { aliases: ['plus', 'sum'] },
  number_multiply: { aliases: ['times'] },
  number_formula: { aliases: ['min', 'minus', 'subtract', 'divide'], custom_pin_types: ['number', 'date', 'number'] },
  array_values_default: { aliases: ['list'] },
  object_new_fields: { aliases: ['json'] },
  array_length: { aliases: ['count'] },
  date_currentdate: { aliases: ['today'] },
  value_join: { aliases: ['concat'] },
  function_return_alias_number: { aliases: ['return number'] },
  condition_equals: { aliases: ['is', 'same as', 'singleequal'] },
  condition_lower: { exact_match: ['lower'], aliases: ['less than', 'lower'] },
  condition_higher: { aliases: ['greater than', 'more than', 'higher'] },
  value_default: { aliases: ['string', 'constant'], keywords: 'word' },
  httpconnection_respond: { aliases: ['answer', 'reply', 'send response'] },
  carrierconnection_create_label: {
    oauth: { type: 'carrier' },
    service_documentation: 'https://docs.carrier.example/labels',
  },
  function_apple_open_connection: { oauth: { type: 'apple' } },
  function_kelm_open_connection: { oauth: { type: 'kelm' } },
  value_of_type: { available_types: ['value', 'number', 'condition', 'array', 'date', 'value'] },
  array_sort_by_function: { custom_function_required_pins: pinsIn('first:object, second:object') },
  query_bool_has_file: { field_forced_type: ['files'] },
  schedule_repeating_event: {
    aliases: ['schedule', 'timer'],
    pins: { interval: { example: '15 minutes', info: 'A number and a unit of time.' } },
  },
}

/** Everything that is no part of a page: starters, flow, values, objects, storages, services. */
export const LOGIC_TYPES = typesIn(
  `
[function]
trigger_custom_function | function | -> flow | add_custom_out_pins | Starts a flow that other blocks call by its name.
trigger_function | function of the cluster | -> flow | add_custom_out_pins
state_trigger_custom_function | state function | -> flow | add_custom_out_pins | Runs in the visitor's browser.
function_custom_execute | run function | flow -> flow | choose_function | Calls a function and goes on with its result.
function_custom_execute_from_trigger | function to run | execute_function -> execute_function | choose_function
function_return | return | flow | add_custom_in_pins | Ends a function and hands its results back.
function_return_alias_number | return number | flow | add_custom_in_pins
function_parallel | run in parallel | flow -> flow | choose_functions_max=3 | Calls up to three functions at once.
inpinfunction_select | select function | -> inpinfunction | choose_function
inpinfunction_select_scoped | select function with scopes | -> inpinfunction | choose_function, choose_scopes
execute_function_define_reference | name this function | execute_function! -> execute_function
execute_function_use_reference | named function | -> execute_function

[event]
storage_event | storage event | -> flow, object | require_storage_selector | Starts when a document is made or changed.
schedule_repeating_event | repeat | interval:value! -> flow || Starts again and again.
email_event | incoming e-mail | -> flow, subject:value, body:value, files:array
system_event_startup | start of the cluster | -> flow

[api]
on_startup_register_uri_get | GET endpoint | uri:value? -> flow, connection:httpconnection || Answers a request.
on_startup_register_uri_post | POST endpoint | uri:value? -> flow, connection:httpconnection || Takes in data.
on_startup_register_uri_put | PUT endpoint | uri:value? -> flow, connection:httpconnection
on_startup_register_uri_patch | PATCH endpoint | uri:value? -> flow, connection:httpconnection
on_startup_register_uri_delete | DELETE endpoint | uri:value? -> flow, connection:httpconnection
on_startup_register_uri_file | file endpoint | uri:value?, file -> flow, connection:httpconnection

[request]
httpconnection_current_request | current request | -> connection:httpconnection
httpconnection_get_body | body | connection:httpconnection! -> object || The data that the caller sent.
httpconnection_get_parameter | parameter | connection:httpconnection!, name:value! -> value
httpconnection_respond | respond | flow, connection:httpconnection!, object?, status:number? -> flow
function_http_request | call a web service | flow, url:value!, object? -> flow, object, status:number, error:value

[flow]
switch | switch | flow, value! -> default:flow, matched:flow | add_switch_pins | One way for each case.
elseif | if, else if | flow, condition -> flow | add_elseif_pins | The first true condition decides.
function_foreach | for each | flow, array! -> flow, execute_function | | Calls a function for every entry.
function_reduce | reduce | flow, array! -> flow, value, execute_function | | Folds a list into one value.
function_log | log | flow, value, label:value? -> flow | | Writes a value to the console.
function_wait | wait | flow, seconds:number! -> flow
function_email | send e-mail | flow, to:value!, subject:value, template?, file? -> flow | | Sends one e-mail.

[value]
value_default | text | -> value || A text that stays as it is.
value_default_icon | icon | -> value
value_join | join texts | separator:value? -> value | create_more_pins=value | Puts texts behind each other.
value_guid | generated id | seed:value? -> value || Makes an id; the same one for the same seed.
value_elseif | value if, else if | condition, value -> value | add_elseif_pins
value_code_editor | code | -> value
value_translate_key | translation | -> value | requires_translation
value_system_setting | system setting | -> value | choose_system_setting | Reads a setting of the cluster.
value_cached | cached value | -> value | require_redis_key_selector
value_variable | variable | -> value | variable_selector
value_create_variable_from_value | keep as variable | flow, variable:value!, value! -> flow
value_define_reference | name this text | value! -> value
value_use_reference | named text | -> value
value_of_type | one value | object!, path:value! -> value | type_selector | Reads one value as the type it should have.

[number]
number_default | number | -> number || A whole number that stays as it is.
float_default | decimal number | -> float
number_add | add | -> number | create_more_pins=number
number_multiply | multiply | first:number!, second:number! -> number
number_round | round | float!, decimals:number? -> number
number_from_value | number from text | value! -> number, error:value
number_formula | formula | formula:value! -> number | add_custom_in_pins | Works out a formula from pins of your own.

[condition]
condition_is_true | true | -> condition
condition_equals | equals | first:value!, second:value! -> condition
condition_higher | higher than | first:number!, second:number! -> condition
condition_lower | lower than | first:number!, second:number! -> condition
condition_or | or | -> condition | create_more_pins=condition
condition_and | and | -> condition | create_more_pins=condition

[date]
date_currentdate | now | -> date
date_add | add to date | date!, days:number! -> date
date_format | date as text | date!, format:value? -> value
date_out_pin_reference | name this date | date! -> date
array_of_dates | dates | -> array | custom_values

[array]
array_values_default | texts | -> array | custom_values
array_values_numbers | numbers | -> array | custom_values
array_of_objects | objects | -> array | create_more_pins=object
array_with_arrays | arrays | -> array | create_more_pins=array
array_length | length | array! -> number
array_get_values_from_bp_field | values of one field | array! -> array | field_selector
array_get_by_fields | only some fields | array! -> array | field_selector, field_allow_multiple
array_sum_on_bp_field | sum of one field | array! -> number | field_selector
array_sort_by_function | sort by function | array! -> array | choose_function

[object]
object_field_getter_multiple | get fields | object! -> | field_selector, field_allow_multiple, field_selector_type=out
object_new_fields | new object | -> object | field_selector, field_allow_multiple, field_selector_type=in
object_update_fields | change object | object! -> object | field_selector, field_allow_multiple, field_selector_type=in
object_first_defined | first that is there | -> object | create_more_pins=object
object_define_reference | name this object | object! -> object
object_use_reference | named object | -> object
mutations_set_bp_field_multiple | set fields | -> mutations
+ | field_selector, field_allow_multiple, field_selector_type=in
mutations_create_variable_from_value | keep changes as variable | flow, variable:value!, mutations! -> flow
mutations_variable | variable with changes | -> mutations | variable_selector

[storage]
storage | storage | -> storage | require_storage_selector | Names where documents are kept.
function_search_documents | search documents | flow, storage!, query?, order:value?, limit:number? -> flow, array
function_search | search one document | flow, storage!, query! -> found:flow, object, not_found:flow
function_create_document | create document | flow, storage!, object! -> flow, object
function_update_document | update document | flow, storage!, object! -> flow, object
function_get_document | get document | flow, storage!, guid:value! -> found:flow, object, not_found:flow
function_remove_document | remove document | flow, storage!, guid:value! -> flow
function_create_document_from_mutations | create document from changes | flow, storage!, mutations! -> flow, object
function_create_documents | create documents | flow, storage!, array! -> flow, array
function_update_document_mutations | change fields of document | flow, storage!, guid:value!, mutations! -> flow, object
function_update_documents | update documents | flow, storage!, array! -> flow, array
function_remove_documents | remove documents | flow, storage!, query! -> flow, number
function_restore_document | restore document | flow, storage!, guid:value! -> flow, object
function_restore_documents | restore documents | flow, storage!, query! -> flow, number

[query]
query_bool_must | all of | -> query | create_more_pins=query
query_bool_term | field equals | value! -> query | field_selector
query_bool_range_date | date between | from:date?, to:date? -> query | field_selector
query_bool_has_file | has a file | -> query | field_selector

[field]
fielddefinitions_get_single | field | -> fielddefinitions | field_selector
fielddefinitions_get_multiple | fields | -> fielddefinitions | field_selector, field_allow_multiple
fielddefinitions_get_single_dynamic | field by its name | name:value! -> fielddefinitions
fieldfunctions_get_single | function of a field | inpinfunction -> fieldfunctions | field_selector
fieldfunctions_get_multiple | functions of fields | inpinfunction -> fieldfunctions
+ | field_selector, field_allow_multiple
fieldvalidation_get_single | validation | -> fieldvalidation | validation_selector
fieldvalidation_get_multiple | validations | -> fieldvalidation | validation_selector, validation_allow_multiple
fieldvalidation_filetype | file types | -> fieldvalidation || Lets through files of these types only.

[user]
user_current | user guid | -> user
user_host_url | address of the cluster | -> value
user_has_scopes | has scopes | user! -> condition | choose_scopes
user_search_by_scopes | users with scopes | -> array | scope_selector

[file]
file_custom | file | -> file
file_from_template | PDF from template | flow, template!, object? -> flow, file
template_document | template | -> template

[place]
geo_point_default | place | latitude:float!, longitude:float! -> geo_point
geo_point_distance | distance | from:geo_point!, to:geo_point! -> number
geo_point_define_reference | name this place | geo_point! -> geo_point
geo_point_use_reference | named place | -> geo_point

[mail]
function_email_postmark | send mail by template | flow, to:value!, object? -> flow
function_email_queue_postmark | queue mail by template | flow, to:value!, object? -> flow
relaymailconnection_send_email | mail through relay | flow, to:value!, object? -> flow

[connection]
zebraconnection_print_label | print label | flow, file!, copies:number? -> flow | require_device_selector
carrierconnection_create_label | carrier label | flow, object! -> flow, file, tracking:value
function_apple_open_connection | open Apple connection | flow -> flow, connection:appleconnection
function_kelm_open_connection | open Kelm connection | flow -> flow, connection:kelmconnection
homeassistconnection_set_device | set device | flow, device:value?, capability:value!, value! -> flow | require_device_selector
homeassistconnection_overview | devices | -> object || All devices of the house with what they measure.
homeassistconnection_switch_light | switch light | flow, device:value?, on:condition! -> flow
+ | require_device_selector, device_selector_type=light
dobotconnection_move_joint | move robot arm | flow, joints:array! -> flow || Turns the six joints of a robot arm.

[comment]
comment_chat | comment
comment_warning_icon | warning
comment_title | title || requires_class
comment_block | note || requires_class
group | frame

[old]
function_document_get | get document | flow, storage, guid:value -> found:flow, object
+ | deprecated, replace_with=function_get_document
function_new_document | create document | flow, storage, object -> flow, object
+ | deprecated, alias_of=function_create_document
`,
  EXTRAS,
)
