import { isSame } from './readers'
import type { ActionRecord, PinDef } from './records'

// A block that stands for a piece of a page holds settings, and what follows from them and from the definition of its
// component: markup, names of elements and outlets, and its own pins. `components/` works that out again whenever a
// setting changes. So edits are compared, joined and undone by the settings alone.

type Block = Partial<ActionRecord>

const MODALS = ['uicomponent_modal', 'uicomponent_modal_default']
const FILTERS = ['datatablefilter_searchbar', 'datatablefilter_select']
const OTHERS = ['uicomponent_rowrender_return', 'uicomponent_export_return', 'uistyle_custom', ...FILTERS]

const isModal = ({ type = '' }: Block) => MODALS.includes(type)

/** A modal is built only once somebody has given it attributes or styles. */
export function isBuilt(block: Block): boolean {
  const { type = '', html } = block
  return isModal(block) ? html !== undefined : type.startsWith('component_') || OTHERS.includes(type)
}

/** The type whose definition says what the block is built of. */
export function componentOf({ type = '', sub_type }: Block): string {
  if (type === 'uicomponent_rowrender_return') return 'component_table_row'
  return FILTERS.includes(type) ? type.replace('datatablefilter', 'component') : sub_type || type
}

/** All types that must be known to show the block and to edit it. */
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

/** Whether something that the results follow from is another than `before`, or the results themselves are. */
export function isToBuild(block: ActionRecord, before?: ActionRecord): boolean {
  const isOther = (field: string) => before?.[field] !== block[field]
  if (isModal(block) && before) return ['attributes', 'styling'].some(isOther)
  return isBuilt(block) && (!before || [...SETTINGS, ...RESULTS].some(isOther))
}

/** A pin that a translated text brings along. It is a setting, unlike the block's other own pins. */
export const isCarried = ({ id }: PinDef): boolean => String(id).startsWith('template-')

/** The block without what follows from its settings. */
export function settingsOf<B extends Block>(block: B): B {
  if (!isBuilt(block)) return block
  const settings: Record<string, unknown> = { ...block }
  for (const field of RESULTS) delete settings[field]
  const carried = block.custom_pins?.filter(isCarried)
  if (carried?.length) settings.custom_pins = carried
  return settings as B
}

/** The settings of one copy with the results of another, until they are built again. */
export function withResultsOf(built: ActionRecord, block: ActionRecord): ActionRecord {
  if (!isBuilt(built)) return settingsOf(block)
  const settings = settingsOf(block)
  const results = RESULTS.flatMap((field) => (built[field] === undefined ? [] : [[field, built[field]]]))
  const joined = { ...settings, ...Object.fromEntries(results) } as ActionRecord
  if (isSame(settings.custom_pins, settingsOf(built).custom_pins)) return joined
  const pins = (built.custom_pins ?? []).filter((pin) => !isCarried(pin))
  return { ...joined, custom_pins: [...(settings.custom_pins ?? []), ...pins] }
}
