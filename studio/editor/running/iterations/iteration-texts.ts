import { excerpt } from '#components/format/texts'
import { isObject, jsonIn } from '#libs/values'
import type { Iteration } from '../values/run-records'
import { PIN } from '../values/value-sets'

export interface IterationChip {
  readonly key: string
  readonly value: string
  readonly type: 'array' | 'null' | 'true' | 'false' | 'number' | 'string'
}

const EXPOSED = `${PIN}exposed_data`
const MOST_CHIPS = 5
const BOOKKEEPING = new Set(['_meta', 'guid', 'update_hash'])

/** A name followed by a detail, as in "3 (order 17)". */
const NAMED = /^(.+?)\s*\((.*)\)\s*$/s

export function foreachItemTitle({ index }: Iteration, place: number): string {
  if (typeof index !== 'string' || !index.trim()) return `Index ${place}`
  const [, name, detail] = NAMED.exec(index) ?? []
  return name === undefined ? `Index ${index.trim()}` : `Index ${name.trim()} — ${detail!.trim()}`
}

/** The value of an iteration. Lists and objects may also come as JSON text. */
export function coerceForeachValue(value: unknown): unknown {
  if (typeof value !== 'string' || !/^\s*(\{.*\}|\[.*\])\s*$/s.test(value)) return value
  return jsonIn(value, value)
}

/**
 * The value that stands for an iteration: the one that its function was told to show, or else the first list or object.
 * Undefined if there is none.
 */
export function foreachItemValue({ values = {} }: Iteration, loop: string): unknown {
  const keys = Object.keys(values)
  const key =
    keys.find((name) => name.startsWith(loop) && name.includes(EXPOSED)) ??
    keys.find((name) => name.includes(EXPOSED)) ??
    keys.find((name) => typeof (coerceForeachValue(values[name]) ?? '') === 'object')
  return key === undefined ? undefined : coerceForeachValue(values[key])
}

export const foreachScalarPreview = (value: unknown, most = 40): string =>
  excerpt(value === undefined ? '' : String(value), most)

export function foreachValueType(value: unknown): IterationChip['type'] {
  if (value === null || typeof value === 'boolean') return String(value) as 'null' | 'true' | 'false'
  return typeof value === 'number' ? 'number' : 'string'
}

const isPlain = (value: unknown): boolean => value === null || typeof value !== 'object'

function chipOf(key: string, value: unknown): IterationChip {
  if (Array.isArray(value)) return { key, value: excerpt(JSON.stringify(value), 80), type: 'array' }
  return { key, value: foreachScalarPreview(value), type: foreachValueType(value) }
}

/** The first values that an operator would look at: the object's own ones, then those of objects inside it. */
export function foreachSummaryChips(iteration: Iteration, loop: string): IterationChip[] {
  const value = foreachItemValue(iteration, loop)
  if (value === undefined) return []
  if (!isObject(value)) return [chipOf('', value)]
  const members = Object.entries(value).filter(([name]) => !BOOKKEEPING.has(name))
  const own = members.filter(([, member]) => isPlain(member) || Array.isArray(member))
  const inner = members.flatMap(([name, member]) =>
    isObject(member)
      ? Object.entries(member).flatMap(([part, plain]) => (isPlain(plain) ? [[`${name}.${part}`, plain] as const] : []))
      : [],
  )
  return [...own, ...inner].slice(0, MOST_CHIPS).map(([name, member]) => chipOf(name, member))
}

export const foreachOriginal = (iteration: Iteration, loop: string): string =>
  JSON.stringify(foreachItemValue(iteration, loop) ?? iteration.values ?? null, null, 2)

/** A time to stand behind the name of a block's group. */
export function formattedTime(ms = 0): string {
  if (!ms) return ''
  if (ms >= 1000) return ` (${(ms / 1000).toFixed(2)}s)`
  if (ms >= 1) return ` (${Math.round(ms * 100) / 100}ms)`
  return ` (${Math.round(ms * 1000) || '<1'}µs)`
}
