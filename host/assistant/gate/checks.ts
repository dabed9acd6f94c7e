import { isGuid } from '#libs/blueprint-guid'
import { isObject, messageOf } from '#libs/values'
import { pathsFor } from '../../agents/process/path-forms'
import { resolveInside } from '../../agents/process/path-pins'
import type { ToolResult } from '../../agents/process/types'
import { classOf, LIVE, NOT_AVAILABLE, STAGE, TEST } from '../../agents/tools/tool-classes'
import { stable } from '../approvals/ledger'
import type { AskedCalls } from './asked-calls'
import { rewrite, withRevisions, type GateCall } from './call'
import type { GateOptions } from './gate'
import { canReachOutside, outsideBlocks, reshapesTheGraph, startsOf } from './outbound'
import { HELPER_REFUSALS, PLAN_TOOL, STEP_TOOL, type PlanTools } from './plan-tools'
import type { Runs } from './runs'
import { blueprintOf, isStudioTool, type ArgumentsOf } from './studio-arguments'

const DIRECT_TOOLS = ['apply_flow', 'edit_flow']
const SOURCE_TOOLS = ['bp_pull', 'bp_push']
const ENDS_A_DRAFT = ['publish_staged', 'discard_staged']
/** Nothing of the studio's makes one, so nobody has reviewed it. */
const MACROS_FILE = '_macros.blueprint'

/** Lets the call go on, refuses it with one sentence for the model, or ends it with what came of it. */
type Check = (call: GateCall) => void | Promise<ToolResult | void>

/** A test, or a run for real. */
interface RunKind {
  name: string
  /** What a refusal calls it. */
  said: string
  isForReal: boolean
}

export interface CheckOptions extends GateOptions {
  runs: Runs
  planTools: PlanTools
  askedCalls: AskedCalls
  /** The arguments that the cluster's tools declare. */
  argumentsFor(cluster: string, name: string): Promise<ArgumentsOf>
}

const refuse = (sentence: string): never => {
  throw new Error(sentence)
}
const isWrite = ({ cls, blueprint }: GateCall): boolean => (cls === STAGE || cls === LIVE) && blueprint !== null

/** The types of the blocks by which a run can reach outside. One that nobody can read may do anything. */
const waysOut = (graph: { types: unknown[] | null } | null): unknown[] =>
  graph?.types ? outsideBlocks(graph.types) : ['unknown']

/**
 * `checks`: what every tool call passes, in this order, which is what keeps an assistant in its bounds. Nothing in a call
 * can change or skip one, and what a model says never stands for the operator's own answer. Then `decide` runs or asks.
 */
export function createChecks(options: CheckOptions) {
  const { plans, runs, planTools, askedCalls, log, files } = options

  /** A tool that the studio serves itself touches no cluster, so no plan governs it. */
  function runStudioTool({ grant, name, asked }: GateCall): Promise<ToolResult> | void {
    const own = options.studioTools(grant)
    if (own?.has(name)) return runs.runStudioTool(grant, own, name, asked)
    if (isStudioTool(name)) refuse(NOT_AVAILABLE)
    const engine = options.engineTools(grant)
    if (engine?.has(name)) return runs.runStudioTool(grant, engine, name, asked)
  }

  /** The folder or file that a source tool works on. Nothing outside the workspace is even looked at. */
  function sourcePath({ grant, name, args }: GateCall): string | null {
    const value = name === 'bp_push' ? args.path : (args.dir ?? '.')
    return resolveInside(value, [options.workspaceFor(grant.conversation)])
  }

  function refuseMacros(call: GateCall): void {
    if (!SOURCE_TOOLS.includes(call.name)) return
    if (call.args.macros !== undefined)
      refuse('Macro libraries are not available in the Assistant yet. Leave `macros` out.')
    const path = sourcePath(call)
    if (path === null) return
    const paths = pathsFor(process.platform)
    const folder = call.name === 'bp_push' ? paths.dirname(path) : path
    if (files.exists(paths.join(folder, MACROS_FILE)))
      refuse(
        `There is a ${MACROS_FILE} in the workspace that Kelm Studio did not place. Remove it; macro libraries are not available in the Assistant yet.`,
      )
  }

  /** Beside a source file lies the guid of the blueprint that it was made from. */
  function blueprintOfSource(call: GateCall): string | null {
    const path = sourcePath(call)
    if (path === null) return null
    try {
      const lock: unknown = JSON.parse(files.readFile(`${path}.lock`))
      return isObject(lock) && isGuid(lock.blueprint) ? lock.blueprint : null
    } catch {
      return null
    }
  }

  function keepToShare(call: GateCall): void {
    const { grant, blueprint } = call
    const rules = options.helperRules(grant)
    if (!rules || !isWrite(call)) return
    const created = plans.current(grant.conversation)?.created ?? []
    if (!rules.share.includes(blueprint!) && !created.includes(blueprint!))
      refuse(
        'This blueprint is not part of your job, so this did not run. You may change only the blueprints your job lists. If the job needs this one changed too, say so in your answer and stop: the operator decides.',
      )
  }

  function keepOffLanes(call: GateCall): void {
    const { grant, name, blueprint } = call
    const lane = blueprint && options.laneOn(grant, blueprint)
    if (!lane) return
    if (ENDS_A_DRAFT.includes(name))
      refuse(
        `The draft on this blueprint belongs to the helper working on “${lane.title}”, so this did not run. The operator publishes it from that helper's lane in the chat: tell them it is there.`,
      )
    if (isWrite(call) && lane.running)
      refuse(
        `A helper is working on this blueprint right now (“${lane.title}”), so this did not run. Leave it to the helper, or wait until it is done.`,
      )
  }

  /**
   * Reads the flow that is to run, and finds by which of its blocks that can reach outside: the operator is told, and it
   * goes out for these alone. `lookAgain` is for the moment before, and answers the revisions of the blocks by then.
   */
  async function readFlow(call: GateCall, { name, said, isForReal }: RunKind) {
    const { grant, blueprint, args } = call
    async function read(again = '') {
      if (!blueprint) return null
      return options.graphOf(grant, blueprint, startsOf(args), isForReal).catch((error: unknown) => {
        log.warn(`could not read the graph ${again}for a ${name} on`, grant.cluster, ':', messageOf(error))
        return null
      })
    }
    const graph = await read()
    const types = graph?.types ?? null
    const ways = waysOut(graph)
    call.outbound = canReachOutside(types)
    call.revisions = graph?.revisions ?? null

    async function lookAgain() {
      const now = await read('again ')
      const revisions = now?.revisions ?? null
      const isOtherWay = waysOut(now).some((way) => !ways.includes(way))
      // No cluster compares the blocks of a run for real, and not every one those of a test.
      const isOtherDraft = call.outbound && stable(revisions) !== stable(call.revisions)
      if (isOtherWay || isOtherDraft) {
        const how = call.outbound ? 'reaches outside the cluster in another way' : 'can reach outside the cluster'
        refuse(
          `The flow changed just now and ${how}, so ${said} did not run. Run it again: Kelm Studio will then ask the operator first.`,
        )
      }
      return revisions
    }
    return { types, ways, lookAgain }
  }

  async function judgeTest(call: GateCall): Promise<void> {
    if (call.cls !== TEST) return
    const reshaping = reshapesTheGraph(call.args)
    if (reshaping !== null) refuse(reshaping)
    const { types, lookAgain } = await readFlow(call, { name: 'test', said: 'this test', isForReal: false })
    call.outside = outsideBlocks(types)
    call.lastLook = async () => {
      const revisions = await lookAgain()
      // Without a blueprint there are no blocks to hold a test to.
      if (revisions || !call.outbound) return withRevisions(call, call.args, revisions)
    }
  }

  async function judgeRunForReal(call: GateCall): Promise<void> {
    if (call.name !== 'run_production' || call.cls !== LIVE) return
    const { ways, lookAgain } = await readFlow(call, { name: 'run', said: 'it', isForReal: true })
    call.outside = ways
    call.lastLook = async () => void (await lookAgain())
  }

  async function earlierDraft({ grant, blueprint }: GateCall): Promise<string[] | null> {
    const guids = await options.adoptable(grant, blueprint!).catch((error: unknown) => {
      log.warn('could not look for an earlier draft on', grant.cluster, ':', messageOf(error))
      return null
    })
    return guids?.length ? guids.toSorted() : null
  }

  async function adoptEarlierDraft(call: GateCall): Promise<void> {
    if (!ENDS_A_DRAFT.includes(call.name) || !call.blueprint) return
    await runs.flush(call.grant.cluster, call.blueprint)
    call.adopted = await earlierDraft(call)
    call.lastLook = async () => {
      if (JSON.stringify(await earlierDraft(call)) === JSON.stringify(call.adopted)) return
      const done = call.name === 'discard_staged' ? 'discarded' : 'published'
      refuse(`The draft changed just now, so nothing was ${done}. Check \`staged_status\`, then ask again.`)
    }
  }

  /** By the plan, the publish grant, and the operator. */
  async function decide(call: GateCall): Promise<ToolResult> {
    const { grant, name, cls, blueprint, args, outbound, adopted } = call
    // Nor may it use up what the next turn is allowed.
    runs.refuseStopped(call)
    const judged = plans.check(grant.conversation, { name, cls, blueprintGuid: blueprint, args, outbound })
    if (judged.verdict === 'allow') {
      // The plan is about this conversation's work: what another one has left is discarded only with a yes to that.
      if (adopted) return askedCalls.askAndRun(call, false)
      return runs.run(grant, call.requestWith(call.sentArgs(cls === LIVE), call.lastLook))
    }
    if (judged.verdict === 'publish') {
      const isGranted = !adopted && plans.usePublishGrant(grant.conversation, blueprint)
      return isGranted ? askedCalls.runGranted(call) : askedCalls.askAndRun(call, true)
    }
    if (judged.reason === 'no-plan')
      refuse(
        'Nothing has been agreed with the operator yet, so this did not run. Call studio_propose_plan with everything you intend to change (the blueprints, anything you will create, whether you will test), and continue when it returns. Reading and looking things up needs no plan.',
      )
    call.reason = judged.reason
    return askedCalls.askAndRun(call, false)
  }

  const checks: readonly [name: string, check: Check][] = [
    [
      'plan and step tools',
      ({ grant, name, asked }) => {
        const refusal = options.helperRules(grant) && HELPER_REFUSALS.get(name)
        if (refusal) refuse(refusal)
        if (name === PLAN_TOOL) return planTools.proposePlan(grant, asked)
        if (name === STEP_TOOL) return planTools.reportStep(grant, asked)
      },
    ],
    ["the studio's own tools", runStudioTool],
    [
      'arguments',
      async (call) => {
        call.argumentsOf = await options.argumentsFor(call.grant.cluster, call.name)
        call.args = rewrite(call, call.asked)
      },
    ],
    [
      'folder of a pull',
      ({ grant, name, args }) => {
        const guid = name === 'bp_pull' ? blueprintOf(args) : null
        const paths = pathsFor(process.platform)
        if (guid) args.dir = paths.join(options.workspaceFor(grant.conversation), guid)
      },
    ],
    ['macro libraries', refuseMacros],
    [
      'class and blueprint',
      (call) => {
        call.cls = classOf(call.name, call.args) ?? LIVE
        // The core holds the file to it: what lies beside that may be written anew after this look.
        if (call.name === 'bp_push') call.args.blueprintGuid ??= blueprintOfSource(call)
        call.blueprint = blueprintOf(call.args)
      },
    ],
    ["a helper's share", keepToShare],
    ['lanes of helpers', keepOffLanes],
    ['tests', judgeTest],
    ['runs for real', judgeRunForReal],
    [
      'direct changes',
      ({ name, cls }) => {
        if (cls === LIVE && DIRECT_TOOLS.includes(name))
          refuse(
            'In Kelm Studio a change is staged as a draft and the operator publishes it, so this did not run. Stage it instead (bp_push for source, or build_edit and stage_flow), test the draft, and say it is ready.',
          )
      },
    ],
    [
      'a publish names its blueprint',
      ({ name, blueprint }) => {
        if (name === 'publish_staged' && !blueprint)
          refuse(
            'Say which blueprint to publish: pass its guid as blueprintGuid. Nothing was published and the operator was not asked. To see what is staged, use staged_status.',
          )
      },
    ],
    [
      'a push names its blueprint',
      ({ name, blueprint }) => {
        if (name === 'bp_push' && !blueprint)
          refuse(
            'Nothing beside this file says which blueprint it belongs to, so nothing was staged. Pull the blueprint with bp_pull, and edit the file that it writes.',
          )
      },
    ],
    ['earlier drafts', adoptEarlierDraft],
  ]
  return { checks, decide }
}
