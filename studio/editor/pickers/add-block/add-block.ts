import { h, shallowReactive, shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import { createLifetime } from '#core/events/lifetime'
import { createListeners } from '../../ground/listeners'
import type { ActionRecord, PinEnd } from '../../model/records'
import type { Point } from '../../model/wire-path'
import type { NewAction } from '../../canvas/wiring/create-action'
import type { Wiring } from '../../canvas/wiring/wiring'
import AddBlockPicker from './AddBlockPicker.vue'
import { defaultBlockFor } from './default-block'
import { createKnowledge } from './knowledge'
import type { OfferedType } from './offered-type'
import { createTypeSearch } from './search'

/** One opened picker for a new block. */
export interface Flow {
  readonly number: number
  /** The pin for which the block is made. */
  readonly end: PinEnd | null
  /** Where the wire was dropped, in canvas pixels. */
  readonly at: Point
  /** The guid of the block that the new one follows. The picker doesn't cover it. Empty without one. */
  readonly beside: string
  /** The mouse button with which the wire was dragged. */
  readonly button: number
}

/** What the operator has typed and marked in a picker. */
export interface PickerState {
  readonly search: string
  /** The index of the marked row, or -1. */
  readonly item: number
}

/** A picker that a colleague has open. */
export type MirroredFlow = Pick<Flow, 'end' | 'at' | 'beside'> & PickerState

export interface AddBlockOptions extends Pick<
  Foundation,
  'cluster' | 'blocks' | 'types' | 'mayEdit' | 'notify' | 'state'
> {
  canvas: Pick<Canvas, 'focusAction' | 'layers'>
  wiring: Pick<Wiring, 'createAction' | 'drawLoose' | 'onCreated' | 'onMissed' | 'resetDragging'> &
    Pick<Wiring, 'stopConnecting' | 'takesMore'>
}

/** "Search actions...": offers a block where a wire was dropped on empty canvas. */
export function createAddBlock({ cluster, blocks, types, mayEdit, notify, state, canvas, wiring }: AddBlockOptions) {
  const flow = shallowRef<Flow | null>(null)
  const pickerState = shallowRef<PickerState | null>(null)
  /** Lists that Enter has closed before their search had ended, with the function that takes the result. */
  const entered = shallowReactive(new Map<Flow, (offered?: OfferedType) => void>())
  const chosen = createListeners<[comes: Promise<string | null>]>()
  const loadKnowledge = createKnowledge(cluster)
  let opened = 0

  function cancel(): void {
    flow.value = pickerState.value = null
    wiring.resetDragging()
  }

  async function actionFor(end: PinEnd | null, { type = '', _meta, _source }: OfferedType): Promise<NewAction> {
    // The cluster may have changed the type since the window learned of it.
    if (_meta) await types.getType(type, _meta.update_hash)
    return { type, fields: { ..._source, ...fieldsFor(type, end) } }
  }

  /** Makes a block, while the operator goes on: what they type meanwhile is for that. */
  function make(...asked: Parameters<Wiring['createAction']>): Promise<ActionRecord | undefined> {
    const made = wiring.createAction(...asked)
    // The promise includes the blocks and popups that come along, since these take the keyboard too.
    chosen.tell(made.then((block) => block?._meta.guid ?? null))
    return made
  }

  /** Closes the list and makes the block. */
  function create({ end, at }: Flow, offered: Promise<OfferedType | undefined>): void {
    cancel()
    const action = offered.then((one) => one && actionFor(end, one))
    void make(end, [at.y, at.x], action)
  }

  function choose(offered: OfferedType, from = flow.value): void {
    const settle = from && entered.get(from)
    if (settle) settle(offered)
    else if (from && from === flow.value) create(from, Promise.resolve(offered))
  }

  function enter(from: Flow): void {
    const found = new Promise<OfferedType | undefined>((resolve) => {
      entered.set(from, (offered) => {
        entered.delete(from)
        resolve(offered)
      })
    })
    create(from, found)
  }

  /** Handles an Enter that found nothing: shows the list again, or a notice if another list is open by now. */
  function reopen(from: Flow, search: string): void {
    if (!entered.has(from)) return
    if (flow.value) notify({ text: `No block was found for “${search}”, so none was added.`, tone: 'yellow' })
    else {
      flow.value = from
      if (from.end) wiring.drawLoose(from.end, from.at)
    }
    entered.get(from)!()
  }

  /** Opens the picker for a wire or from the canvas's menu. `beside` may name a block that has no pin to offer. */
  function requestFlow(end: PinEnd | null, at: Point, button = 0, beside = end?.action._meta.guid ?? ''): void {
    // Whoever wants a new block joins no pins any more.
    wiring.stopConnecting()
    if (!mayEdit() || (end && !wiring.takesMore(end))) return wiring.resetDragging()
    // The dialog that asks for the blueprint's name may still be about to open.
    Object.assign(state, { isBegun: true, blueprintTitleModal: false })
    flow.value = { number: ++opened, end, at, button, beside }
    const type = button === 2 && end && defaultBlockFor(end)
    if (type) choose({ type })
  }

  const lifetime = createLifetime()
  lifetime.own(wiring.onMissed((end, { point, event }) => requestFlow(end, point, event.button)))
  // The first block stands in the middle of the canvas, wherever the view is.
  lifetime.own(wiring.onCreated(({ _meta }) => void (blocks.records.size === 1 && canvas.focusAction(_meta.guid))))
  canvas.layers.push(() => {
    const lists = new Set([...entered.keys(), ...(flow.value ? [flow.value] : [])])
    return [...lists].map((flow) => h(AddBlockPicker, { key: flow.number, flow }))
  })

  return {
    flow,
    pickerState,
    requestFlow,
    make,
    choose,
    enter,
    reopen,
    cancel,
    /** Hears that a block was chosen. The promise gives its guid once it stands on the canvas, or null if none will. */
    onChosen: chosen.add,
    searchFor: (end: PinEnd | null) =>
      createTypeSearch({ cluster, types, blocks: blocks.records, end, usual: loadKnowledge(end) }),
    dispose: lifetime.dispose,
  }
}

const ALIAS = 'function_return_alias_'

/** Fields that a new block takes over from the block for which it is made. */
function fieldsFor(type: string, end: PinEnd | null): Partial<ActionRecord> {
  if (type.startsWith(ALIAS)) {
    const returned = type.slice(ALIAS.length)
    return { custom_pins: [{ type: returned, state: returned, id: returned, add_to_function: true }] }
  }
  const isFromTrigger = type === 'function_custom_execute_from_trigger'
  return {
    ...(end && isFromTrigger && { tmp_pin_out: { action: end.action._meta.guid, pin: end.pin } }),
    ...(end?.action.type === 'function_search' && { bp_field_type: 'object' }),
  }
}
