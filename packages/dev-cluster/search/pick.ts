import { isObject } from './body'

/** A copy of the record with these paths alone, and its whole `_meta`. */
export function picked(record: object, paths: readonly string[]): object {
  const copy: Record<string, unknown> = {}
  for (const path of ['_meta', ...paths]) add(copy, record, path.replace(/\.keyword$/, '').split('.'))
  return copy
}

function add(into: Record<string, unknown>, from: object, [key = '', ...rest]: string[]): void {
  if (!Object.hasOwn(from, key)) return
  const value = (from as Record<string, unknown>)[key]
  into[key] = rest.length === 0 ? value : within(into[key], value, rest)
}

// Lists keep their length, so that the paths below one list meet in the same entries.
function within(made: unknown, value: unknown, rest: string[]): unknown {
  if (Array.isArray(value)) {
    return value.map((entry, index) => within(Array.isArray(made) ? made[index] : undefined, entry, rest))
  }
  if (!isObject(value)) return undefined
  const copy = isObject(made) ? { ...made } : {}
  add(copy, value, rest)
  return copy
}
