import type { Foundation } from '../../ground/foundation'
import { isSameValue, type FieldChange } from '../journal/fields'
import { takeBack, type Changed } from '../journal/take-back'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { AskedBlocks, LeftBatch } from './asked-blocks'
import { firstText, SOMEBODY, type ColleagueNews, type News } from './colleague-news'
import type { Edits } from './edits'
import { OF_THE_CANVAS } from './join-edits'
import type { KeptEdits } from './kept-edits'
import { LATE_MS, type LateWrite, type LateWrites } from './late-writes'
import type { LeftWork } from './left-work'

export type PutBackOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'username'> &
  Pick<Edits, 'updateActions'> &
  Pick<ColleagueNews, 'tellAll'> & {
    left: Pick<LeftWork, 'nameOf' | 'newsSince'>
    kept: Pick<KeptEdits, 'takeOver'>
    late: Pick<LateWrites, 'note'>
    askedBlocks: Pick<AskedBlocks, 'takeBack'>
    /** What is still to come from there is older than what this window writes. */
    noteGone(sender: string): void
    /** The page is still there. */
    isOpen(): boolean
  }

/** Brings back what an earlier page could not settle with the cluster, as far as nobody has changed the same since. */
export function createPutBack(options: PutBackOptions) {
  const { blocks, canEdit, username, updateActions, tellAll, askedBlocks, kept, late, left, noteGone, isOpen } = options
  const gone = new Set<string>()
  /** Has edits that stay on this device until the operator may edit again. */
  let waiting: ReadonlySet<string> = new Set()

  /** The operator's own write, and not what somebody has made of the block since. */
  function hasCome({ actionGuid, changes, since }: LateWrite): boolean {
    const block = blocks.records.get(actionGuid)!
    const settings = settingsOf(block)
    const { updated = 0 } = block._meta
    const isInTime = 1000 * updated < since + LATE_MS
    const isThere = changes.every(({ key, newValue }) => isSameValue(settings[key], newValue))
    return isThere && isInTime && block.modified_user === username()
  }

  /** What came after the page was gone gives way to what that page showed last. The rest may still come. */
  function replaceLate(writes: readonly LateWrite[]): void {
    const known = writes.filter(({ actionGuid }) => blocks.records.has(actionGuid))
    const come = new Map(known.filter(hasCome).map((write) => [write.actionGuid, write]))
    updateActions(takeBack([...come.values()], blocks.records).blocks, { skipUndo: true })
    for (const write of known) {
      const { actionGuid, changes, since } = write
      const block = blocks.records.get(actionGuid)!
      const sent = Object.fromEntries(changes.map(({ key, newValue }) => [key, newValue]))
      if (come.get(actionGuid) !== write) late.note({ ...block, ...sent }, block, since)
    }
  }

  function putBack(
    operations: readonly Changed[],
    senders: readonly string[],
    givenUp: readonly LateWrite[],
    asked: readonly LeftBatch[],
  ): boolean {
    // Without a single block it isn't known what others did.
    const isKnown = blocks.records.size > 0 || !(operations.length + givenUp.length)
    waiting = new Set(canEdit() ? [] : operations.map(({ actionGuid }) => actionGuid))
    if (!isOpen() || !canEdit() || !isKnown) return false
    senders.forEach(noteGone)
    replaceLate(givenUp)
    const { steps, records } = onto(blocks.records, operations)
    const authors = new Map(steps.map(({ actionGuid: guid }) => [guid, blocks.records.get(guid)?.modified_user]))
    const { blocks: changed, stale } = takeBack(steps, records)
    if (changed.length && !updateActions(changed, { skipUndo: true })) return false
    const lostOf = ({ actionGuid, changes }: Changed) => {
      const now = settingsOf(blocks.records.get(actionGuid)!)
      return changes.filter(({ key, previousValue }) => !isSameValue(now[key], previousValue))
    }
    const isGone = ({ actionGuid }: Changed) => !blocks.records.has(actionGuid)
    const wasRemoval = ({ changes }: Changed) =>
      changes.some(({ key, previousValue }) => key === 'is_removed' && previousValue)
    for (const step of steps) if (isGone(step) && !wasRemoval(step)) gone.add(step.actionGuid)
    const newer = steps.flatMap((step): [string, News][] => {
      if (isGone(step) || !stale.has(step.actionGuid)) return []
      const was = firstText(lostOf(step).map(({ key, previousValue }) => !OF_THE_CANVAS.test(key) && previousValue))
      return [[step.actionGuid, { kind: 'newer', who: authors.get(step.actionGuid), was }]]
    })
    tellAll(new Map(newer))
    askedBlocks.takeBack(asked)
    return true
  }

  return {
    /**
     * Looks for it at once: the database answers slowly while thousands of blocks are being drawn. `reading` is called
     * when it was found, and ends when the blocks are there.
     */
    async putBackKept(reading: () => Promise<unknown>): Promise<void> {
      await kept.takeOver(reading, putBack)
      await reading()
      if (!isOpen()) return
      const since = [...left.newsSince()].map(([guid, news]): [string, News | null] =>
        waiting.has(guid) ? [guid, { kind: 'waits', who: SOMEBODY }] : [guid, news],
      )
      const removed = [...gone].map((guid): [string, News] => [guid, { kind: 'gone', name: left.nameOf(guid) }])
      gone.clear()
      tellAll(new Map([...since, ...removed]))
    },
  }
}

/** The same edits as steps to take back from the blocks as they are now, and the blocks that these may change. */
function onto(blocks: ReadonlyMap<string, ActionRecord>, operations: readonly Changed[]) {
  const records = new Map<string, ActionRecord>()
  const steps = operations.map(({ actionGuid, changes }): Changed => {
    const block = blocks.get(actionGuid)
    const settings = block && settingsOf(block)
    const keys = [...new Set(changes.map(({ key }) => key))]
    const fields = keys.map((key) =>
      asStep(
        changes.filter((change) => change.key === key),
        settings?.[key],
      ),
    )
    const isUntouched = () => fields.every(({ key, newValue }) => isSameValue(settings?.[key], newValue))
    // A removal takes the whole block with it, so all of that must be as it was.
    const isFree = keys.includes('is_removed') ? isUntouched() : !block?.is_removed
    if (block && isFree) records.set(actionGuid, block)
    return { actionGuid, changes: fields }
  })
  return { steps, records }
}

/** The first change is the newest. The cluster may have any of the values, and each is the operator's to replace. */
function asStep(changes: readonly FieldChange[], now: unknown): FieldChange {
  const { key, previousValue, newValue } = changes[0]!
  const isOwn = changes.some((change) => isSameValue(change.newValue, now) || isSameValue(change.previousValue, now))
  return { key, previousValue: newValue, newValue: isOwn ? now : previousValue }
}
