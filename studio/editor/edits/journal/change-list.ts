import { blockColor, type TypeColors } from '#core/blueprints/block-colors'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import type { RevisionOperation } from './journal'

export interface ChangeEntry {
  readonly guid: string
  readonly label: string
  readonly typeLabel: string
  /** Red, green and blue, as in "138, 144, 153". */
  readonly color: string
  readonly summary: string
}

export interface ChangeListOptions {
  operations: readonly RevisionOperation[]
  typeOf(type: string): ActionTypeDefinition | undefined
  colors: TypeColors
}

/** The list of blocks with unsaved work, as the operator reads it. */
export function changeList(blocks: readonly ActionRecord[], options: ChangeListOptions): ChangeEntry[] {
  const { operations, typeOf, colors } = options
  const done = new Map(operations.map((operation) => [operation.actionGuid, operation]))
  return blocks.map((block) => {
    const { guid } = block._meta
    const { text, group } = typeOf(block.type) ?? {}
    const typeLabel = spaced(text || group || block.type)
    return {
      guid,
      label: nameOf(block) || typeLabel || 'Block',
      typeLabel,
      color: blockColor(block, colors),
      summary: summaryOf(done.get(guid)),
    }
  })
}

const spaced = (name: string): string => name.replace(/[-_]/g, ' ')

function nameOf({ label, event, name, field, function: called }: ActionRecord): string {
  const { field: fieldName } = (field ?? {}) as { field?: unknown }
  return String(label || event || name || fieldName || called?.event || '')
}

const NAMED = 3

function summaryOf(operation?: RevisionOperation): string {
  if (operation?.type === 'create') return 'Added'
  if (operation?.type === 'delete') return 'Removed'
  const keys = operation?.changes.map(({ key }) => key) ?? []
  if (!keys.length) return 'Modified'
  if (keys.length === 1 && keys[0] === 'position') return 'Moved'
  const more = keys.length > NAMED ? [`+${keys.length - NAMED} more`] : []
  return `Edited ${[...keys.slice(0, NAMED).map(spaced), ...more].join(', ')}`
}
