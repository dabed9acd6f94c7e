// What went wrong, in sentences on which a model can act.

import { messageOf } from '#libs/values'
import { ClusterError, NoAnswer } from './cluster/client'

/** A failure with its sentence; the fields stand beside it in the answer. */
export class Refusal extends Error {
  constructor(
    sentence: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(sentence)
  }
}

const SENTENCES: Record<string, string> = {
  INVALID_ACCESS_TOKEN: 'The session on this cluster has ended. The operator has to sign in again in Kelm Studio.',
  TOKEN_EXPIRED: 'The session on this cluster has ended. The operator has to sign in again in Kelm Studio.',
  SCOPE_ACCESS_FORBIDDEN: "The operator's session may not do this on this cluster.",
  DOCUMENT_NOT_FOUND: 'The cluster has nothing with this guid (any more). Look it up again.',
  ROUTE_NOT_FOUND: 'This cluster is too old for this.',
  METHOD_NOT_ALLOWED: 'This cluster is too old for this.',
  REQUEST_BODY_TOO_LARGE: 'This is more than the cluster takes at once. Do it in parts.',
  DRAFT_LOCKED: 'Somebody is saving this blueprint right now. Try again in a moment.',
  DRAFT_CHANGED: 'These blocks have changed since they were read, so nothing was done. Read them again, then decide.',
  FOREIGN_OVERLAY: 'Somebody else has unsaved work on these blocks, so nothing was staged. Leave them as they are.',
  SOURCE_STALE: 'These blocks have changed since the pull, so nothing was staged. Pull again and repeat your edit.',
  BLOCKS_CHANGED: 'These blocks were removed since the pull, so nothing was staged. Pull again and repeat your edit.',
  START_BLOCK_NOT_FOUND: 'A flow starts at a block that is not there (any more), or that was never published.',
  STORAGE_ALREADY_EXISTS: 'There is a storage of this name already.',
  REVISIONS_DISABLED: 'This storage keeps no history of its documents.',
  BLUEPRINT_HAS_NO_ACTIONS: 'This blueprint has no blocks yet.',
}

/** Rights that a refusal names, as what somebody without them may not do. */
const RIGHTS: Record<string, string> = {
  setting_edit_blueprints: 'change blueprints',
  setting_save_blueprints: 'publish drafts or restore snapshots',
  blueprints_allow_run_prod_button: 'run blueprints in production',
  setting_system_storages: 'make storages',
  protect_developer_read: 'read the documents of this storage',
  system_cluster_stats: 'read statistics',
  setting_user_activity_view: 'see what users do',
}

interface Fault {
  guid?: string
  path?: string
  code?: string
  reason?: string
  message?: string
  did_you_mean?: string
  allowed?: unknown[]
}

/** One line for each fault that the cluster found in blocks. */
export function faultLines(items: unknown): string[] {
  if (!Array.isArray(items)) return []
  return (items as ({ errors?: Fault[] } & Fault)[]).flatMap((item) =>
    (item.errors ?? [item]).map(({ path, code, reason, message, did_you_mean, allowed }) => {
      const what = message ?? String(code ?? reason).replaceAll('_', ' ')
      const choice = allowed?.length ? ` (there are ${allowed.slice(0, 20).join(', ')})` : ''
      const hint = did_you_mean ? ` (did you mean ${did_you_mean}?)` : choice
      return [item.guid, path, `${what}${hint}`].filter(Boolean).join(': ')
    }),
  )
}

/** What went wrong after a part of the work was `done`. */
export function refusalAfter(done: string, fields: Record<string, unknown>, error: unknown): Refusal {
  const refusal = refusalOf(error)
  // Its own sentence says that nothing was done.
  const hasChanged = error instanceof ClusterError && error.code === 'DRAFT_CHANGED'
  const why = hasChanged ? 'Then these blocks changed. Read them again, then decide.' : refusal.message
  return new Refusal(`${done} ${why}`, { ...refusal.fields, ...fields })
}

export function refusalOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error
  if (error instanceof NoAnswer) {
    return new Refusal(
      error.mayHaveDone
        ? `${error.message} So nobody knows whether this was done. Look before you repeat it: \`staged_status\` shows drafts, \`recent_changes\` what was published.`
        : error.message,
    )
  }
  // It was read as something that it is not, such as a list that is null.
  if (error instanceof TypeError || error instanceof SyntaxError) {
    return new Refusal(
      'The cluster answered in a form that Kelm Studio cannot read, so nothing is known of what was asked. If this was to change something, look whether it did.',
    )
  }
  if (!(error instanceof ClusterError)) {
    return new Refusal(`This did not work: ${messageOf(error)}`)
  }
  const { code, fields } = error
  if (code === 'INSUFFICIENT_PERMISSIONS') {
    const right = RIGHTS[String(fields.reason)] ?? 'do this'
    return new Refusal(`The operator's account may not ${right} on this cluster. An admin can change that.`)
  }
  const faults = faultLines(fields.items ?? fields.validation_errors)
  if (faults.length > 0) return new Refusal('The cluster refused these blocks.', { errors: faults.slice(0, 50) })
  if (code === 'INVALID_SEARCH') return new Refusal(`The cluster can't answer this question: ${String(fields.reason)}.`)
  const { guids } = fields
  const sentence =
    SENTENCES[code] ?? `The cluster refused this: ${code}${fields.reason ? `, ${String(fields.reason)}` : ''}.`
  return new Refusal(sentence, {
    ...(Array.isArray(guids) && { changed: guids }),
    ...(code === 'DOCUMENT_NOT_FOUND' && { gone: true }),
  })
}
