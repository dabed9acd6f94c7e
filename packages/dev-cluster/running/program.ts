import { isTombstone, savedOnly } from '../blueprints/drafts'
import type { Block, BlockFields, BlockType, PinEntry } from '../blueprints/records'
import type { Store } from '../store'

/** One block as a run reads it. */
export interface Unit {
  guid: string
  blueprint: string
  type: BlockType
  fields: BlockFields
  /** Takes part in a flow; the others only give values when somebody asks for them. */
  runs: boolean
  /** What comes into each in-pin: a wire, or a constant. */
  inputs: ReadonlyMap<string, PinEntry>
}

const CALLS = 'execute_function'

export type Program = (guid: string) => Unit | undefined

/** The blocks of all blueprints, as saved or as their drafts stand, but for removed ones and those of unknown types. */
export function createProgram(store: Store, saved: boolean): Program {
  // A run goes through the blocks as they stood when it began, whatever is edited meanwhile.
  const all = store.collection<Block>('blueprintactions').all()
  const blocks = new Map(all.map((block) => [block._meta.guid, block]))
  const known = store.collection<BlockType>('blueprintactiontypes').all()
  const types = new Map(known.map((type) => [type.type, type]))
  const units = new Map<string, Unit | undefined>()

  function unitOf(guid: string): Unit | undefined {
    const block = blocks.get(guid)
    if (!block || isTombstone(block)) return undefined
    const fields = saved ? savedOnly(block) : (block.unsaved ?? block)
    const type = types.get(fields?.type ?? '')
    if (!fields || !type || fields.is_removed) return undefined
    const inputs = new Map((fields.in_pins ?? []).map((entry) => [entry.in_id ?? '', entry]))
    // A loop is wired to its function by an out-pin. For the run the function is one of the loop's inputs.
    const called = fields.out_pins?.find((entry) => entry.out_id === CALLS)
    if (called && !type.in_pins.some(({ id }) => id === CALLS)) inputs.set(CALLS, called)
    const runs = [...type.in_pins, ...type.out_pins].some((pin) => pin.type === 'flow')
    return { guid, blueprint: block.blueprint_guid, type, fields, runs, inputs }
  }

  return (guid) => {
    if (!units.has(guid)) units.set(guid, unitOf(guid))
    return units.get(guid)
  }
}
