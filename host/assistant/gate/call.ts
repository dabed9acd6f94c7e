import { EXPECTED_HASHES, type ToolClass } from '../../agents/tools/tool-classes'
import type { Revisions } from './draft-fingerprint'
import type { Grant } from './grants'
import type { AskReason } from './plans'
import type { LastLook, RunRequest } from './runs'
import { applyStudioArguments, type ArgumentsOf } from './studio-arguments'

type Arguments = Record<string, unknown>

/** One tool call on its way through the gate. Each check reads what those before it have found out. */
export interface GateCall {
  readonly grant: Grant
  readonly name: string
  /** As the model sent it. */
  readonly asked: unknown
  /** The conversation's count of stops when the call came in. */
  readonly epoch: number
  argumentsOf: ArgumentsOf
  /** As the studio has rewritten it. */
  args: Arguments
  cls: ToolClass
  blueprint: string | null
  /** A test can reach outside, by these kinds of blocks. */
  outbound: boolean
  outside: unknown[]
  /** The revisions of the blocks that a test would run. */
  revisions: Revisions | null
  /** The blocks of an earlier draft that this call publishes or discards. */
  adopted: string[] | null
  lastLook: LastLook | null
  /** Why the plan doesn't cover it. */
  reason: AskReason | null
  /** What goes out; `approved`: the studio itself has approved this very call. */
  sentArgs(approved?: boolean): Arguments
  requestWith(args: Arguments, lastLook: LastLook | null): RunRequest
}

export function createCall(grant: Grant, name: string, asked: unknown, epoch: number): GateCall {
  const call: GateCall = {
    grant,
    name,
    asked,
    epoch,
    argumentsOf: () => null,
    args: {},
    cls: 'live',
    blueprint: null,
    outbound: false,
    outside: [],
    revisions: null,
    adopted: null,
    lastLook: null,
    reason: null,
    sentArgs(approved = false) {
      const args = approved ? rewrite(call, call.args, true) : call.args
      // After the rewrite, which takes out those that a model sent.
      return call.adopted ? { ...args, guids: call.adopted } : args
    },
    requestWith: (args, lastLook) => ({
      name,
      args,
      asked,
      blueprint: call.blueprint,
      cls: call.cls,
      epoch,
      lastLook,
    }),
  }
  return call
}

/** Fails with a sentence for the model. */
export function rewrite({ grant, name, argumentsOf }: GateCall, args: unknown, approved = false): Arguments {
  const rewritten = applyStudioArguments({ name, args, cluster: grant.cluster, approved, argumentsOf })
  if (!rewritten.ok) throw new Error(rewritten.error)
  return rewritten.args
}

export const UNREAD =
  'Kelm Studio could not read the revisions of the blocks involved, so this did not run. Nothing was changed. Try again in a moment.'

/** Holds a call to what was read: the cluster carries it out only on blocks of these revisions. */
export function withRevisions(
  { name, argumentsOf }: Pick<GateCall, 'name' | 'argumentsOf'>,
  args: Arguments,
  revisions: Revisions | null,
): Arguments {
  if (!argumentsOf(name)?.includes(EXPECTED_HASHES))
    throw new Error(
      'This version of Kelm Studio cannot tell the cluster which blocks it read, so this did not run. Nothing was changed. Update Kelm Studio.',
    )
  if (!revisions || !Object.keys(revisions).length) throw new Error(UNREAD)
  return { ...args, [EXPECTED_HASHES]: revisions }
}
