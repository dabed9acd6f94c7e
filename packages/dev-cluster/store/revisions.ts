export interface Revision {
  _meta: { guid: string; created: number }
  /** In milliseconds. */
  executed: number
  /** A change made by a blueprint has the first name "BLUEPRINT" and the blueprint's guid as last name. */
  user?: unknown
  /** Said of documents alone. */
  action?: 'created' | 'updated' | 'removed' | 'restored'
  changes_count?: number
  /** JSON text of {field: {old, new}}. */
  changes_json?: string
  /** Text of the changes, in revisions of old clusters. */
  patch?: string
}

const HIDDEN = '••••••'
/** Fields that are new at every write. A revision says by itself who made it, and when. */
const ABOUT_THE_WRITE = new Set(['_meta', 'last_modified_by'])

/** What changed between two states of a record; null when nothing did. */
export function revisionOf(before: object, after: object, secrets: ReadonlySet<string>) {
  const old = new Map(Object.entries(before))
  const next = new Map(Object.entries(after))
  const changes: Record<string, { old: unknown; new: unknown }> = {}
  for (const key of new Set([...old.keys(), ...next.keys()])) {
    if (ABOUT_THE_WRITE.has(key) || JSON.stringify(old.get(key)) === JSON.stringify(next.get(key))) continue
    changes[key] = secrets.has(key) ? { old: HIDDEN, new: HIDDEN } : { old: old.get(key), new: next.get(key) }
  }
  const changes_count = Object.keys(changes).length
  return changes_count === 0 ? null : { changes_count, changes_json: JSON.stringify(changes) }
}
