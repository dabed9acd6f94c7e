import type { NewEvent } from '#libs/assistant/events'
import { isObject, messageOf } from '#libs/values'
import type { AgentHost, ToolDefinition, ToolResult } from '../../agents/process/types'
import { isServedInChat } from '../../agents/tools/tool-classes'
import type { Logger } from '../../lib/types'
import type { Results } from '../answers/results'
import type { Approvals } from '../approvals/ledger'
import { createAskedCalls, type Draft } from './asked-calls'
import { createCall } from './call'
import { createChecks } from './checks'
import type { Revisions } from './draft-fingerprint'
import type { Grant } from './grants'
import { createPlanTools, PLAN_TOOLS } from './plan-tools'
import type { Plans } from './plans'
import { createDraftPublishing } from './publish-drafts'
import { createQuestions } from './questions'
import { createRuns } from './runs'
import { offeredArguments } from './studio-arguments'
import type { StudioToolSet } from './tool-sets'

export interface GateOptions {
  agentHost: Pick<AgentHost, 'listTools' | 'callTool'>
  plans: Plans
  approvals: Approvals
  results: Results
  /** The conversation's own folder. */
  workspaceFor(conversation: string): string
  /** What a test of the blueprint would run, or a run for real; null: it can't be read in full. */
  graphOf(
    grant: Grant,
    blueprint: string,
    starts: readonly unknown[],
    isForReal?: boolean,
  ): Promise<{ types: unknown[] | null; revisions: Revisions | null } | null>
  /** These blocks in words, as they are published or as their drafts are. */
  blockNames(grant: Grant, blueprint: string, blocks: readonly unknown[], areDrafts: boolean): Promise<string>
  draftOf(grant: Grant, blueprint: string): Promise<Draft>
  publishFacts(grant: Grant, blueprint: string): Promise<object>
  /** The same of what a helper itself has staged. */
  laneFacts(grant: Grant, blueprint: string): Promise<object>
  /** The blocks of an earlier draft that this conversation may finish. */
  adoptable(grant: Grant, blueprint: string): Promise<readonly string[] | null>
  /** Plans start without a question on this cluster. */
  autoStart(cluster: string): boolean
  beforeWrite(cluster: string, blueprint: string): Promise<void>
  blueprintTitle(cluster: string, blueprint: string): Promise<string | null>
  /** Served to every conversation, and to those whose engine reads no files itself. */
  studioTools(grant: Grant): StudioToolSet | null
  engineTools(grant: Grant): StudioToolSet | null
  /** The blueprints that a helper may change; null: it is no helper. */
  helperRules(grant: Grant): { share: readonly string[] } | null
  /** The helper of another conversation that holds the blueprint. */
  laneOn(grant: Grant, blueprint: string): { title: string; running: boolean } | null
  onCreated(grant: Grant, guid: string): void
  home: string | null
  emit(conversation: string, event: NewEvent): void
  files: { exists(path: string): boolean; readFile(path: string): string }
  now?: () => number
  log: Logger
}

const propertiesOf = ({ inputSchema }: ToolDefinition): Record<string, unknown> =>
  isObject(inputSchema) && isObject(inputSchema.properties) ? inputSchema.properties : {}

/** As a model is shown it: without the arguments that the studio chooses. */
function withoutOwnedArguments(tool: ToolDefinition): ToolDefinition {
  const properties = propertiesOf(tool)
  const offered = offeredArguments(tool.name, Object.keys(properties))
  if (offered.length === Object.keys(properties).length) return tool
  const { required } = tool.inputSchema
  return {
    ...tool,
    inputSchema: {
      ...tool.inputSchema,
      properties: Object.fromEntries(offered.map((name) => [name, properties[name]])),
      ...(Array.isArray(required) && { required: required.filter((name) => offered.includes(name)) }),
    },
  }
}

/**
 * Questions that end with their turn: after a yes an engine has to go on. What the others ask about the studio carries out
 * by itself, however late the answer comes.
 */
const FOR_ITS_TURN = ['plan', 'engine-request'] as const

/**
 * Every tool call of an engine comes here, and is run, asked about or refused. Whatever an engine reads may steer it, so
 * nothing that it sends can change what it is held to.
 */
export function createGate(options: GateOptions) {
  const { agentHost, plans, approvals, emit, log, now = Date.now } = options
  /** The arguments that tools declare, by cluster and tool, as they were listed last. */
  const declared = new Map<string, ReadonlyMap<string, readonly string[]>>()

  async function toolsOf(cluster: string): Promise<ToolDefinition[]> {
    const tools = (await agentHost.listTools(cluster)).filter(isObject)
    declared.set(cluster, new Map(tools.map((tool) => [tool.name, Object.keys(propertiesOf(tool))])))
    return tools
  }

  async function argumentsFor(cluster: string, name: string) {
    if (!declared.get(cluster)?.has(name))
      await toolsOf(cluster).catch((error: unknown) =>
        log.warn('could not list the tools for', cluster, ':', messageOf(error)),
      )
    const known = declared.get(cluster)
    return (tool: string) => known?.get(tool) ?? null
  }

  const runs = createRuns(options)
  const questions = createQuestions({ approvals, plans, emit })
  const { autoStart } = options
  const planTools = createPlanTools({ plans, approvals, questions, autoStart, emit })
  const askedCalls = createAskedCalls({
    approvals,
    questions,
    runs,
    readDraft: ({ grant, blueprint }) => options.draftOf(grant, blueprint!),
    publishFacts: ({ grant, blueprint }) => options.publishFacts(grant, blueprint!),
    blockNames: options.blockNames,
    now,
    log,
  })
  const { checks, decide } = createChecks({ ...options, runs, planTools, askedCalls, argumentsFor })

  return {
    async listTools(grant: Grant): Promise<ToolDefinition[]> {
      const tools = await toolsOf(grant.cluster)
      return [
        ...tools.filter(({ name }) => isServedInChat(name)).map(withoutOwnedArguments),
        ...(options.helperRules(grant) ? [] : PLAN_TOOLS),
        ...(options.studioTools(grant)?.definitions ?? []),
        ...(options.engineTools(grant)?.definitions ?? []),
      ]
    },

    /** Fails with one sentence for the model. */
    async callTool(grant: Grant, name: string, asked: unknown): Promise<ToolResult> {
      // Before anything is awaited: a stop from here on holds for this call.
      const call = createCall(grant, name, asked, runs.stopCount(grant.conversation))
      for (const [, check] of checks) {
        const result = await check(call)
        if (result) return result
      }
      return decide(call)
    },

    answer: questions.answer,
    ask: questions.ask,
    publishDrafts: createDraftPublishing({ ...options, questions, runs, argumentsFor }),
    stopCount: runs.stopCount,

    /** The turn is over, and with it the leave to publish without a question. */
    endTurn(conversation: string, isHelper: boolean): void {
      plans.withdrawPublishGrant(conversation)
      // A helper's questions all end with it: what it has left is published from its lane.
      approvals.cancel(conversation, isHelper ? undefined : FOR_ITS_TURN)
    },
    /** The operator has stopped the turn: nothing that it was allowed outlives it. Answers how many questions were open. */
    stopTurn(conversation: string): number {
      runs.stop(conversation)
      askedCalls.forget(conversation)
      plans.withdrawPublishGrant(conversation)
      return approvals.cancel(conversation)
    },
    endConversation(conversation: string): void {
      runs.stop(conversation)
      askedCalls.forget(conversation)
      approvals.end(conversation)
      plans.end(conversation)
    },
  }
}

export type Gate = ReturnType<typeof createGate>
