import { isGuid } from '#libs/blueprint-guid'
import { isObject, recordsIn, textOf } from '#libs/values'

// Whether a test of a blueprint can reach outside the cluster: send a message, call another system, or write where others
// read. What nobody has judged does, so that a wrong answer costs a question and never sends a customer anything.

const words = (text: string): string[] => text.trim().split(/\s+/)

/** Families of blocks that only shape values, build queries or draw a page: no name in them means that they send. */
const QUIET_FAMILIES = new Set([
  ...words('array condition date float math number object string value'),
  ...words('branch comment content elseif env flow funnel parallel scope sequence switch'),
  ...words('aggregation query'),
  ...words('clickevent component datatablefilter fielddefinitions fieldfunctions fieldvalidation generalevent'),
  ...words('inputevent iteratestate state statedatatableconnection statedatatablefilter stateevents'),
  ...words('stateformfieldconnection stylesheet styling template uiattributes uiclass uicomponent uistyle'),
  ...words('zpl'),
])

/** Families that work on the cluster's own data, or with which a flow starts. */
const CLUSTER_FAMILIES = new Set(
  words('httpconnection event on schedule system trigger file mutations redis storage transaction user video'),
)

/** Blocks of the family "function" that stay inside. A name that ends in "_" stands for all that begin so. */
const FUNCTIONS_INSIDE = [
  // variables and flow
  ...words('add_to_mutations_variable_name custom_type_to_array_variable_name merge_into_array_variable_name'),
  ...words('return return_ reduce foreach foreach_ console_log log connection_mocking rate_limit'),
  // delays and locks; a timeout runs a function by its name
  ...words('clear_timeout timer timer_ms wait claim_lock claim_lock_ claim_unlock'),
  // documents and search
  ...words('attach_file_to_document create_document create_document_from_mutations create_documents delete_document'),
  ...words('document_get documents_move get_document get_documents get_mapping mget_documents new_document'),
  ...words('remove_document remove_documents remove_from_queue restore_document restore_documents search search_'),
  ...words('storage_left_join_ update_document update_document_ update_documents upsert_document_from_mutations'),
  ...words('wait_for_document_search wait_for_queue_item'),
  // cache and settings
  ...words('exists_cache_key set_cache_key redis_cache_ set_system_key create_translate_key'),
  // files, parsing and formats
  ...words('base64_to_file build_csv get_file get_file_from_form save_file_from_form image_blurhash image_to_webp'),
  ...words('resize_image stream_array_from_file stream_xml_from_file zip unzip parse_mt940 parse_xml_from_object'),
  ...words('edi_formatter edi_parser edi_parser_ sepa_document'),
  // tokens and finding a way
  ...words('jwt_decode jwt_sign jwt_verify calculate_ floyd_warshall_ pathfinding_get_weights'),
  // the cluster's own users
  ...words('user_create user_exists user_exists_ user_signin user_signin_ user_update'),
  ...words('user_reset_password_with_token user_verify_ sessions_management_'),
  // pages
  ...words('execute_state_modal'),
]

/** Single blocks that stay inside, of families of which others may not. */
const BLOCKS_INSIDE = new Set([
  ...words('group execute_function_define_reference'),
  ...words('geo_point_default geo_point_distance geo_point_define_reference geo_point_use_reference'),
  ...words('web_page web_action web_render web_template web_foreach'),
  ...words('inpinfunction_redirect_page inpinfunction_select_modal'),
])

const SENDING_WORDS = [
  ...words('email mail smtp sms webhook soap ftp sftp ssh notification broadcast websocket postmark mesagebird'),
  ...words('messagebird mailchimp 2fa passwordless password_reset request_password download print'),
]
const SENDING = new RegExp(`(^|_)(${SENDING_WORDS.join('|')})(_|$)`)

/** Blocks of quiet families that run something which their name doesn't tell. */
const RUNS_BY_REFERENCE = new Set(
  words('state_inline_function_execute state_backend_request state_custom_function_execution'),
)

/** Their whole work is the functions that they name. */
const ONLY_CALLS = new Set([
  ...words('function_custom_execute function_custom_execute_from_trigger function_parallel'),
  ...words('inpinfunction_select inpinfunction_select_scoped'),
])

/** Blocks that name a function and hand it to others, which run it. */
const HANDS_A_FUNCTION = new Set([
  ...words('function_custom_execute_from_trigger inpinfunction_select inpinfunction_select_scoped'),
  ...words('inpinfunction_select_modal inpinfunction_redirect_page'),
])

/** Pins at which a block runs the function that it is handed, by their ids, and wires of such pins by their types. */
const FUNCTION_PIN = /^(execute_function|inpinfunction|(.+-)?rowrender|foreach-.+)$/

/** Before the type of a block that runs, or is wired to, something that wasn't read. No family has this name. */
export const ELSEWHERE = 'calls_elsewhere_'

/** Fields of a test's body with which the simulator runs other blocks than those that were looked at. */
const SHAPES_THE_GRAPH = ['actions', 'load_guids', 'blueprint_guid']

export function reachesOutside(type: unknown): boolean {
  if (typeof type !== 'string' || !type) return true
  const name = type.toLowerCase()
  const [family = ''] = name.split('_', 1)
  const rest = name.slice(family.length + 1)
  if (RUNS_BY_REFERENCE.has(name)) return true
  if (QUIET_FAMILIES.has(family) || BLOCKS_INSIDE.has(name)) return false
  if (SENDING.test(name)) return true
  if (family === 'function')
    return !FUNCTIONS_INSIDE.some((inside) => (inside.endsWith('_') ? rest.startsWith(inside) : rest === inside))
  return !CLUSTER_FAMILIES.has(family)
}

type Block = Record<string, unknown>
const isMissing = (value: unknown): value is null | undefined => value === undefined || value === null
const guidOf = ({ _meta }: Block): string | null =>
  isObject(_meta) && typeof _meta.guid === 'string' && _meta.guid ? _meta.guid : null

/** The blocks that a block runs by reference; null: some of it can't be followed. */
function referencesOf(block: Block): Block[] | null {
  const one = [block.function, block.modal].filter((value) => !isMissing(value) && value !== false)
  const many = isMissing(block.selected_functions) ? [] : block.selected_functions
  if (!isMissing(block.inpinfunction) || !Array.isArray(many)) return null
  const references = [...one, ...many]
  return references.every(isObject) ? references : null
}

/** The blueprints whose functions these blocks run by reference. */
export const calledFrom = (blocks: readonly unknown[]): string[] =>
  recordsIn(blocks).flatMap((block) => (referencesOf(block) ?? []).map((one) => one.blueprint_guid).filter(isGuid))

/** An edge that a deleted block has left behind counts too. */
function isWiredElsewhere(block: Block, guids: ReadonlySet<unknown>): boolean {
  const isElsewhere = (pin: unknown) =>
    !isObject(pin) || (!isMissing(pin.action_guid) && pin.action_guid !== '' && !guids.has(pin.action_guid))
  return [block.in_pins, block.out_pins].some(
    (pins) => !isMissing(pins) && (!Array.isArray(pins) || pins.some(isElsewhere)),
  )
}

/**
 * A function can also come to a block as a value: as a constant, or from the body of a test. Only one that another block
 * names by reference is known, as it is judged there.
 */
function isHandedUnknown(block: Block, typeOf: ReadonlyMap<unknown, string>): boolean {
  const isNaming = (guid: unknown) => HANDS_A_FUNCTION.has(typeOf.get(guid) ?? '')
  const isUnknown = (own: 'in_id' | 'out_id', other: 'in_id' | 'out_id') => (pin: Block) => {
    if (![pin[own], pin.type].some((name) => FUNCTION_PIN.test(String(name)))) return false
    if (isMissing(pin.action_guid) || pin.action_guid === '') return !isMissing(pin.value) && pin.value !== ''
    // Who names a function is only told here when to run it.
    return !isNaming(guidOf(block)) && !(isNaming(pin.action_guid) && FUNCTION_PIN.test(String(pin[other])))
  }
  return (
    recordsIn(block.in_pins).some(isUnknown('in_id', 'out_id')) ||
    recordsIn(block.out_pins).some(isUnknown('out_id', 'in_id'))
  )
}

/** The blocks as they are published: a run for real leaves out whatever is staged. */
export const publishedBlocks = (actions: readonly unknown[]): unknown[] =>
  actions.flatMap((row) => {
    if (!isObject(row) || !isObject(row.unsaved)) return [row]
    return row.unsaved.is_created === true ? [] : [{ ...row, unsaved: null }]
  })

/** The types of all blocks that a test may run; null: nobody can tell. `starts`: where it was told to begin. */
export function graphTypes(actions: unknown, starts: unknown = []): unknown[] | null {
  if (!Array.isArray(actions)) return null
  const guids = new Set<unknown>(actions.flatMap((row) => (isObject(row) && guidOf(row)) || []))
  if (!Array.isArray(starts) || starts.some((start) => !guids.has(start))) return null
  const blocks = actions.map((row: unknown): Block | null =>
    isObject(row) ? { ...row, ...(isObject(row.unsaved) && row.unsaved), _meta: row._meta } : null,
  )
  const typeOf = new Map(blocks.flatMap((block) => (block ? [[guidOf(block), textOf(block.type).toLowerCase()]] : [])))
  return blocks.flatMap((block) => {
    // A block that isn't one has no type: it reaches outside.
    if (!block) return [null]
    const references = referencesOf(block)
    const isInside =
      references?.every((reference) => guids.has(guidOf(reference))) &&
      !isWiredElsewhere(block, guids) &&
      !isHandedUnknown(block, typeOf)
    if (!references || !isInside) return [ELSEWHERE + (typeof block.type === 'string' ? block.type : '')]
    const onlyCalls = typeof block.type === 'string' && ONLY_CALLS.has(block.type.toLowerCase())
    return references.length && onlyCalls ? [] : [block.type]
  })
}

export const canReachOutside = (types: readonly unknown[] | null): boolean => !types || types.some(reachesOutside)

export const outsideBlocks = (types: readonly unknown[] | null): unknown[] => [
  ...new Set((types ?? []).filter(reachesOutside)),
]

/** Why a test may not run with these arguments: they would change what runs. */
export function reshapesTheGraph(args: unknown): string | null {
  if (!isObject(args)) return null
  const cases = Array.isArray(args.cases) ? args.cases.map((one: unknown) => (isObject(one) ? one.body : null)) : []
  const keys = [args.body, ...cases].flatMap((body) =>
    isObject(body) ? SHAPES_THE_GRAPH.filter((key) => Object.hasOwn(body, key)) : [],
  )
  if (!keys.length) return null
  return `A test runs the blueprint as it is on the cluster, so \`${keys[0]}\` cannot be part of a test body: the simulator would run those blocks instead of the ones Kelm Studio looked at. Stage the change as a draft and test the draft.`
}

/** The blocks at which a test begins. An odd value is one that no graph has. */
export function startsOf(args: unknown): unknown[] {
  if (!isObject(args) || isMissing(args.actionGuids)) return []
  return Array.isArray(args.actionGuids) ? args.actionGuids : ['']
}
