import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { TimelineEntry } from './saves'

/** Fields that aren't taken back: they belong to the cluster or this window, not to anybody's work. */
const NO_HISTORY = /^(?:_.*|unsaved|searchresults|modified_user)$/

/**
 * The canvas as it was before these saves, which are the latest ones. Their changes are taken back, the newest first. A
 * field that a save was the first to fill stays, since its earlier value was not recorded. Where that of
 * `is_removed` is missing, the block stood.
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
    const earlier = changes.flatMap(({ key, previousValue = key === 'is_removed' ? false : undefined }) =>
      previousValue === undefined || NO_HISTORY.test(key) ? [] : [[key, previousValue] as const],
    )
    past.set(actionGuid, { ...block, ...past.get(actionGuid), ...Object.fromEntries(earlier) })
  }
  return [...now].map(([guid, block]) => readBlock(past.get(guid)) ?? block)
}
