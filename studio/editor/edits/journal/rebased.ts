import type { ActionRecord, PinEntry } from '../../model/records'
import { isPinLiteral } from '../../model/wires'
import { isIn, isSameValue, type FieldChange } from './fields'
import type { RevisionOperation } from './journal'

/** A block as others have written it while an edit of it was pending, before and after. */
export interface Rebase {
  readonly base: ActionRecord
  readonly theirs: ActionRecord
  /** The pending edit, before and after it took in theirs. */
  readonly own?: ActionRecord
  readonly joined?: ActionRecord
  /** The cluster has refused the pending edit. */
  readonly isRefused?: boolean
}

/**
 * The operation as if it had been done on the block as it is since, and not on its `base`: to undo it gives back what
 * others have written there, and nothing that they have given up. Wires stay as they were, since each stands on another
 * block too, but for those that others have drawn as well.
 */
export function rebased(
  operation: RevisionOperation,
  { base, theirs, own, joined, isRefused }: Rebase,
): RevisionOperation {
  const literalAt = ({ in_id }: PinEntry) => theirs.in_pins.find((one) => isPinLiteral(one) && one.in_id === in_id)
  const isOfBase = (entry: PinEntry) => isPinLiteral(entry) && isIn(base.in_pins, entry)
  function pinsBefore(key: 'in_pins' | 'out_pins', { previousValue = [], newValue = [] }: FieldChange): PinEntry[] {
    const [before, after] = [previousValue, newValue] as [PinEntry[], PinEntry[]]
    // The same wire, drawn by others.
    const isTheirsToo = (entry: PinEntry) => isIn(after, entry) && !isIn(before, entry) && !isIn(base[key], entry)
    const given = before.flatMap<PinEntry>((entry) => (isOfBase(entry) ? (literalAt(entry) ?? []) : entry))
    return [...given, ...theirs[key].filter(isTheirsToo)]
  }
  function valueBefore(change: FieldChange): unknown {
    const { key, previousValue: value, newValue } = change
    // Of a removed block nothing else counts. To undo the same removal gives it back, unless the cluster refused that.
    if (theirs.is_removed) return key === 'is_removed' ? isRefused || !newValue || value : value
    if (key === 'in_pins' || key === 'out_pins') return pinsBefore(key, change)
    return isSameValue(value, base[key]) ? theirs[key] : value
  }
  /** Of a list that both have changed the joined one stands on the canvas. */
  function valueAfter(key: string, value: unknown): unknown {
    if (!own || !joined || key.endsWith('_pins') || isSameValue(joined[key], theirs[key])) return value
    return isSameValue(value, own[key]) ? joined[key] : value
  }
  const changes = operation.changes.map((change) => ({
    ...change,
    previousValue: valueBefore(change),
    newValue: valueAfter(change.key, change.newValue),
  }))
  return { ...operation, changes }
}
