import { isSameValue } from '../edits/journal/fields'
import type { Step } from '../edits/journal/journal'
import type { ActionRecord } from '../model/records'
import { useEditor } from '../use-editor'

export type Fields = Readonly<Record<string, unknown>>

/** A copy of the block with other fields; those that are undefined are gone from it. */
export const withFields = (block: ActionRecord, fields: Fields): ActionRecord =>
  Object.fromEntries(Object.entries({ ...block, ...fields }).filter(([, value]) => value !== undefined)) as ActionRecord

/** A form shows nothing, or an empty box, for a field that isn't there. */
const filled = (value: unknown) => (value === false || value === '' ? undefined : value)

/** Of a form's fields those that are not as the form found them when it opened: a colleague may have changed the others. */
export const editedFields = (opened: Fields, fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([key, value]) => !isSameValue(filled(opened[key]), filled(value))))

interface ChangeOptions {
  readonly takesPins?: boolean
  readonly step?: Step
  /** For a change that is worked out: the block as it was when the operator began to type. */
  readonly begun?: ActionRecord
}

/**
 * What a popup does to its block: it changes fields of the record as it is at that moment, so a colleague's change of
 * the others stays. Fields that are so already are written by nobody: the draft keeps its author. Answers whether the
 * block has them now. With `takesPins` the wires of pins that go with the change go too, off both blocks.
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
