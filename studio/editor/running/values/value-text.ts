import { excerpt } from '#components/format/texts'
import { keptKey } from './run-records'

/** Width of a letter, and of the space around the text, in canvas pixels. */
const LETTER = 7.3
const PADDING = 12
/** The room that a mark takes, in letters. */
const MARKED = { precompiled: 3, fault: 12 }
/** Only this much of a long value is read, since no more can be seen. */
const LOOKED_AT = 200

export interface ValueText {
  readonly text: string
  readonly kind: 'huge' | 'null' | 'true' | 'false' | 'number' | 'object' | 'string'
}

const KEPT: Readonly<Record<string, (type: string) => string>> = {
  array: (type) => `[huge ${type}]`,
  object: (type) => `{huge ${type}}`,
}

const fit = (text: string, most: number): string => (text.length > most ? excerpt(text, most - 1) : text)

/** A value in one line, cut to the given width. */
export function valueText(value: unknown, pinType: string, width: number, mark?: keyof typeof MARKED): ValueText {
  const most = Math.max(1, Math.floor((width - PADDING) / LETTER) - (mark ? MARKED[mark] : 0))
  if (keptKey(value)) return { text: KEPT[pinType]?.(pinType) ?? `huge ${pinType}`, kind: 'huge' }
  if (typeof value === 'string')
    return { text: fit(value.slice(0, LOOKED_AT).replace(/\s+/g, ' '), most), kind: 'string' }
  const text = fit(JSON.stringify(value) ?? '', most)
  if (value === null || typeof value === 'boolean') return { text, kind: String(value) as 'null' | 'true' | 'false' }
  return { text, kind: typeof value === 'number' ? 'number' : 'object' }
}
