import type { LaneStart, NewEvent } from '#libs/assistant/events'
import { asLine } from '#libs/letters'
import { messageOf } from '#libs/values'
import type { ToolResult } from '../../agents/process/types'
import type { createTurns } from '../../lib/turns'
import type { Logger } from '../../lib/types'
import { digestOf } from '../approvals/ledger'
import type { TurnContext } from '../engines/contract'
import type { Gate } from '../gate/gate'
import type { Grant } from '../gate/grants'
import type { Plans } from '../gate/plans'
import { textResult } from '../gate/runs'
import type { StudioToolSet } from '../gate/tool-sets'
import { attachedFiles, placeFile, type PlacedFile } from './attachments'
import type { BlueprintTitles } from './blueprint-titles'
import type { Allowed, EngineQuestions } from './engine-questions'
import {
  guidsNamedIn,
  HELPERS_TOOL_DEFINITION,
  HELPERS_TOOL,
  planForJob,
  quoted,
  normaliseJobs,
  type Job,
} from './helper-jobs'
import type { Lanes, TurnEnd } from './lanes'
import type { Records } from './records'
import { MAX_LIVE, type Runner } from './runner'

const NESTED =
  'A helper cannot start helpers. Do your own job, and say in your answer if part of it needs another helper: the operator decides.'
const STOPPED_START = 'The operator stopped this, so no helper started. Do not try again unless they ask.'
const STARTING =
  'The same jobs are being handed to helpers right now, so none was started twice. Do not hand them over again.'

const MAX_CARRIED = 20
const NAME_CHARS = 60
/** As the question for the helpers' start names it. */
function carriedOver({ keepFeatures, allowItems }: Allowed): Allowed {
  const named = (names: readonly string[]) =>
    names.flatMap((name) => asLine(name).slice(0, NAME_CHARS) || []).slice(0, MAX_CARRIED)
  return { keepFeatures: named(keepFeatures), allowItems: named(allowItems) }
}

const FAILED: TurnEnd = { ok: false, stopped: false }
const STOPPED: TurnEnd = { ok: true, stopped: true }

export interface HelperStartOptions {
  records: Pick<Records, 'has' | 'create' | 'isHelper'>
  lanes: Lanes
  runner: Pick<Runner, 'start' | 'send' | 'stop' | 'engineOf' | 'workspaceFor'>
  plans: Pick<Plans, 'propose' | 'approve' | 'end'>
  gate: Pick<Gate, 'ask' | 'stopCount'>
  questions: Pick<EngineQuestions, 'allowedIn' | 'inherit'>
  titles: BlueprintTitles
  /** What reaches one conversation comes one after the other. */
  inTurn: ReturnType<typeof createTurns>
  /** Helpers start without a question on this cluster. */
  autoStart(cluster: string): boolean
  randomId(): string
  emit(cluster: string, conversation: string, event: NewEvent): void
  log: Logger
}

/** A call that hands blueprints to helpers, until these have them. */
interface Start {
  cluster: string
  lead: string
  blueprints: readonly string[]
  /** Names its jobs exactly, once they are known. */
  digest: string | null
}

interface Helper {
  id: string
  job: Job
  /** Its count of stops when it was made. */
  epoch: number
}

/** The tool with which a conversation hands jobs to helpers, once the operator has agreed. */
export function createHelperStart(options: HelperStartOptions) {
  const { records, lanes, runner, plans, gate, questions, titles, emit, log } = options
  const starts = new Set<Start>()

  function refuseWithoutRoom(cluster: string, wanted: number): void {
    const room = MAX_LIVE.helpers - lanes.countAtWork(cluster)
    if (wanted <= room) return
    throw new Error(
      room > 0
        ? `Only ${room} more ${room === 1 ? 'helper' : 'helpers'} can start on this cluster right now. Merge jobs, or hand over the first ${room} and the rest later.`
        : `No more helpers can start on this cluster right now: ${MAX_LIVE.helpers} are working. Do the work yourself, or wait until they are done.`,
    )
  }

  /** Whatever can't be handed over is left out. */
  function filesFor(helper: string, { attachments }: Job, workspace: string): PlacedFile[] {
    const files = attachments.length ? attachedFiles(workspace) : new Map<string, string>()
    return attachments.flatMap((name) => {
      const source = files.get(name)
      try {
        return source ? [placeFile(source, runner.workspaceFor(helper)!, name)] : []
      } catch (error) {
        log.warn('could not hand an attached file to a helper:', messageOf(error))
        return []
      }
    })
  }

  /** Hands the jobs of one call to helpers. Fails with a sentence for the model when none was started. */
  async function start({ cluster, conversation: lead }: Grant, raw: unknown, epoch: number, own: Start) {
    const isHalted = () => gate.stopCount(lead) !== epoch || !records.has(cluster, lead)
    const goOn = () => {
      if (isHalted()) throw new Error(STOPPED_START)
    }
    const workspace = runner.workspaceFor(lead) ?? ''
    const named = guidsNamedIn(raw)
    await Promise.all([titles.learn(cluster, named), lanes.lookAgain(cluster, named)])
    goOn()

    // From the look at who has them to taking them nothing is awaited.
    const isStarting = (guid: string) =>
      [...starts].some((other) => other !== own && other.cluster === cluster && other.blueprints.includes(guid))
    const jobs = normaliseJobs(raw, {
      titleOf: (guid) => titles.of(cluster, guid),
      attached: workspace ? [...attachedFiles(workspace).keys()] : [],
      taken: (guid) => lanes.laneOn(cluster, guid, lead) ?? (isStarting(guid) ? 'starting' : null),
    })
    const digest = digestOf({ name: HELPERS_TOOL, args: { jobs } })
    // One yes would answer both calls, and start twice what the operator saw once.
    if ([...starts].some((other) => other.lead === lead && other.digest === digest)) throw new Error(STARTING)
    refuseWithoutRoom(cluster, jobs.length)
    own.blueprints = jobs.flatMap(({ blueprints }) => blueprints)
    own.digest = digest

    const allowed = carriedOver(questions.allowedIn(lead))
    const seen = !options.autoStart(cluster)
    const publishes = seen && (await ask({ cluster, conversation: lead }, jobs, digest, allowed))
    goOn()
    // Somebody may have gone on with an earlier helper while the operator thought about it.
    const lost = own.blueprints.find((guid) => lanes.laneOn(cluster, guid, lead))
    if (lost)
      throw new Error(
        `${quoted(titles.of(cluster, lost), 'A blueprint')} was handed to another helper meanwhile, so no helper started. Leave it out, or wait until that helper is done.`,
      )
    refuseWithoutRoom(cluster, jobs.length)

    const engine = runner.engineOf(lead)
    const helpers = makeLanes(cluster, lead, jobs, { engine, seen, publishes, allowed })
    own.blueprints = []
    for (const helper of helpers)
      await options.inTurn(() => bringUp(cluster, helper, { engine, seen, workspace, isHalted }), helper.id)
    return helpers
  }

  /** Answers whether the helpers may publish by themselves. */
  async function ask(lead: Grant, jobs: readonly Job[], digest: string, allowed: Allowed): Promise<boolean> {
    const alsoAllowed = [...allowed.keepFeatures, ...allowed.allowItems]
    const { edits } = await gate.ask(lead, { kind: 'helpers', digest, facts: { lanes: jobs, alsoAllowed } })
    return edits?.publishWhenReady === true
  }

  function makeLanes(
    cluster: string,
    lead: string,
    jobs: readonly Job[],
    how: { engine: string | null; seen: boolean; publishes: boolean; allowed: Allowed },
  ): Helper[] {
    const { engine, seen, publishes, allowed } = how
    const batch = `batch-${options.randomId()}`
    const helpers = jobs.map((job, index): Helper => {
      const { title, badge, shared, blueprints: share } = job
      // At work already: should the studio end before its engine has started, it is told of all the same.
      const lane = { lead, title, badge, shared, share, engine, batch, index, seen, working: true }
      const id = records.create(cluster, `conv-${options.randomId()}`, { ...lane, created: [], drafts: [], lost: [] })
      lanes.hold(cluster, id, share)
      plans.propose(id, planForJob(job, share))
      plans.approve(id, { publishWhenReady: publishes })
      questions.inherit(id, allowed)
      return { id, job, epoch: gate.stopCount(id) }
    })
    const started = helpers.map(({ id, job: { title, badge, shared, blueprints } }): LaneStart => ({
      id,
      title,
      badge,
      shared,
      blueprints,
    }))
    emit(cluster, lead, { type: 'helpers-started', batch, lanes: started })
    return helpers
  }

  /** Starts a helper's engine and hands it the job. However that goes, its lane has begun or ended afterwards. */
  async function bringUp(
    cluster: string,
    { id, job, epoch }: Helper,
    how: { engine: string | null; seen: boolean; workspace: string; isHalted(): boolean },
  ): Promise<void> {
    const { engine, seen, workspace, isHalted } = how
    function drop(end: TurnEnd, code?: string): void {
      // The operator has written to it first, and it works on that.
      if (lanes.hasBegun(id)) return
      if (code) {
        log.warn('a helper could not start on', cluster, ':', code)
        emit(cluster, id, { type: 'error', code })
      }
      runner.stop(id)
      plans.end(id)
      void lanes.end(id, end)
    }
    const isWanted = () => !isHalted() && records.has(cluster, id) && gate.stopCount(id) === epoch
    if (!isWanted()) return drop(STOPPED)
    const started = await runner
      .start(cluster, id, { helper: true, engine })
      .catch(() => ({ ok: false, state: 'failed' }) as const)
    // An engine that failed has ended its conversation at the gate, which counts as a stop of that one.
    if (!started.ok) return isHalted() ? drop(STOPPED) : drop(FAILED, started.state)
    if (!isWanted()) return drop(STOPPED)

    const files = filesFor(id, job, workspace)
    const context: TurnContext = { ...(files.length && { attachments: files }), ...(!seen && { from: 'lead' }) }
    const taken = runner.send(id, job.brief, context)
    if (!taken.ok) return drop(FAILED, 'engine')
    emit(cluster, id, {
      type: 'user-message',
      id: null,
      text: job.brief,
      queued: taken.queued,
      by: seen ? 'operator' : 'assistant',
      ...(files.length && { attachments: files.map(({ name, kind }) => ({ name, kind })) }),
      ...(job.hidden && { hidden: job.hidden }),
    })
  }

  function answerOn(helpers: readonly Helper[]): ToolResult {
    const count = `${helpers.length} ${helpers.length === 1 ? 'helper' : 'helpers'}`
    return textResult(
      [
        `The operator started ${count}: ${helpers.map(({ job }) => quoted(job.title)).join(', ')}.`,
        'Your turn ends here: say in one short sentence that the helpers are working, and stop.',
        "Kelm Studio shows the operator each helper's progress and result, and writes the summary when they are done. Do not change the helpers' blueprints yourself.",
        `When the operator asks about the helpers later, read their conversations with studio_conversations: ${helpers.map(({ id }) => id).join(', ')}.`,
      ].join(' '),
    )
  }

  /** To be asked for as a call comes in: a stop from then on holds for it. */
  return (grant: Grant): StudioToolSet => {
    const epoch = gate.stopCount(grant.conversation)
    const isNested = records.isHelper(grant.cluster, grant.conversation)
    return {
      definitions: isNested ? [] : [HELPERS_TOOL_DEFINITION],
      has: (name) => name === HELPERS_TOOL,
      async call(_, args) {
        if (isNested) throw new Error(NESTED)
        const own: Start = { cluster: grant.cluster, lead: grant.conversation, blueprints: [], digest: null }
        starts.add(own)
        return answerOn(await start(grant, args, epoch, own).finally(() => starts.delete(own)))
      },
    }
  }
}

export type HelperTools = ReturnType<typeof createHelperStart>
