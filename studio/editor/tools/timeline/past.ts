import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { TimelineEntry } from './saves'

/** Fields that aren't taken back: they belong to the cluster or this window, not to anybody's work. */
const NO_HISTORY = /^(?:_.*|unsaved|searchresults|modified_user)$/

/**
 * The canvas as it was before these saves, which are the latest ones. Their changes are taken back, the newest first. A
 * field that a save was the first to fill stays, since its earlier value was not recorded.
 */
export function blocksBefore(
  saves: readonly TimelineEntry[],
  now: ReadonlyMap<string, ActionRecord>,
): readonly ActionRecord[] {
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
