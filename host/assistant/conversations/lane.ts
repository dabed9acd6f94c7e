import { isLaneState, type LaneState } from '#libs/assistant/events'
import { isGuid } from '#libs/blueprint-guid'
import { asLine } from '#libs/letters'
import { isObject } from '#libs/values'

/** Nothing else is an id, in the name of a file, a lane or a call. */
export const isConversationId = (value: unknown): value is string =>
  typeof value === 'string' && /^conv-[a-z0-9]{8,40}$/.test(value)

/** The job of a helper's conversation, and how it stands. */
export interface Lane {
  /** The conversation that it was started from. */
  lead: string
  title: string
  badge: string
  /** The helper carries several of the operator's jobs. */
  shared: boolean
  engine: string | null
  /** The helpers that were started together, and its place among them. */
  batch: string | null
  index: number
  /** The helper has told once how it ended. */
  reported: boolean
  /** The operator has read the job before it started. */
  seen: boolean
  /** In a turn that nobody has told the end of. */
  working: boolean
  summarised: boolean
  state: LaneState | null
  answer: string
  /** The blueprints that it may change, has made, and has left a draft on. */
  share: string[]
  created: string[]
  drafts: string[]
  /** Those that were removed with its draft on them. It is back once they are restored. */
  lost: string[]
  /** Somebody else has ended the draft on which it was at work. */
  draftGone: boolean
  /** Something that it has changed is published. */
  live: boolean
}

/** The blueprints that its helper may change. */
export const writableIn = ({ share, created }: Lane): string[] => [...share, ...created]

/** The blueprints on which its helper has left a draft, the removed ones included. */
export const leftIn = (lane: Lane | null): string[] => (lane ? [...lane.drafts, ...lane.lost] : [])

/** The text as one line. What is cut ends in a sign that it goes on. */
export function shortLine(value: unknown, longest: number): string {
  const line = asLine(value)
  return line.length > longest ? `${line.slice(0, longest - 1).trimEnd()}…` : line
}

function matching(value: unknown, form: RegExp): string | null {
  return typeof value === 'string' && form.test(value) ? value : null
}

function guidsIn(value: unknown): string[] | null {
  if (value === undefined) return []
  return Array.isArray(value) && value.every(isGuid) ? [...new Set(value)] : null
}

/** Lanes come back from the disk, so each field is looked at. Null: it is none. */
export function readLane(value: unknown): Lane | null {
  if (!isObject(value) || !isConversationId(value.lead)) return null
  const title = shortLine(value.title, 120)
  const [share, created] = [guidsIn(value.share), guidsIn(value.created)]
  const [drafts, lost] = [guidsIn(value.drafts), guidsIn(value.lost)]
  if (!title || !share || !created || !drafts || !lost) return null
  const { index, state } = value
  return {
    lead: value.lead,
    title,
    badge: matching(value.badge, /^[0-9+]{1,30}$/) ?? '',
    shared: value.shared === true,
    engine: matching(value.engine, /^[a-z]{2,16}$/),
    batch: matching(value.batch, /^batch-[a-z0-9]{1,40}$/),
    index: Number.isInteger(index) && (index as number) >= 0 && (index as number) <= 99 ? (index as number) : 0,
    reported: value.reported === true,
    seen: value.seen !== false,
    working: value.working === true,
    summarised: value.summarised === true,
    state: isLaneState(state) ? state : null,
    answer: shortLine(value.answer, 1000),
    share,
    created,
    drafts,
    lost,
    draftGone: value.draftGone === true,
    live: value.live === true,
  }
}
