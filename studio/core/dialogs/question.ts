import { shallowRef } from 'vue'

/** What an operator is asked before something happens; in place of the browser's own box, which names a strange page. */
export interface Question {
  title: string
  text: string
  /** The button that agrees; it says what will happen. */
  yes: string
  /** The button that leaves it. */
  no?: string
  /** It comes while the operator does something else: Enter, meant for that, must not agree. */
  unexpected?: boolean
  /** False once what it warns of can't happen any more, as after a save that was on its way: that agrees to it. */
  isOpen?(): boolean
}

interface Asked extends Question {
  answer(agreed: boolean): void
}

/** The first one is on screen, the others wait. */
export const questions = shallowRef<Asked[]>([])

/** True once the operator agrees. */
export const ask = (question: Question): Promise<boolean> =>
  new Promise((resolve) => {
    const asked: Asked = {
      ...question,
      answer(agreed) {
        questions.value = questions.value.filter((other) => other !== asked)
        resolve(agreed)
      },
    }
    questions.value = [...questions.value, asked]
  })

/** The page that asked has gone, and what it asked about is no longer in sight. What came unexpectedly is of no page. */
export function forgetPageQuestions(): void {
  for (const { unexpected, answer } of questions.value) if (!unexpected) answer(false)
}

/** Leaves for a reason that the operator may not know: a page that asks gives it in place of its own words. */
export async function leaveBecause<T>(why: Pick<Question, 'title' | 'text'>, leave: () => Promise<T>): Promise<T> {
  reason = why
  return leave().finally(() => (reason = null))
}
let reason: Pick<Question, 'title' | 'text'> | null = null

/**
 * True when the page may be left without its changes. That can come unasked, as when the session ends in mid-typing; and
 * several requests may then ask at once. Changes that are saved meanwhile need no answer.
 */
export function askToLeave(
  text: string,
  title = 'Leave this page?',
  hasChanges?: () => boolean,
  yes = 'Leave',
): Promise<boolean> {
  if (isLedAway()) return Promise.resolve(false)
  const question: Question = { title, text, yes, ...reason, no: 'Stay', unexpected: true, isOpen: hasChanges }
  return (leaving ??= ask(question).finally(() => (leaving = null)))
}
let leaving: Promise<boolean> | null = null
/** The operator has set out for somewhere else, and is asked about it. */
export const isLeaving = (): boolean => leaving !== null

/**
 * Leads the window elsewhere for somebody else, as for a picture that an agent takes. The operator is asked nothing about
 * it: where a page would ask, or a question is open, the window stays.
 */
export async function leadAway(go: () => Promise<unknown>): Promise<void> {
  if (questions.value.length > 0) return
  ledAway = true
  await go().finally(() => (ledAway = false))
}
let ledAway = false
export const isLedAway = (): boolean => ledAway
