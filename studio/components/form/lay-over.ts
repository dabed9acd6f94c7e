/**
 * A list as it is stored now, with what was changed between `before` and `after` laid over it: what others have added
 * or taken away since stays so. Entries of one name are the same entry, changed.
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

/** The same for a list whose order counts: unless others have changed it, it stays as it was arranged. */
export function layArranged<Entry>(
  stored: readonly Entry[],
  before: readonly Entry[],
  after: readonly Entry[],
): readonly Entry[] {
  return JSON.stringify(stored) === JSON.stringify(before) ? after : layOver(stored, before, after)
}
