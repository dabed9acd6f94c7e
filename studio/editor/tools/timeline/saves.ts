import { recordsIn } from '#components/format/row'
import { counted } from '#components/format/texts'
import { isObject, textOf } from '#libs/values'
import type { FieldChange } from '../../edits/journal/fields'

export interface TimelineOperation {
  readonly actionGuid: string
  readonly changes: readonly Pick<FieldChange, 'key' | 'previousValue'>[]
}

export interface TimelineRevision {
  readonly timestamp: number
  readonly operations: readonly TimelineOperation[]
}

const COUNTS = ['actions_created', 'actions_modified', 'actions_deleted'] as const

/** One save with all its changes. */
export interface TimelineEntry extends Readonly<Record<(typeof COUNTS)[number], number>> {
  readonly id: string
  /** Unix time in milliseconds; 0 if it isn't known. */
  readonly timestamp: number
  /** The steps of the save, the oldest first. */
  readonly revisions: readonly TimelineRevision[]
  readonly created_by: unknown
}

const numberOf = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0)
const byTime = (one: { timestamp: number }, other: { timestamp: number }) => one.timestamp - other.timestamp

/** Reads the changes of a save. One that can't be read is still listed, without changes. */
function readOperations(text: unknown, warn: (error: unknown) => void): TimelineOperation[] {
  if (!text) return []
  try {
    return recordsIn(JSON.parse(String(text))).map(({ actionGuid, changes }) => ({
      actionGuid: textOf(actionGuid),
      changes: recordsIn(changes).map(({ key, previousValue }) => ({ key: textOf(key), previousValue })),
    }))
  } catch (error) {
    warn(error)
    return []
  }
}

/** Reads the saves from the cluster's change records, the oldest first. */
export function readSaves(records: unknown, warn: (error: unknown) => void): TimelineEntry[] {
  const saves = recordsIn(records).flatMap((record): TimelineEntry[] => {
    const sent = recordsIn(record.revisions)
    if (!sent.length) return []
    const read = sent.map(({ timestamp, operations }) => ({
      timestamp: numberOf(timestamp),
      operations: readOperations(operations, warn),
    }))
    const revisions = read.toSorted(byTime)
    const meta = isObject(record._meta) ? record._meta : null
    const total = (name: string) => sent.reduce((sum, revision) => sum + numberOf(revision[name]), 0)
    const [actions_created, actions_modified, actions_deleted] = COUNTS.map(total) as [number, number, number]
    return [
      {
        id: textOf(meta ? meta.guid : record.changes_id),
        timestamp: meta ? numberOf(meta.created) * 1000 : revisions[0]!.timestamp,
        created_by: record.created_by,
        revisions,
        actions_created,
        actions_modified,
        actions_deleted,
      },
    ]
  })
  return saves.toSorted(byTime)
}

/** A summary of a save, as in "2 created, 1 deleted". */
export function describeSave(save: TimelineEntry | undefined): string {
  if (!save) return ''
  const counts = COUNTS.flatMap((name) => (save[name] > 0 ? `${save[name]} ${name.replace('actions_', '')}` : []))
  const { length } = save.revisions
  return counts.join(', ') || (length ? counted(length, 'change') : '')
}
