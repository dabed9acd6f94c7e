import { recordsIn } from '#libs/values'
import { isSame } from './readers'
import type { ActionRecord } from './records'

// A component block stands for a piece of a page. It holds settings, and results that follow from them and from the
// component's definition: markup, names of elements and outlets, and its own pins. The results are worked out again
// whenever a setting changes. So edits are compared, joined and undone by the settings alone.

type Block = Partial<ActionRecord>

const MODALS = ['uicomponent_modal', 'uicomponent_modal_default']
const FILTERS = ['datatablefilter_searchbar', 'datatablefilter_select']
const OTHERS = ['uicomponent_rowrender_return', 'uicomponent_export_return', 'uistyle_custom', ...FILTERS]

const isModal = ({ type = '' }: Block) => MODALS.includes(type)

/** Whether the block has such results. A modal has them only once somebody has given it attributes or styles. */
export function isBuilt(block: Block): boolean {
  const { type = '', html } = block
  return isModal(block) ? html !== undefined : type.startsWith('component_') || OTHERS.includes(type)
}

/** The type of the component from which the block is built. */
export function componentOf({ type = '', sub_type }: Block): string {
  if (type === 'uicomponent_rowrender_return') return 'component_table_row'
  return FILTERS.includes(type) ? type.replace('datatablefilter', 'component') : sub_type || type
}

/** All types that must be known to show and edit the block. */
export const typesOf = (block: Block & { readonly type: string }): string[] =>
  isBuilt(block) ? [...new Set([block.type, componentOf(block)])] : [block.type]

const RESULTS = ['html', 'elements', 'sub_outlets', 'outlet_fallback', 'custom_pins', 'custom_out_pins'] as const
const SETTINGS = [
  'type',
  'sub_type',
  'attributes',
  'styling',
  'content_pins',
  'in_pins',
  'outlet',
  'bp_fields',
] as const

/** Whether the results have to be worked out again: a setting or a result differs from `before`. */
export function isToBuild(block: ActionRecord, before?: ActionRecord): boolean {
  const isOther = (field: string) => before?.[field] !== block[field]
  if (isModal(block) && before) return ['attributes', 'styling'].some(isOther)
  return isBuilt(block) && (!before || [...SETTINGS, ...RESULTS].some(isOther))
}

/** Whether a pin comes from a translated text. It is a setting, unlike the block's other own pins. */
export const isCarried = ({ id }: { readonly id?: unknown }): boolean => String(id).startsWith('template-')

/** The block without its results. */
export function settingsOf<B extends Block>(block: B): B {
  if (!isBuilt(block)) return block
  const settings: Record<string, unknown> = { ...block }
  for (const field of RESULTS) delete settings[field]
  const carried = recordsIn(block.custom_pins).filter(isCarried)
  if (carried.length) settings.custom_pins = carried
  return settings as B
}

/** The settings of `block` with the results of `built`, until they are worked out again. */
export function withResultsOf(built: ActionRecord, block: ActionRecord): ActionRecord {
  if (!isBuilt(built)) return settingsOf(block)
  const settings = settingsOf(block)
  const results = RESULTS.flatMap((field) => (built[field] === undefined ? [] : [[field, built[field]]]))
  const joined = { ...settings, ...Object.fromEntries(results) } as ActionRecord
  if (isSame(settings.custom_pins, settingsOf(built).custom_pins)) return joined
  const pins = (built.custom_pins ?? []).filter((pin) => !isCarried(pin))
  return { ...joined, custom_pins: [...(settings.custom_pins ?? []), ...pins] }
}
