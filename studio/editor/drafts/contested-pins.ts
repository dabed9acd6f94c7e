import type { BlockChange } from '../blocks'
import type { Foundation } from '../foundation'
import { createLifetime } from '../lifetime'
import type { ActionRecord } from '../model/records'
import { isWire, partBlocks } from '../model/wires'
import type { Edits } from './edits'

export type ContestedPinsOptions = Pick<Foundation, 'blocks' | 'mayEdit' | 'state' | 'username'> &
  Pick<Edits, 'updateActions'>

/** By then both windows show what has become of it. */
const SETTLED_MS = 1000

/**
 * An in-pin has room for one wire. When two people fill it in the same moment, one of the wires is left on the block that
 * it came from: whoever has worked on one of its blocks takes it off there too.
 */
export function createContestedPins({ blocks, mayEdit, state, username, updateActions }: ContestedPinsOptions) {
  const lifetime = createLifetime()
  /** Changed by the operator since the blueprint was opened. */
  const ours = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  function withoutLost(block: ActionRecord): ActionRecord {
    const { guid } = block._meta
    return block.out_pins.filter(isWire).reduce((kept, wire) => {
      const sink = blocks.records.get(wire.action_guid)
      if (!sink || !(ours.has(guid) || ours.has(wire.action_guid))) return kept
      const there = sink.in_pins.filter(({ in_id }) => in_id === wire.in_id)
      const isLost = there.length && !there.some((one) => one.action_guid === guid && one.out_id === wire.out_id)
      return isLost ? partBlocks(kept, undefined, wire, 'out')[0]! : kept
    }, block)
  }

  function mend(): void {
    if (!mayEdit()) return
    const mended = [...blocks.records.values()].flatMap((block) => {
      const kept = withoutLost(block)
      return kept === block ? [] : kept
    })
    updateActions(mended, { kind: 'connect', skipUndo: true })
  }

  function note(changes: readonly BlockChange[]): void {
    if (state.timelineMode) return
    for (const { guid, before, after } of changes) if (before && after?.modified_user === username()) ours.add(guid)
    clearTimeout(timer)
    if (ours.size) timer = setTimeout(mend, SETTLED_MS)
  }
  lifetime.own(blocks.onChange(note))
  lifetime.own(() => clearTimeout(timer))

  return { dispose: lifetime.dispose }
}
