import type { AssistantEvent } from '#libs/assistant/events'
import { createReading } from './reading'
import type { Talk } from './talk'

/** Events after which a conversation stands elsewhere in the list. */
const MOVES_LIST: ReadonlySet<AssistantEvent['type']> = new Set([
  'turn-done',
  'conversation-ended',
  'approval-needed',
  'approval-settled',
  'user-message',
])

export interface Heard {
  /** The conversation shown has changed, or one of its helpers. */
  isShown: boolean
  /** The list of conversations has to be read again. */
  movesList: boolean
}

/** The first message of a new conversation comes back before the answer to it, which names the conversation. */
const isFirstOf = (talk: Talk, event: AssistantEvent): boolean =>
  talk.id === null &&
  event.type === 'user-message' &&
  Boolean(event.id) &&
  talk.transcript.items.some((item) => item.kind === 'user' && item.id === event.id)

/** Passes an event of any conversation to the one that is shown, if it is for it or for one of its helpers. */
export function hear(talk: Talk, event: AssistantEvent): Heard {
  if (talk.held) {
    talk.held.push(event)
    return { isShown: false, movesList: true }
  }
  if (isFirstOf(talk, event)) talk.id = event.conversation

  const isOwn = event.conversation === talk.id
  const reading = isOwn ? talk.reading : talk.lanes.get(event.conversation)
  if (!reading) return { isShown: false, movesList: true }
  if (isOwn && event.type !== 'user-message') talk.isStarting = false
  reading.hear(event)
  if (event.type === 'helpers-started')
    for (const { id } of Array.isArray(event.lanes) ? event.lanes : [])
      if (typeof id === 'string' && !talk.lanes.has(id)) talk.lanes.set(id, createReading())
  return { isShown: true, movesList: MOVES_LIST.has(event.type) }
}
