// Blueprints are written as lists of steps, each naming the earlier steps that feed it:
//
//   ['body', 'httpconnection_get_body', { connection: 'request' }],
//   ['fields', 'object_field_getter_multiple', { object: 'body' }, { fields: 'number, total' }],
//   ['enough', 'condition_higher', { first: 'fields.total', second: 25 }],
//
// "step.pin" names an out-pin, "step" alone the first one of the right type. Numbers are constants, as is "=text".

import type { BlockFields, BlockType, Pin, PinEntry } from '../../blueprints/records'
import { snappedUp } from '../../layout/boxes'
import type { Random } from '../../store/random'
import { componentFields, isComponent } from './components'
import { inColumns, inRows, type Node, type Placed } from './layout'
import { listIn, pinsIn } from './notation'
import { pinsOf } from './pins'

export type Step = [name: string, type: string, wires?: Record<string, string | number>, settings?: Settings]

export interface Settings {
  /** The pins that a function takes, or that a return hands back, as in the notation of block types. */
  pins?: string
  /** What a function gets from the block that runs it, such as the entry of a loop. */
  context?: string
  /** Names of fields of the cluster; a list is the block's own values. */
  fields?: string | string[]
  /** The name of a function to call; a list fills the slots of a block that calls several. */
  function?: string | string[]
  /** The address of a page or endpoint to lead to, the name of a modal to open. */
  page?: string
  api?: string
  modal?: string
  [setting: string]: unknown
}

export interface Part {
  /** The title of a frame around it. */
  frame?: string
  steps?: readonly Step[]
  parts?: readonly Part[]
  /** It stands before the parts whose functions it calls. */
  isFirst?: boolean
  /** How many of its parts stand side by side. */
  across?: number
  /** How much further away than usual the next row stands, or how much nearer if negative. */
  below?: number
}

export interface FieldRef {
  field: string
  type: string
  guid: string
}

export interface FunctionRef {
  _meta: { guid: string; entity: number }
  event: string
  is_public: boolean
  blueprint_guid: string
  blueprint_title: string
  custom_out_pins: Pin[]
  function_return_pins: Pin[]
}

/** A page, an endpoint or a modal, to which other blocks lead. */
export interface Target {
  guid: string
  event: string
  blueprint_guid: string
  blueprint_title: string
}

/** What the blocks of all blueprints refer to. */
export interface Library {
  types: ReadonlyMap<string, BlockType>
  fields: ReadonlyMap<string, FieldRef>
  /** By the names under which steps call them. */
  functions: ReadonlyMap<string, FunctionRef>
  targets: ReadonlyMap<string, Target>
}

export interface Made {
  /** By guid. */
  blocks: Map<string, BlockFields>
  functions: Map<string, FunctionRef>
  targets: Map<string, Target>
}

export interface Home {
  guid: string
  title: string
  namespace?: string
  active: boolean
}

interface Member extends Node {
  guid: string
  type: BlockType
  block: BlockFields
}

const CENTRE = 50_000
/** Space within a frame. One around other frames needs more at its top, for their names from afar. */
const FRAME = { top: 128, topOfFrames: 320, side: 64 }
const WIDTH = 288

export function blueprintOf(plan: Part, home: Home, library: Library, random: Random): Made {
  const made: Made['blocks'] = new Map()
  const functions: Made['functions'] = new Map()
  const targets: Made['targets'] = new Map()
  const known = new Map<string, Member>()

  function draw(part: Part): Placed<string> {
    const local = new Map<string, Member>()
    const named = (name: string) => local.get(name) ?? known.get(name)
    for (const step of part.steps ?? []) {
      const member = memberOf(step, named)
      local.set(step[0], member)
      if (!known.has(step[0])) known.set(step[0], member)
      made.set(member.guid, member.block)
      offerTarget(member)
    }
    const members = [...local.values()]
    offerFunctions(members)
    const drawn = (part.parts ?? []).map((one) => ({ ...one, placed: draw(one) }))
    const inner = drawn.toSorted((a, b) => Number(b.isFirst ?? 0) - Number(a.isFirst ?? 0)).map(({ placed }) => placed)
    const own = members.length > 0 ? [byGuid(inColumns(members))] : []
    const all = inRows([...own, ...inner], part.across ?? 1)
    all.height += part.below ?? 0
    if (part.frame === undefined) return all
    return framed(part.frame, all, drawn.some(({ frame }) => frame) ? FRAME.topOfFrames : FRAME.top)
  }

  function memberOf([name, typeName, wires = {}, settings = {}]: Step, named: (name: string) => Member | undefined) {
    const type = library.types.get(typeName)
    if (!type) throw new Error(`${home.title}: "${name}" has the unknown type ${typeName}`)
    const empty = { type: typeName, active: home.active, in_pins: [], out_pins: [] }
    const block: BlockFields = { ...empty, ...settingsOf(type, settings) }
    const extra = Object.keys(wires).filter((id) => id.includes('_extended_')).length
    if (isComponent(typeName)) Object.assign(block, componentFields(library.types, block, Object.keys(wires)))
    // Each further case of a value has two pins: when, and what.
    else if (extra > 0) block.extended_pins = typeName === 'value_elseif' ? extra / 2 : extra
    const guid = random.guid()
    const sources: Member[] = []
    for (const [in_id, from] of Object.entries(wires)) {
      const target = pinsOf(type, block, 'in').find((pin) => pin.id === in_id)
      if (!target) throw new Error(`${home.title}: "${name}" has no in-pin ${in_id}`)
      if (typeof from === 'number' || from.startsWith('=')) {
        block.in_pins!.push({ in_id, value: typeof from === 'number' ? from : from.slice(1) })
        continue
      }
      const [source = '', out = ''] = from.split(/\.(.*)/s)
      const other = named(source)
      const pins = other ? pinsOf(other.type, other.block, 'out') : []
      const pin = out
        ? pins.find(({ id }) => id === out)
        : (pins.find((one) => one.type === target.type) ?? pins.find((one) => one.type !== 'flow'))
      if (!other || !pin) throw new Error(`${home.title}: "${name}" finds no ${from} for ${in_id}`)
      const wire: PinEntry = { type: pin.type, out_id: pin.id, in_id }
      block.in_pins!.push({ action_guid: other.guid, ...wire })
      other.block.out_pins!.push({ action_guid: guid, ...wire })
      sources.push(other)
    }
    const height = heightOf(type, block)
    const width = widthOf(block)
    Object.assign(block, { placeholder_width: Math.min(width, WIDTH), placeholder_height: height })
    const runs = [...type.in_pins, ...type.out_pins].some((pin) => pin.type === 'flow')
    return { guid, type, block, runs, sources, width, height }
  }

  function settingsOf(type: BlockType, settings: Settings): BlockFields {
    const { pins, context, fields, function: called, page, api, modal, ...block } = settings
    if (pins) block[type.add_custom_out_pins ? 'custom_out_pins' : 'custom_pins'] = pinsIn(pins)
    if (context) block.pre_custom_out_pins = pinsIn(context)
    if (Array.isArray(fields)) block.fields = fields
    else if (fields) {
      const bp_fields = listIn(fields).map((field) => {
        const ref = library.fields.get(field)
        if (!ref) throw new Error(`${home.title}: unknown field ${field}`)
        return ref
      })
      const [one] = bp_fields
      Object.assign(block, { bp_fields })
      if (!type.field_allow_multiple) {
        Object.assign(block, { bp_field: one!.field, bp_field_type: one!.type, bp_field_guid: one!.guid })
      }
    }
    if (typeof called === 'string') {
      const ref = functionNamed(called)
      Object.assign(block, { function: ref, custom_pins: ref.custom_out_pins })
    } else if (called) {
      const selected_functions = called.map(functionNamed)
      const custom_pins = selected_functions.flatMap(({ custom_out_pins }, i) =>
        custom_out_pins.map((pin) => ({ ...pin, id: `f${i + 1}_${pin.id}` })),
      )
      Object.assign(block, { selected_functions, custom_pins })
    }
    if (page) block.page = addressOf(page)
    if (api) block.api = addressOf(api)
    if (modal) {
      const { guid, ...ref } = targetNamed(modal)
      block.modal = { ...ref, _meta: { guid, entity: 1 } }
    }
    if (type.add_custom_out_pins && home.namespace) {
      Object.assign(block, { original_event: block.event, event: `${home.namespace}.${block.event}` })
    }
    return block
  }

  // This blueprint's own functions and targets go before those of others.
  const functionNamed = (name: string) => functions.get(name) ?? library.functions.get(name) ?? unknown(name)
  const targetNamed = (name: string) => targets.get(name) ?? library.targets.get(name) ?? unknown(name)

  function addressOf(name: string) {
    const { guid: action_guid, event, blueprint_guid } = targetNamed(name)
    return { action_guid, event, blueprint_guid }
  }

  function unknown(name: string): never {
    throw new Error(`${home.title}: nothing is named ${name}`)
  }

  function offerTarget({ guid, type: { type }, block: { event } }: Member): void {
    if (!event || !/^on_startup_register_uri_|_page$|^state_flow_modal$/.test(type)) return
    const where = { blueprint_guid: home.guid, blueprint_title: home.title }
    targets.set(String(event), { guid, event: String(event), ...where })
  }

  /** A function gives what its returns, which stand in the same part, hand back. */
  function offerFunctions(members: readonly Member[]): void {
    const start = members.find(({ type }) => type.add_custom_out_pins)
    if (!start) return
    const returns = members.filter(({ type }) => type.type === 'function_return')
    const pins = returns.flatMap(({ block }) => (block.custom_pins as Pin[] | undefined) ?? [])
    const function_return_pins = [...new Map(pins.map((pin) => [pin.id, pin])).values()]
    const { event, original_event = event, is_public = false, custom_out_pins = [] } = start.block
    Object.assign(start.block, { function_return_pins, function_return_guids: returns.map(({ guid }) => guid) })
    functions.set(String(original_event), {
      _meta: { guid: start.guid, entity: 1 },
      event: String(event),
      is_public: is_public === true,
      blueprint_guid: home.guid,
      blueprint_title: home.title,
      custom_out_pins: custom_out_pins as Pin[],
      function_return_pins,
    })
  }

  function framed(name: string, inner: Placed<string>, above: number): Placed<string> {
    const width = snappedUp(inner.width + 2 * FRAME.side)
    const height = snappedUp(inner.height + above + FRAME.side)
    const guid = random.guid()
    made.set(guid, { type: 'group', name, active: home.active, in_pins: [], out_pins: [], width, height })
    const places: Placed<string>['places'] = new Map([[guid, [0, 0]]])
    for (const [key, [top, left]] of inner.places) places.set(key, [top + above, left + FRAME.side])
    return { width, height, places }
  }

  const { places, width, height } = draw(plan)
  const [top, left] = [CENTRE - height / 2, CENTRE - width / 2].map((start) => snappedUp(start)) as [number, number]
  for (const [guid, place] of places) made.get(guid)!.position = [top + place[0], left + place[1]]
  return { blocks: made, functions, targets }
}

const byGuid = ({ places, ...size }: Placed<Node>): Placed<string> => ({
  ...size,
  places: new Map([...places].map(([node, place]) => [(node as Member).guid, place])),
})

/** The room that a block takes. A note has as much as its text needs when the whole blueprint is in view. */
function widthOf({ type = '', value }: BlockFields): number {
  if (type === 'comment_warning_icon') return 50
  return type.startsWith('comment_') ? Math.max(WIDTH, 32 * String(value ?? '').length) : WIDTH
}

const BUTTONS = [
  'choose_function',
  'choose_functions_max',
  'choose_state_function',
  'choose_modal',
  'choose_scopes',
  'choose_system_setting',
  'requires_translation',
  'requires_outlet',
  'requires_class',
  'custom_values',
  'require_storage_selector',
  'require_device_selector',
  'require_redis_key_selector',
  'require_page_selector',
  'require_api_selector',
  'require_custom_component_selector',
  'field_selector',
  'scope_selector',
  'type_selector',
  'validation_selector',
  'variable_selector',
]

/** Buttons that all blocks of a group have. */
const GROUP_BUTTONS: Record<string, number> = { api: 5, page: 3 }

/** Settings of types whose blocks have a row of buttons below their pins. */
const GROWING = ['create_more_pins', 'add_elseif_pins', 'add_switch_pins', 'add_custom_in_pins', 'add_custom_out_pins']

/** The height at which a block is drawn: its header, a row for each button, pin, value of its own and comment. */
function heightOf(type: BlockType, block: BlockFields): number {
  const buttons = BUTTONS.reduce((sum, setting) => sum + Number(type[setting] ?? 0), GROUP_BUTTONS[type.group] ?? 0)
  const growing = Number(GROWING.some((setting) => type[setting]))
  const lengthOf = (list: unknown) => (Array.isArray(list) ? list.length : 0)
  const sides = [pinsOf(type, block, 'in'), pinsOf(type, block, 'out'), block.bp_fields]
  const attributes = lengthOf(block.attributes) + lengthOf(block.styling)
  const below = lengthOf(block.fields) + lengthOf(block.comment_messages)
  return 90 + 32 * (buttons + growing + attributes) + 33 * (Math.max(...sides.map(lengthOf)) + below)
}
