import { getTypeFromName } from '#core/blueprints/block-colors'
import { meta } from '../../model/read-block'
import { always, anything, record } from '../../model/readers'
import type { RecordMeta } from '../../model/records'

/** A block that defines a reference, as the cluster has it. */
interface DefiningBlock {
  readonly _meta: RecordMeta
  readonly value?: unknown
  readonly unsaved?: unknown
}
export const readDefiningBlock = record<DefiningBlock>({
  _meta: always(meta, { guid: '' }),
  value: anything,
  unsaved: anything,
})

export const referenceName = (text: string): string => text.replaceAll(' ', '-').toLowerCase()

/** The type of block that defines the references which a block may use. */
export function definingTypes(type: string): string {
  const group = type.startsWith('execute_function') || type === 'function_custom_execute_from_trigger'
  return `${group ? 'execute_function' : getTypeFromName(type)}_define_reference`
}

/** The names that blocks define, each once. A draft's name comes before the saved one. */
export const referencesOf = (blocks: readonly DefiningBlock[]): string[] => [
  ...new Set(
    blocks
      .map(({ value, unsaved }) => (unsaved as Partial<DefiningBlock> | null | undefined)?.value ?? value)
      .filter((value): value is string => typeof value === 'string' && value !== ''),
  ),
]

export const isReferenceTaken = (blocks: readonly DefiningBlock[], name: string, guid: string): boolean =>
  blocks.some(({ value, _meta }) => _meta.guid !== guid && typeof value === 'string' && value.toLowerCase() === name)
