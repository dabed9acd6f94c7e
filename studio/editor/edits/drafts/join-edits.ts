import { recordsIn } from '#components/format/row'
import { isObject, textOf } from '#libs/values'
import { diffFields, isIn, isSameValue, isWorkOn } from '../journal/fields'
import { settingsOf } from '../../model/component-blocks'
import { pinNumber } from '../../model/pins'
import type { ActionRecord, PinEntry, Side } from '../../model/records'
import { maskSecret } from '#core/text/secrets'
import { byName } from '../../model/readers'
import { isPinLiteral } from '../../model/wires'

/**
 * The block as somebody else left it, with what was done here on top. `base` is the copy that both began from. Of two
 * values for the same field the one from here counts. A component block is to be built again then.
 */
export function joinEdits(base: ActionRecord, here: ActionRecord, theirs: ActionRecord): ActionRecord {
  if (!base.is_removed && !here.is_removed !== !theirs.is_removed && isWorkOn(base, here.is_removed ? theirs : here))
    return joinEdits(base, withoutRemoval(base, here), withoutRemoval(base, theirs))
  const fields = diffFields(base, here).map(({ key }) => {
    const side = key === 'in_pins' ? 'in' : key === 'out_pins' ? 'out' : null
    if (side) return [key, joinPins(side, base, here, theirs)]
    const lists = [base[key], here[key], theirs[key]].map((list) => list ?? [])
    const areOfBoth = !isSameValue(base[key], theirs[key]) && lists.every(isNamedList)
    return [key, areOfBoth ? joinLists(lists as Lists) : here[key]]
  })
  const joined = { ...theirs, ...Object.fromEntries(fields) }
  // The pins of a block that calls a function are those of that function, not of both that were chosen.
  if (!isSameValue(calledBy(base), calledBy(here))) joined.custom_pins = here.custom_pins
  // A pin that one takes away while the other wires it stays.
  const wired = Math.max(...joined.in_pins.map(({ in_id }: PinEntry) => pinNumber(in_id) + 1))
  if (wired > (joined.extended_pins ?? wired)) joined.extended_pins = wired
  return { ...joined, modified_user: here.modified_user ?? theirs.modified_user }
}

const calledBy = ({ function: called, selected_functions = [] }: ActionRecord) =>
  [called, ...selected_functions].map((one) => one?._meta?.guid)

/** What both may change at any time without a word. */
export const OF_THE_CANVAS = /^(?:position|width|height|is_removed|.*pins)$/

/** The values that somebody else has given the block since `base`, and that it doesn't have as it is to be `now`. */
export function replacedValues(base: ActionRecord, now: ActionRecord, theirs: ActionRecord): unknown[] {
  if (theirs.is_removed) return []
  const [before, own, others] = [base, now, theirs].map(valuesOf) as [Values, Values, Values]
  // A pin that was taken away has no words any more.
  const isThere = (key: string) => !OF_PIN.test(key) || Object.hasOwn(own, key)
  const lost = diffFields(before, others).filter(({ key }) => !isSameValue(own[key], others[key]) && isThere(key))
  return lost.map(({ key }) => maskSecret(key, others[key]))
}

const OWN_LISTS = ['attributes', 'styling', 'comment_messages'] as const
const NAMED_LISTS = ['custom_pins', 'custom_in_pins', 'custom_out_pins', ...OWN_LISTS] as const
const OF_PIN = /^custom_\w+ /

type Values = Readonly<Record<string, unknown>>

function valuesOf(whole: ActionRecord): Values {
  const { l10n, ...block } = settingsOf(whole)
  const literals = block.in_pins.filter(isPinLiteral).map(({ in_id, value }) => [`pin ${in_id}`, value])
  const fields = Object.entries(block).filter(([key]) => !OF_THE_CANVAS.test(key) && !OWN_LISTS.includes(key as never))
  // Each language has a path of its own.
  const paths = recordsIn(l10n)
  const pathsByLanguage = paths.map(({ language, url }) => [`path ${textOf(language)}`, url])
  // What a pin is called, and what is said of it; what each attribute and style of a component is; what was written.
  const words = NAMED_LISTS.flatMap((list) =>
    recordsIn(block[list]).flatMap((entry: Entry) =>
      Object.entries(entry)
        // Of an attribute it only says how the value is written.
        .filter(([field]) => field !== 'type' || list.startsWith('custom_'))
        .map(([field, value]) => [`${list} ${textOf(nameOf(entry))} ${field}`, value]),
    ),
  )
  return Object.fromEntries([...fields, ...literals, ...words, ...pathsByLanguage])
}

/** Who edits a block in the moment in which somebody else removes it keeps it. The wires of its neighbours are gone. */
function withoutRemoval({ custom_pins }: ActionRecord, block: ActionRecord): ActionRecord {
  if (!block.is_removed) return block
  const { is_removed: _, ...kept } = block
  return { ...kept, ...(custom_pins && { custom_pins }) } as ActionRecord
}

type Entry = Readonly<Record<string, unknown>>
type Named = ReadonlyMap<string, Entry>
type Lists = [base: readonly Entry[], here: readonly Entry[], theirs: readonly Entry[]]

/** Of a pin, of what a component shows, of an attribute or style of one of its elements, or of a comment. */
function nameOf({ id, content, element = 'main', key, timestamp, username, text }: Entry): unknown {
  if (timestamp !== undefined) return [timestamp, username, text].map(textOf).join(' ')
  return id ?? content ?? (key === undefined ? undefined : `${textOf(element)} ${textOf(key)}`)
}

const isComment = ({ timestamp }: Entry): boolean => typeof timestamp === 'number'
const timeOf = ({ timestamp }: Entry): number => Number(timestamp)

const isNamedList = (list: unknown): boolean =>
  Array.isArray(list) && list.every((entry) => isObject(entry) && nameOf(entry) !== undefined)

/** Entries that a block was given, as the values that a function returns: those that either added stay. */
function joinLists([base, here, theirs]: Lists): Entry[] {
  // An element can have the same attribute from its component and from the operator.
  const [before, own, others] = [base, here, theirs].map((list) => byName(list, (entry) => textOf(nameOf(entry)))) as [
    Named,
    Named,
    Named,
  ]
  const isOwnChange = (name: string) => !isSameValue(before.get(name), own.get(name))
  const standing = [...others].flatMap(([name, entry]) => {
    if (!isOwnChange(name)) return [[name, entry] as const]
    const changed = own.get(name)
    return changed ? [[name, joinEntries(before.get(name), changed, entry)] as const] : []
  })
  const joined = [...standing, ...[...own].filter(([name]) => !others.has(name) && isOwnChange(name))]
  const orderOf = (list: Named) => [...list.keys()].filter((name) => before.has(name) && own.has(name))
  if (!isSameValue(orderOf(before), orderOf(own))) {
    const places = new Map([...own.keys()].map((name, place) => [name, place]))
    const placeOf = ([name]: readonly [string, Entry]) => places.get(name) ?? here.length
    joined.sort((one, other) => placeOf(one) - placeOf(other))
  }
  const entries = joined.map(([, entry]) => entry)
  return entries.every(isComment) ? entries.toSorted((one, other) => timeOf(one) - timeOf(other)) : entries
}

/** Who adds a copy of a column takes no pin from it that somebody else adds at the same time. */
function joinEntries(base: Entry = {}, here: Entry, theirs: Entry): Entry {
  const fields = [...new Set([...Object.keys(theirs), ...Object.keys(here)])].map((field) => {
    const isOwn = !isSameValue(base[field], here[field])
    return [field, (isOwn ? here : theirs)[field]] as const
  })
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

/** Wires of both stay: each stands on another block too. An in-pin has room for one, and so has an out-pin of a flow. */
function joinPins(side: Side, ...blocks: [base: ActionRecord, here: ActionRecord, theirs: ActionRecord]): PinEntry[] {
  const [base, here, theirs] = blocks.map((block) => block[`${side}_pins`])
  const added = here!.filter((entry) => !isIn(base!, entry))
  const isTaken = ({ in_id, out_id }: PinEntry) =>
    added.some((one) => (side === 'in' ? one.in_id === in_id : one.type === 'flow' && one.out_id === out_id))
  const isLeft = (entry: PinEntry) => !isTaken(entry) && (isIn(here!, entry) || !isIn(base!, entry))
  const standing = theirs!.filter((entry) => isIn(added, entry) || isLeft(entry))
  // In the order that is there already: two windows that differ in nothing else would take turns for long.
  return [...standing, ...added.filter((entry) => !isIn(standing, entry))]
}
