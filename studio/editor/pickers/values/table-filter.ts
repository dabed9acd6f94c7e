import type { ActionRecord, PinDef } from '../../model/records'
import type { Fields } from '../block-change'

interface Operator {
  readonly label: string
  /** Ids and labels of the pins that bring the values to compare with. */
  readonly pins: Readonly<Record<string, string>>
}

export const OPERATORS: Readonly<Record<string, Operator>> = {
  equal: { label: 'Equal', pins: { equal: '===' } },
  notequal: { label: 'Not equal', pins: { notequal: '!==' } },
  exists: { label: 'Exists', pins: {} },
  notexists: { label: 'Does not exist', pins: {} },
  gte: { label: 'Greater than equal', pins: { gte: '>=' } },
  gt: { label: 'Greater than', pins: { gt: '>' } },
  lte: { label: 'Less than equal', pins: { lte: '<=' } },
  lt: { label: 'Less than', pins: { lt: '<' } },
  between: { label: 'In between', pins: { gte: '>=', lte: '<=' } },
}

const COMPARED = ['number', 'date', 'condition']

/** The fields of a filter block with this operator, or without one. */
export function filterFields({ bp_fields }: ActionRecord, operator: string | undefined): Fields {
  const { type = '' } = bp_fields?.[0] ?? {}
  const pins = Object.entries(OPERATORS[operator ?? '']?.pins ?? {})
  const custom_pins = pins.map(([id, state]): PinDef => ({
    optional: true,
    id,
    state,
    type: COMPARED.includes(type) ? type : 'value',
  }))
  return { value: operator, custom_pins }
}
