import { Braces, Brackets, Calendar, CircleSmall, File, Hash, MapPin, TextCursorInput, ToggleRight } from '@lucide/vue'
import type { Component } from 'vue'
import { type TypeColors } from '#core/blueprints/block-colors'
import { pinColor } from '../../model/colors'
import type { ActionTypeDefinition } from '../../model/records'
import type { Pick } from '../choice/pick'

/** The types of data that fields and pins have. */
const TYPES: Readonly<Record<string, { readonly label: string; readonly icon?: Component }>> = {
  value: { label: 'Value', icon: TextCursorInput },
  number: { label: 'Number', icon: Hash },
  float: { label: 'Float', icon: Hash },
  condition: { label: 'Condition', icon: ToggleRight },
  array: { label: 'Array', icon: Brackets },
  object: { label: 'Object', icon: Braces },
  date: { label: 'Date', icon: Calendar },
  file: { label: 'File', icon: File },
  geo_point: { label: 'Lat/Long', icon: MapPin },
  fielddefinitions: { label: 'Field' },
  uiclass: { label: 'Class' },
  uistyle: { label: 'Style' },
}

export const FIELD_TYPES = ['value', 'number', 'float', 'condition', 'array', 'object', 'date', 'file', 'geo_point']
export const PIN_TYPES = FIELD_TYPES.filter((type) => type !== 'float')

const known = (type: string) => (Object.hasOwn(TYPES, type) ? TYPES[type] : undefined)

/** The icon and colour of a type's rows. */
export const lookOf = (type: string, colors: TypeColors) => ({
  icon: known(type)?.icon ?? CircleSmall,
  color: pinColor(type, colors),
})

/** The types to choose from: those that the block's type names, or else the usual ones. */
export const offeredTypes = (
  { available_types: own }: ActionTypeDefinition = {},
  usual: readonly string[],
): readonly string[] => (own?.length ? [...new Set(own)] : usual)

export interface TypeContext {
  readonly colors: TypeColors
  readonly chosen?: string
  /** Labels that differ from the usual ones, by type. */
  readonly labels?: Readonly<Record<string, string>>
  /** Explains what choosing a type does. Without it a row shows the type's own name beside its label. */
  describe?(type: string): string
}

export function typePicks(
  types: readonly string[],
  text: string,
  { colors, chosen, labels, describe }: TypeContext,
  choose: (type: string) => unknown,
): Pick[] {
  const typed = text.trim().toLowerCase()
  return types.flatMap((type): Pick | [] => {
    const name = labels?.[type] ?? known(type)?.label ?? type
    if (!`${type} ${name}`.toLowerCase().includes(typed)) return []
    const words = describe ? { text: describe(type) } : { note: type }
    return { key: type, ...lookOf(type, colors), name, ...words, isChosen: type === chosen, choose: () => choose(type) }
  })
}
