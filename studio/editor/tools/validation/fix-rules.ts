import { listOf, recordsIn } from '#components/format/row'
import { isObject } from '#libs/values'
import type { ValidationFinding } from '../../model/findings'
import { isFlow } from '../../model/finding-words'
import {
  blockRef,
  codeWord,
  parsePinPath,
  say,
  type PinPath,
  type ValidationContext,
  type Words,
} from '../../model/words'

/** A copy of a block, or of an entry in it, that repairs may write into. */
export type Fields = Record<string, unknown>
export type CopyOf = (guid: unknown) => Fields | undefined

/** One change of a block. All rules look before any step is made, so a step may find its work done. */
export interface FixStep {
  readonly guid: string
  readonly line: Words
  apply(): void
  /** The guid of a block that must be missing on the cluster too. */
  readonly recheck?: string
}

/** The place of a finding in the copied block. */
export interface Site {
  readonly finding: ValidationFinding
  readonly guid: string
  readonly block: Fields
  readonly pin: PinPath | null
  /** The entries on the pin's side, and the one with the finding. */
  readonly entries: unknown[]
  readonly entry: unknown
  readonly copyOf: CopyOf
  readonly context: ValidationContext
}

export function siteOf(finding: ValidationFinding, copyOf: CopyOf, context: ValidationContext): Site | null {
  const block = copyOf(finding.guid)
  if (!block) return null
  const pin = parsePinPath(finding.path)
  const entries = pin ? listOf(block[pin.side]) : []
  return { finding, guid: finding.guid!, block, pin, entries, entry: pin && entries[pin.index], copyOf, context }
}

const WIRES = {
  in_pins: { id: 'in_id', opposite: 'out_pins' },
  out_pins: { id: 'out_id', opposite: 'in_pins' },
} as const
type WireSide = keyof typeof WIRES

const isWireSide = (side: unknown): side is WireSide => side === 'in_pins' || side === 'out_pins'

const isSameWire = (one: Fields, other: Fields): boolean =>
  one.in_id === other.in_id && one.out_id === other.out_id && (one.action_guid || '') === (other.action_guid || '')

/** The entry of the same wire on the block at its other end. */
const otherEnd = ({ guid, copyOf }: Site, side: WireSide, wire: Fields): Fields | undefined =>
  recordsIn(copyOf(wire.action_guid)?.[WIRES[side].opposite]).find((entry) =>
    isSameWire(entry, { ...wire, action_guid: guid }),
  )

function remove(entries: unknown[], isGone: (entry: unknown) => boolean): void {
  entries.splice(0, entries.length, ...entries.filter((entry) => !isGone(entry)))
}

function rename(record: Fields, from: string, to: string | null): void {
  if (!Object.hasOwn(record, from)) return
  if (to) record[to] = record[from]
  delete record[from]
}

/** Repairs that need no judgement, by the finding's code. Null if the repair doesn't fit the block. */
export const FINDING_FIXES: Readonly<Record<string, (site: Site) => readonly FixStep[] | null>> = {
  unknown_field({ finding, guid, block, pin, entry }) {
    const target = pin ? entry : block
    const key = pin ? pin.key : finding.path
    if (!isObject(target) || !key || key === '_meta' || !Object.hasOwn(target, key)) return null
    const where = pin ? ' from a wire' : ''
    const name = finding.didYouMean && !Object.hasOwn(target, finding.didYouMean) ? finding.didYouMean : null
    const line = name
      ? say`Rename the old setting ${codeWord(key)} to ${codeWord(name)}${where}`
      : say`Remove the old setting ${codeWord(key)}${where}`
    return [{ guid, line, apply: () => rename(target, key, name) }]
  },

  unknown_type({ finding: { path, didYouMean, message }, guid, block }) {
    if (path !== 'type' || !didYouMean || !message?.includes('alias of')) return null
    const line = say`Change its type name from ${codeWord(block.type)} to ${codeWord(didYouMean)}`
    return [{ guid, line, apply: () => void (block.type = didYouMean) }]
  },

  unknown_pin(site) {
    const {
      finding: { didYouMean, message, allowed },
      guid,
      pin,
      entry,
    } = site
    if (!isWireSide(pin?.side) || !/^(?:in|out)_id$/.test(pin.key ?? '') || !isObject(entry)) return null
    if (!didYouMean || !message?.includes('display state') || !allowed?.includes(didYouMean)) return null
    const key = pin.key!
    const name = entry[key]
    if (typeof name !== 'string' || allowed.includes(name)) return null
    const far = entry.action_guid ? otherEnd(site, pin.side, entry) : undefined
    if (entry.action_guid && !far) return null
    const line = say`Use the pin id ${codeWord(didYouMean)} instead of the name ${codeWord(name)}`
    const step = (owner: unknown, wire: Fields): FixStep => ({
      guid: String(owner),
      line,
      apply: () => void (wire[key] = didYouMean),
    })
    return far ? [step(guid, entry), step(entry.action_guid, far)] : [step(guid, entry)]
  },

  duplicate_wire({ finding, guid, pin, entries, entry, context }) {
    const first = parsePinPath(finding.conflict)
    if (!pin || !first || pin.key || first.key || pin.side !== first.side || pin.index === first.index) return null
    const kept = entries[first.index]
    if (!isObject(entry) || !isObject(kept) || !isSameWire(entry, kept)) return null
    const isOut = pin.side === 'out_pins'
    const why = isOut && isFlow(entry.type) ? ', so it runs once' : ''
    const other = blockRef(entry.action_guid, context)
    const line = say`Remove the second copy of the wire ${isOut ? 'to' : 'from'} ${other}${why}`
    return [{ guid, line, apply: () => remove(entries, (one) => one === entry) }]
  },

  invalid_pin({ guid, pin, entries, entry }) {
    if (!pin || pin.key || pin.index >= entries.length) return null
    if (isObject(entry) && (entry.action_guid || 'value' in entry || 'default_value' in entry)) return null
    return [{ guid, line: ['Remove an incomplete wire entry'], apply: () => remove(entries, (one) => one === entry) }]
  },

  whitespace_id(site) {
    const {
      finding: { grade, didYouMean },
      guid,
      pin,
      entry,
      block,
    } = site
    const key = pin?.key ?? 'id'
    if (grade !== 'error' || !pin || !didYouMean || !isObject(entry)) return null
    const id = entry[key]
    if (typeof id !== 'string' || !/\s/.test(id) || id.trim().replace(/\s+/g, '_') !== didYouMean) return null
    const line = say`Rename the pin id ${codeWord(id)} to ${codeWord(didYouMean)}`
    // The pin's name also stands in its wires, on both of their blocks. It is changed there too, or they would come
    // off. A block's own pins are in-pins.
    const side = pin.side === 'out_pins' ? 'out_pins' : 'in_pins'
    const { id: field } = WIRES[side]
    const wires = recordsIn(block[side]).filter((wire) => wire[field] === id)
    const named = [
      { owner: guid, record: entry, field: key },
      ...wires.flatMap((wire) => {
        const far = otherEnd(site, side, wire)
        const ends = far ? [{ owner: String(wire.action_guid), record: far, field }] : []
        return [{ owner: guid, record: wire, field }, ...ends]
      }),
    ]
    return [...new Set(named.map(({ owner }) => owner))].map((owner) => ({
      guid: owner,
      line,
      apply: () => named.forEach((one) => one.owner === owner && (one.record[one.field] = didYouMean)),
    }))
  },

  dangling_action_guid({ finding: { pin: side, target }, guid, block, context }) {
    if (!isWireSide(side) || !target || context.block(target)) return null
    const entries = listOf(block[side])
    const isDangling = (entry: unknown) => isObject(entry) && entry.action_guid === target
    if (!entries.some(isDangling)) return null
    const line = ['Remove the wire to a block that no longer exists']
    return [{ guid, line, apply: () => remove(entries, isDangling), recheck: target }]
  },
}
