import type { ActionRecord, PinEntry } from '../../model/records'
import { isWire, lineKey } from '../../model/wires'
import { isSameSet, isSameValue, type FieldChange } from './fields'

type Key = Pick<FieldChange, 'key'>
/** Whether a change is about wires, or about constants that pins hold. */
export const isWiring = ({ key }: Key): boolean => key === 'in_pins' || key === 'out_pins'
const isOwnPins = ({ key }: Key): boolean => ['custom_pins', 'custom_in_pins', 'custom_out_pins'].includes(key)
export const isPinList = (change: Key): boolean => isWiring(change) || isOwnPins(change)

/** The name of a wire, the same on both of its blocks, or of another entry of a pin list. */
function nameOf(guid: string, key: string, entry: PinEntry): string {
  if (!isWiring({ key }) || !isWire(entry))
    return JSON.stringify([guid, key, entry.id ?? entry.in_id ?? entry.out_id ?? entry])
  return key === 'out_pins' ? lineKey(guid, entry.action_guid, entry) : lineKey(entry.action_guid, guid, entry)
}

function listsOf(guid: string, block: ActionRecord | undefined, { key, previousValue, newValue }: FieldChange) {
  const named = (list: unknown) =>
    new Map(((list ?? []) as readonly PinEntry[]).map((entry) => [nameOf(guid, key, entry), entry]))
  return { before: named(previousValue), after: named(newValue), now: named(block?.[key]) }
}

/** Whether two entries need the same place. An in-pin has room for one, and so has an out-pin of a flow. */
const isAtSamePin = (key: string, one: PinEntry, other: PinEntry): boolean =>
  key === 'in_pins'
    ? one.in_id === other.in_id
    : one.out_id === other.out_id && one.type === 'flow' && other.type === 'flow'

/**
 * Undoes a step's changes of wires and pins one by one, and keeps what was changed beside them since. A wire goes or
 * comes back on both of its blocks or on none, and only to a free pin. Changes that concern `stuck` blocks stay.
 */
export function createPinsBack(
  operations: readonly { readonly actionGuid: string; readonly changes: readonly FieldChange[] }[],
  records: ReadonlyMap<string, ActionRecord>,
  stuck: ReadonlySet<string>,
) {
  const all = operations.flatMap(({ actionGuid: guid, changes }) => {
    const block = records.get(guid)
    return changes.filter(isPinList).map((change) => ({ guid, change, ...listsOf(guid, block, change) }))
  })

  /** Names of entries that the step added and that are removed now, and of entries that stay as the step left them. */
  const [going, kept] = [new Set<string>(), new Set<string>()]
  for (const { guid, before, after, now } of all)
    for (const [name, { action_guid = '' }] of [...before, ...after]) {
      if (before.has(name) === after.has(name)) continue
      if (now.has(name) !== after.has(name) || stuck.has(guid) || stuck.has(action_guid)) kept.add(name)
      else if (after.has(name)) going.add(name)
    }
  for (const name of kept) going.delete(name)

  const wirings = all.filter(({ change }) => isWiring(change))
  const wiredSince = new Set(
    wirings.flatMap(({ guid, change, after, now }) =>
      [...now].flatMap(([name, { in_id, out_id }]) =>
        after.has(name) ? [] : `${guid} ${change.key === 'in_pins' ? in_id : out_id}`,
      ),
    ),
  )
  for (const { guid, after } of all.filter(({ change }) => isOwnPins(change)))
    for (const [name, { id }] of after)
      if (wiredSince.has(`${guid} ${String(id)}`) && going.delete(name)) kept.add(name)

  for (const { change, before, after, now } of wirings) {
    const others = [...now].flatMap(([name, entry]) => (before.has(name) || going.has(name) ? [] : [entry]))
    for (const [name, entry] of before)
      if (!after.has(name) && others.some((other) => isAtSamePin(change.key, entry, other))) kept.add(name)
  }

  /** The block's new pin list, and whether the whole change was undone. */
  return function pinsBack(block: ActionRecord, change: FieldChange) {
    const { before, after, now } = listsOf(block._meta.guid, block, change)
    const standing = [...before].flatMap(([name, entry]) => {
      const current = now.get(name)
      if (!current) return after.has(name) || kept.has(name) ? [] : [entry]
      return [isSameValue(current, after.get(name)) ? entry : current]
    })
    const added = [...now].flatMap(([name, entry]) => (before.has(name) || going.has(name) ? [] : [entry]))
    const isStale = (name: string): boolean => {
      const [was, became] = [before.get(name), after.get(name)]
      return (
        kept.has(name) || Boolean(was && became && !isSameValue(was, became) && !isSameValue(now.get(name), became))
      )
    }
    const next = [...standing, ...added]
    const current = [...now.values()]
    // Another order alone is no work, and would leave the operator a draft.
    const isAsNow = isWiring(change) && isSameSet(next, current)
    return { pins: isAsNow ? current : next, isWhole: ![...before.keys(), ...after.keys()].some(isStale) }
  }
}
