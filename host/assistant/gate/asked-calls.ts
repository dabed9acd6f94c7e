import { isObject, listOf, messageOf } from '#libs/values'
import type { ToolResult } from '../../agents/process/types'
import { STAGE, TEST } from '../../agents/tools/tool-classes'
import type { Logger } from '../../lib/types'
import { digestOf, type Approvals } from '../approvals/ledger'
import { UNREAD, withRevisions, type GateCall } from './call'
import { holdsNothing, type Revisions } from './draft-fingerprint'
import type { GateOptions } from './gate'
import { startsOf } from './outbound'
import { oneLine } from './plans'
import type { Question, Questions } from './questions'
import { hasWorked, jsonOf, type LastLook, type Runs } from './runs'

/** How long a yes stays good for a publish that was turned away before anything was sent. */
const UNSPENT_MS = 10 * 60_000

export interface Draft {
  prints: readonly string[]
  revisions: Revisions | null
}

export interface AskedCallOptions {
  approvals: Approvals
  questions: Questions
  runs: Runs
  readDraft(call: GateCall): Promise<Draft>
  /** What the question says of the draft. */
  publishFacts(call: GateCall): Promise<object>
  blockNames: GateOptions['blockNames']
  now: () => number
  log: Logger
}

/** What a question about one call names: what it makes, or what it calls. */
function namesOf({ name, args, adopted }: GateCall): Record<string, string | number> {
  const said = (value: unknown) => oneLine(value, 120)
  if (name === 'create_blueprint') return { creates: said(args.title) }
  if (name === 'create_storage') return { storage: said(args.name) }
  if (name === 'blueprint_snapshot') return { snapshot: said(args.action) }
  if (name === 'discard_staged') return { discards: adopted?.length ?? 0 }
  if (name === 'delete_actions') return { removes: listOf(args.guids).length }
  if (name === 'call_endpoint') return { endpoint: `${said(args.method).toUpperCase()} ${said(args.path)}`.trim() }
  return {}
}

/** The core's own gate has refused, and nothing was sent. */
function wasTurnedAway(name: string, result: ToolResult): boolean {
  const said = jsonOf(result)
  return name === 'publish_staged' && isObject(said) && said.gate_blocked === true && said.committed === false
}

/** The calls that wait for the operator: one question for each, and one run for a yes. */
export function createAskedCalls(options: AskedCallOptions) {
  const { approvals, questions, runs, readDraft, publishFacts, blockNames, now, log } = options
  const running = new Map<string, Promise<ToolResult>>()
  const unspent = new Map<string, number>()

  const keyOf = (call: GateCall, digest: string) => `${call.grant.conversation}\n${digest}`

  /** Identical calls share one run. Nothing may be awaited between what allows it and this. */
  function runOnce(key: string, start: () => Promise<ToolResult>): Promise<ToolResult> {
    const known = running.get(key)
    if (known) return known
    const run = start().finally(() => running.delete(key))
    running.set(key, run)
    return run
  }

  function spendYes(key: string): boolean {
    const until = unspent.get(key) ?? 0
    unspent.delete(key)
    return now() < until
  }

  async function questionOf(call: GateCall, draft: Draft | null): Promise<Omit<Question, 'digest'>> {
    const { grant, name, args, blueprint, reason, outside, adopted } = call
    if (!draft) {
      const blocks = adopted ?? (name === 'run_production' ? startsOf(args) : [])
      // Without a start in the call, the blueprint has only one.
      const named =
        blueprint && blocks.length ? await blockNames(grant, blueprint, blocks, adopted !== null).catch(() => '') : ''
      const facts = { tool: name, blueprint, reason, outside, [adopted ? 'blocks' : 'starts']: oneLine(named, 200) }
      return { kind: 'call', facts: { ...facts, ...namesOf(call) } }
    }
    const { prints, revisions } = draft
    const counts = await publishFacts(call)
    if (holdsNothing(counts))
      throw new Error(
        'There is no draft of yours on this blueprint: it is published already, or somebody else has published, discarded or changed it. Nothing was published now and the operator was not asked. To see what is staged, use staged_status.',
      )
    // A count of blocks would pass for a look into them.
    const unread = revisions ? {} : { readable: false }
    const facts = { ...counts, ...unread, tool: name, blueprint, staged: prints.length }
    return { kind: 'publish', facts }
  }

  async function runApproved(call: GateCall, digest: string, key: string, draft: Draft | null, wasSpent: boolean) {
    const { grant, name, cls } = call
    const approved = call.sentArgs(true)
    const sameDraft: LastLook = async () => {
      const { prints, revisions } = await readDraft(call)
      if (!revisions) throw new Error(UNREAD)
      if (digestOf({ name, args: call.sentArgs(), staged: prints }) !== digest)
        throw new Error(
          'The draft changed while the operator was looking at it, so nothing was published. Check `staged_status`, then ask again.',
        )
      await call.lastLook?.()
      // Here, so that the operator sees a refusal of what they have allowed.
      return withRevisions(call, approved, draft!.revisions)
    }
    try {
      const result = await runs.run(grant, call.requestWith(approved, draft ? sameDraft : call.lastLook))
      if (wasTurnedAway(name, result)) {
        const isStopped = runs.stopCount(grant.conversation) !== call.epoch
        if (!wasSpent && !isStopped) unspent.set(key, now() + UNSPENT_MS)
        // Of a change to a draft nothing is remembered: the same words may mean something else by the next time. Nor is a
        // failure, whose cause may be mended by then.
      } else if (cls !== STAGE && hasWorked(result)) approvals.remember(grant.conversation, digest, 'approved', result)
      return result
    } catch (error) {
      log.warn('an approved', name, 'failed on', grant.cluster, ':', messageOf(error))
      throw error
    }
  }

  return {
    /** A publish that the operator allowed beforehand, with a tick on the plan's card. */
    runGranted(call: GateCall): Promise<ToolResult> {
      const args = call.sentArgs(true)
      const key = keyOf(call, digestOf({ name: call.name, args: call.args }))
      return runOnce(key, () => runs.run(call.grant, call.requestWith(args, call.lastLook)))
    },

    async askAndRun(call: GateCall, isPublish: boolean): Promise<ToolResult> {
      const { grant, name, cls } = call
      const draft = isPublish ? await readDraft(call) : null
      // A test's outcome holds for the very blocks that were tested.
      const tested = cls === TEST ? Object.entries(call.revisions ?? {}).map((entry) => entry.join(':')) : []
      const digest = digestOf({ name, args: call.sentArgs(), staged: draft?.prints ?? tested })
      const key = keyOf(call, digest)
      const question = await questionOf(call, draft)
      runs.refuseStopped(call)

      const known = running.get(key)
      if (known) return known
      const wasSpent = spendYes(key)
      if (!wasSpent) {
        const { stored } = await questions.ask(grant, { ...question, digest })
        if (stored) return stored
      }
      return runOnce(key, () => runApproved(call, digest, key, draft, wasSpent))
    },

    /** An unused yes ends with its turn. */
    forget(conversation: string): void {
      for (const key of unspent.keys()) if (key.startsWith(`${conversation}\n`)) unspent.delete(key)
    },
  }
}

export type AskedCalls = ReturnType<typeof createAskedCalls>
