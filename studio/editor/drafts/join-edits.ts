import { isObject, textOf } from '#libs/values'
import { diffFields, isIn, isSameValue, isWorkOn } from '../journal/fields'
import type { ActionRecord, PinDef, PinEntry, Side } from '../model/records'
import { maskSecret } from '#core/secrets'
import { isPinLiteral } from '../model/wires'

/**
 * The block as somebody else left it, with what was done here on top. `base` is the copy that both began from. Of two
 * values for the same field the one from here counts.
 */
export function joinEdits(base: ActionRecord, here: ActionRecord, theirs: ActionRecord): ActionRecord {
  if (!base.is_removed && !here.is_removed !== !theirs.is_removed && isWorkOn(base, here.is_removed ? theirs : here))
    return joinEdits(base, withoutRemoval(base, here), withoutRemoval(base, theirs))
  const fields = diffFields(base, here).map(({ key, newValue }) => {
    const side = key === 'in_pins' ? 'in' : key === 'out_pins' ? 'out' : null
    if (side) return [key, joinPins(side, base, here, theirs)]
    const lists = [base[key], here[key], theirs[key]].map((list) => list ?? [])
    const areOfBoth = !isSameValue(base[key], theirs[key]) && lists.every(isPinList)
    return [key, areOfBoth ? joinOwnPins(lists as PinLists) : newValue]
  })
  const joined = { ...theirs, ...Object.fromEntries(fields) }
  // The pins of a block that calls a function are those of that function, not of both that were chosen.
  if (!isSameValue(calledBy(base), calledBy(here))) joined.custom_pins = here.custom_pins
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

const PIN_LISTS = ['custom_pins', 'custom_in_pins', 'custom_out_pins'] as const
const OF_PIN = /^custom_\w+ /

type Values = Readonly<Record<string, unknown>>

function valuesOf({ l10n, ...block }: ActionRecord): Values {
  const literals = block.in_pins.filter(isPinLiteral).map(({ in_id, value }) => [`pin ${in_id}`, value])
  const fields = Object.entries(block).filter(([key]) => !OF_THE_CANVAS.test(key))
  // Each language has a path of its own.
  const paths = (Array.isArray(l10n) ? l10n : []).filter(isObject)
  const pathsByLanguage = paths.map(({ language, url }) => [`path ${textOf(language)}`, url])
  // What a pin is called, and what is said of it.
  const words = PIN_LISTS.flatMap((list) =>
    (block[list] ?? []).flatMap(({ id, ...pin }) =>
      Object.entries(pin).map(([field, value]) => [`${list} ${id} ${field}`, value]),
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

type PinLists = [base: readonly PinDef[], here: readonly PinDef[], theirs: readonly PinDef[]]

const isPinList = (list: unknown): boolean =>
  Array.isArray(list) && list.every((pin) => isObject(pin) && pin.id !== undefined)

/** Pins that a block was given, as the values that a function returns: those that either added stay. */
function joinOwnPins([base, here, theirs]: PinLists): PinDef[] {
  const [before, own, others] = [base, here, theirs].map((pins) => new Map(pins.map((pin) => [pin.id, pin])))
  const isOwnChange = (id: PinDef['id']) => !isSameValue(before!.get(id), own!.get(id))
  const left = theirs.flatMap((pin) => (isOwnChange(pin.id) ? (own!.get(pin.id) ?? []) : pin))
  const joined = [...left, ...here.filter(({ id }) => !others!.has(id) && isOwnChange(id))]
  const orderOf = (pins: readonly PinDef[]) => pins.flatMap(({ id }) => (before!.has(id) && own!.has(id) ? id : []))
  if (isSameValue(orderOf(base), orderOf(here))) return joined
  const places = new Map(here.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: PinDef) => places.get(id) ?? here.length
  return joined.toSorted((one, other) => placeOf(one) - placeOf(other))
}

/** Wires of both stay: each stands on another block too. An in-pin has room for one. */
function joinPins(side: Side, ...blocks: [base: ActionRecord, here: ActionRecord, theirs: ActionRecord]): PinEntry[] {
  const [base, here, theirs] = blocks.map((block) => block[`${side}_pins`])
  const added = here!.filter((entry) => !isIn(base!, entry))
  const isTaken = (entry: PinEntry) =>
    side === 'in' ? added.some(({ in_id }) => in_id === entry.in_id) : isIn(added, entry)
  const others = theirs!.filter((entry) => !isTaken(entry) && (isIn(here!, entry) || !isIn(base!, entry)))
  return [...others, ...added]
}
