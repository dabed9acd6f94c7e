import { isNoAnswer } from '#core/cluster/cluster-rest'
import { isObject, messageOf } from '#libs/values'

/** Why something was not saved, for the operator. */
export interface Refusal {
  sentence: string
  /** The cluster's own code, which operators look up and pass on. */
  code?: string
  /** The inputs that the cluster names as wrong. */
  fields?: readonly string[]
  /** Where the operator finds out what has become of it. */
  page?: string
  /** All that is wrong, a line each. */
  lines?: readonly string[]
}

/** Thrown by a page that has a better word for it than the cluster's code. */
export class Refused extends Error {
  constructor(
    message: string,
    readonly code?: string,
    readonly page?: string,
    readonly lines?: readonly string[],
  ) {
    super(message)
  }
}

/** Where the operator's own text stands as it was typed, it also matters what becomes of that. */
const TYPED = {
  unanswered: 'Your changes are still here, so you can try again.',
  sessionEnded: 'Your session has ended. Sign in again in a new window, then save here.',
}

const SESSION_ENDED = new Set(['TOKEN_EXPIRED', 'INVALID_ACCESS_TOKEN'])
const NO_RIGHT = new Set(['INSUFFICIENT_PERMISSIONS', 'SCOPE_ACCESS_FORBIDDEN'])
const SENTENCES = new Map([
  ...Array.from(NO_RIGHT, (code) => [code, 'Your account may not change this.'] as const),
  ['DOCUMENT_NOT_FOUND', 'This record no longer exists.'],
  ['INVALID_BODY', 'The cluster cannot use some of these values.'],
  ...Array.from(SESSION_ENDED, (code) => [code, 'Your session has ended. Sign in again.'] as const),
  ['USERNAME_TAKEN', 'Another user already has this username.'],
  ['PASSWORD_TOO_SHORT', 'The password is too short.'],
])

/** `isTyped`: of something that was typed, and still stands there. */
export function refusalOf(error: unknown, isTyped = false): Refusal {
  if (isNoAnswer(error)) return { sentence: isTyped ? `${error.message} ${TYPED.unanswered}` : error.message }
  if (error instanceof Refused) {
    const { message: sentence, code, page, lines } = error
    return { sentence, code, page, lines }
  }
  const code = messageOf(error)
  const fields: unknown = isObject(error) && error.fields
  return {
    sentence:
      isTyped && SESSION_ENDED.has(code)
        ? TYPED.sessionEnded
        : (SENTENCES.get(code) ?? 'The cluster refused this change.'),
    code,
    fields: Array.isArray(fields) ? fields.map(String) : [],
  }
}

export const isOfEndedSession = ({ code = '' }: Refusal): boolean => SESSION_ENDED.has(code)

/** Why something could not be read, or changed, where there is only a line for it. */
export function reasonOf(error: unknown, what: 'see' | 'change' = 'see'): string {
  const code = messageOf(error)
  return NO_RIGHT.has(code) ? `Your account may not ${what} this. ${code}` : code
}

/** What failed in the page's own words, such as "Save failed:", and the reason below them. */
export function failure(what: string, error: unknown): Refused {
  if (error instanceof Refused) return error
  return new Refused(what, textOfRefusal(refusalOf(error, true)))
}

/** What has not become of one of several things, as "desk.css was not removed."; without an answer nobody knows. */
export function notDone(name: string, deed: string, error: unknown): Refused {
  const fate = isNoAnswer(error) ? 'may not have been' : 'was not'
  return new Refused(`${name} ${fate} ${deed}.`, textOfRefusal(refusalOf(error)))
}

/** In one line. */
export const textOfRefusal = ({ sentence, code }: Refusal): string => [sentence, code].filter(Boolean).join(' ')

/**
 * For what does no harm twice: without an answer it may be done, or not, so it is asked for once more, with the next
 * connection.
 */
export const insisting = <Answer>(ask: () => Promise<Answer>): Promise<Answer> =>
  ask().catch((error: unknown) => {
    if (!isNoAnswer(error)) throw error
    return ask()
  })

/** What a colleague has deleted already is deleted all the same. */
export async function deleting(remove: () => Promise<unknown>): Promise<void> {
  try {
    await insisting(remove)
  } catch (error) {
    if (messageOf(error) !== 'DOCUMENT_NOT_FOUND') throw error
  }
}

/**
 * Makes a record. One whose answer was lost may exist all the same, and the next press would make a second one: the
 * operator has to look first, on the `page` that lists them. `doubt` is as "This group may exist by now."
 */
export const making = <Made>(request: Promise<Made>, doubt: string, page: string): Promise<Made> =>
  request.catch((error: unknown) => {
    throw isNoAnswer(error) ? new Refused(`${error.message} ${doubt}`, undefined, page) : error
  })
