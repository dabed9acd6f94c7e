import type { Approval, ApprovalDecision, ApprovalKind } from '#libs/assistant/approvals'
import { isObject } from '#libs/values'
import { randomBytes } from 'node:crypto'
import type { ToolResult } from '../../agents/process/types'
import { sha256 } from '../../lib/sha256'

/** How long a question stays open. */
export const APPROVAL_EXPIRY_MS = 5 * 60_000
/** Outcomes that are remembered for each conversation. */
const MAX_STORED = 100

/** The value as JSON in which equal values are always equal texts. What is absent counts as null. */
export function stable(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stable).join(',')}]`
  if (!isObject(value)) return JSON.stringify(value) ?? 'null'
  // By code units: the order of a language may change with the system.
  const members = Object.keys(value)
    .toSorted()
    .map((name) => `${JSON.stringify(name)}:${stable(value[name])}`)
  return `{${members.join(',')}}`
}

/** Names one call exactly: its tool, its arguments, and the draft that it works on. */
export const digestOf = ({ name, args, staged = [] }: { name: string; args?: unknown; staged?: readonly string[] }) =>
  sha256(stable({ name, args: args || {}, staged: staged.toSorted() }))

/** What came of an approved call. */
export interface CallOutcome {
  decision: ApprovalDecision
  result: ToolResult
}

export interface ApprovalQuestion {
  conversation: string
  digest: string
  kind: ApprovalKind
  facts: Approval['facts']
}

export interface AskedApproval {
  /** What to show; null: the call has run before, and `stored` is what came of it. */
  approval: Approval | null
  decision: Promise<ApprovalDecision>
  stored: CallOutcome | null
  /** The same question is open already, and shown. */
  joined: boolean
}

export type Settlement = { ok: true } | { ok: false; reason: 'gone' | 'changed' | 'expired' }

interface Open extends Approval {
  answered: Promise<ApprovalDecision>
  end(decision: ApprovalDecision): void
}

/** Every question that waits for the operator. Each ends once, and a yes holds only for what was shown. */
export function createApprovals({
  now = Date.now,
  expiryMs = APPROVAL_EXPIRY_MS,
  randomId = () => randomBytes(12).toString('hex'),
} = {}) {
  const open = new Map<string, Open>()
  const outcomes = new Map<string, Map<string, CallOutcome>>()

  const shown = ({ id, conversation, digest, kind, facts, expiresAt }: Open): Approval => ({
    id,
    conversation,
    digest,
    kind,
    facts,
    expiresAt,
  })
  const openOf = (conversation: string): Open[] =>
    [...open.values()].filter((question) => question.conversation === conversation)

  function ask(question: ApprovalQuestion): Open {
    const id = randomId()
    let resolve!: (decision: ApprovalDecision) => void
    const answered = new Promise<ApprovalDecision>((done) => void (resolve = done))
    const timer = setTimeout(() => entry.end('expired'), expiryMs)
    timer.unref()
    const entry: Open = {
      id,
      conversation: question.conversation,
      digest: question.digest,
      kind: question.kind,
      facts: question.facts,
      expiresAt: now() + expiryMs,
      answered,
      end(decision) {
        if (!open.delete(id)) return
        clearTimeout(timer)
        resolve(decision)
      },
    }
    open.set(id, entry)
    return entry
  }

  function cancel(conversation: string, kinds?: readonly ApprovalKind[]): number {
    const questions = openOf(conversation).filter(({ kind }) => kinds?.includes(kind) ?? true)
    for (const question of questions) question.end('cancelled')
    return questions.length
  }

  return {
    request(question: ApprovalQuestion): AskedApproval {
      const { conversation, digest } = question
      const stored = outcomes.get(conversation)?.get(digest)
      if (stored) return { approval: null, decision: Promise.resolve(stored.decision), stored, joined: false }
      const same = openOf(conversation).find((other) => other.digest === digest)
      const entry = same ?? ask(question)
      return { approval: shown(entry), decision: entry.answered, stored: null, joined: same !== undefined }
    },

    /** The operator's answer. It counts only with the digest of what they were shown. */
    settle(id: string, digest: string, approve: unknown): Settlement {
      const question = open.get(id)
      if (!question) return { ok: false, reason: 'gone' }
      if (question.digest !== digest) return { ok: false, reason: 'changed' }
      if (now() >= question.expiresAt) {
        question.end('expired')
        return { ok: false, reason: 'expired' }
      }
      question.end(approve === true ? 'approved' : 'declined')
      return { ok: true }
    },

    /** An approved call that has worked never runs twice: whoever asks for it again gets this. */
    remember(conversation: string, digest: string, decision: ApprovalDecision, result: ToolResult): void {
      const own = outcomes.get(conversation) ?? new Map<string, CallOutcome>()
      outcomes.set(conversation, own.set(digest, { decision, result }))
      if (own.size > MAX_STORED) own.delete(own.keys().next().value!)
    },

    /** Takes one question back. */
    withdraw: (id: string): void => open.get(id)?.end('cancelled'),
    forgetFinished: (conversation: string): void => void outcomes.delete(conversation),
    /** Of all kinds, unless some are named. Answers how many questions were open. */
    cancel,
    end(conversation: string): void {
      cancel(conversation)
      outcomes.delete(conversation)
    },
    pendingFor: (conversation: string): Approval[] => openOf(conversation).map(shown),
    get(id: string): Approval | null {
      const question = open.get(id)
      return question ? shown(question) : null
    },
  }
}

export type Approvals = ReturnType<typeof createApprovals>
