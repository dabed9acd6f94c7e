import type { ActionRecord } from './records'

/** Blocks that write documents, by what they do to them. */
export const WRITERS = {
  create: ['function_create_document', 'function_create_document_from_mutations', 'function_create_documents'],
  update: ['function_update_document', 'function_update_document_mutations', 'function_update_documents'],
  restore: ['function_restore_document', 'function_restore_documents'],
  remove: ['function_remove_document', 'function_remove_documents'],
} as const

const SAVES = [...WRITERS.create, ...WRITERS.update, ...WRITERS.restore]

/** The block types that make a storage event happen. */
export const WRITERS_OF_EVENT: Readonly<Record<string, readonly string[]>> = {
  document_created: WRITERS.create,
  document_saved: SAVES,
  document_validate: SAVES,
  document_updated: [...WRITERS.update, ...WRITERS.restore],
  document_removed: WRITERS.remove,
}

/** The storages of the block that is wired into the storage pin. */
export function wiredStorages(
  { in_pins }: ActionRecord,
  blocks: ReadonlyMap<string, ActionRecord>,
): readonly string[] | undefined {
  const wire = in_pins.find(({ type, action_guid }) => type === 'storage' && action_guid)
  return blocks.get(wire?.action_guid ?? '')?.storages
}

/** The storage events that a block type makes happen. */
export const eventsOfWriter = (type: string): readonly string[] =>
  Object.keys(WRITERS_OF_EVENT).filter((event) => WRITERS_OF_EVENT[event]!.includes(type))
