import { recordsIn } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import { diffFields, diffWork, isIn, isSameValue, isWorkOn, type FieldChange } from '../journal/fields'
import { settingsOf } from '../../model/component-blocks'
import { pinNumber } from '../../model/pins'
import type { ActionRecord, PinEntry, Side } from '../../model/records'
import type { Base, Joined, Own, Theirs } from './glossary'
import { maskSecret } from '#core/text/secrets'
import { byName } from '../../model/readers'
import { isPinLiteral, wiredGuids, withoutWiresTo } from '../../model/wires'

/**
 * Puts the own edit of a block on top of theirs. `base` is the copy on which both were made. Of two values for one
 * field the own one counts. `isWork` says of which edits one keeps a block that the other has removed. A component block
 * has to be built again afterwards.
 */
export function joinEdits(base: Base, own: Own, theirs: Theirs, isWork = isWorkOn): Joined {
  if (!base.is_removed && !own.is_removed !== !theirs.is_removed && isWork(base, own.is_removed ? theirs : own))
    return joinEdits(base, withoutRemoval(base, own), withoutRemoval(base, theirs))
  const fields = diffFields(base, own).map(({ key }) => {
    const side = key === 'in_pins' ? 'in' : key === 'out_pins' ? 'out' : null
    if (side) return [key, joinPins(side, base, own, theirs)]
    const lists = [base[key], own[key], theirs[key]].map((list) => list ?? [])
    const areOfBoth = !isSameValue(base[key], theirs[key]) && lists.every(isNamedList)
    return [key, areOfBoth ? joinLists(lists as Lists) : own[key]]
  })
  const joined = { ...theirs, ...Object.fromEntries(fields) }
  // These pins come from the function that the block calls, so they are never joined from two.
  if (!isSameValue(calledBy(base), calledBy(own))) joined.custom_pins = own.custom_pins
  // A pin stays that one takes away while the other wires it.
  const wired = Math.max(...joined.in_pins.map(({ in_id }: PinEntry) => pinNumber(in_id) + 1))
  if (wired > (joined.extended_pins ?? wired)) joined.extended_pins = wired
  // A wire that the other brings back meanwhile would stay on one side.
  const whole = joined.is_removed ? withoutWiresTo(new Set(wiredGuids(joined)), joined) : joined
  return { ...whole, modified_user: own.modified_user ?? theirs.modified_user }
}

const calledBy = ({ function: called, selected_functions = [] }: ActionRecord) =>
  [called, ...selected_functions].map((one) => one?._meta?.guid)

/** Place and size. Thousands of blocks may be moved at once, so these fields are passed over where each takes time. */
export const OF_PLACE = /^(?:position|width|height)$/

/** Fields that two people may change at the same time without a word: place, size, wires and removal. */
export const OF_THE_CANVAS = /^(?:position|width|height|is_removed|.*pins)$/

/**
 * The values that somebody else has set since `base`, and that the block no longer has in its `next` copy. Only those
 * count that are meant.
 */
export function replacedValues(
  base: Base,
  next: ActionRecord,
  theirs: Theirs,
  isMeant: (change: FieldChange) => boolean = () => true,
): unknown[] {
  if (theirs.is_removed) return []
  const [before, now, others] = [base, next, theirs].map(valuesOf) as [Values, Values, Values]
  // Nobody misses the name of a pin that was taken away.
  const isThere = (key: string) => !OF_PIN.test(key) || Object.hasOwn(now, key)
  const isReplaced = ({ key }: FieldChange) => !isSameValue(now[key], others[key]) && isThere(key)
  const replaced = diffWork(before, others).filter((change) => isReplaced(change) && isMeant(change))
  return replaced.map(({ key }) => maskSecret(key, others[key]))
}

/** The values that an edit has set, each under the name by which `replacedValues` knows it. */
export const setValues = (before: ActionRecord | undefined, after: Own): FieldChange[] =>
  diffWork(before ? valuesOf(before) : {}, valuesOf(after))

const OWN_LISTS = ['attributes', 'styling', 'comment_messages'] as const
const NAMED_LISTS = ['custom_pins', 'custom_in_pins', 'custom_out_pins', ...OWN_LISTS] as const
const OF_PIN = /^custom_\w+ /
/** Names of values that stand in a list of another name. */
const LISTS: Readonly<Record<string, string>> = { pin: 'in_pins', path: 'l10n' }

type Values = Readonly<Record<string, unknown>>

/** The field of a block in which the value of this name stands. */
export function fieldOf(name: string): string {
  const [first = ''] = name.split(' ')
  return (name !== first && LISTS[first]) || first
}

/** All that can be read on a block, each text under a name of its own: one that was replaced is told to its author. */
export function valuesOf(copy: ActionRecord): Values {
  const { l10n, ...block } = settingsOf(copy)
  const literals = block.in_pins.filter(isPinLiteral).map(({ in_id, value }) => [`pin ${in_id}`, value])
  const fields = Object.entries(block).filter(([key]) => !OF_THE_CANVAS.test(key) && !OWN_LISTS.includes(key as never))
  // Each language has a path of its own.
  const paths = recordsIn(l10n)
  const pathsByLanguage = paths.map(({ language, url }) => [`path ${textOf(language)}`, url])
  // Names and descriptions of pins, values of attributes and styles, texts of comments.
  const words = NAMED_LISTS.flatMap((list) =>
    recordsIn(block[list]).flatMap((entry: Entry) =>
      Object.entries(entry)
        // The type of an attribute only says how its value is written.
        .filter(([field]) => field !== 'type' || list.startsWith('custom_'))
        .map(([field, value]) => [`${list} ${textOf(nameOf(entry))} ${field}`, value]),
    ),
  )
  return Object.fromEntries([...fields, ...literals, ...words, ...pathsByLanguage])
}

/**
 * The copy as if its author had not removed the block: whoever edits it at the same moment keeps it. Its wires stay
 * away, as its neighbours have lost theirs.
 */
function withoutRemoval({ custom_pins }: ActionRecord, block: ActionRecord): ActionRecord {
  if (!block.is_removed) return block
  const { is_removed: _, ...kept } = block
  return { ...kept, ...(custom_pins && { custom_pins }) } as ActionRecord
}

type Entry = Readonly<Record<string, unknown>>
type Named = ReadonlyMap<string, Entry>
type Lists = [base: readonly Entry[], own: readonly Entry[], theirs: readonly Entry[]]

/**
 * Tells the entries of a list apart: pins, contents of a component, attributes and styles of its elements, comments.
 */
function nameOf({ id, content, element = 'main', key, timestamp, username, text }: Entry): unknown {
  if (timestamp !== undefined) return [timestamp, username, text].map(textOf).join(' ')
  return id ?? content ?? (key === undefined ? undefined : `${textOf(element)} ${textOf(key)}`)
}

const isComment = ({ timestamp }: Entry): boolean => typeof timestamp === 'number'
const timeOf = ({ timestamp }: Entry): number => Number(timestamp)

const isNamedList = (list: unknown): boolean =>
  Array.isArray(list) && list.every((entry) => isObject(entry) && nameOf(entry) !== undefined)

/** Joins lists entry by entry, as the values that a function returns: what either added stays. */
function joinLists(lists: Lists): Entry[] {
  // An element can have the same attribute from its component and from the operator.
  const [base, own, theirs] = lists.map((list) => byName(list, (entry) => textOf(nameOf(entry)))) as [
    Named,
    Named,
    Named,
  ]
  const isOwnChange = (name: string) => !isSameValue(base.get(name), own.get(name))
  const standing = [...theirs].flatMap(([name, entry]) => {
    if (!isOwnChange(name)) return [[name, entry] as const]
    const changed = own.get(name)
    return changed ? [[name, joinEntries(base.get(name), changed, entry)] as const] : []
  })
  const joined = [...standing, ...[...own].filter(([name]) => !theirs.has(name) && isOwnChange(name))]
  const orderOf = (list: Named) => [...list.keys()].filter((name) => base.has(name) && own.has(name))
  if (!isSameValue(orderOf(base), orderOf(own))) {
    const places = new Map([...own.keys()].map((name, place) => [name, place]))
    const placeOf = ([name]: readonly [string, Entry]) => places.get(name) ?? lists[1].length
    joined.sort((one, other) => placeOf(one) - placeOf(other))
  }
  const entries = joined.map(([, entry]) => entry)
  return entries.every(isComment) ? entries.toSorted((one, other) => timeOf(one) - timeOf(other)) : entries
}

/** Joins one entry field by field, as a column to which one adds a copy and the other a pin. */
function joinEntries(base: Entry = {}, own: Entry, theirs: Entry): Entry {
  const fields = [...new Set([...Object.keys(theirs), ...Object.keys(own)])].map((field) => {
    const isOwn = !isSameValue(base[field], own[field])
    return [field, (isOwn ? own : theirs)[field]] as const
  })
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

/**
 * Joins what is wired to the pins of one side. Wires of both stay, since each stands on another block too; but an
 * in-pin has room for one only, and so has an out-pin of a flow: there the own one counts.
 */
function joinPins(side: Side, ...copies: [base: Base, own: Own, theirs: Theirs]): PinEntry[] {
  const [base, own, theirs] = copies.map((copy) => copy[`${side}_pins`])
  const added = own!.filter((entry) => !isIn(base!, entry))
  const isTaken = ({ in_id, out_id }: PinEntry) =>
    added.some((one) => (side === 'in' ? one.in_id === in_id : one.type === 'flow' && one.out_id === out_id))
  const isLeft = (entry: PinEntry) => !isTaken(entry) && (isIn(own!, entry) || !isIn(base!, entry))
  const standing = theirs!.filter((entry) => isIn(added, entry) || isLeft(entry))
  // Their order stays: otherwise two windows that differ in nothing else would overrule each other for long.
  return [...standing, ...added.filter((entry) => !isIn(standing, entry))]
}
