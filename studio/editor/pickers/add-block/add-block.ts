import { computed, h, shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../foundation'
import { createLifetime } from '../../lifetime'
import type { ActionRecord, PinEnd } from '../../model/records'
import type { Point } from '../../model/wire-path'
import type { Wiring } from '../../wiring/wiring'
import AddBlockPicker from './AddBlockPicker.vue'
import { defaultBlockFor } from './default-block'
import { createKnowledge } from './knowledge'
import type { OfferedType } from './offered-type'
import { createTypeSearch } from './search'

/** One opened picker. */
export interface Flow {
  /** The pin that the new block is for. */
  readonly end: PinEnd | null
  /** In canvas pixels: where the wire was dropped. */
  readonly at: Point
  /** The block that it goes on from, and therefore leaves in sight; empty without one. */
  readonly beside: string
  /** With which the wire was dragged. */
  readonly button: number
}

/** What has been done in it so far. */
export interface PickerState {
  readonly search: string
  /** The highlighted row, or -1. */
  readonly item: number
}

/** One that somebody else has open. */
export type MirroredFlow = Pick<Flow, 'end' | 'at' | 'beside'> & PickerState

export interface AddBlockOptions extends Pick<Foundation, 'cluster' | 'blocks' | 'types' | 'mayEdit'> {
  canvas: Pick<Canvas, 'focusAction' | 'layers'>
  wiring: Pick<Wiring, 'createAction' | 'onCreated' | 'onMissed' | 'resetDragging' | 'takesMore'>
}

/** "Search actions...": offers a block where a wire was dropped on empty canvas. */
export function createAddBlock({ cluster, blocks, types, mayEdit, canvas, wiring }: AddBlockOptions) {
  const flow = shallowRef<Flow | null>(null)
  const pickerState = shallowRef<PickerState | null>(null)
  /** Enter was pressed in the list, before it was certain what that takes. */
  const isEntered = shallowRef(false)
  const coming = shallowRef<OfferedType | null>(null)

  function cancel(): void {
    flow.value = pickerState.value = null
    wiring.resetDragging()
  }

  async function create({ end, at }: Flow, { type = '', _meta, _source }: OfferedType): Promise<void> {
    // The cluster may have changed it since the window learned of it.
    if (_meta) await types.getType(type, _meta.update_hash)
    const fields = { ..._source, ...fieldsFor(type, end) }
    await wiring.createAction(end, [at.y, at.x], { type, fields })
  }

  function choose(offered: OfferedType): void {
    const chosenFor = flow.value
    if (!chosenFor) return
    coming.value = offered
    cancel()
    void create(chosenFor, offered).finally(() => {
      if (coming.value === offered) coming.value = null
    })
  }

  /** Where a wire was dropped, or the menu of the canvas was opened; after a block also when that has no pin to offer. */
  function requestFlow(end: PinEnd | null, at: Point, button = 0, beside = end?.action._meta.guid ?? ''): void {
    if (!mayEdit() || (end && !wiring.takesMore(end))) return wiring.resetDragging()
    flow.value = { end, at, button, beside }
    const type = button === 2 && end && defaultBlockFor(end)
    if (type) choose({ type })
  }

  const lifetime = createLifetime()
  lifetime.own(wiring.onMissed((end, { point, event }) => requestFlow(end, point, event.button)))
  // Those that it brings along may take longer.
  lifetime.own(wiring.onCreated(({ type }) => void (type === coming.value?.type && (coming.value = null))))
  // The first block stands in the middle of the canvas, wherever the view is.
  lifetime.own(wiring.onCreated(({ _meta }) => void (blocks.records.size === 1 && canvas.focusAction(_meta.guid))))
  canvas.layers.push(() => flow.value && h(AddBlockPicker, { flow: flow.value }))

  return {
    ...{ flow, pickerState, isEntered, requestFlow, choose, cancel },
    /** A block was chosen and doesn't stand on the canvas yet. */
    isAwaited: computed(() => isEntered.value || coming.value !== null),
    isComing: computed(() => coming.value !== null),
    loadKnowledge: createKnowledge(cluster),
    searchFor: (end: PinEnd | null) => createTypeSearch({ cluster, types, blocks: blocks.records, end }),
    dispose: lifetime.dispose,
  }
}

const ALIAS = 'function_return_alias_'

/** What a new block has to know of the one that it was made for. */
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
