/*
 * Turns the error of a failed save into a sentence for the operator. A missing answer is told
 * first, then a known refusal code picks its wording, and whatever is left gets a general
 * sentence.
 */
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { refusalCode } from '../../ground/refusal-code'

/** Reasons for a refused save, by the cluster's code. They follow "Could not save changes: ". */
const SAVE_REFUSAL_WORDS: Readonly<Record<string, string>> = {
  DRAFT_LOCKED: 'someone else is saving this blueprint right now. Try again in a moment.',
  DRAFT_CHANGED: 'the blueprint changed while it was being saved. Try again.',
  REQUEST_BODY_TOO_LARGE: 'the save was larger than Kelm accepts.',
  INSUFFICIENT_PERMISSIONS: 'your account may not save blueprints any more. Your changes are still here.',
}

export function saveRefusalText(error: unknown): string {
  if (isNoAnswer(error)) return 'Kelm did not answer. Your changes are still here.'
  const code = refusalCode(error)
  // Asking for an own key keeps a code such as "toString" from finding the function that every
  // object inherits.
  if (Object.hasOwn(SAVE_REFUSAL_WORDS, code)) return SAVE_REFUSAL_WORDS[code]!
  return 'Kelm did not accept the save. Your changes are still here.'
}
