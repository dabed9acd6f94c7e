// What pages ask of their conversations with the Assistant, and what they are answered.
import type { AttachmentKind, SetupState } from './engines'

/** What goes beyond this in a message never reaches the Assistant. */
export const MAX_MESSAGE_CHARS = 20_000

export interface ConversationSummary {
  id: string
  title: string
  /** In milliseconds since 1970. */
  createdAt: number
  updatedAt: number
  /** The conversation's engine runs. */
  live: boolean
  /** The Assistant or one of its helpers is at work. */
  busy: boolean
  /** The Assistant or one of its helpers has asked the operator. */
  waiting: boolean
}

/** The place in the studio at which the operator writes a message. */
export interface PageContext {
  page?: string
  blueprint?: string
  /** Only with a blueprint. */
  blueprintTitle?: string
  /** The guids of selected blocks. */
  selection?: string[]
  /** The ids of the tickets for its files. */
  attachments?: string[]
}

export type SendResult =
  | { ok: true; queued: boolean; conversation: string }
  | {
      ok: false
      reason: 'empty' | 'queue-full' | 'engine' | 'no-conversation' | 'unavailable'
      conversation?: string
      state?: undefined
    }
  /** No engine could be started. */
  | { ok: false; state: Exclude<SetupState, 'ready'> | 'off' | 'too-many' | 'failed'; reason?: undefined }

/**
 * Why a conversation can't publish or discard its draft on a blueprint: a helper of another conversation holds that, or
 * others have published, discarded or changed all of the draft.
 */
export type DraftTaker = 'helper' | 'others'

/** Done, or why not. */
export type Outcome = { ok: true } | { ok: false; reason: string }
export type PublishOutcome =
  /** `isInDoubt`: some that have failed may be live all the same. */
  { ok: true; published: number; failed: number; isInDoubt?: boolean } | { ok: false; reason: string }

/** A file that waits to be sent: the page that gave it never learns its path. */
export interface AttachmentTicket {
  id: string
  name: string
  /** In bytes. */
  size: number
  kind: AttachmentKind
}

export interface RefusedFile {
  name: string
  reason: string
}

export interface PickedFiles {
  added: AttachmentTicket[]
  refused: RefusedFile[]
}

export type AttachAnswer = { ok: true; ticket: AttachmentTicket } | { ok: false; reason: string; name?: string }

/** A cluster with its conversations, as the Assistant's own window lists them. */
export interface OverviewGroup {
  host: string
  name: string
  color: string
  conversations: ConversationSummary[]
}
