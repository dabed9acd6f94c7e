import type { ActionRecord, ActionTypeDefinition, ComponentAttribute, ContentPin, PinDef } from '../../model/records'
import { isCarried } from '../../model/component-blocks'
import { copyName, zpad, type Markup } from './markup'

// Wires and placeholders in the markup refer to these pins by id, so the ids must never change.

/** The pins for the class and the style of an element, if it can have them. */
function lookPins(
  element: string,
  { offered = { class: true, style: true }, label = element === 'main' ? '' : element, ...more }: LookOptions = {},
): PinDef[] {
  const named = (word: string) => (label ? `${word}: ${label}` : word)
  return [
    ...(offered.class ? [{ id: `class-${element}`, state: named('Class'), type: 'uiclass' }] : []),
    ...(offered.style ? [{ id: `style-${element}`, state: named('Style'), type: 'uistyle' }] : []),
  ].map((pin) => ({ ...pin, ...more, optional: true }))
}

interface LookOptions {
  readonly offered?: { readonly class: boolean; readonly style: boolean }
  readonly label?: string
  /** The pin for the content that the element shows. */
  readonly toggle_by?: string | null
}

const optional = { optional: true, required: false }
/** Types of pins for attributes and styles, by the type of their field. All others have the type "value". */
const TYPES = new Map([
  ['checkbox', 'condition'],
  ['number', 'number'],
])

function placeholderPins(html: string): PinDef[] {
  const texts = html.match(/\{\{\s*bp-(?:value|number)-[^}]+\}\}/gi) ?? []
  return texts.flatMap((text) => {
    const id = text.slice(2, -2).trim()
    const [, type, name] = /^bp-(value|number)-(.+)$/s.exec(id) ?? []
    return type && name ? [{ id, state: name.trim(), type, ...optional }] : []
  })
}

function exposedPins(block: Partial<ActionRecord>, definition: ActionTypeDefinition): PinDef[] {
  const typeOf = (list: 'attributes' | 'styling', { key, element, custom }: ComponentAttribute) => {
    const own = !custom && definition[list]?.find((entry) => entry.key === key && entry.element === element)
    return (own && TYPES.get(own.type ?? '')) || 'value'
  }
  return (['attributes', 'styling'] as const).flatMap((list) =>
    (block[list] ?? [])
      .filter(({ exposed }) => exposed)
      .map((entry) => ({
        id: `${list === 'attributes' ? 'at' : 'st'}-${entry.key}-${entry.element}`,
        state: entry.element ? `${entry.element}: ${entry.key}` : `${entry.key}`,
        type: typeOf(list, entry),
      })),
  )
}

function contentPins(block: Partial<ActionRecord>, { elements, shownBy }: Markup, pin: ContentPin): PinDef[] {
  const { content = '', type = 'uicomponent', extended_pins = 0, duplicate_count = 0 } = pin
  const isCustom = Boolean(block.type?.startsWith('component_custom_'))
  const state = pin.state || content
  const element = shownBy.get(content)
  const copies = elements.has(content) ? duplicate_count : 0
  return [
    { id: content, state, type, can_toggle: !isCustom },
    ...(element === undefined
      ? []
      : lookPins(element, { offered: elements.get(element), toggle_by: isCustom ? null : content })),
    ...Array.from({ length: extended_pins }, (_, index) => ({
      id: `${content}_extended_${zpad(index)}`,
      type,
      can_toggle: true,
    })),
    ...Array.from({ length: copies }, (_, index) => {
      const [id, label] = [copyName(content, index + 1), `${state} ${index + 2}`]
      // With older clusters the element isn't known, so its copy has no class and style.
      const look = element === undefined ? [] : lookPins(copyName(element, index + 1), { label, toggle_by: id })
      return [{ id, state: label, type, can_toggle: true }, ...look]
    }).flat(),
  ]
}

const isModal = ({ sub_type = '' }: Partial<ActionRecord>) => /^uicomponent_modal(_default)?$/.test(sub_type)
const takesFields = ({ sub_type = '' }: Partial<ActionRecord>) => /^component_input_(array|fields)$/.test(sub_type)

/** The pins of a component block besides those of its type. */
export function componentPins(block: Partial<ActionRecord>, definition: ActionTypeDefinition, markup: Markup) {
  const { type, bp_fields = [], content_pins = [] } = block
  const exposed = exposedPins(block, definition)
  if (isModal(block)) return { custom_pins: exposed, custom_out_pins: [] }

  const free = type === 'uistyle_custom' ? [] : markup.free
  const isRow = type === 'uicomponent_rowrender_return'
  const pins: PinDef[] = [
    ...markup.events.map(({ kind, name, isMain }) => ({
      id: `${isMain ? '' : 'event-'}${kind}-${name}`,
      state: name,
      type: kind,
      ...optional,
    })),
    ...placeholderPins(markup.html),
    ...(block.custom_pins ?? []).filter(isCarried),
    ...free.flatMap((element) => lookPins(element, { offered: markup.elements.get(element) })),
    ...(isRow
      ? [
          ...lookPins('main'),
          ...bp_fields.map(({ field }) => ({ id: field, state: field, type: 'uicomponent', can_toggle: false })),
        ]
      : content_pins.flatMap((pin) => contentPins(block, markup, pin))),
    ...(takesFields(block)
      ? bp_fields.map(({ field }) => ({ id: `co-${field}`, state: field, type: 'fieldvalidation', ...optional }))
      : []),
    ...exposed,
  ]
  const lists = isRow ? [] : content_pins.filter((pin) => pin.type === 'array')
  // Each pin once, since an element that appears twice in the markup has its marks twice.
  const ids = new Set<string>()
  return {
    custom_pins: pins.filter(({ id }) => ids.size < ids.add(id).size),
    custom_out_pins: lists.map(({ content }) => ({
      id: `foreach-${content}`,
      state: `Foreach: ${content}`,
      type: 'execute_function',
      custom_function_required_pins: [{ type: 'object', state: 'object', id: 'value' }],
    })),
  }
}
