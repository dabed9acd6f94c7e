import { renamePins, type PinChange } from './pin-changes'
import type { ActionRecord, ActionTypeDefinition } from './records'

/** Types whose second version has other names for its pins. */
const FIRST_DEFINED = /^(object|array|value|number|date)_first_defined$/

/** The type that replaces an outdated one; null if there is none. */
export function newestType({ type }: ActionRecord, { deprecated, replace_with }: ActionTypeDefinition): string | null {
  const [, kind] = FIRST_DEFINED.exec(type) ?? []
  if (kind) return `${kind}_logical_or`
  return deprecated && typeof replace_with === 'string' && replace_with ? replace_with : null
}

export const upgrade: PinChange = ({ block, definition, records }) => {
  const type = newestType(block, definition)
  if (!type) return []
  const [, kind] = FIRST_DEFINED.exec(block.type) ?? []
  if (!kind) return [{ ...block, type }]
  const names: Readonly<Record<string, string>> = { [`${kind}_0`]: 'first', [`${kind}_1`]: 'second' }
  return renamePins({ ...block, type }, records, (id, side) => (side === 'in' && names[id]) || id)
}
