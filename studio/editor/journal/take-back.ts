import { isObject } from '#libs/values'
import { settingsOf, withResultsOf } from '../model/component-blocks'
import type { ActionRecord, PinEntry } from '../model/records'
import { diffFields, isSameValue, isWorkOn, type FieldChange } from './fields'

export interface Changed {
  readonly actionGuid: string
  readonly changes: readonly FieldChange[]
  readonly made?: ActionRecord
}

const WIRED: readonly string[] = ['in_pins', 'out_pins']
const isAboutPins = ({ key }: FieldChange) => key.endsWith('pins')

/**
 * The blocks with a step's changes taken back, as far as they still stand. A field that somebody changed since stays as
 * it is. Where that is a list of pins, or the block was removed, all its pins stay, and so do the wires of other blocks
 * to it: a wire stands on both of its blocks or on none. A new block stays once others have worked on it.
 */
export function takeBack(
  operations: readonly Changed[],
  whole: ReadonlyMap<string, ActionRecord>,
  isShared: (guid: string) => boolean = () => false,
) {
  const records = new Map(
    operations.flatMap(({ actionGuid: guid }) => (whole.has(guid) ? [[guid, settingsOf(whole.get(guid)!)]] : [])),
  )
  function isNeeded({ actionGuid, changes, made }: Changed): boolean {
    if (!changes.some(({ key, previousValue }) => key === 'is_removed' && previousValue === true)) return false
    const block = records.get(actionGuid)
    const left = made && { ...made, ...Object.fromEntries(changes.map(({ key, newValue }) => [key, newValue])) }
    return isShared(actionGuid) || (left && block ? isWorkOn(left, block) : false)
  }
  const stands = (block: ActionRecord | undefined, { key, newValue }: FieldChange) =>
    block !== undefined && isSameValue(block[key], newValue)
  const stuck = new Set<string>()
  for (const operation of operations) {
    const { actionGuid, changes } = operation
    const block = records.get(actionGuid)
    // A removed block can still be edited, but not wired.
    const isWiring = changes.some(({ key }) => WIRED.includes(key)) && !changes.some(({ key }) => key === 'is_removed')
    const isRemovedSince = block?.is_removed && isWiring
    const pins = changes.filter(isAboutPins)
    if (isNeeded(operation) || isRemovedSince || !pins.every((change) => stands(block, change))) stuck.add(actionGuid)
  }
  const isStuck = ({ action_guid = '' }: PinEntry) => stuck.has(action_guid)

  let isWhole = true
  const blocks = operations.flatMap((operation) => {
    const { actionGuid, changes } = operation
    const block = records.get(actionGuid)
    const isFree = (change: FieldChange) => (isAboutPins(change) ? !stuck.has(actionGuid) : stands(block, change))
    const free = isNeeded(operation) ? [] : changes.filter(isFree)
    if (free.length < changes.length) isWhole = false
    if (!block) return []
    const fields: Record<string, unknown> = { ...block }
    for (const { key, previousValue } of free) {
      if (previousValue === undefined) delete fields[key]
      else if (WIRED.includes(key)) {
        const [before, now] = [previousValue, block[key]] as PinEntry[][]
        fields[key] = [...before!.filter((entry) => !isStuck(entry)), ...now!.filter(isStuck)]
      } else fields[key] = previousValue
    }
    const changed = fields as unknown as ActionRecord
    return diffFields(block, changed).length ? [withResultsOf(whole.get(actionGuid)!, changed)] : []
  })
  return { blocks, isWhole }
}

/** The same changes the other way round: taking these back does the step again. */
export const reversed = ({ actionGuid, changes }: Changed): Changed => ({
  actionGuid,
  changes: changes.map(({ key, ...values }) => ({
    key,
    previousValue: values.newValue,
    newValue: values.previousValue,
  })),
})

/** For what was stored. Pins that are no list would take the whole canvas down. */
export function isOperation(row: unknown): row is Changed {
  if (!isObject(row) || typeof row.actionGuid !== 'string' || !Array.isArray(row.changes)) return false
  const { made } = row
  if (made !== undefined && !(isObject(made) && WIRED.every((key) => Array.isArray(made[key])))) return false
  return row.changes.every((change) => {
    if (!isObject(change) || typeof change.key !== 'string') return false
    return !WIRED.includes(change.key) || [change.previousValue, change.newValue].every(Array.isArray)
  })
}
