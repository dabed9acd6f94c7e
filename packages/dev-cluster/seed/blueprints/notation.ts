// Block types are written one a line, below the name of their group:
//
//   [flow]
//   function_log | log | flow, value -> flow | label=x, choose_scopes | Writes a value to the console.
//
// type | title | in-pins -> out-pins | settings | help. A pin is `id:type`, or one word for both; "!" behind it marks
// it as required, "?" as optional. A setting without a value is true. A line that begins with "+" goes on with the one
// above.

import type { BlockType, Pin } from '../../blueprints/records'

export type Extras = Record<string, Partial<Omit<BlockType, 'in_pins' | 'out_pins'>> & PinExtras>
/** More fields of single pins, by pin id. */
type PinExtras = { pins?: Record<string, object> }

export function typesIn(table: string, extras: Extras = {}): BlockType[] {
  let group = ''
  return table
    .trim()
    .replaceAll('\n+', '')
    .split('\n')
    .flatMap((line) => {
      const heading = /^\[(.+)\]$/.exec(line.trim())
      if (heading) group = heading[1]!
      return heading || !line.trim() ? [] : [typeIn(line, group, extras)]
    })
}

function typeIn(line: string, group: string, extras: Extras): BlockType {
  const [type = '', text = '', pins = '', settings = '', info = ''] = line.split('|').map((cell) => cell.trim())
  const { pins: pinExtras = {}, ...extra } = extras[type] ?? {}
  const [ins = '', outs = ''] = pins.split('->')
  return {
    type,
    group,
    base_group: group.split(':')[0],
    name: text,
    text,
    ...(info && { info }),
    in_pins: pinsIn(ins, pinExtras),
    out_pins: pinsIn(outs, pinExtras),
    ...Object.fromEntries(listIn(settings).map(settingIn)),
    ...extra,
  }
}

export const pinsIn = (text: string, extras: Record<string, object> = {}): Pin[] =>
  listIn(text).map((word) => pinIn(word, extras))

function pinIn(word: string, extras: Record<string, object>): Pin {
  const [, id = '', type = id, mark] = /^([^:?!]+)(?::([^?!]+))?([?!])?$/.exec(word) ?? []
  const label = type === 'flow' && id === 'flow' ? {} : { state: id.replaceAll('_', ' ') }
  const need = mark === '!' ? { required: true } : mark === '?' ? { required: false, optional: true } : {}
  return { id, type, ...label, ...need, ...extras[id] }
}

function settingIn(word: string): [string, string | number | boolean] {
  const [key = '', value] = word.split('=')
  return [key, value === undefined ? true : Number.isNaN(Number(value)) ? value : Number(value)]
}

export const listIn = (text: string): string[] =>
  text
    .split(',')
    .map((word) => word.trim())
    .filter(Boolean)

/** The type with the fields by which the add-block picker searches, worked out from the type itself. */
export function indexed(type: BlockType): BlockType {
  const { in_pins, out_pins, text, group, field_selector_type: side, required_parent_elements = 'none' } = type
  const grows = (key: 'in' | 'out') => side === key || side === 'both' || type[`add_custom_${key}_pins`] === true
  const ins = [...in_pins.map((pin) => pin.type), ...(type.create_more_pins ? [String(type.create_more_pins)] : [])]
  return {
    ...type,
    exact_match: [...new Set([text, `${group} ${text}`].map((words) => words.toLowerCase()))],
    in_pin_types: [...new Set([...ins, ...(grows('in') ? ['any_type'] : [])])],
    out_pin_types: [...new Set([...out_pins.map((pin) => pin.type), ...(grows('out') ? ['any_type'] : [])])],
    first_in_pin_type: in_pins[0]?.type,
    first_out_pin_type: out_pins[0]?.type,
    required_parent_elements,
  }
}
