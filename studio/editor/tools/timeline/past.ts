import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { TimelineEntry } from './saves'

/** Fields that aren't taken back: they belong to the cluster or this window, not to anybody's work. */
const NO_HISTORY = /^(?:_.*|unsaved|searchresults|modified_user)$/

/**
 * The block without its draft. One that was never saved is not there, and one whose removal isn't saved is. Its author
 * stays in the record, by which all who follow the blocks know that the draft isn't gone.
 */
function withoutDraft(block: ActionRecord, saved: ActionRecord | undefined): ActionRecord {
  const { _meta, is_created = false, modified_user } = block
  if (!modified_user) return block
  return saved ? { ...saved, _meta, modified_user } : { ...block, is_removed: is_created }
}

/**
 * The canvas as it was before these saves, which are the latest ones. Drafts are left out, and the changes of the saves
 * are taken back, the newest first. A field that a save was the first to fill stays, since its earlier value was not
 * recorded. Before no save is now, with all drafts.
 */
export function blocksBefore(
  saves: readonly TimelineEntry[],
  today: ReadonlyMap<string, ActionRecord>,
  savedCopy: (guid: string) => ActionRecord | undefined,
): readonly ActionRecord[] {
  if (!saves.length) return [...today.values()]
  const now = new Map([...today].map(([guid, block]) => [guid, withoutDraft(block, savedCopy(guid))]))
  const past = new Map<string, Record<string, unknown>>()
  const operations = saves.flatMap(({ revisions }) => revisions.flatMap((revision) => revision.operations))
  for (const { actionGuid, changes } of operations.toReversed()) {
    const block = now.get(actionGuid)
    if (!block) continue
    const known = changes.filter(({ key, previousValue }) => previousValue !== undefined && !NO_HISTORY.test(key))
    const earlier = Object.fromEntries(known.map(({ key, previousValue }) => [key, previousValue]))
    // A block stood before its first removal, though `is_removed` had no value then.
    const stood = changes.some(({ key }) => key === 'is_removed') && { is_removed: false }
    past.set(actionGuid, { ...block, ...past.get(actionGuid), ...stood, ...earlier })
  }
  return [...now].map(([guid, block]) => readBlock(past.get(guid)) ?? block)
}
