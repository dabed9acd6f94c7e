import type { ActionRecord, PinEntry } from '../../model/records'
import { isPinLiteral } from '../../model/wires'
import { isIn, isSameValue } from './fields'
import type { RevisionOperation } from './journal'

/**
 * The operation as if it had been done on the `settled` block, and not on its `base`: to undo it gives back nothing that
 * others have given up. Wires stay as they were, since each stands on another block too.
 */
export function rebased(operation: RevisionOperation, base: ActionRecord, settled: ActionRecord): RevisionOperation {
  const literalAt = ({ in_id }: PinEntry) => settled.in_pins.find((one) => isPinLiteral(one) && one.in_id === in_id)
  const isOfBase = (entry: PinEntry) => isPinLiteral(entry) && isIn(base.in_pins, entry)
  function valueBefore(key: string, value: unknown): unknown {
    if (key === 'out_pins') return value
    if (key === 'in_pins')
      return (value as readonly PinEntry[] | undefined)?.flatMap((entry) =>
        isOfBase(entry) ? (literalAt(entry) ?? []) : entry,
      )
    return isSameValue(value, base[key]) ? settled[key] : value
  }
  const changes = operation.changes.map((change) => ({
    ...change,
    previousValue: valueBefore(change.key, change.previousValue),
  }))
  return { ...operation, changes }
}
