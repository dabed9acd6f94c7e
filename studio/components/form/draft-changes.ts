import { isObject } from '#libs/values'
import type { Row } from '../format/row'
import { layArranged } from './lay-over'

/** A change to one part of a draft, as it is kept on this device. */
export interface DraftChange {
  readonly path: readonly string[]
  readonly was?: unknown
  readonly now?: unknown
  /** A secret was typed here. Its value is not kept. */
  readonly isSecret?: true
}

export const isSame = (a: unknown, b: unknown): boolean =>
  Object.is(a, b) || (typeof a === 'object' && JSON.stringify(a) === JSON.stringify(b))
const isList = (value: unknown): value is readonly unknown[] => Array.isArray(value)
const isPart = (value: unknown): value is Row => isObject(value) && !isList(value)

/** The differences between two drafts. Parts whose names are in `secrets`, at any depth, don't tell their values. */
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
 * Repeats kept changes on a draft that was read anew. `seen` is called while the draft shows what the operator knew:
 * newer values of others are still left out, so that none is replaced unasked. Answers how many changes differ from
 * what is stored, and whether somebody else has changed the same values.
 */
export function redo(draft: Row, changes: readonly DraftChange[], seen: () => void) {
  const steps = changes.flatMap(({ path, was, now, isSecret }) => {
    if (isSecret) return []
    const name = path.at(-1)!
    const part = path.slice(0, -1).reduce((outer, inner) => (outer[inner] ??= {}) as Row, draft)
    const stored = part[name]
    if (isSame(stored, now)) return []
    // Changes of others to the rest of a list stay.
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
