import { isObject, textOf } from '#libs/values'
import { ANSWER, ASK, type Answer } from './messages'
import type { WindowMessage } from './relay'

interface AskOptions {
  opener: Pick<Window, 'closed' | 'postMessage'> | null
  /** The origin of the page. */
  origin: string
  /** Begins to listen. Answers a function that ends it. */
  listen(handler: (message: WindowMessage) => void): () => void
  /** Shows an answer. It may be called more than once; the last answer counts. */
  show(answer: Exclude<Answer, { state: 'unknown' }>): void
}

const ANSWERED_WITHIN_MS = 30_000
const AGAIN = 'Open the value again from the canvas.'

/** Asks the canvas that opened this window for its value. Answers a function that ends the waiting. */
export function askOpener({ opener, origin, listen, show }: AskOptions): () => void {
  const fail = (error: string) => show({ state: 'error', error })
  if (!opener || opener.closed) {
    fail(`the canvas that opened this window is closed. ${AGAIN}`)
    return () => {}
  }
  const timer = setTimeout(() => fail(`the canvas did not answer. ${AGAIN}`), ANSWERED_WITHIN_MS)
  const stopListening = listen(({ data, origin: from, source }) => {
    if (from !== origin || source !== opener || !isObject(data) || data.type !== ANSWER) return
    clearTimeout(timer)
    if (data.state === 'ready') show({ state: 'ready', value: data.value })
    else if (data.state === 'missing') show({ state: 'missing' })
    else if (data.state === 'unknown') fail(`the canvas was reloaded since this window opened. ${AGAIN}`)
    else fail(textOf(data.error) || 'the canvas could not fetch it.')
  })
  opener.postMessage({ type: ASK }, origin)
  return () => {
    clearTimeout(timer)
    stopListening()
  }
}
