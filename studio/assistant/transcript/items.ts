import type { ChartForm, ChartRecord } from '#libs/assistant/charts'
import type { ChangedBlueprint, LaneState, NamedFile, Plan } from '#libs/assistant/events'

export interface Step {
  type: 'step'
  /** Unique within a run of the studio only. */
  id: string
  tool: string
  blueprint: string | null
  /** Null while it runs. A stopped one was under way as its turn ended, and nobody knows yet what came of it. */
  outcome: WorkOutcome | null
  subject: string | null
  input: string | null
  output: string | null
  diff: { file: string; text: string }[] | null
  /** The stored history no longer holds the details. */
  trimmed: boolean
  /** A publish whose draft the cluster couldn't check itself. */
  unchecked?: true
  /** The operator has opened its details. */
  open: boolean
}
/** Something that the assistant said between two steps. */
export interface Note {
  type: 'note'
  text: string
}
export type LogEntry = Step | Note

export interface Lane {
  /** The helper's conversation. */
  id: string
  title: string
  badge: string
  shared: boolean
  /** Those of its job, and those on which it has left a draft since. */
  blueprints: string[]
  /** Null while the helper has not ended yet. */
  result: {
    state: LaneState
    changed: ChangedBlueprint[]
    /** Somebody else has published, discarded or changed what it had staged. */
    draftGone: boolean
    tested: boolean
    answer: string
  } | null
  /** The blueprints that were published from it. */
  published: string[]
}

/** What each kind of item holds. */
interface Kinds {
  user: {
    text: string
    queued: boolean
    /** The page's own id of the message; null for a helper's brief. */
    id: string | null
    attachments: NamedFile[]
    /** So many invisible characters were taken out. */
    hidden?: number
    /** Who has read a helper's brief before it was sent. */
    by?: 'operator' | 'assistant'
    /** It is on its way: the host process has not taken it yet. */
    sending?: boolean
    /** It was never sent. */
    cancelled?: boolean
  }
  assistant: { text: string }
  work: {
    log: LogEntry[]
    plan: Plan | null
    declined: boolean
    /** The question about the plan was taken back before the operator had answered. */
    unanswered: boolean
    autoStarted: boolean
    /** The plan's step that was reached; -1: none yet. */
    planStep: number
    /** Where the plan was when its last change failed or was not allowed; null: that change was made. */
    missedAt: number | null
    startedAt: number
    /** Null while it runs. */
    endedAt: number | null
    running: boolean
    outcome: WorkOutcome | null
    /** The operator has opened its log. */
    open: boolean
  }
  /** `chart` is null where the stored history no longer holds it. */
  chart: { chart: ChartRecord | null; trimmed: boolean; title: string; form: ChartForm }
  error: {
    code: string
    /** Of which the error is; null: nobody knows. */
    engine: string | null
    resetsAt: number | null
    version: string | null
    item: string | null
    soon: boolean
  }
  'new-features': {
    count: number
    version: string | null
    engine: string | null
    state: 'off' | 'kept' | 'dismissed'
    kept: number
    /** False once the studio has nothing to ask about them. */
    reviewable?: boolean
  }
  stopped: object
  blueprint: { guid: string }
  lanes: { batch: string; lanes: Lane[]; summary: string | null }
}

export type WorkOutcome = 'done' | 'failed' | 'stopped'
export type ItemKind = keyof Kinds

/** What is shown of a conversation: one item of `Kind`, or any. */
export type Item<Kind extends ItemKind = ItemKind> = {
  [K in Kind]: { kind: K; key: string; revision: number } & Kinds[K]
}[Kind]
/** An item before it is in a transcript. */
export type NewItem<Kind extends ItemKind = ItemKind> = { [K in Kind]: { kind: K } & Kinds[K] }[Kind]

/** Changes an item in place. Its row is drawn again because the revision has gone up. */
export function change<Changed extends Item>(item: Changed, fields: Partial<Changed> = {}): void {
  Object.assign(item, fields)
  item.revision++
}

/** One conversation as a page shows it. Events change it in place, so nothing in it may be reactive. */
export interface Transcript {
  /** Oldest first; messages that wait for their turn are last. */
  items: Item[]
  /** What is being done. A tool of null: thinking. Null: nothing, or an answer of the operator's is awaited. */
  activity: { tool: string | null; blueprint: string | null; since: number } | null
  busy: boolean
  /** The questions that wait for the operator. The first one is asked, the others come after it. */
  questions: { id: string; kind: string; blueprint?: unknown }[]
  /** No engine runs for it. */
  ended: boolean
  /** Blueprints that the running turn has touched: their cards close the turn. */
  cards: string[]
  /** `used` and `window` are counts of tokens, 0 until they are known. */
  engine: { engine: string | null; model: string; effort: string | null; used: number; window: number } | null
  limit: { percent: number; resetsAt: number | null; windowMins: number | null } | null
  /** When the running turn has begun. */
  turnAt: number | null
  /** When the newest event has happened. One that closes a stored history has no time of its own. */
  lastAt: number | null
  nextKey: number
}
