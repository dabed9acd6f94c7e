import type { Stored } from '../store'
import { isDraftOf, isTombstone } from './drafts'
import type { Block, Draft } from './records'

/** A block as a canvas shows it: with the newest unsaved work, whoever's it is. */
export interface Shown {
  guid: string
  block: Draft
  record: Stored<Block>
  /** Somebody else has unsaved work on it. */
  isForeign: boolean
}

/** The blocks of a blueprint on this user's canvas, without those that the user has removed and not saved. */
export function canvasOf(records: readonly Stored<Block>[], blueprint: string, username: string): Shown[] {
  return records.flatMap((record) => {
    if (record.blueprint_guid !== blueprint || isTombstone(record)) return []
    const { _meta, unsaved, ...saved } = record
    const isForeign = unsaved !== undefined && !isDraftOf(username, record)
    if (unsaved?.is_removed && !isForeign) return []
    return [{ guid: _meta.guid, block: unsaved ?? saved, record, isForeign }]
  })
}

/** The block with other fields, ready to be written. The user's own draft ends when it equals the saved state again. */
export function withFields({ guid, block }: Pick<Shown, 'guid' | 'block'>, fields: object, username: string) {
  const { modified_user, ...draft } = block
  return { ...draft, ...fields, modified_user: modified_user === username ? undefined : modified_user, _meta: { guid } }
}
