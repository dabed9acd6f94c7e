import type { BlockFields, BlockType, Pin } from '../../blueprints/records'

export type Side = 'in' | 'out'

/** The pins that a block has besides those of its type: its own, its fields', its function's, its extra ones. */
export function pinsOf(type: BlockType, block: BlockFields, side: Side): Pin[] {
  const own = (list: string) => (block[list] as Pin[] | undefined) ?? []
  const pins = side === 'in' ? type.in_pins : type.out_pins
  const more =
    side === 'in'
      ? [...own('custom_pins'), ...extraIn(type, Number(block.extended_pins ?? 0))]
      : [...own('pre_custom_out_pins'), ...own('custom_out_pins'), ...returned(block), ...extraOut(type, block)]
  return [...pins, ...more, ...(type.field_selector_type === side ? fieldPins(block) : [])]
}

const returned = ({ function: called }: BlockFields) =>
  (called as { function_return_pins?: Pin[] } | undefined)?.function_return_pins ?? []

const fieldPins = ({ bp_fields = [] }: BlockFields): Pin[] =>
  (bp_fields as { field: string; type: string }[]).map(({ field, type }) => ({ id: field, type, state: field }))

function extraIn({ in_pins, create_more_pins: more, add_elseif_pins, out_pins }: BlockType, count: number): Pin[] {
  return suffixes(count).flatMap((suffix) => {
    if (more) return [{ id: `${more}_extended_${suffix}`, type: String(more) }]
    const copied = in_pins.slice(add_elseif_pins && out_pins[0]?.type !== 'flow' ? -2 : -1)
    return copied.map((pin) => ({ ...pin, id: `${pin.id}_extended_${suffix}${add_elseif_pins ? `_${pin.type}` : ''}` }))
  })
}

function extraOut({ out_pins, add_elseif_pins }: BlockType, { extended_pins = 0, options = [] }: BlockFields): Pin[] {
  const last = out_pins.at(-1)
  const branches = add_elseif_pins && last?.type === 'flow' ? suffixes(Number(extended_pins)) : []
  return [
    ...(options as string[]).map((option) => ({ id: `flow_${option}`, type: 'flow', state: option })),
    ...branches.map((suffix) => ({ ...last!, id: `${last!.id}_extended_${suffix}` })),
  ]
}

export const suffixes = (count: number): string[] => Array.from({ length: count }, (_, i) => String(i).padStart(4, '0'))
