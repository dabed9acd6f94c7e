import { layArranged } from '#components/form/lay-over'
import { Refused } from '#components/form/refusal'
import { listOf, type Row } from '#components/format/row'
import { textOf } from '#libs/values'

/** How the members of a group sign in: the record as the form edits it, with whatever else it holds. */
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

/** What counts as a change: an input that was emptied again is none. */
export function fieldsOf({ _meta, ...rules }: SignInRules): Row {
  const lengths = LENGTHS.map((field) => [field, rules[field] ?? ''])
  const lists = LISTS.map((field) => [field, rules[field] ?? []])
  return { ...rules, ...Object.fromEntries([...lengths, ...lists]) }
}

/** `stored` is the record as colleagues have left it by now: an address that they took away stays away. */
export function rulesToSave(stored: SignInRules, before: Row, changed: Row): SignInRules {
  const lists = LISTS.filter((field) => field in changed).map((field) => {
    const typed = listOf(changed[field])
    const merged = layArranged(stored[field] ?? [], listOf(before[field]), typed)
    // Two who each leave the other's address in place don't want to open the door to everybody.
    if (field === 'ip_whitelist' && typed.length > 0 && merged.length === 0) throw new Refused(NONE_LEFT)
    return [field, merged]
  })
  return { ...stored, ...changed, ...Object.fromEntries(lists) }
}

/** An address that is listed already moves to the end. */
export const withAddress = (addresses: readonly string[] = [], typed: string): string[] => [
  ...withoutAddress(addresses, typed),
  typed,
]
export const withoutAddress = (addresses: readonly string[], gone: string): string[] =>
  addresses.filter((address) => address && address !== gone)
