import type { ActionRecord, ActionTypeDefinition, ComponentAttribute, ContentPin } from '../../model/records'
import { MOST_PINS } from '../../model/read-block'
import { isSame } from '../../model/readers'
import { CLEAN_MARKUP, holding, isSince, NAMED_ELEMENTS, renderMarkup, type CoreVersion } from './markup'
import { componentPins } from './pins'

type Block = Partial<ActionRecord>

/** Fields that belong to one component and mean nothing to another. */
const OF_COMPONENT = [
  'attributes',
  'component_name',
  'content_keys',
  'content_pins',
  'custom_out_pins',
  'custom_pins',
  'html',
  'outlet',
  'outlet_fallback',
  'settings',
  'styling',
  'sub_outlets',
  'sub_type',
]
const PLAIN_TYPES = ['array', 'value', 'number', 'date']

/** The attributes or styles that a component has from the start. */
export function getDefaults(definition: ActionTypeDefinition, list: 'attributes' | 'styling'): ComponentAttribute[] {
  return (definition[list] ?? []).flatMap(({ element, key, attribute, value: given, exposed, custom }) => {
    const value = exposed && !given ? '' : given
    if (value === undefined || value === null) return []
    const own = { element, key, exposed: exposed === true, custom: custom === true, ...(attribute && { attribute }) }
    return { ...own, ...holding(value) }
  })
}

/** The block with the component's first settings, and its own if they are for this component or for none yet. */
function basedOn(block: Block, definition: ActionTypeDefinition): Block {
  const isMeant = (field: string) => !block.sub_type || !OF_COMPONENT.includes(field)
  const kept = Object.fromEntries(Object.entries(block).filter(([field]) => isMeant(field)))
  const component_name = definition.name || definition.text
  return {
    attributes: getDefaults(definition, 'attributes'),
    styling: getDefaults(definition, 'styling'),
    ...kept,
    sub_type: definition.type,
    ...(component_name ? { component_name } : {}),
  }
}

function contentPinsOf({ content_pins }: Block, { contents = [] }: ActionTypeDefinition): readonly ContentPin[] {
  if (!content_pins?.length)
    return contents.map(({ content, state, type = '' }) => ({
      type: PLAIN_TYPES.includes(type) ? type : 'uicomponent',
      state,
      content,
    }))
  const isZero = ([field, value]: [string, unknown]) => /^(extended_pins|duplicate_count)$/.test(field) && !value
  return content_pins.map((pin) => Object.fromEntries(Object.entries(pin).filter((entry) => !isZero(entry))))
}

/** Gives older blocks the `content_pins` that their wires need: they were stored with wires and without this list. */
export function withHeldPins<B extends Block>(block: B, definition: ActionTypeDefinition): B {
  if (block.content_pins?.length) return block
  const ids = (block.in_pins ?? []).flatMap(({ in_id }) => in_id ?? [])
  /** The number of pins with this prefix, by the last one that holds something. */
  const count = (prefix: string, first: number) => {
    const numbers = ids.filter((id) => id.startsWith(prefix)).map((id) => Number(id.slice(prefix.length)) + 1 - first)
    return Math.max(0, ...numbers.filter((number) => number <= MOST_PINS))
  }
  const content_pins = contentPinsOf(block, definition).map((pin) => ({
    ...pin,
    extended_pins: count(`${pin.content}_extended_`, 0),
    duplicate_count: count(`${pin.content}_duplicate_`, 1),
  }))
  const holdsMore = content_pins.some((pin) => pin.extended_pins || pin.duplicate_count)
  return holdsMore ? { ...block, content_pins } : block
}

/**
 * Builds a block: its markup, elements, outlets and pins follow from its settings and its component. Building the
 * result again changes nothing, and a block that needs no change is answered itself. Null if the definition has no
 * markup.
 */
export function selectComponentFallback<B extends Block>(
  action: B,
  component: ActionTypeDefinition,
  coreVersion: CoreVersion,
): B | null {
  const sub_type = action.sub_type || action.type
  const isOther = component.type !== 'uistyle_custom' && component.type !== sub_type
  const based: Block = isOther ? basedOn(action, component) : { ...action, sub_type }
  const settings = { ...based, type: based.type || based.sub_type, content_pins: contentPinsOf(based, component) }
  const markup = renderMarkup(settings, component, coreVersion)
  if (!markup) return null

  const built: Record<string, unknown> = {
    ...settings,
    ...componentPins(settings, component, markup),
    html: markup.html,
    content_pins: settings.content_pins.length ? settings.content_pins : based.content_pins,
    sub_outlets: markup.subOutlets.length ? markup.subOutlets : undefined,
    ...(isSince(coreVersion, NAMED_ELEMENTS) && { elements: [...markup.elements.keys()] }),
    ...(isSince(coreVersion, CLEAN_MARKUP) && { outlet_fallback: undefined }),
  }
  const fields = Object.entries(built).flatMap(([field, value]) => {
    if (value === undefined) return []
    const before = action[field]
    return [[field, before === value || isSame(before, value) ? before : value]]
  })
  const isAsBefore = fields.every(([field, value]) => action[field as string] === value)
  return isAsBefore && fields.length === Object.keys(action).length ? action : (Object.fromEntries(fields) as B)
}
