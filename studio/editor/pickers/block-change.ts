import { isSameValue } from '../edits/journal/fields'
import type { Step } from '../edits/journal/journal'
import type { ActionRecord } from '../model/records'
import { useEditor } from '../use-editor'

export type Fields = Readonly<Record<string, unknown>>

/** A copy of the block with other fields. Undefined ones are removed. */
export const withFields = (block: ActionRecord, fields: Fields): ActionRecord =>
  Object.fromEntries(Object.entries({ ...block, ...fields }).filter(([, value]) => value !== undefined)) as ActionRecord

/** A form shows a missing field as empty, so false and an empty text count as missing. */
const filled = (value: unknown) => (value === false || value === '' ? undefined : value)

/** The fields of a form that the operator has changed since it opened. A colleague may have changed the others. */
export const editedFields = (opened: Fields, fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([key, value]) => !isSameValue(filled(opened[key]), filled(value))))

interface ChangeOptions {
  readonly takesPins?: boolean
  readonly step?: Step
  /** The block as it was when the operator began to type. Used for changes that are worked out from the block. */
  readonly begun?: ActionRecord
}

/**
 * Changes fields of a popup's block. It works on the record as it is at that moment, so a colleague's changes of other
 * fields stay. Fields that already have the value are not written, and the draft keeps its author. Answers whether the
 * block has the fields now. With `takesPins` the wires of pins that go with the change are removed too, off both
 * blocks.
 */
export function useBlockChange(props: { readonly action: ActionRecord }) {
  const { blocks, components, drafts } = useEditor()
  const current = () => blocks.records.get(props.action._meta.guid)
  let begun = current()
  return (
    change: Fields | ((block: ActionRecord) => Fields),
    { takesPins = false, step, begun: typedSince }: ChangeOptions = {},
  ): boolean => {
    // A popup that waited for the cluster may be closed by now: then its `action` is an old record.
    const block = current()
    if (!block) return false
    const isWorkedOut = typeof change === 'function'
    const fields = isWorkedOut ? change(block) : change
    if (Object.entries(fields).every(([key, value]) => isSameValue(block[key], value))) return true
    const edited = withFields(block, fields)
    const options = { step, begun: isWorkedOut ? typedSince : begun }
    const isDone = takesPins
      ? drafts.updateActions(components.withoutLostWires(edited), options)
      : drafts.updateActionWithData(edited, options)
    begun = current()
    return isDone
  }
}
