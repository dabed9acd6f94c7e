// How a tool is written:
//
//   defineTool({
//     name: 'create_storage',
//     description: 'Makes a place where blueprints keep documents.',
//     args: { name: needed(text('What the storage is called.')) },
//     acts: 'live',                     a draft or the cluster at work is changed: `expect_cluster` is looked at
//     production: true,                 nothing is sent without `confirm_prod`
//     async run({ name }, { cluster }) { ... },
//   })
//
// Without `acts` it only reads. The Assistant is offered just the tools of `host/agents/tools/tool-classes.ts`.
// What `run` returns is the answer's record, what it throws as `Refusal` the sentence for the model.

import { withoutSecret } from '#libs/secrets'
import { isObject } from '#libs/values'
import { flag, schemaOf, text, wrongArgument, type Arg, type Given, type InputSchema } from './arguments'
import { refusalOf, Refusal } from './refusals'
import type { Workshop } from './workshop'

export interface ToolDefinition {
  name: string
  description: string
  inputSchema: InputSchema
}

export interface Tool extends ToolDefinition {
  /** Whether nothing but reading can come of it. Only such tools may be part of a batch. */
  reads: boolean
  run(args: Record<string, unknown>, signal?: AbortSignal): Promise<Answer>
}

export type Answer = Record<string, unknown>

export interface ToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  /** Only on the report of a failure. */
  isError?: true
}

type Args = Record<string, Arg<unknown>>

interface ToolSpec<A extends Args> {
  name: string
  description: string
  args: A
  /** "draft": unsaved work on the cluster changes; "live": what it serves, keeps or sends out; "file": a file here. */
  acts?: 'draft' | 'live' | 'test' | 'file'
  /** Says what a call would do. A tool that has it does nothing until `confirm` is true. */
  plan?(args: Given<A>, workshop: Workshop): Promise<Answer>
  /** Nothing is done without `confirm_prod`. */
  production?: true | ((args: Given<A>) => boolean)
  run(args: Given<A>, workshop: Workshop): Promise<Answer>
}

/** A tool before it is made for a cluster. */
export type ToolMaker = (workshop: (signal?: AbortSignal) => Workshop) => Tool

const RULES = {
  expect_cluster: text(
    'The cluster you mean to change, as "env:" and its host name. Any other than this one is refused.',
  ),
  confirm: flag('Without true you only hear what would be done.'),
  confirm_prod: flag(
    'True: the operator has said yes to this very change, which takes effect at once. Ask them first.',
  ),
}

export function defineTool<A extends Args>(spec: ToolSpec<A>): ToolMaker {
  const { name, description, acts, plan, production, run } = spec
  const writes = acts === 'draft' || acts === 'live'
  const rules = {
    ...(writes && { expect_cluster: RULES.expect_cluster }),
    ...(plan && { confirm: RULES.confirm }),
    ...(production && { confirm_prod: RULES.confirm_prod }),
  }
  const inputSchema = schemaOf({ ...spec.args, ...rules })

  return (workshopFor) => ({
    name,
    description,
    inputSchema,
    reads: acts === undefined,
    async run(args, signal) {
      const wrong = wrongArgument(name, inputSchema, args)
      if (wrong) throw new Refusal(wrong)
      const workshop = workshopFor(signal)
      const own = workshop.cluster.name
      if (writes && args.expect_cluster !== undefined && args.expect_cluster !== own) {
        throw new Refusal(
          `This session works on ${own}, not on ${String(args.expect_cluster).slice(0, 200)}: nothing was done.`,
        )
      }
      const given = args as Given<A>
      if (plan && args.confirm !== true) {
        const next = 'Nothing was done. Pass `confirm` true to do it.'
        return { dry_run: true, ...(await plan(given, workshop)), next }
      }
      const isLive = typeof production === 'function' ? production(given) : production === true
      if (isLive && args.confirm_prod !== true) {
        const why =
          "This takes effect on a cluster at work and needs the operator's yes to this very change, so nothing was sent."
        const next = ' Ask them; only when they have agreed, call this again with `confirm_prod` true.'
        throw new Refusal(workshop.isConversation ? why : why + next, { gate_blocked: true, committed: false })
      }
      return run(given, workshop)
    },
  })
}

/** Runs a tool. Whatever goes wrong becomes an answer that a model can act on. */
export async function callTool(
  tools: readonly Tool[],
  name: string,
  args: unknown,
  signal?: AbortSignal,
): Promise<ToolResult> {
  const answer = await answerOf(tools, name, args, signal)
  return {
    content: [{ type: 'text', text: JSON.stringify(answer, withoutSecret) }],
    ...(answer.ok === false && { isError: true }),
  }
}

export async function answerOf(
  tools: readonly Tool[],
  name: unknown,
  args: unknown,
  signal?: AbortSignal,
): Promise<Answer> {
  try {
    const tool = tools.find((one) => one.name === name)
    if (!tool) throw new Refusal(`There is no tool called ${String(name).slice(0, 200)}.`)
    if (args !== undefined && args !== null && !isObject(args)) {
      throw new Refusal('Tool arguments have to be a JSON object.')
    }
    return { ok: true, ...(await tool.run(args ?? {}, signal)) }
  } catch (error) {
    const { message, fields } = refusalOf(error)
    return { ok: false, error: message, ...fields }
  }
}
