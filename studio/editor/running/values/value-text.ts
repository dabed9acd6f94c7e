import { cut } from '../iterations/iteration-texts'
import { keptKey } from './run-records'

/** What fits beside a pin, and what a mark before it takes. */
const LETTERS = 21
const MARKED = { precompiled: 3, fault: 12 }
/** No more of a long value is looked at than can be seen. */
const LOOKED_AT = 200

export interface ValueText {
  readonly text: string
  readonly kind: 'huge' | 'null' | 'true' | 'false' | 'number' | 'object' | 'string'
}

const KEPT: Readonly<Record<string, (type: string) => string>> = {
  array: (type) => `[huge ${type}]`,
  object: (type) => `{huge ${type}}`,
}

/** A value in one short line. */
export function valueText(value: unknown, pinType: string, mark?: keyof typeof MARKED): ValueText {
  const most = LETTERS - (mark ? MARKED[mark] : 0)
  if (keptKey(value)) return { text: KEPT[pinType]?.(pinType) ?? `huge ${pinType}`, kind: 'huge' }
  if (typeof value === 'string')
    return { text: cut(value.slice(0, LOOKED_AT).replace(/\s+/g, ' '), most), kind: 'string' }
  const text = cut(JSON.stringify(value) ?? '', most)
  if (value === null || typeof value === 'boolean') return { text, kind: text as 'null' | 'true' | 'false' }
  return { text, kind: typeof value === 'number' ? 'number' : 'object' }
}
