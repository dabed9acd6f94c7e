import { isGuid } from '#libs/blueprint-guid'
import { isObject } from '#libs/values'
import { argumentShapeRefusal } from '../../agents/process/path-pins'
import { chatRefusalFor, ownedArguments } from '../../agents/tools/tool-classes'

// The arguments of a tool that are the studio's to choose. Anything that a model reads may steer it, so none of these is
// trusted for looking right: they are set or taken out, and one that the tool doesn't declare is refused, since the agent
// process would take it for a similar one that it knows.

type Arguments = Record<string, unknown>
export type Rewritten = { ok: true; args: Arguments } | { ok: false; error: string }
/** The names that a tool declares, in order; null: nobody knows. */
export type ArgumentsOf = (tool: string) => readonly string[] | null

const BLUEPRINT_ARGUMENTS = ['blueprintGuid', 'blueprint_guid', 'bpGuid']
/** Documents about the clusters of single customers. */
const CUSTOMER_SCOPE = /^(entity|production-analysis)(\/|$)/i

export const isStudioTool = (name: unknown): name is string => typeof name === 'string' && name.startsWith('studio_')

export function blueprintOf(args: unknown): string | null {
  if (!isObject(args)) return null
  return BLUEPRINT_ARGUMENTS.map((name) => args[name]).find(isGuid) ?? null
}

/** As the agent process calls a session that it got from its environment. */
export const clusterNameFor = (cluster: string): string => `env:${cluster}`

/** The path that a name leads to, without "." and "..", and with slashes alone. */
function plainPath(path: string): string {
  const parts: string[] = []
  for (const part of path.trim().replaceAll('\\', '/').split('/')) {
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  return parts.join('/')
}

function knowledgeRefusal(name: string, args: Arguments): string | null {
  if (name === 'search_docs') {
    if (args.entity !== undefined)
      return 'Documentation about specific customers is not available in the Assistant. Search without `entity`; for how this cluster works, read its flows.'
    const isOff = (scope: unknown) => typeof scope === 'string' && CUSTOMER_SCOPE.test(scope.trim())
    if ([args.scope].flat().some(isOff))
      return 'That documentation scope is not available in the Assistant. Leave `scope` out to search the platform and authoring guides.'
  }
  if (name === 'get_doc' && typeof args.path === 'string' && CUSTOMER_SCOPE.test(plainPath(args.path)))
    return 'That document is not available in the Assistant.'
  return null
}

export interface StudioCall {
  name: string
  args: unknown
  cluster: string
  /** The studio itself has approved this very call. */
  approved?: boolean
  argumentsOf: ArgumentsOf
}

/** The call as the agent process may get it, or one sentence for the model. */
export function applyStudioArguments(call: StudioCall): Rewritten {
  const { name, cluster, approved = false, argumentsOf } = call
  const refused = (error: string): Rewritten => ({ ok: false, error })
  const refusal = chatRefusalFor(name) ?? argumentShapeRefusal(call.args)
  if (refusal !== null) return refused(refusal)
  const args: Arguments = { ...(call.args as Arguments | null) }

  const declared = argumentsOf(name)
  if (!declared) return refused('The tool list for this cluster is not available right now. Try again in a moment.')
  const owned = Object.entries(ownedArguments(name))
  const stranger = Object.keys(args).find((key) => !declared.includes(key))
  if (stranger !== undefined)
    return refused(
      `\`${stranger}\` is not an argument of ${name}. It takes: ${offeredArguments(name, declared).join(', ')}.`,
    )

  const odd = BLUEPRINT_ARGUMENTS.find((key) => args[key] !== undefined && !isGuid(args[key]))
  if (odd)
    return refused(`\`${odd}\` has to be a blueprint guid. Look the blueprint up with \`search_blueprints\` first.`)
  const unknown = knowledgeRefusal(name, args)
  if (unknown !== null) return refused(unknown)

  for (const [key, rule] of owned) {
    if (rule === 'strip' || (rule === 'approved' && !approved)) delete args[key]
    else if (rule === 'cluster') args[key] = clusterNameFor(cluster)
    else if (rule === 'approved' || rule === 'true') args[key] = true
    else if (rule === 'timezone') args[key] = new Intl.DateTimeFormat().resolvedOptions().timeZone
  }
  return name === 'read_batch' ? rewriteBatch(args, call) : { ok: true, args }
}

/** The names that a model is told of: those that aren't the studio's, and files of the workspace. */
export function offeredArguments(name: string, declared: readonly string[]): string[] {
  const owned = ownedArguments(name)
  return declared.filter((key) => !Object.hasOwn(owned, key) || owned[key] === 'workspace-file')
}

/** A batch is carried out past every rule out here, so each call in it is judged as if it had come alone. */
function rewriteBatch(args: Arguments, { cluster, argumentsOf }: StudioCall): Rewritten {
  if (!Array.isArray(args.calls)) return { ok: true, args }
  const calls: unknown[] = []
  for (const inner of args.calls as unknown[]) {
    if (!isObject(inner)) {
      calls.push(inner)
      continue
    }
    if (inner.tool === 'read_batch') return { ok: false, error: 'A batch cannot contain another batch.' }
    const name = typeof inner.tool === 'string' ? inner.tool : String(inner.tool ?? '')
    const rewritten = applyStudioArguments({ name, args: inner.args, cluster, argumentsOf })
    if (!rewritten.ok) return { ok: false, error: `read_batch: \`${name}\` cannot be batched here. ${rewritten.error}` }
    calls.push({ ...inner, args: rewritten.args })
  }
  return { ok: true, args: { ...args, calls } }
}
