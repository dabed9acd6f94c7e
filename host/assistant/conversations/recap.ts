/*
 * Walks a conversation's events once, oldest first, and writes a line for each that shows who said
 * what. A queued message waits in a map until its `message-started` arrives, and is forgotten when
 * the queue is cleared or the conversation ends.
 */
import type { StoredEvent } from '#libs/assistant/events'
import { shortLine } from './lane'

const RECAP_TURNS = 14
const RECAP_CHARS = 6000

/** Sums up what was said, for an engine that wasn't there. */
export function recapOf(events: readonly StoredEvent[]): string {
  const lines: string[] = []
  const operator = (text: unknown) => lines.push(`Operator: ${shortLine(text, 600)}`)
  /** Messages that haven't reached an engine yet, by their ids. */
  const queued = new Map<string | null, string>()

  for (const event of events) {
    if (event.type === 'user-message') {
      if (event.queued) queued.set(event.id, event.text)
      else if (event.by === 'assistant')
        lines.push(`The job, from the assistant that started this helper: ${shortLine(event.text, 600)}`)
      else operator(event.text)
    } else if (event.type === 'message-started') {
      // The line is written here, at the point where the engine took the message, not where it was
      // queued.
      if (queued.has(event.id)) operator(queued.get(event.id))
      queued.delete(event.id)
    } else if (event.type === 'queue-cleared') queued.clear()
    else if (event.type === 'conversation-ended') queued.clear()
    else if (event.type === 'text') lines.push(`Assistant: ${shortLine(event.text, 900)}`)
    else if (event.type === 'chart' && typeof event.title === 'string' && /^[a-z]{1,12}$/.test(event.form))
      lines.push(`Assistant showed a chart: "${shortLine(event.title, 80)}" (${event.form}).`)
    else if (event.type === 'helpers-done' && typeof event.text === 'string')
      lines.push(`Kelm Studio: ${shortLine(event.text, 900)}`)
  }
  // Lines are cut first, then characters from the front: the newest words survive, and the first
  // line may begin in its middle.
  return lines.slice(-RECAP_TURNS).join('\n').slice(-RECAP_CHARS)
}
