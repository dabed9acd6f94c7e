import type { ActionRecord, ActionTypeDefinition, Side } from './records'

/** The field in which the value of a value block is typed. */
export interface ValueBox {
  readonly kind: 'text' | 'number' | 'date'
  readonly field: 'value' | 'default_value'
  /** The column that the field fills, beside the pins of the other side. */
  readonly at: Side | 'below'
  readonly width: number
  readonly height: number
}

const NUMBERS = ['number_default', 'float_default']
const TEXTS = ['value_default', 'value_default_dynamic', 'value_default_icon']
const LINE = 27

/** The value box of a block. `pins`: how many there are on each side. */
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

/** Whether a text is shown on one line. Anything longer than a word is broken into lines in a wide box. */
export const isOneLine = (text: string): boolean => text.length < 35 && !/\s/.test(text)

/** Whether a number can contain the typed characters. Pasted text isn't checked. */
export const isNumber = (typed: string): boolean => /^[\d.,-]*$/.test(typed)

/** The characters of a text that a number can contain. Wide digits of input methods become usual ones. */
export const numberIn = (written: string): string => written.normalize('NFKC').replace(/[^\d.,-]/g, '')
