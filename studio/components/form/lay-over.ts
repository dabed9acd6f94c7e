/**
 * Lays the changes between `before` and `after` over a list as it is stored now. What others have added or taken away
 * since stays so. Entries of one name are the same entry, changed.
 */
export function layOver<Entry>(
  stored: readonly Entry[],
  before: readonly Entry[],
  after: readonly Entry[],
  nameOf: (entry: Entry) => unknown = (entry) => entry,
): Entry[] {
  const byName = (entries: readonly Entry[]) => new Map(entries.map((entry) => [nameOf(entry), entry]))
  const [was, is, now] = [byName(before), byName(after), byName(stored)]
  for (const name of new Set([...was.keys(), ...is.keys()])) {
    if (JSON.stringify(was.get(name)) === JSON.stringify(is.get(name))) continue
    if (is.has(name)) now.set(name, is.get(name)!)
    else now.delete(name)
  }
  return [...now.values()]
}

/** Lays changes over a list whose order counts. Unless others have changed the list, it stays as it was arranged. */
export function layArranged<Entry>(
  stored: readonly Entry[],
  before: readonly Entry[],
  after: readonly Entry[],
): readonly Entry[] {
  return JSON.stringify(stored) === JSON.stringify(before) ? after : layOver(stored, before, after)
}
