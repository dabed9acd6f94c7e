import { isObject } from '#libs/values'
import { settingsOf, withResultsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import { diffFields, isMoreThanSize, isSameValue, isWorkOn, type FieldChange } from './fields'
import { createPinsBack, isPinList, isWiring } from './pins-back'

export interface Changed {
  readonly actionGuid: string
  readonly changes: readonly FieldChange[]
  readonly made?: ActionRecord
}

/** What the editor works out for functions, also after an undo: it may find something else than the step had. */
const isDerived = ({ key }: FieldChange) => key === 'function_return_guids' || key === 'pre_function'
const isAboutPins = ({ key }: FieldChange) => key.endsWith('pins')

/**
 * Undoes a step's changes on these blocks, as far as they still stand. A field that somebody has changed since stays as
 * it is, and so does each wire, on both of its blocks. If a block was removed, all its wires stay, and the rest too where
 * others have worked on it. A new block stays once they have, and a text that somebody has replaced keeps its size.
 * `stale` names the blocks on which something stays.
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
  /** Whether the block was removed since, and not by this step. */
  const isRemovedSince = ({ actionGuid, changes }: Changed) =>
    records.get(actionGuid)?.is_removed && !changes.some(({ key }) => key === 'is_removed')
  const isTheirs = (operation: Changed) =>
    isNeeded(operation) || (isRemovedSince(operation) && isShared(operation.actionGuid))
  const stands = (block: ActionRecord | undefined, { key, newValue }: FieldChange) =>
    block !== undefined && isSameValue(block[key], newValue)
  const stuck = new Set<string>()
  for (const operation of operations) {
    const { actionGuid, changes } = operation
    const block = records.get(actionGuid)
    // A removed block can still be edited, but not wired.
    const isUnwired = isRemovedSince(operation) && changes.some(isWiring)
    const pins = changes.filter((change) => isAboutPins(change) && !isPinList(change))
    const areChanged = !block || !pins.every((change) => stands(block, change))
    if (isTheirs(operation) || isUnwired || areChanged) stuck.add(actionGuid)
  }
  const pinsBack = createPinsBack(operations, records, stuck)

  const stale = new Set<string>()
  const blocks = operations.flatMap((operation) => {
    const { actionGuid, changes } = operation
    const block = records.get(actionGuid)
    const isFree = (change: FieldChange) => (isAboutPins(change) ? !stuck.has(actionGuid) : stands(block, change))
    const free = isTheirs(operation) ? [] : changes.filter(isFree)
    if (changes.some((change) => !free.includes(change) && !isDerived(change))) stale.add(actionGuid)
    if (!block) return []
    const fields: Record<string, unknown> = { ...block }
    for (const change of free) {
      const { key, previousValue } = change
      const { pins, isWhole } = isPinList(change) ? pinsBack(block, change) : { pins: undefined, isWhole: true }
      if (!isWhole) stale.add(actionGuid)
      if (previousValue === undefined && !pins?.length) delete fields[key]
      else fields[key] = pins ?? previousValue
    }
    const changed = fields as unknown as ActionRecord
    const isChanged = free.length < changes.length ? isMoreThanSize(block, changed) : diffFields(block, changed).length
    return isChanged ? [withResultsOf(whole.get(actionGuid)!, changed)] : []
  })
  return { blocks, stale }
}

/** The same changes in reverse. Undoing these redoes the step. */
export const reversed = ({ actionGuid, changes }: Changed): Changed => ({
  actionGuid,
  changes: changes.map(({ key, ...values }) => ({
    key,
    previousValue: values.newValue,
    newValue: values.previousValue,
  })),
})

/** Whether a stored value is a valid operation. Pins that are no list would break the whole canvas. */
export function isOperation(row: unknown): row is Changed {
  if (!isObject(row) || typeof row.actionGuid !== 'string' || !Array.isArray(row.changes)) return false
  const isCopy = (copy: unknown) => isObject(copy) && [copy.in_pins, copy.out_pins].every(Array.isArray)
  if (![row.made, row.stood].every((copy) => copy === undefined || isCopy(copy))) return false
  return row.changes.every((change) => {
    if (!isObject(change) || typeof change.key !== 'string') return false
    const { key, previousValue, newValue } = change
    const isRead = (list: unknown) => Array.isArray(list) || (list === undefined && !isWiring({ key }))
    return !isPinList({ key }) || [previousValue, newValue].every(isRead)
  })
}
