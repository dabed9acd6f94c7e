import type { ActionRecord } from './records'

/** Types of blocks that write documents, by what they do. */
export const WRITERS = {
  create: ['function_create_document', 'function_create_document_from_mutations', 'function_create_documents'],
  update: ['function_update_document', 'function_update_document_mutations', 'function_update_documents'],
  restore: ['function_restore_document', 'function_restore_documents'],
  remove: ['function_remove_document', 'function_remove_documents'],
} as const

const SAVES = [...WRITERS.create, ...WRITERS.update, ...WRITERS.restore]

/** The types of blocks that cause each storage event. */
export const WRITERS_OF_EVENT: Readonly<Record<string, readonly string[]>> = {
  document_created: WRITERS.create,
  document_saved: SAVES,
  document_validate: SAVES,
  document_updated: [...WRITERS.update, ...WRITERS.restore],
  document_removed: WRITERS.remove,
}

/** The storages of the block that is wired to the storage pin. */
export function wiredStorages(
  { in_pins }: ActionRecord,
  blocks: ReadonlyMap<string, ActionRecord>,
): readonly string[] | undefined {
  const wire = in_pins.find(({ type, action_guid }) => type === 'storage' && action_guid)
  return blocks.get(wire?.action_guid ?? '')?.storages
}

/** The storage events that a block of this type causes. */
export const eventsOfWriter = (type: string): readonly string[] =>
  Object.keys(WRITERS_OF_EVENT).filter((event) => WRITERS_OF_EVENT[event]!.includes(type))
