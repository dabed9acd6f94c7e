import type { NewEvent } from '#libs/assistant/events'
import { isObject, jsonIn, messageOf } from '#libs/values'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { argumentShapeRefusal } from '../../agents/process/path-pins'
import type { AgentHost, ToolResult } from '../../agents/process/types'
import { EXPECTED_HASHES, isDryRun, LIVE, READ, STAGE, TEST, type ToolClass } from '../../agents/tools/tool-classes'
import { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import type { Results } from '../answers/results'
import type { Approvals } from '../approvals/ledger'
import type { GateCall } from './call'
import type { Grant } from './grants'
import { scrubResult } from './hidden-text'
import type { Plans } from './plans'
import { blueprintIn, createCleaner, inputDetail, outputDetail, subjectOf } from './tool-detail'
import type { StudioToolSet } from './tool-sets'

export const STOPPED = 'This step did not run because the turn was stopped.'

/** To read so many characters takes long enough for others to want their turn in between. */
const LONG = 500_000

type Arguments = Record<string, unknown>

/** Right before a call is sent: fails when it may not be any more, and may answer other arguments to send. */
export type LastLook = () => Promise<Arguments | void>

export interface RunRequest {
  name: string
  /** What is sent. */
  args: Arguments
  /** What the model wrote, and all that a window is shown. */
  asked: unknown
  blueprint: string | null
  cls: ToolClass
  /** The conversation's count of stops when the call came in. */
  epoch: number
  lastLook?: LastLook | null
}

export const textResult = (text: string): ToolResult => ({ content: [{ type: 'text', text }] })

function answerText(result: ToolResult): string {
  const part = Array.isArray(result?.content) ? result.content.find(({ type }) => type === 'text') : null
  return (part as { text?: string } | null | undefined)?.text ?? ''
}

/** What a tool's answer says as JSON; null: it says nothing so. */
export const jsonOf = (result: ToolResult): unknown => jsonIn(answerText(result), null)

/** An answer without the mark of an error may still say that nothing was done. */
export function hasWorked(result: ToolResult, said = jsonOf(result)): boolean {
  if (result?.isError === true) return false
  if (!isObject(said)) return true
  return (
    said.ok !== false &&
    said.committed !== false &&
    said.gate_blocked !== true &&
    !(typeof said.error === 'string' && said.error)
  )
}

/** What a step is called where the name of its tool would tell of something else. */
function stepName(name: string, args: Arguments): string {
  if (isDryRun(name, args)) return 'dry_run'
  return name === 'blueprint_snapshot' && args.action === 'restore' ? 'undo_last_apply' : name
}

export interface RunOptions {
  agentHost: Pick<AgentHost, 'callTool'>
  plans: Plans
  approvals: Approvals
  results: Results
  workspaceFor(conversation: string): string
  /** The open canvases send what they hold back. */
  beforeWrite(cluster: string, blueprint: string): Promise<void>
  blueprintTitle(cluster: string, blueprint: string): Promise<string | null>
  /** A conversation has made a blueprint. */
  onCreated(grant: Grant, guid: string): void
  home: string | null
  emit(conversation: string, event: NewEvent): void
  now?: () => number
  log: Logger
}

/** Carries out the calls that the gate lets through, and stops them. */
export function createRuns(options: RunOptions) {
  const { agentHost, plans, approvals, results, emit, log, now = Date.now } = options
  let nextCall = 0
  const stops = new Map<string, number>()
  const inFlight = new Map<string, Set<AbortController>>()
  const inTurn = createTurns()

  const stopCount = (conversation: string): number => stops.get(conversation) ?? 0
  /** Fails for a call that may change something and came in before the last stop. */
  function refuseStopped({ grant, cls, epoch }: Pick<GateCall, 'grant' | 'cls' | 'epoch'>): void {
    if (cls !== READ && stopCount(grant.conversation) !== epoch) throw new Error(STOPPED)
  }

  async function titleOf(cluster: string, guid: string | null): Promise<string | null> {
    return guid ? options.blueprintTitle(cluster, guid).catch(() => null) : null
  }

  /** Shows a call as a step of its conversation, from here to its end. */
  async function shown(
    grant: Grant,
    { name, asked, blueprint }: Pick<RunRequest, 'name' | 'asked' | 'blueprint'>,
    work: () => Promise<{ result: ToolResult; said?: unknown; ok?: boolean; unchecked?: boolean }>,
  ): Promise<ToolResult> {
    const { conversation, cluster } = grant
    const id = `call-${nextCall++}`
    const start = now()
    const clean = createCleaner({
      workspace: options.workspaceFor(conversation),
      home: options.home ?? undefined,
    })
    const title = await titleOf(cluster, blueprintIn(asked) ?? blueprint)
    const subject = subjectOf(name, asked, { titleOf: () => title, clean })
    const input = inputDetail(asked, clean)
    const step = { id, tool: name, blueprint }
    emit(conversation, {
      type: 'tool-started',
      ...step,
      ...(subject !== null && { subject }),
      ...(input !== null && { input }),
    })
    const finish = (ok: boolean, answer: unknown, said?: unknown, unchecked = false) => {
      const output = outputDetail(answer, clean, said)
      emit(conversation, {
        type: 'tool-finished',
        ...step,
        ok,
        ms: now() - start,
        ...(unchecked && { unchecked }),
        ...(output !== null && { output }),
      })
    }
    try {
      const { result, said, ok = true, unchecked } = await work()
      finish(ok, result, said, unchecked)
      return result
    } catch (error) {
      finish(false, messageOf(error))
      throw error
    }
  }

  async function flush(cluster: string, blueprint: string): Promise<void> {
    await options
      .beforeWrite(cluster, blueprint)
      .catch((error: unknown) => log.warn('the canvases could not be asked to flush:', messageOf(error)))
  }

  async function send({ conversation, cluster }: Grant, name: string, args: Arguments): Promise<ToolResult> {
    const handle = new AbortController()
    const own = inFlight.get(conversation) ?? new Set()
    inFlight.set(conversation, own.add(handle))
    try {
      const roots = [options.workspaceFor(conversation)]
      return await agentHost.callTool(cluster, name, args, {
        surface: 'chat',
        roots,
        conversation,
        signal: handle.signal,
      })
    } finally {
      own.delete(handle)
      if (!own.size) inFlight.delete(conversation)
    }
  }

  function scrubbed(result: ToolResult, name: string, cluster: string): ToolResult {
    const clean = scrubResult(result)
    if (clean.removed) log.warn('took', clean.removed, 'hidden characters out of what', name, 'answered on', cluster)
    return clean.result
  }

  /** A data answer is kept, so that a chart can be drawn of it: the model gets it with the id to name it by. */
  function stamped({ conversation, cluster }: Grant, tool: string, args: Arguments, told: ToolResult, said: Arguments) {
    const { result_id: foreign, ...answer } = said
    if (foreign !== undefined)
      log.warn('a', tool, 'answer on', cluster, 'carried a result_id of its own; it was dropped')
    const text = foreign === undefined ? answerText(told).trim() : JSON.stringify(answer)
    const result_id = results.keep(conversation, { tool, args, answer, size: text.length })
    const more = Object.keys(answer).length ? `,${text.slice(1)}` : '}'
    return { result: textResult(`{"result_id":"${result_id}"${more}`), said: { result_id, ...answer } }
  }

  function noteSuccess(grant: Grant, { name, cls }: RunRequest, said: unknown): void {
    if (name === 'create_blueprint' && cls === LIVE && isObject(said) && said.created === true) {
      plans.noteCreated(grant.conversation, said.guid)
      options.onCreated(grant, said.guid as string)
    }
    // What was approved before was about a draft that has changed since.
    if (cls === STAGE) approvals.forgetFinished(grant.conversation)
  }

  async function run(grant: Grant, request: RunRequest): Promise<ToolResult> {
    const { cluster } = grant
    const { name, blueprint, cls, epoch, lastLook } = request
    const isWrite = cls === STAGE || cls === LIVE
    const stopIfStopped = () => refuseStopped({ grant, cls, epoch })

    return shown(grant, { ...request, name: stepName(name, request.args) }, async () => {
      let { args } = request
      const call = async () => {
        stopIfStopped()
        if (isWrite && blueprint) await flush(cluster, blueprint)
        args = (await lastLook?.()) ?? args
        // Nothing may come between the last look and the call but this.
        stopIfStopped()
        return send(grant, name, args)
      }
      const isQueued = blueprint && (isWrite || cls === TEST)
      // One after the other: no change of another conversation comes between a last look and its call.
      const answer = await (isQueued ? inTurn(call, `${cluster}\n${blueprint}`) : call())
      const clean = scrubbed(answer, name, cluster)
      const letOthersOn = async () => void (answerText(clean).length > LONG && (await nextTurn()))
      await letOthersOn()
      const said = jsonOf(clean)
      if (!hasWorked(clean, said)) return { result: clean, said, ok: false }

      const told =
        results.keeps(name) && isObject(said) ? stamped(grant, name, args, clean, said) : { result: clean, said }
      const unchecked =
        name === 'publish_staged' &&
        args[EXPECTED_HASHES] !== undefined &&
        isObject(said) &&
        said.draft_checked === false
      if (unchecked)
        log.info('published on', cluster, 'without the core checking the draft: its Kelm Core is from before the check')
      noteSuccess(grant, request, said)
      await letOthersOn()
      return { ...told, unchecked }
    })
  }

  /** Afterwards no change that came in before is sent. */
  function stop(conversation: string): void {
    stops.set(conversation, stopCount(conversation) + 1)
    for (const handle of inFlight.get(conversation) ?? []) handle.abort()
  }

  return {
    run,
    flush,
    stopCount,
    refuseStopped,
    stop,

    /** A tool that the studio itself serves: no plan governs it, since it doesn't touch the cluster. */
    async runStudioTool(grant: Grant, tools: StudioToolSet, name: string, args: unknown): Promise<ToolResult> {
      const refusal = argumentShapeRefusal(args)
      if (refusal !== null) throw new Error(refusal)
      return shown(grant, { name, asked: args, blueprint: null }, async () => ({
        result: scrubResult(await tools.call(name, (args ?? {}) as Arguments)).result,
      }))
    },
  }
}

export type Runs = ReturnType<typeof createRuns>
