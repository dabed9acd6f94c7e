import { fieldsOf, recordsIn, textOf } from '#libs/values'
import { diffDetail, editDiff, inputDetail, outputDetail, subjectOf } from '../../gate/tool-detail'
import type { Clean } from '../../gate/tool-detail'
import type { EngineEvent, FileTool, StepInput, TurnContext, TurnFailure } from '../contract'
import { composeLeadIn } from '../lead-in'
import { fieldsIn } from '../records'
import type { Fields } from '../records'
import { createWatch } from './outside'

// What the studio writes to a running Claude Code, and what it takes from the lines that come back. These also hold the
// account's sessions, costs and files: each event is made anew of the few values that a window needs.

const ACTIVITY = new Map<unknown, FileTool>([
  ['Read', 'source_read'],
  ['Glob', 'source_search'],
  ['Grep', 'source_search'],
  ['Edit', 'source_edit'],
  ['Write', 'source_edit'],
  ['Skill', 'instructions_read'],
])
const USUAL_WINDOW = 200_000
/** The program asks its maker ten times, for three minutes, before it says that it isn't let in. */
const MOST_REFUSALS = 3

/** For the session alone: the start report, a file tool that was let outside, and a turn that is to be stopped. */
export type ClaudeNotice =
  | { type: 'init'; report: Record<string, unknown> }
  | { type: 'reached-outside'; tool: string }
  | { type: 'not-let-in' }

export const isNotice = (event: EngineEvent | ClaudeNotice): event is ClaudeNotice =>
  event.type === 'init' || event.type === 'reached-outside' || event.type === 'not-let-in'

interface Call {
  tool: string
  activity: FileTool
  /** Known once the model has written all of it. */
  input: unknown
}

type Read = (line: Fields) => (EngineEvent | ClaudeNotice)[]

const isCount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0
const countOf = (value: unknown): number => (isCount(value) ? Math.round(value) : 0)

/** The main conversation, and none that the model holds beside it. */
const isMain = (line: Fields): boolean => line.parent_tool_use_id === null

export function createClaudeStream({
  clean,
  roots,
  platform,
}: {
  clean: Clean
  /** The names of the folder that the program runs in. */
  roots: readonly string[]
  platform: NodeJS.Platform
}) {
  const calls = new Map<unknown, Call>()
  const hasReachedOutside = createWatch(roots, platform)
  let contextWindow = USUAL_WINDOW
  let limitResetsAt: number | undefined
  let stops = 0
  /** This turn's requests to stop, whether one was heeded, and how often the maker didn't let the program in. */
  let stopIds: unknown[] = []
  let isStopped = false
  let refusals = 0

  const endTurn = (): void => {
    calls.clear()
    stopIds = []
    isStopped = false
    refusals = 0
  }

  const READERS = new Map<unknown, Read>([
    [
      'system',
      (line) => {
        if (line.subtype === 'init') return [{ type: 'init', report: line }]
        if (line.subtype !== 'api_retry' || !isSignedOut(line.error_status)) return []
        refusals++
        return refusals === MOST_REFUSALS ? [{ type: 'not-let-in' }] : []
      },
    ],
    [
      'rate_limit_event',
      (line) => {
        const limits = fieldsOf(line.rate_limit_info)
        if (typeof limits.resetsAt === 'number') limitResetsAt = limits.resetsAt
        const { utilization, resetsAt } = fieldsOf(fieldsOf(limits.unifiedWindows).five_hour)
        if (!isCount(utilization)) return []
        const percent = Math.min(100, Math.round(utilization * 100))
        return [{ type: 'limit', percent, ...(isCount(resetsAt) && { resetsAt: Math.round(resetsAt) }) }]
      },
    ],
    [
      'control_response',
      (line) => {
        // A stop that crossed the end of its turn says nothing about the next.
        if (stopIds.includes(fieldsOf(line.response).request_id)) isStopped = true
        return []
      },
    ],
    [
      'stream_event',
      (line) => {
        const event = fieldsOf(line.event)
        if (!isMain(line)) return []
        if (event.type === 'content_block_delta') {
          const { type, text } = fieldsOf(event.delta)
          return type === 'text_delta' && typeof text === 'string' && text !== '' ? [{ type: 'text', text }] : []
        }
        const { type, id, name } = fieldsOf(event.content_block)
        const activity = ACTIVITY.get(name)
        if (event.type !== 'content_block_start' || type !== 'tool_use' || !activity || typeof id !== 'string')
          return []
        calls.set(id, { tool: name as string, activity, input: undefined })
        return [{ type: 'tool-started', id, tool: activity }]
      },
    ],
    [
      'assistant',
      (line) => {
        if (!isMain(line)) return []
        const message = fieldsOf(line.message)
        const inputs = recordsIn(message.content).flatMap((block): EngineEvent[] => {
          const call = block.type === 'tool_use' ? calls.get(block.id) : undefined
          if (!call || call.tool !== block.name || call.input !== undefined) return []
          call.input = fieldsOf(block.input)
          const detail = detailOf(call.tool, fieldsOf(block.input), clean, platform)
          return Object.keys(detail).length > 0 ? [{ type: 'tool-input', id: block.id as string, ...detail }] : []
        })
        const { input_tokens, cache_read_input_tokens, cache_creation_input_tokens } = fieldsOf(message.usage)
        const used = countOf(input_tokens) + countOf(cache_read_input_tokens) + countOf(cache_creation_input_tokens)
        return used > 0 ? [...inputs, { type: 'context', used, window: contextWindow }] : inputs
      },
    ],
    [
      'user',
      (line) =>
        recordsIn(fieldsOf(line.message).content).flatMap((part) => {
          const call = part.type === 'tool_result' ? calls.get(part.tool_use_id) : undefined
          if (!call) return []
          calls.delete(part.tool_use_id)
          const ok = part.is_error !== true
          const output = outputDetail(Array.isArray(part.content) ? { content: part.content } : part.content, clean)
          const finished: EngineEvent = {
            type: 'tool-finished',
            id: part.tool_use_id as string,
            tool: call.activity,
            ok,
            ...(output !== null && { output }),
          }
          return ok && hasReachedOutside(call.tool, call.input, textsIn(part.content))
            ? [finished, { type: 'reached-outside', tool: call.tool }]
            : [finished]
        }),
    ],
    [
      'result',
      (line) => {
        const wasStopped = isStopped
        const wasLetIn = refusals < MOST_REFUSALS
        endTurn()
        for (const used of Object.values(fieldsOf(line.modelUsage))) {
          contextWindow = Math.max(contextWindow, countOf(fieldsOf(used).contextWindow))
        }
        if (line.subtype === 'success' && line.is_error !== true)
          return [{ type: 'turn-done', ok: true, stopped: false }]
        if (wasLetIn && wasStopped) return [{ type: 'turn-done', ok: false, stopped: true }]
        const code = wasLetIn ? failureOf(line) : 'signed-out'
        const resetsAt = code === 'limit' ? limitResetsAt : undefined
        return [
          { type: 'error', code, ...(resetsAt !== undefined && { resetsAt }) },
          { type: 'turn-done', ok: false, stopped: false },
        ]
      },
    ],
  ])

  return {
    /** The line that begins a turn. */
    turn(text: string, context?: TurnContext): string {
      endTurn()
      const leadIn = composeLeadIn(text, context)
      const images = leadIn.images.map(({ mediaType, data }) => ({
        type: 'image',
        source: { type: 'base64', media_type: mediaType, data },
      }))
      const content = [...images, { type: 'text', text: leadIn.text }]
      return JSON.stringify({ type: 'user', message: { role: 'user', content } })
    },

    /** The line that stops the turn. */
    interrupt(): string {
      const id = `stop-${stops++}`
      stopIds.push(id)
      return JSON.stringify({ type: 'control_request', request_id: id, request: { subtype: 'interrupt' } })
    },

    /** What a line of the program's says; a line of another kind, nothing. */
    read(text: string): (EngineEvent | ClaudeNotice)[] {
      const line = fieldsIn(text)
      return READERS.get(line.type)?.(line) ?? []
    },
  }
}

const isSignedOut = (status: unknown): boolean => status === 401 || status === 403

function failureOf(line: Fields): TurnFailure {
  const status = line.api_error_status
  const said = textOf(line.result).toLowerCase()
  const says = (...words: string[]): boolean => words.some((word) => said.includes(word))
  if (isSignedOut(status) || says('/login', 'not logged in', 'authenticat', 'invalid api key', 'oauth')) {
    return 'signed-out'
  }
  if (status === 429 || says('usage limit', 'rate limit', 'limit reached')) return 'limit'
  return [500, 502, 503, 504, 529].includes(status as number) || says('overloaded') ? 'busy' : 'engine'
}

const textsIn = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : recordsIn(content)
        .map((part) => textOf(part.text))
        .join('\n')

/** What a window may see of a call to one of the program's own tools. */
function detailOf(tool: string, input: Fields, clean: Clean, platform: NodeJS.Platform): StepInput {
  const path = textOf(input.file_path)
  const name = path.slice(Math.max(path.lastIndexOf('/'), platform === 'win32' ? path.lastIndexOf('\\') : -1) + 1)
  const about = {
    Read: { path: name },
    Edit: { path: name },
    Write: { path: name },
    Glob: { query: input.pattern },
    Grep: { query: input.pattern },
    Skill: { name: input.skill ?? input.name ?? input.command },
  }[tool]
  const detail: StepInput = {}
  const subject = subjectOf(tool, about, { clean })
  if (subject !== null) detail.subject = subject
  if (tool === 'Edit' || tool === 'Write') {
    const text = tool === 'Edit' ? editDiff(input.old_string, input.new_string) : editDiff('', input.content)
    const diff = diffDetail([{ file: path, text }], clean)
    if (diff.length > 0) detail.diff = diff
  } else {
    const shown = inputDetail(input, clean)
    if (shown !== null) detail.input = shown
  }
  return detail
}
