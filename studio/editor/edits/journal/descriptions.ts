import type { EditKind, RevisionOperation } from './journal'

const SINGLE: Readonly<Record<EditKind, (id: string, keys: readonly string[]) => string>> = {
  create: (id) => `Created action (${id})`,
  delete: (id) => `Deleted action (${id})`,
  update: (id, keys) => (keys.length === 1 ? `Changed ${keys[0]} (${id})` : `Updated ${keys.length} fields (${id})`),
  move: (id) => `Moved action (${id})`,
  connect: () => 'Connected actions',
}

/** Describes a step beside undo if it has no description of its own. */
export function describeOperations(operations: readonly RevisionOperation[]): string {
  const [{ type, actionGuid, changes }] = operations as [RevisionOperation]
  if (operations.length === 1)
    return SINGLE[type](
      actionGuid.slice(0, 8),
      changes.map(({ key }) => key),
    )
  return `${type[0]!.toUpperCase()}${type.slice(1)} ${operations.length} actions`
}
