import type { Approval } from '#libs/assistant/approvals'
import type { NewEvent } from '#libs/assistant/events'
import type { CallContext, ToolDefinition, ToolResult } from '../../agents/process/types'
import { recordingLog } from '../../lib/test-tools'
import { createResults } from '../answers/results'
import { createApprovals } from '../approvals/ledger'
import { createGate, type GateOptions } from './gate'
import { createPlans } from './plans'
import { textResult } from './runs'

export const guid = (letter: string): string => `${letter.repeat(64)}a00`

const ARGUMENTS =
  'blueprintGuid action title name method path dir macros calls confirm body actionGuids guids expect_cluster confirm_prod expected_update_hashes query cascade replace_draft'.split(
    ' ',
  )
const NAMES =
  'get_flow storage_query bp_pull bp_push stage_flow discard_staged publish_staged apply_flow delete_actions create_blueprint blueprint_snapshot create_storage simulate_flow run_production call_endpoint'.split(
    ' ',
  )
const TOOLS: ToolDefinition[] = NAMES.map((name) => ({
  name,
  description: '',
  inputSchema: {
    type: 'object',
    properties: Object.fromEntries(ARGUMENTS.map((key) => [key, {}])),
    required: ['path'],
  },
}))

export interface SentCall {
  name: string
  args: Record<string, unknown>
  context: CallContext
}

/** A gate before a cluster that keeps what reaches it, with an operator who answers what they are asked. */
export function startGate(changed: Partial<GateOptions> = {}) {
  const sent: SentCall[] = []
  const events: NewEvent[] = []
  const asked: Approval[] = []
  const clock = { time: 0 }
  const cluster = {
    /** What is staged on every blueprint; a test changes it while somebody decides. */
    draft: { prints: ['a:1'], revisions: { a: 'r1' } as Record<string, string> | null },
    graph: { types: ['math_add'] as unknown[] | null, revisions: { a: 'r1' } as Record<string, string> | null },
    /** Its tools are known once this has ended. */
    listed: Promise.resolve(),
    answer: (_call: SentCall): ToolResult | Promise<ToolResult> => textResult('{"ok":true}'),
  }
  /** The operator's answer to each question; null: they think about it. */
  let decide: (question: Approval) => boolean | null = () => true
  const now = () => clock.time
  const approvals = createApprovals({ now })
  const plans = createPlans({ now })
  const log = recordingLog()

  const gate = createGate({
    agentHost: {
      listTools: () => cluster.listed.then(() => TOOLS),
      async callTool(_, name, args, context) {
        const call = { name, args: args as SentCall['args'], context: context! }
        sent.push(call)
        return cluster.answer(call)
      },
    },
    plans,
    approvals,
    results: createResults(),
    workspaceFor: () => '/nowhere/workspace',
    graphOf: async () => cluster.graph,
    blockNames: async (_grant, _blueprint, blocks, areDrafts) => `${areDrafts ? 'Draft' : 'Start'} ${String(blocks)}`,
    draftOf: async () => cluster.draft,
    publishFacts: async () => ({ readable: true }),
    laneFacts: async () => ({ readable: true, created: 1 }),
    adoptable: async () => null,
    autoStart: () => false,
    beforeWrite: async () => {},
    blueprintTitle: async () => 'Orders',
    studioTools: () => null,
    engineTools: () => null,
    helperRules: () => null,
    laneOn: () => null,
    onCreated: () => {},
    home: null,
    emit(_, event) {
      events.push(event)
      if (event.type !== 'approval-needed') return
      asked.push(event.approval)
      const answer = decide(event.approval)
      if (answer !== null) queueMicrotask(() => gate.answer(event.approval.id, event.approval.digest, answer))
    },
    files: { exists: () => false, readFile: () => '' },
    now,
    log,
    ...changed,
  })

  const grant = { conversation: 'conv-1', cluster: 'a.example' }
  return {
    gate,
    approvals,
    plans,
    grant,
    cluster,
    clock,
    log,
    sent,
    events,
    asked,
    decideBy: (operator: typeof decide) => void (decide = operator),
    call: (name: string, args: unknown = {}) => gate.callTool(grant, name, args),
    /** What came of a call, in a few words. */
    outcome: (name: string, args: unknown = {}) =>
      gate.callTool(grant, name, args).then(
        (result) => JSON.stringify(result.content[0]),
        (error: Error) => error.message,
      ),
    plan: (fields: object = {}, ticks: object = {}) => {
      decide = (question) => {
        if (question.kind !== 'plan') return true
        queueMicrotask(() => gate.answer(question.id, question.digest, true, ticks))
        return null
      }
      const plan = { summary: 'Change it', steps: ['One', 'Two'], blueprints: [guid('a')], ...fields }
      return gate.callTool(grant, 'studio_propose_plan', plan)
    },
  }
}
