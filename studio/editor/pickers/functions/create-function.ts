import type { Canvas } from '../../canvas/canvas'
import type { Drafts } from '../../edits/drafts/drafts'
import type { UnstoredAction } from '../../edits/drafts/make-block'
import type { Foundation } from '../../ground/foundation'
import type { Step } from '../../edits/journal/journal'
import type { ActionRecord, Position } from '../../model/records'
import { joinPins } from '../../model/wires'
import { freeCorner } from '../../canvas/wiring/free-place'
import { callFunction } from './call-function'
import { companionsFor, type Companion } from './companions'

export interface CreateOptions extends Pick<Foundation, 'blocks' | 'state'> {
  types: Pick<Foundation['types'], 'types'>
  canvas: { scene: Pick<Canvas['scene'], 'blocksIn'> }
  drafts: Pick<Drafts, 'storeAction' | 'updateActions'>
}

/** Stores a new block near another: at the wished distance, or lower if something stands there. */
export function storeNear(
  { state, canvas, drafts }: CreateOptions,
  { position: [top, left] = [0, 0] }: ActionRecord,
  [down, right]: Position,
  fields: UnstoredAction,
  step: Step,
): Promise<ActionRecord | undefined> {
  const position = freeCorner(canvas.scene, [top + down, left + right], state.grid_size)
  const blueprint_title = state.blueprint?.title
  return drafts.storeAction({ in_pins: [], out_pins: [], blueprint_title, ...fields, position }, step)
}

/** From a block's corner to that of a function or modal that is made for it. */
export const BELOW: Position = [300, 0]

export interface NewFunction {
  readonly type: string
  readonly name: string
  readonly slot?: number
}

/**
 * Makes a function for a block, with its companions, all wired, in one step to undo. Answers the companions by guid.
 * Rejects if the cluster refuses the function itself; the operator has been told why.
 */
export async function createFunction(
  options: CreateOptions,
  caller: ActionRecord,
  { type, name, slot }: NewFunction,
): Promise<ReadonlyMap<string, Companion>> {
  const { blocks, state, types, drafts } = options
  const scenery = { records: blocks.records, typeOf: (one: string) => types.types[one] }
  const step = { description: 'Created function' }
  const companions = new Map<string, Companion>()
  const wanted = companionsFor(caller, scenery)

  const { namespace } = state.blueprint ?? {}
  const event = namespace ? `${namespace}.${name}` : name
  const trigger = await storeNear(options, caller, BELOW, { type, event, original_event: name }, step)
  if (!trigger) return companions
  for (const companion of wanted) {
    const made = await storeNear(options, trigger, companion.offset, companion.fields, step).catch(() => undefined)
    // A companion that could not be made is left out: the function is of use without it.
    if (!made) break
    companions.set(made._meta.guid, companion)
  }

  // Making the blocks took a while, so they are wired as they are now.
  const changed = new Map<string, ActionRecord>()
  const put = (block: ActionRecord) => changed.set(block._meta.guid, block)
  const now = ({ _meta: { guid } }: Pick<ActionRecord, '_meta'>) => changed.get(guid) ?? blocks.records.get(guid)
  const current = now(caller)
  if (current) callFunction(current, now(trigger) ?? trigger, scenery, slot).forEach(put)
  for (const [guid, { from, to }] of companions) {
    const [source, sink] = [now(trigger), now({ _meta: { guid } })]
    if (source && sink)
      joinPins({ action: source, pin: from, method: 'out' }, { action: sink, pin: to, method: 'in' }).forEach(put)
  }
  drafts.updateActions([...changed.values()], { step })
  return companions
}
