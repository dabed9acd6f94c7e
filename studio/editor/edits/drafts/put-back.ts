import type { Foundation } from '../../ground/foundation'
import { isSameValue, type FieldChange } from '../journal/fields'
import { takeBack, type Changed } from '../journal/take-back'
import { settingsOf } from '../../model/component-blocks'
import type { ActionRecord } from '../../model/records'
import type { AskedBlocks, UnfinishedBatch } from './asked-blocks'
import { firstText, SOMEBODY, type ColleagueNews, type News } from './colleague-news'
import type { Edits } from './edits'
import { OF_THE_CANVAS } from './join-edits'
import type { KeptEdits } from './kept-edits'
import { LATE_MS, type LateWrite, type LateWrites } from './late-writes'
import type { LeftWork } from './left-work'
import type { LostTexts } from './lost-texts'

export type PutBackOptions = Pick<Foundation, 'blocks' | 'canEdit' | 'username'> &
  Pick<Edits, 'updateActions'> &
  Pick<ColleagueNews, 'tellAll'> & {
    left: Pick<LeftWork, 'nameOf' | 'newsSince'>
    lostTexts: Pick<LostTexts, 'followLeft'>
    kept: Pick<KeptEdits, 'takeOver'>
    late: Pick<LateWrites, 'giveUp'>
    askedBlocks: Pick<AskedBlocks, 'takeBack'>
    /** What still comes by this connection is older than what this window writes. */
    noteEarlierPage(sender: string): void
    /** The page is still there. */
    isOpen(): boolean
  }

/** Puts the edits of earlier pages back that the cluster lacks, as far as nobody has changed the same fields since. */
export function createPutBack(options: PutBackOptions) {
  const { blocks, canEdit, username, updateActions, tellAll, askedBlocks, kept, late, left, lostTexts, isOpen } =
    options
  const { noteEarlierPage } = options
  /** Edited blocks that somebody has removed since. */
  const gone = new Set<string>()
  /** Blocks whose edits stay on this device until the operator may edit again. */
  let barred: ReadonlySet<string> = new Set()

  /** Whether the cluster has carried the write out, and nobody has changed the block since. */
  function hasCome({ actionGuid, changes, since }: LateWrite): boolean {
    const block = blocks.records.get(actionGuid)!
    const settings = settingsOf(block)
    const { updated = 0 } = block._meta
    const isInTime = 1000 * updated < since + LATE_MS
    const isThere = changes.every(({ key, newValue }) => isSameValue(settings[key], newValue))
    return isThere && isInTime && block.modified_user === username()
  }

  /** Puts what the earlier page showed last over its late writes. Those that haven't come may still do so. */
  function replaceLate(givenUp: readonly LateWrite[]): void {
    const standing = givenUp.filter(({ actionGuid }) => blocks.records.has(actionGuid))
    const come = new Map(standing.filter(hasCome).map((write) => [write.actionGuid, write]))
    updateActions(takeBack([...come.values()], blocks.records).blocks, { skipUndo: true })
    for (const write of standing) {
      const { actionGuid, changes, since } = write
      const block = blocks.records.get(actionGuid)!
      const sent = Object.fromEntries(changes.map(({ key, newValue }) => [key, newValue]))
      if (come.get(actionGuid) !== write) late.giveUp({ ...block, ...sent }, block, since)
    }
  }

  function putBack(
    operations: readonly Changed[],
    senders: readonly string[],
    givenUp: readonly LateWrite[],
    unfinished: readonly UnfinishedBatch[],
  ): boolean {
    // Without a single block nobody can tell what others did.
    const canCompare = blocks.records.size > 0 || !(operations.length + givenUp.length)
    barred = new Set(canEdit() ? [] : operations.map(({ actionGuid }) => actionGuid))
    if (!isOpen() || !canEdit() || !canCompare) return false
    senders.forEach(noteEarlierPage)
    replaceLate(givenUp)
    const { steps, records } = onto(blocks.records, operations)
    const authors = new Map(steps.map(({ actionGuid: guid }) => [guid, blocks.records.get(guid)?.modified_user]))
    const { blocks: changed, stale } = takeBack(steps, records)
    const description = 'Put back last edits'
    if (changed.length && !updateActions(changed, { description, skipUndo: true, isPutBack: true })) return false
    const isGone = ({ actionGuid }: Changed) => !blocks.records.has(actionGuid)
    const wasRemoval = ({ changes }: Changed) =>
      changes.some(({ key, previousValue }) => key === 'is_removed' && previousValue)
    /** The text of the operator that gave way. To remove a block sets none. */
    function lostText(step: Changed): string | undefined {
      const now = settingsOf(blocks.records.get(step.actionGuid)!)
      const isLost = ({ key, previousValue }: FieldChange) =>
        !OF_THE_CANVAS.test(key) && !isSameValue(now[key], previousValue)
      const lost = wasRemoval(step) ? [] : step.changes.filter(isLost)
      return firstText(lost.map(({ previousValue }) => previousValue))
    }
    for (const step of steps) if (isGone(step) && !wasRemoval(step)) gone.add(step.actionGuid)
    const newer = steps.flatMap((step): [string, News][] => {
      if (isGone(step) || !stale.has(step.actionGuid)) return []
      return [[step.actionGuid, { kind: 'newer', who: authors.get(step.actionGuid), was: lostText(step) }]]
    })
    tellAll(new Map(newer))
    askedBlocks.takeBack(unfinished)
    return true
  }

  return {
    /**
     * Looks for the edits at once: the database answers slowly while thousands of blocks are being drawn. `reading` is
     * called when they were found, and settles when the blocks are there.
     */
    async putBackKept(reading: () => Promise<unknown>): Promise<void> {
      await kept.takeOver(reading, putBack)
      await reading()
      if (!isOpen()) return
      const since = [...left.newsSince()].map(([guid, news]): [string, News | null] =>
        barred.has(guid) ? [guid, { kind: 'waits', who: SOMEBODY }] : [guid, news],
      )
      const removed = [...gone].map((guid): [string, News] => [guid, { kind: 'gone', name: left.nameOf(guid) }])
      gone.clear()
      tellAll(new Map([...since, ...removed]))
      // The blueprint opens without the others' answer: there may be nobody to give it.
      void lostTexts.followLeft()
    },
  }
}

/**
 * Turns the edits round: to take these steps back from the blocks as they are now is to make the edits again. `records`
 * are the blocks that may be changed.
 */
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
    // A block is only removed again if nobody has worked on it. A removed one isn't edited.
    const isFree = keys.includes('is_removed') ? isUntouched() : !block?.is_removed
    if (block && isFree) records.set(actionGuid, block)
    return { actionGuid, changes: fields }
  })
  return { steps, records }
}

/**
 * Turns all changes of one field into one step. The first is the newest. The cluster may have carried out any of them,
 * so a value that occurs in one of them is the operator's own, and gives way to the newest.
 */
function asStep(changes: readonly FieldChange[], now: unknown): FieldChange {
  const { key, previousValue, newValue } = changes[0]!
  const isOwn = changes.some((change) => isSameValue(change.newValue, now) || isSameValue(change.previousValue, now))
  return { key, previousValue: newValue, newValue: isOwn ? now : previousValue }
}
