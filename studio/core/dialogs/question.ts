import { shallowRef } from 'vue'

/** A question to the operator before something happens. The browser's own box would name a strange page. */
export interface Question {
  title: string
  text: string
  /** The text of the button that agrees. It says what will happen. */
  yes: string
  /** The text of the button that declines. */
  no?: string
  /** The question interrupts the operator: an Enter that was meant for something else must not agree. */
  unexpected?: boolean
  /** False once there is nothing left to warn of, as after a save. The question then counts as agreed to. */
  isOpen?(): boolean
}

interface Asked extends Question {
  answer(agreed: boolean): void
}

/** The open questions. The first one is on screen, the others wait. */
export const questions = shallowRef<Asked[]>([])

/** Asks the operator, and answers true once they agree. */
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

/** Declines the questions of a page that has gone. Unexpected ones belong to no page and stay. */
export function forgetPageQuestions(): void {
  for (const { unexpected, answer } of questions.value) if (!unexpected) answer(false)
}

/** Leaves the page for a reason that the operator may not know. A page that asks first shows that in its question. */
export async function leaveBecause<T>(why: Pick<Question, 'title' | 'text'>, leave: () => Promise<T>): Promise<T> {
  reason = why
  return leave().finally(() => (reason = null))
}
let reason: Pick<Question, 'title' | 'text'> | null = null
/** Is the page being left for such a reason? */
export const hasToLeave = (): boolean => reason !== null

/**
 * Asks whether the page may be left without its changes. Several requests at once share one question, as when the
 * session ends in mid-typing. Once the changes are saved, the answer is yes.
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
/** Is the operator being asked whether to leave the page? */
export const isLeaving = (): boolean => leaving !== null

/**
 * Leads the window elsewhere for somebody else, as for a picture that an agent takes. The operator is asked nothing
 * about it: if a page would ask, or a question is open, the window stays.
 */
export async function leadAway(go: () => Promise<unknown>): Promise<void> {
  if (questions.value.length > 0) return
  ledAway = true
  await go().finally(() => (ledAway = false))
}
let ledAway = false
export const isLedAway = (): boolean => ledAway
