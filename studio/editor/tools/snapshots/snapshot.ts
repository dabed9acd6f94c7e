import { initialsFrom } from '#libs/letters'
import { counted } from '#components/format/texts'
import { Format } from '#core/text/format'
import { hashOf } from '#libs/cluster-color'
import { isObject, textOf } from '#libs/values'
import dayjs from 'dayjs'
import timezone from 'dayjs/plugin/timezone'
import utc from 'dayjs/plugin/utc'
import type { People } from '../../ground/people'
import type { ActionRecord } from '../../model/records'
import { isTakenBack } from '../../model/wire-rules'

dayjs.extend(utc)
dayjs.extend(timezone)

/** A copy of a blueprint that the cluster keeps. */
export interface Snapshot {
  readonly _meta: { readonly guid: string; readonly created?: number }
  readonly label: string
  readonly created_by?: unknown
  readonly action_count?: number
  /** Size on the cluster's disk, in bytes. */
  readonly compressed_bytes: number
  readonly raw_bytes: number
}

/** Reads a snapshot; null for anything else. */
export function readSnapshot(record: unknown): Snapshot | null {
  if (!isObject(record) || !isObject(record._meta) || typeof record._meta.guid !== 'string') return null
  const { guid, created } = record._meta
  return {
    _meta: { guid, created: Number(created) || undefined },
    label: textOf(record.label),
    created_by: record.created_by,
    action_count: typeof record.action_count === 'number' ? record.action_count : undefined,
    compressed_bytes: Number(record.compressed_bytes) || 0,
    raw_bytes: Number(record.raw_bytes) || 0,
  }
}

/** The author's name; empty if the snapshot has none. */
export function authorName({ created_by }: Pick<Snapshot, 'created_by'>): string {
  if (!isObject(created_by)) return ''
  const { firstname, lastname, name, username } = isObject(created_by.user) ? created_by.user : created_by
  return `${textOf(firstname)} ${textOf(lastname)}`.trim() || textOf(name) || textOf(username)
}

export const authorInitials = (name: string): string => initialsFrom(name.trim().split(/\s+/)) || '?'

/** The colour of an author, always the same for a name. */
export function authorColor(name: string): string {
  const hue = hashOf(name) % 360
  return `linear-gradient(135deg, hsl(${hue}, 55%, 52%), hsl(${(hue + 30) % 360}, 60%, 42%))`
}

export const timeAgo = ({ _meta }: Snapshot): string => (_meta.created ? Format.ago(_meta.created) : '')

export const dateOf = ({ _meta }: Snapshot, pattern = 'D MMMM YYYY, HH:mm:ss'): string =>
  _meta.created ? dayjs.unix(_meta.created).tz('Europe/Amsterdam').format(pattern) : ''

const KB = 1024
const MB = KB * KB

export function formatBytes(bytes: number): string {
  if (bytes > MB) return `${(bytes / MB).toFixed(1)} MB`
  return bytes > KB ? `${(bytes / KB).toFixed(1)} KB` : `${bytes} B`
}

export const sizeTip = ({ compressed_bytes, raw_bytes }: Snapshot): string =>
  raw_bytes ? `Stored ${formatBytes(compressed_bytes)} of ${formatBytes(raw_bytes)} raw` : 'Stored size'

export const compressionRatio = ({ compressed_bytes, raw_bytes }: Snapshot): string =>
  compressed_bytes && raw_bytes ? `${Math.round((1 - compressed_bytes / raw_bytes) * 100)}% smaller` : ''

export interface Drift {
  readonly label: string
  readonly tip: string
  readonly mark: 'is-drift-none' | 'is-drift-up' | 'is-drift-down'
}

/** How the number of blocks on the canvas differs from that in the snapshot. */
export function actionDrift({ action_count }: Pick<Snapshot, 'action_count'>, now: number): Drift | null {
  if (action_count === undefined) return null
  const more = now - action_count
  if (more === 0) {
    const tip = 'The blueprint has the same number of actions as this snapshot'
    return { label: 'Same count as now', tip, mark: 'is-drift-none' }
  }
  const count = Math.abs(more)
  const tip = (than: string, effect: string) =>
    `The blueprint has ${count} ${than} actions than this snapshot, restoring ${effect}`
  return more > 0
    ? { label: `${count} added since`, tip: tip('more', 'removes them'), mark: 'is-drift-up' }
    : { label: `${count} removed since`, tip: tip('fewer', 'brings them back'), mark: 'is-drift-down' }
}

type Drafted = Pick<ActionRecord, 'modified_user' | 'is_created' | 'is_removed'>

/** A sentence about the unsaved work that a restore would drop, with its authors. */
export function unsavedWork(blocks: Iterable<Drafted>, username: string, nameOf: People['nameOf']): string {
  const counts = new Map<string, number>()
  for (const block of blocks) {
    const { modified_user: user } = block
    if (user && !isTakenBack(block)) counts.set(user, (counts.get(user) ?? 0) + 1)
  }
  const whose = [...counts].map(
    ([user, count]) => `by ${user === username ? 'you' : nameOf(user)} on ${counted(count, 'block')}`,
  )
  return whose.length ? `Unsaved changes are dropped too, unless the snapshot has them: ${whose.join(', ')}.` : ''
}

export function listSubtitle(snapshots: readonly Snapshot[], isLoading: boolean, error: string): string {
  const [newest] = snapshots
  if (isLoading) return 'Loading'
  if (error) return 'Not loaded'
  if (!newest) return 'Nothing captured yet'
  const count = counted(snapshots.length, 'snapshot')
  return newest._meta.created ? `${count} · newest ${timeAgo(newest)}` : count
}
