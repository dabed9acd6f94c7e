import { fieldsOf, isObject, recordsIn, textOf } from '#libs/values'
import { diffDetail, editDiff } from '../../gate/tool-detail'
import type { Clean } from '../../gate/tool-detail'
import type { EngineEvent, StepInput, TurnFailure } from '../contract'
import type { Fields } from '../records'

// What is taken from the notifications of a running Codex. These also hold the account, the machine and the threads of
// other agents: each event is made anew of the few values that a window needs.

const FAILURES = new Map<unknown, TurnFailure>([
  ['unauthorized', 'signed-out'],
  ['usageLimitExceeded', 'limit'],
  ['rateLimitExceeded', 'limit'],
  ['serverOverloaded', 'busy'],
  ['internalServerError', 'busy'],
  ['httpConnectionFailed', 'busy'],
  ['responseStreamConnectionFailed', 'busy'],
  ['responseStreamDisconnected', 'busy'],
  ['responseTooManyFailedAttempts', 'busy'],
])
/** The maker's servers say it more plainly than the word that Codex finds for it. */
const STATUS_FAILURES = new Map<unknown, TurnFailure>([
  [401, 'signed-out'],
  [429, 'limit'],
])

/** For the session alone: a step of a kind that nobody has checked, and in one word why a turn failed. */
export type CodexNotice = { type: 'unknown-item'; item: string } | { type: 'turn-failed'; why: string }

export const isNotice = (event: EngineEvent | CodexNotice): event is CodexNotice =>
  event.type === 'unknown-item' || event.type === 'turn-failed'

interface Failure {
  code: TurnFailure
  /** The maker's server has said it, and not only Codex. */
  isPlain: boolean
  /** In Codex's word, for the log. */
  why: string
}

const countOf = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.round(value) : null

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export function createCodexStream({ clean, isKnownItem }: { clean: Clean; isKnownItem(type: unknown): boolean }) {
  /** All that each change of files in progress has named so far, and for each message whether some of it was shown. */
  const patches = new Map<unknown, unknown[]>()
  const messages = new Map<unknown, boolean>()
  let thread: string | null = null
  let turn: string | null = null
  let isTextLast = false
  let failure: Failure | null = null
  let limitResetsAt: number | undefined

  function say(id: unknown, text: unknown): EngineEvent[] {
    if (!messages.has(id) || !isText(text)) return []
    messages.set(id, true)
    isTextLast = true
    return [{ type: 'text', text }]
  }

  const READERS = new Map<string, (params: Fields) => (EngineEvent | CodexNotice)[]>([
    [
      'turn/started',
      (params) => {
        const { id } = fieldsOf(params.turn)
        turn = isText(id) ? id : null
        return []
      },
    ],
    [
      'item/started',
      ({ item }) => {
        const { id, type, changes } = fieldsOf(item)
        if (typeof id !== 'string') return []
        if (!isKnownItem(type)) return [{ type: 'unknown-item', item: itemName(type) }]
        if (type === 'agentMessage') {
          messages.set(id, false)
          return isTextLast ? [{ type: 'text', text: '\n\n' }] : []
        }
        if (type !== 'fileChange') return []
        const named = Array.isArray(changes) ? [...changes] : []
        patches.set(id, named)
        isTextLast = false
        return [{ type: 'tool-started', id, tool: 'source_edit', ...patchDetail(named, clean) }]
      },
    ],
    [
      'item/fileChange/patchUpdated',
      ({ itemId, changes }) => {
        if (Array.isArray(changes)) patches.get(itemId)?.push(...changes)
        return []
      },
    ],
    ['item/agentMessage/delta', ({ itemId, delta }) => say(itemId, delta)],
    [
      'item/completed',
      ({ item }) => {
        const { id, type, status, text } = fieldsOf(item)
        // A question to the operator comes whole.
        if (type === 'agentMessage') return messages.get(id) === false ? say(id, text) : []
        if (type !== 'fileChange' || !patches.delete(id)) return []
        return [{ type: 'tool-finished', id: id as string, tool: 'source_edit', ok: status === 'completed' }]
      },
    ],
    [
      'thread/tokenUsage/updated',
      ({ tokenUsage }) => {
        const { last, modelContextWindow } = fieldsOf(tokenUsage)
        const [used, window] = [countOf(fieldsOf(last).inputTokens), countOf(modelContextWindow)]
        return used && window ? [{ type: 'context', used, window }] : []
      },
    ],
    [
      'account/rateLimits/updated',
      ({ rateLimits }) => {
        const { usedPercent, resetsAt, windowDurationMins } = fieldsOf(fieldsOf(rateLimits).primary)
        const [percent, resets, mins] = [usedPercent, resetsAt, windowDurationMins].map(countOf)
        if (percent === null) return []
        limitResetsAt = resets ?? limitResetsAt
        return [
          {
            type: 'limit',
            percent: Math.min(100, percent!),
            ...(resets !== null && { resetsAt: resets }),
            ...(mins !== null && { windowMins: mins }),
          },
        ]
      },
    ],
    [
      'error',
      ({ willRetry, error }) => {
        if (!isObject(error)) return []
        const said = failureOf(error)
        // Older versions tell only while they still try that the maker doesn't let them in.
        if (willRetry === true ? said.isPlain : said.code !== 'engine' || !failure) failure = said
        return []
      },
    ],
    [
      'turn/completed',
      (params) => {
        const { status, error } = fieldsOf(params.turn)
        const own = isObject(error) ? failureOf(error) : null
        const earlier = failure
        patches.clear()
        messages.clear()
        turn = null
        isTextLast = false
        failure = null
        if (status === 'completed') return [{ type: 'turn-done', ok: true, stopped: false }]
        if (status === 'interrupted') return [{ type: 'turn-done', ok: false, stopped: true }]
        const code = own && own.code !== 'engine' ? own.code : (earlier?.code ?? 'engine')
        const resetsAt = code === 'limit' ? limitResetsAt : undefined
        return [
          { type: 'turn-failed', why: (own ?? earlier)?.why ?? 'other' },
          { type: 'error', code, ...(resetsAt !== undefined && { resetsAt }) },
          { type: 'turn-done', ok: false, stopped: false },
        ]
      },
    ],
  ])

  return {
    read(method: string, params: Fields): (EngineEvent | CodexNotice)[] {
      // A subagent's thread isn't this conversation.
      const isOthers = thread !== null && typeof params.threadId === 'string' && params.threadId !== thread
      return isOthers ? [] : (READERS.get(method)?.(params) ?? [])
    },
    /** From then on, no other thread is heard. */
    setThread: (id: string): void => void (thread = id),
    /** What a change of files has named so far; null when none of that id is in progress. */
    changesOf: (id: unknown): readonly unknown[] | null => patches.get(id) ?? null,
    turn: (): string | null => turn,
  }
}

/** Fit for a log: the kind of an item, and nothing that it holds. */
const itemName = (type: unknown): string => (typeof type === 'string' && /^[a-z]\w{0,60}$/i.test(type) ? type : 'other')

/** By the word that Codex has for it. Its message can name the account. */
function failureOf({ codexErrorInfo: info }: Fields): Failure {
  const word = isObject(info) ? Object.keys(info)[0] : info
  const status = isObject(info) ? fieldsOf(info[word as string]).httpStatusCode : undefined
  return {
    code: STATUS_FAILURES.get(status) ?? FAILURES.get(word) ?? 'engine',
    isPlain: STATUS_FAILURES.has(status),
    why: typeof word === 'string' && /^[a-z]{2,40}$/i.test(word) ? word : 'other',
  }
}

/** What a window may see of a change of files. */
function patchDetail(changes: readonly unknown[], clean: Clean): StepInput {
  const files = recordsIn(changes).flatMap(({ path, kind, diff }) => {
    if (typeof path !== 'string') return []
    const { type } = fieldsOf(kind)
    // A file that comes or goes is told by its bare lines.
    const text = type === 'add' ? editDiff('', diff) : type === 'delete' ? editDiff(diff, '') : textOf(diff)
    return [{ file: path, text }]
  })
  const shown = diffDetail(files, clean)
  if (shown.length === 0) return {}
  const name = shown[0]!.file.split(/[\\/]/).at(-1)!
  return { subject: files.length > 1 ? `${name} and ${files.length - 1} more` : name, diff: shown }
}
