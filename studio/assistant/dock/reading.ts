import type { AssistantEvent, StoredEvent } from '#libs/assistant/events'
import { applyAssistantEvent, newTranscript, type Transcript } from '../transcript/transcript'

/** A transcript that grows by the events of its conversation. */
export function createReading() {
  const transcript: Transcript = newTranscript()
  let newest = 0
  return {
    transcript,
    /** An event that the stored history has brought already changes nothing. */
    hear(event: StoredEvent | AssistantEvent): void {
      const number = ('n' in event && event.n) || 0
      if (number && number <= newest) return
      newest = Math.max(newest, number)
      applyAssistantEvent(transcript, event)
    },
  }
}

export type Reading = ReturnType<typeof createReading>
