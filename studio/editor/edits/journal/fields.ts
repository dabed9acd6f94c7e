import { hashOf } from '#libs/cluster-color'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord, PinEntry } from '../../model/records'

/** One field of a block, before and after a change; undefined where the block didn't have it. */
export interface FieldChange {
  readonly key: string
  readonly previousValue?: unknown
  readonly newValue?: unknown
}

/** Fields that aren't the operator's work: who wrote the block and when, and how large it is drawn. */
const NO_WORK = /^(?:_.*|searchresults|modified_(?:user|at|date)|placeholder_(?:width|height)|min_width)$/

/** Compares values as text. Left out are the labels with which pins were last drawn. */
const asText = (value: unknown) => JSON.stringify(value, (key, inner) => (key === 'out_state' ? undefined : inner))

export const isSameValue = (one: unknown, other: unknown): boolean => one === other || asText(one) === asText(other)

type Fields = Partial<ActionRecord>

/** The fields that differ. Of component blocks only the settings count, since the rest follows from them. */
export function diffFields(before: Fields, after: Fields): FieldChange[] {
  const [previous, next] = [settingsOf(before), settingsOf(after)]
  const keys = new Set([...Object.keys(previous), ...Object.keys(next)])
  return [...keys]
    .filter((key) => !NO_WORK.test(key) && !isSameValue(previous[key], next[key]))
    .map((key) => ({ key, previousValue: previous[key], newValue: next[key] }))
}

/** Fields that the cluster itself changes when it saves a draft. */
const BY_SAVING = /^(?:is_created|blueprint_guid|blueprint_title)$/

export const diffWork = (before: Fields, after: Fields): FieldChange[] =>
  diffFields(before, after).filter(({ key }) => !BY_SAVING.test(key))

export const isSameWork = (one: Fields, other: Fields): boolean => !diffWork(one, other).length

const shortForms = new WeakMap<Fields, number>()

/** A number for the work in a block, the same in all windows. */
export function shortWork(block: Fields): number {
  if (!shortForms.has(block)) {
    const fields = diffWork({}, block).map(({ key, newValue }) => `${key}:${asText(newValue)}`)
    shortForms.set(block, hashOf(fields.toSorted().join()))
  }
  return shortForms.get(block)!
}

/** Whether more differs than how far the field of a text has grown. Of a frame the size is work. */
export const isMoreThanSize = (before: ActionRecord, after: ActionRecord): boolean =>
  diffWork(before, after).some(({ key }) => after.type === 'group' || (key !== 'width' && key !== 'height'))

export const isIn = (pins: readonly PinEntry[], entry: PinEntry): boolean =>
  pins.some((other) => isSameValue(other, entry))

/** Whether two lists have the same entries, in whatever order. */
export const isSameSet = (one: readonly PinEntry[], other: readonly PinEntry[]): boolean =>
  one.length === other.length && one.every((entry) => isIn(other, entry)) && other.every((entry) => isIn(one, entry))

/** What the editor works out for a function when somebody edits its returns. */
const OF_RETURNS = /^function_return_(?:guids|pins)$/

/** Whether a copy holds work of its author. Neither a save, nor the mere loss of a wire, nor what the editor does counts. */
export const isWorkOn = (base: ActionRecord, copy: ActionRecord): boolean =>
  diffWork({ ...base, in_pins: [], out_pins: [] }, { ...copy, in_pins: [], out_pins: [] }).some(
    ({ key }) => !OF_RETURNS.test(key),
  ) || [...copy.in_pins, ...copy.out_pins].some((entry) => !isIn([...base.in_pins, ...base.out_pins], entry))
