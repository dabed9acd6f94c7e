// Blocks that stand for a piece of a page have pins of their own. The studio works them out from the component's markup
// and from what the block shows; the seed has them as they come out there, so that each wire finds its pin.

import type { BlockFields, BlockType, Pin } from '../../blueprints/records'
import { suffixes } from './pins'

interface Content {
  content: string
  state: string
  type: string
  element: string
}
interface Entry {
  element: string
  key: string
  type: string
  value?: unknown
}

const PLAIN = ['array', 'value', 'number', 'date']
const EVENTS = ['clickevent', 'inputevent', 'generalevent']
const ROW = 'uicomponent_rowrender_return'

export const isComponent = (type: string): boolean => type.startsWith('component_') || type === ROW

const markIn = (tag: string, mark: string) => new RegExp(` bp-${mark}="([^"]+)"`).exec(tag)?.[1]

const lookPins = (element: string, more: object = {}): Pin[] => {
  const behind = element === 'main' ? '' : `: ${element}`
  return [
    { id: `class-${element}`, state: `Class${behind}`, type: 'uiclass', ...more, optional: true },
    { id: `style-${element}`, state: `Style${behind}`, type: 'uistyle', ...more, optional: true },
  ]
}

const defaults = (entries: unknown) =>
  ((entries ?? []) as Entry[])
    .filter(({ value }) => value !== undefined)
    .map(({ element, key, value }) => ({
      element,
      key,
      exposed: false,
      custom: false,
      ...(typeof value === 'string' ? { type: 'value', value } : { type: 'stringified', value: JSON.stringify(value) }),
    }))

/** The fields that a new block has of its component, and the pins for what is wired to it. */
export function componentFields(
  types: ReadonlyMap<string, BlockType>,
  block: BlockFields,
  wired: readonly string[],
): BlockFields {
  // A row is drawn with a component of its own.
  const component = types.get(block.type === ROW ? 'component_table_row' : block.type!)!
  const { contents = [], html = '' } = component as BlockType & { contents?: Content[]; html?: string }
  const isCustom = block.type!.startsWith('component_custom_')
  const isSparing = /^component_(custom|translate)_/.test(block.type!)
  const tags = html.match(/<\w[^>]*>/g) ?? []
  const looks = (name: string, more?: object) => {
    const tag = tags.find((one) => markIn(one, 'element') === name) ?? ''
    const isOffered = ({ id }: Pin) => !isSparing || wired.includes(id) || markIn(tag, `expose-${id.split('-')[0]}`)
    return lookPins(name, more).filter(isOffered)
  }

  const content_pins = contents.map(({ content, state, type }) => {
    const extended_pins = wired.filter((id) => id.startsWith(`${content}_extended_`)).length
    return {
      type: PLAIN.includes(type) ? type : 'uicomponent',
      state,
      content,
      ...(extended_pins && { extended_pins }),
    }
  })
  const optional = { optional: true, required: false }
  const events = EVENTS.flatMap((type) =>
    tags.flatMap((tag) => {
      const state = markIn(tag, type)
      const prefix = markIn(tag, 'element') === 'main' ? '' : 'event-'
      return state ? [{ id: `${prefix}${type}-${state}`, state, type, ...optional }] : []
    }),
  )
  const places = [...html.matchAll(/\{\{ (bp-(value|number)-(\w+)) \}\}/g)].map(([, id = '', type = '', state]) => ({
    id,
    state,
    type,
    ...optional,
  }))
  const free = tags
    .flatMap((tag) => markIn(tag, 'element') ?? [])
    .filter((name) => !contents.some((one) => one.element === name))
  const fields = ((block.bp_fields ?? []) as { field: string }[]).map(({ field }) => field)
  const shown: Pin[] =
    block.type === ROW
      ? fields.map((id) => ({ id, state: id, type: 'uicomponent', can_toggle: false }))
      : content_pins.flatMap(({ content, state, type, extended_pins = 0 }, i) => [
          { id: content, state, type, can_toggle: !isCustom },
          ...looks(contents[i]!.element, { toggle_by: isCustom ? null : content }),
          ...suffixes(extended_pins).map((suffix) => ({ id: `${content}_extended_${suffix}`, type, can_toggle: true })),
        ])
  const checks = /^component_input_(array|fields)$/.test(component.type)
    ? fields.map((state) => ({ id: `co-${state}`, state, type: 'fieldvalidation', ...optional }))
    : []
  return {
    sub_type: component.type,
    component_name: component.name,
    attributes: defaults(component.attributes),
    styling: defaults(component.styling),
    ...(content_pins.length > 0 && { content_pins }),
    custom_pins: [...events, ...places, ...free.flatMap((name) => looks(name)), ...shown, ...checks],
    custom_out_pins: content_pins
      .filter(({ type }) => type === 'array')
      .map(({ content }) => ({
        id: `foreach-${content}`,
        state: `Foreach: ${content}`,
        type: 'execute_function',
        custom_function_required_pins: [{ type: 'object', state: 'object', id: 'value' }],
      })),
  }
}
