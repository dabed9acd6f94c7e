// The record of one save: what the timeline, the histories and the lists show.

import { personOf, type UserRecord } from '../rights'
import type { BlockFields } from './records'

/** Fields whose change the histories show, with the name of that change. */
const NOTICEABLE: Record<string, string> = {
  in_pins: 'changed_in_pins',
  out_pins: 'changed_out_pins',
  bp_fields: 'changed_fields',
  storages: 'changed_storages',
  scopes: 'changed_scopes',
  value: 'changed_value',
  fields: 'changed_array',
  bp_field_type: 'changed_field_type',
  active: 'active_state',
}

export interface Noticeable {
  action_guid: string
  action_type?: string
  type: string
  /** Both are JSON texts. */
  previous_value?: string
  current_value?: string
}

export interface Revision {
  id?: string
  timestamp?: number
  description?: string
  /** JSON text */
  operations?: string
  actions_created: number
  actions_modified: number
  actions_deleted: number
}

export interface Change {
  changes_id: string
  type: 'created' | 'updated' | 'removed'
  blueprint_guid: string
  blueprint_title: string
  /** Only where the blueprint got a new name. */
  blueprint_old_title?: string
  message: string
  created_by: { user: unknown; user_guid: string }
  action_guids: string[]
  actions_created: number
  actions_modified: number
  actions_deleted: number
  noticeable_changes: Noticeable[]
  revisions: Revision[]
  /** The blocks of this save run since a deploy; only on clusters that keep saved and deployed blocks apart. */
  deployed?: boolean
}

export function changeOf(
  blueprint: { guid: string; title: string },
  user: UserRecord,
  change: Partial<Change> & Pick<Change, 'changes_id'>,
): Change {
  return {
    type: 'updated',
    blueprint_guid: blueprint.guid,
    blueprint_title: blueprint.title,
    message: '',
    created_by: { user: personOf(user), user_guid: user._meta.guid },
    action_guids: [],
    actions_created: 0,
    actions_modified: 0,
    actions_deleted: 0,
    noticeable_changes: [],
    revisions: [],
    ...change,
  }
}

type SavedBlock = BlockFields & { readonly _meta: { readonly guid: string } }

/** The saved block before and after; `after` is missing when it was removed. */
export function noticeableChanges(before: SavedBlock | undefined, after: SavedBlock | undefined): Noticeable[] {
  const { _meta, type } = (before ?? after)!
  const action = { action_guid: _meta.guid, action_type: type }
  if (!after) return [{ ...action, type: 'removed_action', previous_value: JSON.stringify(type) }]
  return Object.entries(NOTICEABLE).flatMap(([field, type]) => {
    const [previous_value, current_value] = [before?.[field], after[field]].map((value) => JSON.stringify(value))
    return previous_value === current_value ? [] : [{ ...action, type, previous_value, current_value }]
  })
}

/** The revisions of a page as the timeline reads them, which has other names for the counts. */
export function revisionsIn(sent: unknown): Revision[] {
  return (Array.isArray(sent) ? sent : []).map((revision: Record<string, unknown>) => {
    const { created_actions_count, modified_actions_count, delete_actions_count, ...rest } = revision
    return {
      ...rest,
      actions_created: Number(created_actions_count ?? 0),
      actions_modified: Number(modified_actions_count ?? 0),
      actions_deleted: Number(delete_actions_count ?? 0),
    }
  })
}
