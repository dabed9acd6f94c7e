import type { AttachmentTicket } from '#libs/assistant/conversations'
import type { AssistantEvent } from '#libs/assistant/events'
import type { Transcript } from '../transcript/transcript'
import { createReading, type Reading } from './reading'

/** A conversation as the panel shows it. It is thrown away with all that belongs to it, so that late answers harm nobody. */
export interface Talk {
  /** Null until its first message was taken. */
  id: string | null
  readonly reading: Reading
  readonly transcript: Transcript
  /** The transcripts of its helpers, by conversation. */
  readonly lanes: Map<string, Reading>
  /** Of a helper's conversation: the one that it works for. */
  readonly lead: { id: string; title: string; laneTitle: string } | null
  /** A message went out while no engine was running, and nothing has come back yet. */
  isStarting: boolean
  /** Events that came while the history was on its way; null once it is there. */
  held: AssistantEvent[] | null
  /** Answered once the history is there. */
  whenLoaded: Promise<void>
  /** The last send: the next one waits for it. */
  sending: Promise<unknown>
  /** The files of messages that weren't taken, by message. */
  readonly unsentFiles: Map<string, readonly AttachmentTicket[]>
}

export function createTalk(id: string | null, of: Partial<Pick<Talk, 'lanes' | 'lead' | 'reading'>> = {}): Talk {
  const reading = of.reading ?? createReading()
  return {
    id,
    reading,
    transcript: reading.transcript,
    lanes: of.lanes ?? new Map(),
    lead: of.lead ?? null,
    isStarting: false,
    held: null,
    whenLoaded: Promise.resolve(),
    sending: Promise.resolve(),
    unsentFiles: new Map(),
  }
}
