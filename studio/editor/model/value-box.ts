import type { ActionRecord, ActionTypeDefinition, Side } from './records'

/** Where a block that stands for a value has it typed in. */
export interface ValueBox {
  readonly kind: 'text' | 'number' | 'date'
  readonly field: 'value' | 'default_value'
  /** The column that it fills, beside the pins of the other one. */
  readonly at: Side | 'below'
  readonly width: number
  readonly height: number
}

const NUMBERS = ['number_default', 'float_default']
const TEXTS = ['value_default', 'value_default_dynamic', 'value_default_icon']
const LINE = 27

/** `pins`: how many stand on each side. */
export function valueBox(
  block: ActionRecord,
  definition: ActionTypeDefinition,
  pins: Record<Side, number>,
): ValueBox | null {
  const { type } = block
  const isClass = Boolean(definition.requires_class) && type !== 'uiclass_fontawesome'
  if (!type.startsWith('value_default') && !NUMBERS.includes(type) && type !== 'date_default' && !isClass) return null
  const side = type.includes('_define_reference') ? 'out' : 'in'
  const at = type === 'value_default_dynamic' || pins[side] ? 'below' : side
  if (isClass || TEXTS.includes(type) || /_(define|use)_reference/.test(type))
    return {
      kind: 'text',
      field: 'value',
      at,
      width: Math.max(190, block.width || 200),
      height: Math.max(LINE, block.height || 0),
    }
  const kind = NUMBERS.includes(type) ? 'number' : 'date'
  return { kind, field: 'default_value', at, width: kind === 'number' ? 148 : 176, height: LINE }
}

/** A word stays on one line; anything longer is broken in a wide box. */
export const isOneLine = (text: string): boolean => text.length < 35 && !/\s/.test(text)

/** Keys that a number has no use for. Whatever is pasted is taken as it is. */
export const isNumber = (typed: string): boolean => /^[\d.,-]*$/.test(typed)

/** What an input method has written, as a number takes it. */
export const numberIn = (written: string): string => written.normalize('NFKC').replace(/[^\d.,-]/g, '')
