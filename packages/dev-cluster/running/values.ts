import dayjs from 'dayjs'
import timezone from 'dayjs/plugin/timezone'
import utc from 'dayjs/plugin/utc'
import { Fault, type BlockView, type FunctionValue, type Outputs, type Values } from './block'
import { conditionOf, fieldOf, listOf, numberOf, objectOf, textOf, withField } from './convert'

dayjs.extend(utc)
dayjs.extend(timezone)

const DAY = 24 * 60 * 60

/** The names of a block's chosen fields, or the one that it has. */
const fieldsOf = ({ unit: { fields } }: BlockView): string[] =>
  (listOf(fields.bp_fields) as { field: string }[]).map(({ field }) => field)

const numbers = (pins: readonly unknown[]) => pins.map((pin) => numberOf(pin) ?? 0)

/** What a pin of numbers says of a text that is none, and what makes one of it. */
export const noNumber = (text: string) => `"${text}" is no number. For fields with text there is "Number from text".`

/** A pin of numbers takes a text only where that is one. */
function numberAt({ read }: BlockView, pin: string): number | null {
  const [text, number] = [textOf(read(pin)), numberOf(read(pin))]
  if (text && number === null) throw new Fault(noNumber(text))
  return number
}

/** An amount as people write it, "1.249,00" or "1,249.00": the last mark is that of the decimals. */
const amountOf = (value: unknown): number | null =>
  numberOf(textOf(value).replace(/^(\d{1,3})(?:([.,])(\d{3}))+(?=[.,]\d+$)/, (whole) => whole.replaceAll(/[.,]/g, '')))

/** Compares two pins. An open pin is neither lower nor higher than anything. */
function compared(block: BlockView, isIt: (first: number, second: number) => boolean): Outputs {
  const [first, second] = [numberAt(block, 'first'), numberAt(block, 'second')]
  return { condition: first !== null && second !== null && isIt(first, second) }
}

/** The object with other fields set in it, one pin for each. */
const fieldsOver = (object: Record<string, unknown>, block: BlockView) =>
  Object.entries(block.inputs())
    .filter(([pin]) => pin !== 'object')
    .reduce((made, [field, value]) => withField(made, field, value), object)

/** The function that a block names, with what comes into its further pins. */
export function functionOf(block: BlockView): FunctionValue {
  const { guid = '' } = (block.unit.fields.function as { _meta?: { guid?: string } } | undefined)?._meta ?? {}
  if (!guid) throw new Fault('No function is chosen.')
  return { guid, given: block.inputs() }
}

/** Blocks that only give values, by type: what stands at their out-pins. */
export const VALUES: Record<string, Values> = {
  value_default: ({ unit }) => ({ value: unit.fields.value ?? '' }),
  value_join: ({ read, more }) => ({
    value: more('value')
      .map(textOf)
      .join(textOf(read('separator'))),
  }),
  value_elseif({ read, unit }) {
    const cases = [...unit.inputs.keys()].filter((pin) => pin.startsWith('condition')).toSorted()
    const found = cases.find((pin) => conditionOf(read(pin)))
    return { value: found === undefined ? null : read(found.replaceAll('condition', 'value')) }
  },
  value_system_setting: ({ unit, world }) => ({ value: world.setting(String(unit.fields.system_setting_key)) ?? null }),
  value_cached({ unit, read }) {
    const part = /\{([^{}:]+)[^{}]*\}/g
    const key = String(unit.fields.redis_key).replaceAll(part, (_, id) => textOf(read(`redis-pin-${id}`)))
    // A key with parts, as one for each product's stock, gives a number: always the same for the same key.
    const sum = [...key].reduce((total, letter) => total + letter.charCodeAt(0), 0)
    return { value: key === unit.fields.redis_key ? `Kept as ${key}` : String(sum % 90) }
  },

  number_default: ({ unit }) => ({ number: numberOf(unit.fields.default_value) }),
  float_default: ({ unit }) => ({ float: numberOf(unit.fields.default_value) }),
  number_add: ({ more }) => ({ number: numbers(more('number')).reduce((sum, one) => sum + one, 0) }),
  number_multiply({ read }) {
    const [first = 0, second = 0] = numbers([read('first'), read('second')])
    return { number: first * second }
  },
  number_round({ read }) {
    const [float = 0, decimals] = numbers([read('float'), read('decimals')])
    return { number: Number(float.toFixed(decimals)) }
  },
  number_from_value({ read }) {
    const value = read('value')
    const number = amountOf(value)
    if (number === null) throw new Fault(`"${textOf(value)}" is no number.`)
    return { number }
  },

  condition_is_true: () => ({ condition: true }),
  condition_equals: ({ read }) => ({ condition: textOf(read('first')) === textOf(read('second')) }),
  condition_higher: (block) => compared(block, (first, second) => first > second),
  condition_lower: (block) => compared(block, (first, second) => first < second),
  condition_or: ({ more }) => ({ condition: more('condition').some(conditionOf) }),
  condition_and: ({ more }) => ({ condition: more('condition').every(conditionOf) }),

  date_currentdate: ({ world }) => ({ date: world.now() }),
  date_add: ({ read }) => ({ date: (numberOf(read('date')) ?? 0) + DAY * (numberOf(read('days')) ?? 0) }),
  date_format({ read, world }) {
    const format = textOf(read('format')) || world.setting('date_default_format')
    return {
      value: dayjs
        .unix(numberOf(read('date')) ?? 0)
        .tz(world.setting('timezone'))
        .format(format),
    }
  },

  array_values_default: ({ unit }) => ({ array: listOf(unit.fields.fields) }),
  array_values_numbers: ({ unit }) => ({ array: numbers(listOf(unit.fields.fields)) }),
  array_of_objects: ({ more }) => ({ array: more('object') }),
  array_with_arrays: ({ more }) => ({ array: more('array') }),
  array_length: ({ read }) => ({ number: listOf(read('array')).length }),
  array_get_values_from_bp_field(block) {
    const [field = ''] = fieldsOf(block)
    return { array: listOf(block.read('array')).map((entry) => fieldOf(entry, field) ?? null) }
  },

  object_field_getter_multiple(block) {
    const object = block.read('object')
    return Object.fromEntries(fieldsOf(block).map((field) => [field, fieldOf(object, field) ?? null]))
  },
  object_new_fields: (block) => ({ object: fieldsOver({}, block) }),
  object_update_fields: (block) => ({ object: fieldsOver(objectOf(block.read('object')), block) }),
  object_first_defined: ({ more }) => ({ object: more('object').find((object) => (object ?? null) !== null) }),

  storage: ({ unit }) => ({ storage: listOf(unit.fields.storages)[0] ?? null }),
  query_bool_term: (block) => ({ query: { term: { [fieldsOf(block)[0] ?? '_id']: textOf(block.read('value')) } } }),
  query_bool_range_date(block) {
    const [gte, lte] = [block.read('from') ?? null, block.read('to') ?? null]
    return { query: { range: { [fieldsOf(block)[0] ?? '_meta.created']: { gte, lte } } } }
  },
  query_bool_must: ({ more }) => ({ query: { bool: { must: more('query') } } }),

  httpconnection_current_request: ({ world }) => ({ connection: world.connection }),
  httpconnection_get_body: ({ read }) => ({ object: fieldOf(read('connection'), 'body') ?? null }),
  httpconnection_get_parameter({ read }) {
    const { query, params } = objectOf(read('connection'))
    const name = textOf(read('name'))
    return { value: objectOf(query)[name] ?? objectOf(params)[name] ?? null }
  },

  user_current: ({ world }) => ({ user: world.user._meta.guid }),
  user_host_url: ({ world }) => ({ value: world.address }),
  user_has_scopes({ unit, world }) {
    const asked = listOf(unit.fields.scopes).map(String)
    return { condition: world.scopes.includes('*') || asked.some((scope) => world.scopes.includes(scope)) }
  },

  function_custom_execute_from_trigger: (block) => ({ execute_function: functionOf(block) }),
  inpinfunction_select: (block) => ({ inpinfunction: functionOf(block) }),
}
