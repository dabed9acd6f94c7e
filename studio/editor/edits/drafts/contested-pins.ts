import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { isSameValue } from '../journal/fields'
import { createLifetime } from '#core/events/lifetime'
import type { ActionRecord, Side } from '../../model/records'
import { entriesOf, isWire, keyAt, opposite, partBlocks, SIDES } from '../../model/wires'
import type { MendWires } from './mend-wires'
import type { WithSavedEnds } from './saved-ends'
import type { Writes } from './writes'

export type ContestedPinsOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'state' | 'username'> &
  Pick<Writes, 'isOnItsWay'> & { mendWires: MendWires; withSavedEnds: WithSavedEnds }

/** After this time both windows show the same. */
const SETTLED_MS = 1000

/**
 * Takes off wires that stand on one of their two blocks only. That happens when two people wire the same in-pin at the
 * same moment, or one takes a wire off that the other brings back. It is done in the windows of those who have worked
 * on either block. Of the wires that were like this when the blueprint was opened, `half-wires.ts` finds those to mend.
 * After a reset both blocks may be saved: then `saved-ends.ts` says whether the wire goes or is made whole.
 */
export function createContestedPins(options: ContestedPinsOptions) {
  const { blocks, canEdit, state, username, isOnItsWay, mendWires, withSavedEnds } = options
  const lifetime = createLifetime()
  /** Blocks that the operator has changed since the blueprint was opened. */
  const ours = new Set<string>()
  /** Wires that came or went since then. */
  const changed = new Set<string>()
  /** Wires that were half before, and are this window's to mend. */
  let found: ReadonlySet<string> = new Set()
  let stopWaiting = () => {}

  const wiresOf = (block: ActionRecord, side: Side) =>
    entriesOf(block, side)
      .filter(isWire)
      .map((wire) => ({ wire, key: keyAt(block._meta.guid, side, wire) }))
  const keysOf = (block: ActionRecord, side: Side) => new Set(wiresOf(block, side).map(({ key }) => key))

  /** Ends of wires that the other block lacks. */
  const halvesOf = (block: ActionRecord) =>
    SIDES.flatMap((side) =>
      wiresOf(block, side).flatMap(({ wire, key }) => {
        const other = blocks.records.get(wire.action_guid)
        const isOurs = changed.has(key) && (ours.has(block._meta.guid) || ours.has(wire.action_guid))
        // What somebody has begun there since may be about the wire.
        const isFound = found.has(key) && !block.modified_user && !other?.modified_user
        const isHalf = (isOurs || isFound) && !(other && keysOf(other, opposite(side)).has(key))
        return isHalf ? { wire, key, side, other } : []
      }),
    )

  function mend(): void {
    if (!canEdit()) return
    const mended = new Map<string, ActionRecord>()
    const now = (block: ActionRecord) => mended.get(block._meta.guid) ?? block
    for (const block of blocks.records.values())
      for (const { wire, key, side, other } of halvesOf(block)) {
        // A draft that lacks the wire may have taken it off.
        const whole = !other || other.modified_user ? other : withSavedEnds(now(other), [block._meta.guid])
        const isWhole = whole && keysOf(whole, opposite(side)).has(key)
        const next = isWhole ? whole : partBlocks(now(block), undefined, wire, side)[0]!
        mended.set(next._meta.guid, next)
      }
    // As long as a write is on its way, somebody else may still change the same.
    if ([...mended.keys()].some(isOnItsWay)) return wait()
    found = new Set()
    mendWires([...mended.values()])
  }

  function wait(): void {
    stopWaiting()
    stopWaiting = lifetime.after(SETTLED_MS, mend)
  }

  function note(changes: readonly BlockChange[]): void {
    if (state.timelineMode) return
    for (const { guid, before, after } of changes) {
      if (!before || !after) continue
      if ([before, after].some((block) => block.modified_user === username())) ours.add(guid)
      for (const side of SIDES) {
        if (isSameValue(entriesOf(before, side), entriesOf(after, side))) continue
        const [past, present] = [keysOf(before, side), keysOf(after, side)]
        for (const key of past) if (!present.has(key)) changed.add(key)
        for (const key of present) if (!past.has(key)) changed.add(key)
      }
    }
    if (ours.size && changed.size) wait()
  }
  lifetime.own(blocks.onChange(note))

  return {
    /** Mends these wires, too, unless somebody else does it in the next moment. */
    mendFound(keys: ReadonlySet<string>): void {
      found = keys
      if (keys.size) wait()
    },
    dispose: lifetime.dispose,
  }
}

export type ContestedPins = ReturnType<typeof createContestedPins>
