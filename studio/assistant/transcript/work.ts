import { isObject, listOf } from '#libs/values'
import { textIn } from './fields'
import { change } from './items'
import type { Item, NewItem, Step, Transcript, WorkOutcome } from './items'
import { endOfTurn, insertAt, insertItem, turnStart } from './places'

type Work = Item<'work'>

const isWork = (item: Item): item is Work => item.kind === 'work'

const newWork = (startedAt: number): NewItem<'work'> => ({
  kind: 'work',
  log: [],
  plan: null,
  declined: false,
  unanswered: false,
  autoStarted: false,
  planStep: -1,
  missedAt: null,
  startedAt,
  endedAt: null,
  running: true,
  outcome: null,
  open: false,
})

export const runningWork = ({ items }: Transcript): Work | undefined =>
  items.slice(turnStart(items)).find((item): item is Work => isWork(item) && item.running)

export const lastPlanned = ({ items }: Transcript): Work | undefined =>
  items.findLast((item): item is Work => isWork(item) && item.plan !== null)

/**
 * The work that a step or a plan belongs to. What was said before it becomes a note of its log; what a turn has ended with
 * stays, also when the operator allows a step only then.
 */
export function workFor(transcript: Transcript, at: number): Work {
  const { items, busy } = transcript
  const answer = busy ? endOfTurn(items).answer : null
  const fresh = () => newWork(transcript.turnAt ?? at)
  const work =
    runningWork(transcript) ??
    (answer ? insertAt(transcript, items.lastIndexOf(answer), fresh()) : insertItem(transcript, fresh()))
  if (!answer) return work
  items.splice(items.lastIndexOf(answer), 1)
  const text = answer.text.trim()
  if (text) work.log.push({ type: 'note', text })
  return work
}

export function endWork({ items }: Transcript, endedAt: number, outcome: WorkOutcome): void {
  for (const work of items.filter(isWork)) {
    if (!work.running) continue
    for (const entry of work.log)
      if (entry.type === 'step') entry.outcome ??= outcome === 'failed' ? outcome : 'stopped'
    change(work, { running: false, endedAt, outcome })
    // The assistant has come to its end, but its plan has not.
    if (work.plan && outcome === 'done' && work.missedAt !== null)
      change(work, { outcome: 'failed', planStep: work.missedAt })
  }
}

/** What became of a change that the assistant wanted. */
export const noteChange = (work: Work, isMade: boolean): void =>
  void (work.missedAt = isMade ? null : Math.max(0, work.planStep))

/** Steps are numbered anew in each run of the studio, so the last one of that id is meant. Answers its work. */
export function changeStep({ items }: Transcript, id: string, fields: Partial<Step>): Work | undefined {
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index]!
    if (!isWork(item)) continue
    const step = item.log.findLast((entry): entry is Step => entry.type === 'step' && entry.id === id)
    if (!step) continue
    Object.assign(step, fields)
    change(item)
    return item
  }
}

const MOST = { subject: 80, input: 4100, output: 8100, file: 200, diff: 12_100, files: 20 }

/** The details that an event brings. What it lacks is left out, so a step keeps what it has. */
export function detailIn(event: object): Partial<Step> {
  const { subject, input, output, diff, trimmed } = event as Record<string, unknown>
  const files = listOf(diff).flatMap((part) => {
    const [file, text] = isObject(part) ? [textIn(part.file, MOST.file), textIn(part.text, MOST.diff)] : []
    return typeof file === 'string' && typeof text === 'string' ? { file, text } : []
  })
  const texts = {
    subject: textIn(subject, MOST.subject),
    input: textIn(input, MOST.input),
    output: textIn(output, MOST.output),
  }
  return {
    ...Object.fromEntries(Object.entries(texts).filter(([, text]) => text)),
    ...(files.length && { diff: files.slice(0, MOST.files) }),
    ...(trimmed === true && { trimmed }),
  }
}

/** Whether a step has anything to open. */
export const hasDetail = (step: unknown): boolean =>
  isObject(step) && Boolean(step.input || step.output || listOf(step.diff).length || step.trimmed)

export type PlanStepState = 'waiting' | 'running' | 'done' | 'stopped'

/** A started plan is at its first step before any was reported. */
export function planRows({ plan, planStep, running, outcome }: Work): { title: string; state: PlanStepState }[] {
  const reached = Math.max(0, planStep)
  const stateOf = (index: number): PlanStepState => {
    if (!plan!.approved) return 'waiting'
    if (!running && outcome === 'done') return 'done'
    if (index !== reached) return index < reached ? 'done' : 'waiting'
    return running ? 'running' : 'stopped'
  }
  return (listOf(plan?.steps) as { title: string }[]).map(({ title }, index) => ({ title, state: stateOf(index) }))
}

const stepsOf = ({ log }: Work): Step[] => log.filter((entry) => entry.type === 'step')

/** `tools`: those that worked. */
export function workSummary(work: Work): { tools: string[]; steps: number; failed: number; notes: number } {
  const steps = stepsOf(work)
  return {
    tools: steps.filter(({ outcome }) => outcome === 'done').map(({ tool }) => tool),
    steps: steps.length,
    failed: steps.filter(({ outcome }) => outcome === 'failed').length,
    notes: work.log.length - steps.length,
  }
}

/** What running work is at; null: thinking, or it has ended. */
export function workNow({ running, log }: Work): { note: string } | { tool: string } | null {
  const last = running && log.at(-1)
  if (!last) return null
  if (last.type === 'note') return { note: last.text }
  return last.outcome ? null : { tool: last.tool }
}

/** In milliseconds; null: unknown. */
export function workDuration({ startedAt, endedAt, running }: Work, now: number): number | null {
  const end = running ? now : endedAt
  return Number.isFinite(startedAt) && end !== null && end >= startedAt ? end - startedAt : null
}

export interface LastTurn {
  /** The blueprints that the conversation has left as drafts, however many turns ago. */
  drafts: string[]
  /** The blueprints that the last turn has published. */
  published: string[]
  /** Those of them whose draft the cluster couldn't check itself. */
  unchecked: string[]
}
type ToolTest = (tool: string) => boolean

/** What the card of a published blueprint says for the operator. */
export const UNDO = 'Undo that publish'

/** What there is to publish, and what the last turn has published. */
export function lastTurnDrafts(
  { items }: Transcript,
  {
    stagesDraft,
    endsDraft,
    publishes,
    takesBack,
  }: Record<'stagesDraft' | 'endsDraft' | 'publishes' | 'takesBack', ToolTest>,
): LastTurn {
  const drafts = new Set<string>()
  /** The published blueprints, with whether their draft went unchecked. */
  const published = new Map<string, boolean>()
  for (const item of items) {
    // What is to be undone is still live, unless that works.
    if (item.kind === 'user' && item.text !== UNDO) published.clear()
    if (!isWork(item)) continue
    for (const { tool, blueprint, outcome, unchecked } of stepsOf(item)) {
      if (outcome !== 'done') continue
      if (blueprint && stagesDraft(tool)) {
        drafts.delete(blueprint)
        drafts.add(blueprint)
        published.delete(blueprint)
      } else if (endsDraft(tool)) {
        // Without a blueprint it means the one that is in hand.
        drafts.delete(blueprint ?? [...drafts].at(-1) ?? '')
        if (blueprint && publishes(tool)) published.set(blueprint, unchecked === true)
      } else if (takesBack(tool)) published.delete(blueprint ?? [...published.keys()].at(-1) ?? '')
    }
  }
  const unchecked = [...published].flatMap(([blueprint, is]) => (is ? blueprint : []))
  return { drafts: [...drafts], published: [...published.keys()], unchecked }
}
