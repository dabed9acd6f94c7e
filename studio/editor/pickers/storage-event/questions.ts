import { having } from '../callers/find-blocks'
import { eventsOfWriter, wiredStorages, WRITERS_OF_EVENT } from '../../model/document-events'
import type { ActionRecord } from '../../model/records'

/** A question for the blocks on the other side of a storage event. */
export interface Question {
  /** The block that the question is about. */
  readonly guid: string
  readonly title: string
  /** The cluster's search for them; null if there can be none. */
  readonly bool: object | null
  readonly storages: readonly string[]
  /** The text below the name of a found block. */
  text(block: ActionRecord): string
  /** The text if no block is found. */
  readonly nobody: string
}

const ofTypes = (...types: readonly string[]) => ({ terms: { 'type.keyword': types } })

/** The question for blocks that cause a storage event. Null while the event has no type or storage. */
export function triggersOf({ _meta, event, storages }: ActionRecord): Question | null {
  if (!event || !storages?.length) return null
  const types = WRITERS_OF_EVENT[event] ?? []
  return {
    guid: _meta.guid,
    title: `Actions triggering: ${event.replaceAll('_', ' ')}`,
    bool: types.length ? { must: [ofTypes(...types), having('storages', storages)] } : null,
    storages,
    text: (block) => (block.storages ?? []).filter((name) => storages.includes(name)).join(', '),
    nobody: `Nothing writes into ${storages.join(', ')} in this way.`,
  }
}

/** The question for storage events that a writing block causes. Null while it has no storage to write into. */
export function triggeredBy(writer: ActionRecord, blocks: ReadonlyMap<string, ActionRecord>): Question | null {
  const { _meta, type } = writer
  const storages = wiredStorages(writer, blocks)
  if (!storages?.length) return null
  return {
    guid: _meta.guid,
    title: type,
    bool: { must: [ofTypes('storage_event'), having('event', eventsOfWriter(type)), having('storages', storages)] },
    storages,
    text: (block) => `Event: ${block.event}, Storages: ${block.storages!.join(', ')}`,
    nobody: `No storage event listens to this in ${storages.join(', ')}.`,
  }
}
