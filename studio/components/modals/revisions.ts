import { isObject, textOf } from '#libs/values'
import type { Row } from '../format/row'

/** One change of a record, as the cluster keeps it. */
export interface Revision extends Row {
  /** The time in milliseconds. Without it `_meta.created` counts, which is in seconds. */
  executed?: number
  _meta?: { guid?: string; created?: number }
  user?: { firstname?: string; lastname?: string; username?: string }
  changes_count?: number
  /** JSON text. */
  changes_json?: string
  patch?: string
}

export function revisionUser({ user }: Revision): string {
  if (!isObject(user)) return '-'
  const [firstname, lastname, username] = [user.firstname, user.lastname, user.username].map(textOf)
  if (firstname === 'BLUEPRINT') return `BLUEPRINT: ${lastname || 'UNKNOWN GUID'}`
  return `${firstname} ${lastname}`.trim() || username || '-'
}

export function revisionChanges({ changes_json: json, patch }: Revision): string {
  if (!json) return patch || '{}'
  try {
    return JSON.stringify(JSON.parse(json), null, 4)
  } catch {
    return json
  }
}
