import { isObject } from '#libs/values'
import type { Row } from '../format/row'
import { layArranged } from './lay-over'

/** What was done to one part of a draft, as it is kept on this device. */
export interface DraftChange {
  readonly path: readonly string[]
  readonly was?: unknown
  readonly now?: unknown
  /** Of a secret is kept that it was typed, and no more. */
  readonly isSecret?: true
}

export const isSame = (a: unknown, b: unknown): boolean =>
  Object.is(a, b) || (typeof a === 'object' && JSON.stringify(a) === JSON.stringify(b))
const isList = (value: unknown): value is readonly unknown[] => Array.isArray(value)
const isPart = (value: unknown): value is Row => isObject(value) && !isList(value)

/** What differs between two drafts. Parts of the names in `secrets`, wherever they stand, don't tell what they hold. */
export function changesOf(
  before: Row,
  after: Row,
  secrets: readonly string[],
  path: readonly string[] = [],
): DraftChange[] {
  const names = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...names].flatMap((name) => {
    const [was, now] = [before[name], after[name]]
    const at = [...path, name]
    if (secrets.includes(name)) return isSame(was, now) ? [] : { path: at, isSecret: true }
    if (isPart(was ?? now) && isPart(now ?? was)) return changesOf(Object(was), Object(now), secrets, at)
    return isSame(was, now) ? [] : { path: at, was, now }
  })
}

/**
 * Does the same to the draft as it was read anew. `seen` hears of the draft as the operator knew it, before that: what
 * somebody else has changed since counts as unknown, so that nobody's newer value is replaced unasked. Answers how much of
 * it differs from what is stored, and whether somebody has changed the same.
 */
export function redo(draft: Row, changes: readonly DraftChange[], seen: () => void) {
  const steps = changes.flatMap(({ path, was, now, isSecret }) => {
    if (isSecret) return []
    const name = path.at(-1)!
    const part = path.slice(0, -1).reduce((outer, inner) => (outer[inner] ??= {}) as Row, draft)
    const stored = part[name]
    if (isSame(stored, now)) return []
    // What others did to the rest of a list stays.
    const lists = [stored, was, now].map((list) => list ?? [])
    if (lists.every(isList)) return { part, name, value: layLists(lists), isContested: false }
    const isContested = !isSame(stored, was)
    if (isContested) part[name] = was
    return { part, name, value: now, isContested }
  })
  seen()
  for (const { part, name, value } of steps) part[name] = value
  return { count: steps.length, isContested: steps.some((step) => step.isContested) }
}

function layLists(lists: readonly (readonly unknown[])[]): unknown[] {
  const [stored, was, now] = lists.map((list) => list.map((entry) => JSON.stringify(entry)))
  return layArranged(stored!, was!, now!).map((entry) => JSON.parse(entry) as unknown)
}
