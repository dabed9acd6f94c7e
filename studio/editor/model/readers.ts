import { isObject } from '#libs/values'

// Anybody can store anything in a record. So each field has a reader, and unreadable values are kept beside the record:
// the next write returns them to the cluster as they were.

/** Reads one value. A correct value is answered unchanged, an unreadable one as undefined. */
export type Reader<T> = (stored: unknown) => T

export type Named<T> = keyof { [Field in keyof T as string extends Field ? never : Field]: unknown }
/** A reader for every field that has a type. Other fields pass unchanged. */
type Table<T> = { readonly [Field in Named<T>]-?: Reader<T[Field]> }

export const anything: Reader<unknown> = (stored) => stored
export const flag: Reader<boolean | undefined> = (stored) => (typeof stored === 'boolean' ? stored : undefined)
export const onlyTrue: Reader<true | undefined> = (stored) => (stored === true ? stored : undefined)
export const oneOf =
  <const T>(...values: T[]): Reader<T | undefined> =>
  (stored) =>
    values.find((value) => value === stored)

/** Texts and numbers are converted into each other, since scripts write "2" for 2 and the reverse. */
export const text: Reader<string | undefined> = (stored) =>
  typeof stored === 'number' ? String(stored) : typeof stored === 'string' ? stored : undefined
export function number(stored: unknown): number | undefined {
  const value = typeof stored === 'string' && stored.trim() ? Number(stored) : stored
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** A reader for a field that every record has: `otherwise` replaces a missing value. */
export const always =
  <T>(read: Reader<T | undefined>, otherwise: T): Reader<T> =>
  (stored) =>
    read(stored) ?? otherwise

/** A reader for a list. Unreadable entries are left out. */
export const list =
  <T>(read: Reader<T | undefined>): Reader<readonly T[] | undefined> =>
  (stored) => {
    if (!Array.isArray(stored)) return undefined
    if (stored.every((entry) => read(entry) === entry)) return stored
    return stored.map(read).filter((entry) => entry !== undefined)
  }

export function record<T>(table: Table<T>): Reader<T | undefined> {
  const readers = new Map(Object.entries<Reader<unknown>>(table))
  /** Found at the first use: pins hold pins, so some readers don't exist before. */
  let needed: readonly string[] | undefined
  return (stored) => {
    if (!isObject(stored)) return undefined
    needed ??= [...readers.keys()].filter((field) => readers.get(field)!(undefined) !== undefined)
    const changed = needed.filter((field) => stored[field] === undefined)
    // The loop runs over the stored fields, since most records have few of all possible ones.
    for (const field in stored) {
      const read = readers.get(field)
      if (read && read(stored[field]) !== stored[field]) changed.push(field)
    }
    if (!changed.length) return stored as T
    const fresh = { ...stored }
    for (const field of changed) {
      const value = readers.get(field)!(stored[field])
      if (value === undefined) delete fresh[field]
      else fresh[field] = value
    }
    return fresh as T
  }
}

/** Reads a record. What is unreadable goes into `_unread`, which copies of the record carry along. */
export function readWhole<T extends object>(read: Reader<T | undefined>, stored: Record<string, unknown>): T {
  const fresh = read(stored)!
  if (fresh === stored) return fresh
  const odd = Object.entries(stored).filter(([field, value]) => fresh[field as keyof T] !== value)
  return { ...fresh, _unread: Object.fromEntries(odd) }
}

/** The record as the cluster gets it: with its unreadable values, wherever nobody has set something else since. */
export function asStored<T extends object>(read: Reader<unknown>, whole: T): T {
  const { _unread: odd, ...fields } = whole as Record<string, unknown>
  return (isObject(odd) ? unreadAgain(fields, read(odd), odd) : fields) as T
}

export const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Puts the stored value back in place of one that hasn't changed since it was read. */
function unreadAgain(now: unknown, read: unknown, stored: unknown): unknown {
  if (isSame(now, read)) return stored
  if (Array.isArray(now) && Array.isArray(read) && Array.isArray(stored)) {
    const [known, origins] = [byName(read, nameOf), byName(stored, nameOf)]
    const entries = [...byName(now, nameOf)].map(([name, entry]) =>
      unreadAgain(entry, known.get(name), origins.get(name)),
    )
    return [...entries, ...[...origins].flatMap(([name, entry]) => (known.has(name) ? [] : [entry]))]
  }
  if (!isObject(now) || !isObject(read) || !isObject(stored)) return now
  const fields = Object.keys(stored).map((field) => [field, unreadAgain(now[field], read[field], stored[field])])
  return { ...now, ...Object.fromEntries(fields) }
}

/** Entries by name, in their order. Several with the same name are numbered. */
export function byName<T>(entries: readonly T[], nameOf: (entry: T) => string): ReadonlyMap<string, T> {
  const counts = new Map<string, number>()
  return new Map(
    entries.map((entry) => {
      const name = nameOf(entry)
      const count = counts.get(name) ?? 0
      counts.set(name, count + 1)
      return [`${count} ${name}`, entry]
    }),
  )
}

/** A name that tells the entries of a list apart, whatever else is changed in them. */
function nameOf(entry: unknown): string {
  if (!isObject(entry)) return `${text(entry)}`
  const { _meta, id, field, action_guid, in_id, out_id, content, element, key } = entry
  const guid = isObject(_meta) && _meta.guid
  return [guid, id, field, action_guid, in_id, out_id, content, element, key].map((part) => text(part) ?? '').join('\n')
}
