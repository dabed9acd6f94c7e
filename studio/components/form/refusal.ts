import { isNoAnswer } from '#core/cluster/cluster-rest'
import { isObject, messageOf } from '#libs/values'

/** Why something was not saved, for the operator. */
export interface Refusal {
  sentence: string
  /** The cluster's own code, which operators look up and pass on. */
  code?: string
  /** The inputs that the cluster names as wrong. */
  fields?: readonly string[]
  /** The page on which the operator finds out what has become of the change. */
  page?: string
  /** All errors, a line each. */
  lines?: readonly string[]
}

/** A refusal in the page's own words, where they say more than the cluster's code. */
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

/** Sentences for typed text that is still on the page. They also say what becomes of it. */
const TYPED = {
  unanswered: 'Your changes are still here, so you can try again.',
  sessionEnded: 'Your session has ended. Sign in again in a new window, then save here.',
}

const SESSION_ENDED = new Set(['TOKEN_EXPIRED', 'INVALID_ACCESS_TOKEN'])
/** The cluster's codes for somebody who lacks a right. */
export const NO_RIGHT = new Set(['INSUFFICIENT_PERMISSIONS', 'SCOPE_ACCESS_FORBIDDEN'])
const SENTENCES = new Map([
  ...Array.from(NO_RIGHT, (code) => [code, 'Your account may not change this.'] as const),
  ['DOCUMENT_NOT_FOUND', 'This record no longer exists.'],
  ['INVALID_BODY', 'The cluster cannot use some of these values.'],
  ...Array.from(SESSION_ENDED, (code) => [code, 'Your session has ended. Sign in again.'] as const),
  ['USERNAME_TAKEN', 'Another user already has this username.'],
  ['PASSWORD_TOO_SHORT', 'The password is too short.'],
])

/** Explains an error to the operator. `isTyped`: it concerns something that was typed and still stands there. */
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

/** The reason why something could not be read, or changed, in a single line. */
export function reasonOf(error: unknown, what: 'see' | 'change' = 'see'): string {
  const code = messageOf(error)
  return NO_RIGHT.has(code) ? `Your account may not ${what} this. ${code}` : code
}

/** A refusal that says in the page's own words what failed, such as "Save failed:", with the reason below. */
export function failure(what: string, error: unknown): Refused {
  if (error instanceof Refused) return error
  return new Refused(what, textOfRefusal(refusalOf(error, true)))
}

/** The refusal of work on one of several things, as "desk.css was not removed." Without an answer it may have been. */
export function notDone(name: string, deed: string, error: unknown): Refused {
  const fate = isNoAnswer(error) ? 'may not have been' : 'was not'
  return new Refused(`${name} ${fate} ${deed}.`, textOfRefusal(refusalOf(error)))
}

/** The refusal in one line. */
export const textOfRefusal = ({ sentence, code }: Refusal): string => [sentence, code].filter(Boolean).join(' ')

/**
 * Makes a request again, on the next connection, if the first got no answer. This is only for requests that do no harm
 * when they are carried out twice.
 */
export const insisting = <Answer>(ask: () => Promise<Answer>): Promise<Answer> =>
  ask().catch((error: unknown) => {
    if (!isNoAnswer(error)) throw error
    return ask()
  })

/** Deletes a record. If a colleague has deleted it already, all is well. */
export async function deleting(remove: () => Promise<unknown>): Promise<void> {
  try {
    await insisting(remove)
  } catch (error) {
    if (messageOf(error) !== 'DOCUMENT_NOT_FOUND') throw error
  }
}

/**
 * Makes a record. If the answer is lost, the record may exist all the same, and the next press would make a second one.
 * So the operator has to look first, on the `page` that lists them. `doubt` is as "This group may exist by now."
 */
export const making = <Made>(request: Promise<Made>, doubt: string, page: string): Promise<Made> =>
  request.catch((error: unknown) => {
    throw isNoAnswer(error) ? new Refused(`${error.message} ${doubt}`, undefined, page) : error
  })
