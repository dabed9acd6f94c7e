import { layArranged } from '#components/form/lay-over'
import { Refused } from '#components/form/refusal'
import { listOf, type Row } from '#components/format/row'
import { textOf } from '#libs/values'

/** The sign-in rules of a group, as the form edits them, with whatever else the record holds. */
export interface SignInRules extends Row {
  name?: string
  type: string
  requires_two_factor?: boolean
  /** An emptied input leaves an empty text. */
  expiry_seconds?: number | ''
  inactivity_seconds?: number | ''
  ip_whitelist?: string[]
  skip_two_factor_ips?: string[]
}

const NONE_LEFT =
  'Colleagues have removed the other addresses of the IP whitelist meanwhile. Without any, users could sign in from everywhere: add one first.'

export const LABELS = {
  name: 'Name',
  type: 'Type',
  requires_two_factor: 'Requires two factor',
  expiry_seconds: 'Expiry in seconds',
  inactivity_seconds: 'Logout after seconds of inactivity',
}
const LISTS = ['ip_whitelist', 'skip_two_factor_ips'] as const
const LENGTHS = ['expiry_seconds', 'inactivity_seconds'] as const

export function rulesOf(record: Row): SignInRules {
  const rules: SignInRules = { ...record, name: textOf(record.name), type: textOf(record.type) || 'password' }
  // One address may be stored without a list around it.
  for (const field of LISTS) if (record[field] != null) rules[field] = [record[field]].flat().map(textOf)
  return rules
}

/** The fields that are compared to find changes. An input that was emptied again counts as unchanged. */
export function fieldsOf({ _meta, ...rules }: SignInRules): Row {
  const lengths = LENGTHS.map((field) => [field, rules[field] ?? ''])
  const lists = LISTS.map((field) => [field, rules[field] ?? []])
  return { ...rules, ...Object.fromEntries([...lengths, ...lists]) }
}

/** The record to save. `stored` is the record as it is by now: an address that colleagues took away stays away. */
export function rulesToSave(stored: SignInRules, before: Row, changed: Row): SignInRules {
  const lists = LISTS.filter((field) => field in changed).map((field) => {
    const typed = listOf(changed[field])
    const merged = layArranged(stored[field] ?? [], listOf(before[field]), typed)
    // Two colleagues may each take away the other's address. An empty list would open the door to everybody.
    if (field === 'ip_whitelist' && typed.length > 0 && merged.length === 0) throw new Refused(NONE_LEFT)
    return [field, merged]
  })
  return { ...stored, ...changed, ...Object.fromEntries(lists) }
}

/** Adds an address at the end. One that is listed already moves there. */
export const withAddress = (addresses: readonly string[] = [], typed: string): string[] => [
  ...withoutAddress(addresses, typed),
  typed,
]
export const withoutAddress = (addresses: readonly string[], gone: string): string[] =>
  addresses.filter((address) => address && address !== gone)
