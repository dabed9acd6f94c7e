// What happens in a conversation, as the host process stores it and as pages hear it.
import type { Approval, ApprovalDecision } from './approvals'
import type { ChartForm, ChartRecord } from './charts'
import type { AttachmentKind, Effort } from './engines'

/** How far a plan's tests may reach: not at all, inside the cluster, or out of it. */
export type TestReach = 'none' | 'safe' | 'outbound'

export interface Plan {
  summary: string
  steps: { title: string }[]
  /** The blueprints it changes, by guid. */
  blueprints: string[]
  /** The names of the blueprints and storages it makes. */
  create: string[]
  storages: string[]
  tests: TestReach
  /** The assistant will ask to publish at the end. */
  publish: boolean
  approved: boolean
  /** The blueprints that it has made so far, by guid. */
  created: string[]
  publishGranted: boolean
}

/** What a step was asked and what it gave, cut and without paths or secrets. */
export interface StepDetail {
  subject?: string
  input?: string
  output?: string
  diff?: { file: string; text: string }[]
  /** The stored history no longer holds it. */
  trimmed?: boolean
}

export interface NamedFile {
  name: string
  kind: AttachmentKind
}

/** One helper's job, as its lead shows it. */
export interface LaneStart {
  /** The helper's conversation. */
  id: string
  title: string
  badge: string
  /** The helper carries several of the operator's jobs. */
  shared: boolean
  blueprints: string[]
}

/** How a helper has ended. */
const LANE_STATES = ['changed', 'published', 'question', 'stopped', 'failed'] as const
export type LaneState = (typeof LANE_STATES)[number]
export const isLaneState = (value: unknown): value is LaneState => (LANE_STATES as readonly unknown[]).includes(value)

/** Of a helper whose draft was gone as it ended. */
export const DRAFT_GONE = 'Its draft was published, discarded or changed by somebody else.'

/** A blueprint that a helper has changed, with its numbers of blocks. */
export interface ChangedBlueprint {
  guid: string
  created: number
  updated: number
  removed: number
}

/** What each event carries, by its type. Whatever is emitted is stored and told, so a new one needs only its line. */
export interface AssistantEvents {
  'user-message': {
    /** The page's own id of the message; null for a helper's brief. */
    id: string | null
    text: string
    queued: boolean
    /** So many invisible characters were taken out. */
    hidden?: number
    attachments?: NamedFile[]
    /** Who has read a helper's brief before it was sent. */
    by?: 'operator' | 'assistant'
  }
  'message-started': { id: string | null }
  'queue-cleared': { ids: string[] }
  text: { text: string }
  'tool-started': { id: string; tool: string; blueprint?: string | null } & StepDetail
  'tool-input': { id: string } & StepDetail
  'tool-finished': {
    id: string
    tool: string
    blueprint?: string | null
    ok: boolean
    /** How long it took, in milliseconds. */
    ms?: number
    /** A publish whose draft the cluster couldn't check itself. */
    unchecked?: boolean
  } & StepDetail
  'plan-ready': { plan: Plan; autoStarted: boolean }
  'plan-step': { index: number }
  'approval-needed': { approval: Approval }
  'approval-settled': { id: string; decision: ApprovalDecision }
  /** `model` is the model's shown name. */
  engine: { engine: string; model: string; effort: Effort | null }
  context: { used: number; window: number }
  /** `resetsAt` in seconds since 1970. */
  limit: { percent: number; resetsAt?: number; windowMins?: number }
  chart: { form: ChartForm; title: string; chart?: ChartRecord; trimmed?: boolean }
  error: {
    code: string
    resetsAt?: number
    version?: string
    /** The type of output that stopped a turn. */
    item?: string
    /** The list of known tools may soon be renewed. */
    soon?: boolean
  }
  'new-features': { count?: number; version?: string; state?: 'kept' | 'dismissed' }
  'turn-done': { ok: boolean; stopped: boolean }
  'helpers-started': { batch: string; lanes: LaneStart[] }
  'lane-ended': {
    helper: string
    state: LaneState
    changed: ChangedBlueprint[]
    /** Somebody else has published, discarded or changed what it had staged. */
    draftGone?: boolean
    tested: boolean
    published: string[]
    answer: string
  }
  'lanes-published': { results: { helper: string; blueprint: string; ok: boolean }[] }
  'helpers-done': { batch: string; text: string }
  'studio-run-done': object
  'conversation-ended': object
}

export type AssistantEventType = keyof AssistantEvents
/** An event as it is emitted; one of `Type`, or any. */
export type NewEvent<Type extends AssistantEventType = AssistantEventType> = {
  [T in Type]: { type: T } & AssistantEvents[T]
}[Type]
/**
 * An event of a conversation's history. The one that closes a history read from the disk has no time. `n` counts within
 * the conversation: by it a page tells whether a history that it has read holds the event already.
 */
export type StoredEvent<Type extends AssistantEventType = AssistantEventType> = NewEvent<Type> & {
  at?: number
  n?: number
}
/** What pages hear: events, and that a conversation is gone. */
export type AssistantEvent =
  | (StoredEvent & { conversation: string })
  | { type: 'conversation-removed'; conversation: string }
