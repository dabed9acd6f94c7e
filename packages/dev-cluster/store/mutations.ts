import { ApiError } from '../errors'

/** A copy of the record with the fields set that a page's mutation list names; an entry without a value clears one. */
export function applyMutations<T extends object>(record: T, mutations: unknown): T {
  if (!Array.isArray(mutations)) throw new ApiError('INVALID_BODY', { reason: 'The body must be a mutation list' })
  const fields = new Map<string, unknown>(Object.entries(record))
  for (const entry of mutations as { type?: unknown; key?: unknown; value?: unknown }[]) {
    if (entry?.type !== 'set.field' || typeof entry.key !== 'string' || entry.key === '_meta') {
      throw new ApiError('INVALID_BODY', { reason: `Unusable mutation: ${JSON.stringify(entry)}` })
    }
    if (entry.value === undefined) fields.delete(entry.key)
    else fields.set(entry.key, entry.value)
  }
  return Object.fromEntries(fields) as T
}
