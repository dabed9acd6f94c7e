import { isNoAnswer } from '#core/cluster/cluster-rest'
import { messageOf } from '#libs/values'

const GONE = 'It does not exist on this cluster, or not any more.'
const FORBIDDEN = "You don't have permission for this."

const TEXTS: Record<string, string> = {
  DOCUMENT_NOT_FOUND: GONE,
  NOT_FOUND: GONE,
  INSUFFICIENT_PERMISSIONS: FORBIDDEN,
  SCOPE_ACCESS_FORBIDDEN: FORBIDDEN,
}

/** Whether the operator may see nothing of the blueprint, not even an older copy. */
export const isBarred = (error: unknown): boolean => [GONE, FORBIDDEN].includes(TEXTS[messageOf(error)] ?? '')

/** Tells the operator why a blueprint can't be shown. */
export function loadErrorText(error: unknown): string {
  const reason = messageOf(error)
  return isNoAnswer(error) ? reason : (TEXTS[reason] ?? `The cluster says: ${reason}`)
}
