import { textOf } from '#libs/values'

export { listOf, recordsIn } from '#libs/values'

/** A record as the cluster sent it: any field may be missing or of another kind. */
export type Row = Record<string, unknown>

/** The value at a dotted path, as `_meta.created`. */
export function valueAt(row: unknown, path: string): unknown {
  let value = row
  for (const key of path.split('.'))
    value = value != null && Object.hasOwn(value, key) ? (value as Row)[key] : undefined
  return value
}

/** The guid of a record, as the cluster's addresses have it; empty if it has none. */
export const guidOf = (row: unknown): string => textOf(valueAt(row, '_meta.guid'))

export const numberOf = (value: unknown): number => Number(value) || 0
