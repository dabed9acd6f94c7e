import { Logger } from '#core/events/logger'
import type { Scene } from '../scene'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Step } from '../../edits/journal/journal'
import { startFlowActions } from '../../model/flow'
import {
  CENTER_POINT,
  type ActionRecord,
  type ActionTypeDefinition,
  type PinDef,
  type PinEnd,
  type Position,
} from '../../model/records'
import { entriesOf, isWire, opposite } from '../../model/wires'
import type { ChainPins } from './chain-pins'
import type { Coming } from './coming'
import { cornerFor, freeCorner, freePlace, placeBefore, roomAt, type Ground } from './free-place'
import { meetingPin, ownPin, takenOver, type NewBlockType, type SubBlock } from './new-block'

export interface NewAction {
  /** The block's type. Without it the type is that of the pin for which the block is made. */
  readonly type?: string
  readonly fields?: Partial<ActionRecord>
  /** The pin for the wire, if the type itself has none that fits. */
  readonly connectPin?: Pick<PinDef, 'id' | 'type'>
  /** Blocks that come along, in place of those that the type names. */
  readonly subBlocks?: readonly SubBlock[]
  /** The step to undo of the block that brings this one along. */
  readonly step?: Step
}

export interface CreateOptions extends Pick<Foundation, 'blocks' | 'selection' | 'state' | 'mayEdit' | 'notify'> {
  getType(type: string): Promise<ActionTypeDefinition | null>
  /** Rejects if the cluster doesn't take the block. The operator has been told by then. */
  storeAction: Drafts['storeAction']
  scene: Pick<Scene, 'blocksIn'>
  chainPins: ChainPins
  coming: Pick<Coming, 'add' | 'blocksIn' | 'isAny'>
  /** Called when the block stands on the canvas, with its wire. */
  created(block: ActionRecord, definition: ActionTypeDefinition): void
}

const log = new Logger('BlueprintView')

/** Makes a block, wires it to the pin that it was made for, and brings the blocks that its type asks for. */
export function createCreateAction(options: CreateOptions) {
  const { blocks, selection, state, mayEdit, notify, getType, storeAction, scene, chainPins, coming, created } = options

  /** The blocks on the canvas, and the places of those that are still being made. */
  const ground: Ground = { blocksIn: (room) => [...scene.blocksIn(room), ...coming.blocksIn(room)] }

  /** Wires an in-pin to the source that feeds the next block downstream, if that is of one of these types. */
  function connectWithActionsUpper(block: ActionRecord, pin: PinDef, types: readonly string[], step: Step): boolean {
    const seen = new Set<string>()
    const sourceBelow = (guid: string): PinEnd | null => {
      const reached = blocks.records.get(guid)
      if (!reached || seen.has(guid)) return null
      seen.add(guid)
      const wire = types.includes(reached.type) && reached.in_pins.find(({ in_id }) => in_id === String(pin.id))
      const action = wire && isWire(wire) && blocks.records.get(wire.action_guid)
      if (action) return { action, method: 'out', pin: { id: wire.out_id!, type: wire.type! } }
      for (const { action_guid } of entriesOf(reached, 'out')) {
        const found = action_guid && sourceBelow(action_guid)
        if (found) return found
      }
      return null
    }
    const source = sourceBelow(block._meta.guid)
    return source !== null && chainPins(source, { action: block, method: 'in', pin }, step)
  }

  /** A block that renders a page answers the request that the page began with. */
  function connectPageRequest(block: ActionRecord, step: Step): void {
    const [start] = startFlowActions(block, blocks.records)
    if (start?.type !== 'state_page') return
    const pin = { id: 'connection', type: 'httpconnection' }
    chainPins({ action: start, method: 'out', pin }, { action: block, method: 'in', pin }, step)
  }

  async function createSubBlocks(
    block: ActionRecord,
    definition: NewBlockType,
    wanted: readonly SubBlock[],
    step: Step,
  ) {
    const [top, left] = block.position!
    let counter = 0
    for (const { id, method = 'in', action_type: type, body: fields, auto_create_subtype: subBlocks } of wanted) {
      const pin = [...(definition[`${method}_pins`] ?? []), ...(block.custom_pins ?? [])].find((own) => own?.id === id)
      if (pin) {
        const wished = { x: method === 'in' ? left - 350 : left + 500, y: top + 40 + 140 * counter }
        const { x, y } = freePlace(scene, wished, state.grid_size)
        await createAction({ action: block, pin, method }, [y, x], { type, fields, subBlocks, step })
      } else log.error('Unable to find in_pin by ID', id, type)
      counter++
    }
  }

  /**
   * Makes a block, and answers it once all that it brings along is there too. `wanted` may still be a promise; the
   * block's place is reserved meanwhile. Answers nothing if no block is wanted, or if it can't be had: then the
   * operator has been told why.
   */
  async function createAction(
    end: PinEnd | null,
    position: Position,
    wanted: NewAction | Promise<NewAction | undefined> = {},
  ): Promise<ActionRecord | undefined> {
    if (!mayEdit()) return undefined
    const [y, x] = blocks.records.size || coming.isAny() ? position : [CENTER_POINT, CENTER_POINT]
    const at = end?.method === 'in' ? placeBefore(scene, { x, y }, state.grid_size) : { x, y }
    const asked = cornerFor(at, state.grid_size)
    const corner = coming.blocksIn(roomAt(asked)).length ? freeCorner(ground, asked, state.grid_size) : asked
    const arrive = coming.add(end, corner)
    const action = await wanted
    if (!action) return void arrive()
    const { type = end?.pin.type ?? '', fields, connectPin, subBlocks } = action
    const { step = { description: 'Created action' } } = action
    const definition: NewBlockType | null = await getType(type).catch(() => null)
    if (!definition) {
      arrive()
      log.error('Has no type for', type)
      notify({ text: 'The block could not be added: its type could not be read.', tone: 'red' })
      return undefined
    }
    const { component_name, template_guid } = definition
    const record = {
      position: corner,
      type,
      in_pins: [],
      out_pins: [],
      ...fields,
      ...(end && takenOver(end, definition)),
      ...(type.startsWith('state_custom_') && component_name && template_guid ? { component_name, template_guid } : {}),
    }
    // `storeAction` has told the operator about a failure.
    const block = await storeAction(record, step)
      .catch(() => undefined)
      .finally(arrive)
    if (!block) return undefined
    log.debug('Created action', block._meta.guid, type)

    const pin = end && (meetingPin(end, definition, record, connectPin) ?? ownPin(end, block, definition))
    if (pin) chainPins(end, { action: block, method: opposite(end.method), pin }, step)
    for (const pin of definition.in_pins ?? [])
      if (Array.isArray(pin.autoconnect_types)) connectWithActionsUpper(block, pin, pin.autoconnect_types, step)
    if (type === 'state_render_page') connectPageRequest(blocks.records.get(block._meta.guid)!, step)
    selection.select([block._meta.guid])
    created(block, definition)

    const companions = subBlocks?.length ? subBlocks : (definition.auto_create_subtype ?? [])
    const isFree = (sub: SubBlock) => sub && sub.id !== end?.pin.id && sub.id !== pin?.id
    await createSubBlocks(block, definition, companions.filter(isFree), step)
    return blocks.records.get(block._meta.guid)
  }

  return createAction
}
