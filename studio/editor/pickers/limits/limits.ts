import { textOf } from '#libs/values'
import type { ActionRecord } from '../../model/records'
import type { Fields } from '../block-change'

interface NumberField {
  readonly label: string
  readonly placeholder?: string
  readonly min: number
  isValid(value: number): boolean
}

/** A limit that the cluster puts on requests to an address. */
export interface Limit {
  readonly title: string
  readonly enabled: string
  readonly type: string
  readonly customKey: string
  /** The number fields of the form, by field of the block. */
  readonly numbers: Readonly<Record<string, NumberField>>
}

const isPositive = (value: number) => value > 0

/** The limits, by popup type. */
export const LIMITS: Readonly<Record<string, Limit>> = {
  rate_limit: {
    title: 'Rate limit',
    enabled: 'enable_rate_limit',
    type: 'rate_limit_type',
    customKey: 'rate_limit_custom_key',
    numbers: {
      rate_limit_max_requests: { label: 'Max requests in timeframe', min: 0, isValid: isPositive },
      rate_limit_timeframe: { label: 'Timeframe in seconds', min: 0, isValid: isPositive },
    },
  },
  throttle: {
    title: 'Throttle / Lock & wait',
    enabled: 'enable_throttle',
    type: 'throttle_type',
    customKey: 'throttle_custom_key',
    numbers: {
      throttle_timeout: {
        label: 'Timeout',
        placeholder: '0 - 30',
        min: -1,
        isValid: (value) => value >= -1 && value <= 30,
      },
    },
  },
}

const fieldsOf = ({ enabled, type, customKey, numbers }: Limit) => [enabled, type, customKey, ...Object.keys(numbers)]

/** The values of the form for a block. */
export const readLimit = (limit: Limit, block: ActionRecord): Record<string, unknown> => ({
  ...Object.fromEntries(fieldsOf(limit).map((field) => [field, block[field]])),
  [limit.enabled]: block[limit.enabled] === true,
})

/** The value of a number field; undefined if it is empty or no number. */
const numberOf = (value: unknown) =>
  value === '' || value == null || Number.isNaN(Number(value)) ? undefined : Number(value)

/** The fields to write, or the names of those that are filled in wrongly. */
export function checkLimit(limit: Limit, form: Fields): { readonly fields: Fields } | { readonly wrong: string[] } {
  const { enabled, type, customKey, numbers } = limit
  if (!form[enabled]) return { fields: Object.fromEntries(fieldsOf(limit).map((field) => [field, undefined])) }
  const values = Object.fromEntries(Object.keys(numbers).map((field) => [field, numberOf(form[field])]))
  const lacksKey = form[type] === 'custom' && !form[customKey]
  const wrong = [
    ...(!form[type] || lacksKey ? [type] : []),
    ...(lacksKey ? [customKey] : []),
    ...Object.entries(numbers)
      .filter(([field, { isValid }]) => values[field] === undefined || !isValid(values[field]))
      .map(([field]) => field),
  ]
  return wrong.length ? { wrong } : { fields: { ...form, ...values } }
}

/** Ways to tell which requests count together, with the block's own address as the example. */
export function limitTypes({ type, event }: ActionRecord): Readonly<Record<string, string>> {
  const path = textOf(event).replace(/:(\w+)/g, 'var-$1') || 'example/unique-id'
  const address = path.startsWith('/') ? path : `/${path}`
  const method = type ? type.split('_').at(-1)!.toUpperCase() : 'METHOD'
  return {
    '': '-',
    url: `Url (e.g. ${address})`,
    url_user: `Url + User (e.g. ${address} USERGUID)`,
    method_url: `Method + Url (e.g. ${method} ${address})`,
    method_url_user: `Method + Url + User (e.g. ${method} ${address} USERGUID)`,
    custom: 'Custom (e.g. custom-key-{{ method }}-{{ parameter }}-{{ user_guid }})',
  }
}
