import { readBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { TimelineEntry } from './saves'

/** Says what the block is to the cluster and to this window, not what somebody has made of it. */
const NO_HISTORY = /^(?:_.*|unsaved|searchresults|modified_user)$/

/**
 * The canvas before these saves, which are its latest. What they changed is taken back, the newest change first. A
 * field that a save was the first to fill stays: what came before it was not written down.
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
    past.set(actionGuid, { ...block, ...past.get(actionGuid), ...earlier })
  }
  return [...now].map(([guid, block]) => readBlock(past.get(guid)) ?? block)
}
