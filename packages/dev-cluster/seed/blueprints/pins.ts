import type { BlockFields, BlockType, Pin } from '../../blueprints/records'

export type Side = 'in' | 'out'

/** Blocks are stored as somebody wrote them: what is no list of records there holds no pins. */
const recordsIn = <Found>(list: unknown) =>
  Array.isArray(list) ? (list.filter((one) => one && typeof one === 'object') as Found[]) : []

/** The pins that a block has besides those of its type: its own, its fields', its function's, its extra ones. */
export function pinsOf(type: BlockType, block: BlockFields, side: Side): Pin[] {
  const own = (list: string) => recordsIn<Pin>(block[list])
  const pins = side === 'in' ? type.in_pins : type.out_pins
  const more =
    side === 'in'
      ? [...own('custom_pins'), ...extraIn(type, Number(block.extended_pins ?? 0))]
      : [...own('pre_custom_out_pins'), ...own('custom_out_pins'), ...returned(block), ...extraOut(type, block)]
  return [...pins, ...more, ...(type.field_selector_type === side ? fieldPins(block) : [])]
}

const returned = ({ function: called }: BlockFields) =>
  recordsIn<Pin>((called as { function_return_pins?: unknown } | null | undefined)?.function_return_pins)

const fieldPins = ({ bp_fields }: BlockFields): Pin[] =>
  recordsIn<{ field: string; type: string }>(bp_fields).map(({ field, type }) => ({ id: field, type, state: field }))

function extraIn({ in_pins, create_more_pins: more, add_elseif_pins, out_pins }: BlockType, count: number): Pin[] {
  return suffixes(count).flatMap((suffix) => {
    if (more) return [{ id: `${more}_extended_${suffix}`, type: String(more) }]
    const copied = in_pins.slice(add_elseif_pins && out_pins[0]?.type !== 'flow' ? -2 : -1)
    return copied.map((pin) => ({ ...pin, id: `${pin.id}_extended_${suffix}${add_elseif_pins ? `_${pin.type}` : ''}` }))
  })
}

function extraOut({ out_pins, add_elseif_pins }: BlockType, { extended_pins = 0, options }: BlockFields): Pin[] {
  const last = out_pins.at(-1)
  const branches = add_elseif_pins && last?.type === 'flow' ? suffixes(Number(extended_pins)) : []
  return [
    ...(Array.isArray(options) ? options.map(String) : []).map((option) => ({
      id: `flow_${option}`,
      type: 'flow',
      state: option,
    })),
    ...branches.map((suffix) => ({ ...last!, id: `${last!.id}_extended_${suffix}` })),
  ]
}

export const suffixes = (count: number): string[] => Array.from({ length: count }, (_, i) => String(i).padStart(4, '0'))
