/*
 * Puts a work item into the short texts that describe it: its title, its step count, what it is
 * doing and what it did. workState settles the state from plan and outcome, and the title and step
 * count build on it; the figures come from work.ts. Nothing here changes the work.
 */
import type { Item } from './items'
import { workDurationText } from './engine-words'
import { doingSentence, doneSummary } from './tool-sentences'
import { workDuration, workNow, workSummary } from './work'

type Work = Item<'work'>
export type WorkState = 'proposed' | 'declined' | 'running' | 'done' | 'failed' | 'stopped'

/** Shorter work tells no time. */
const SHORTEST_MS = 1000

export function workState({ plan, declined, running, outcome }: Work): WorkState {
  // An unapproved plan outranks the outcome: once its work has ended it reads as declined, even if
  // the outcome is done.
  if (plan && !plan.approved) return running && !declined ? 'proposed' : 'declined'
  return running ? 'running' : (outcome ?? 'done')
}

export function durationText(work: Work, now: number): string {
  const duration = workDuration(work, now)
  // 999 ms gives an empty text, which makes workTitle fall back to the title without a time.
  return duration !== null && duration >= SHORTEST_MS ? workDurationText(duration) : ''
}

/** Without a time, and what comes before one. */
const TITLES: Readonly<Record<WorkState, [title: string, withTime?: string]>> = {
  proposed: ['Proposed plan'],
  declined: ['Plan not started'],
  running: ['Working', 'Working, '],
  stopped: ['Stopped', 'Stopped after '],
  failed: ['Did not finish', 'Did not finish, '],
  done: ['Done', 'Done in '],
}

export function workTitle(work: Work, now: number): string {
  const [title, withTime] = TITLES[workState(work)]
  const time = withTime && durationText(work, now)
  return time ? withTime + time : title
}

/** Why a plan was not started, where that was up to the assistant and not to the operator. */
export const planNote = (work: Work): string =>
  workState(work) === 'declined' && work.unanswered && !work.running && work.outcome !== 'stopped'
    ? 'The assistant did not wait for your answer. Ask it to propose the plan again.'
    : ''

export function stepCount(work: Work): string {
  const { steps, failed } = workSummary(work)
  if (!steps || workState(work) === 'proposed') return ''
  return `${steps} step${steps === 1 ? '' : 's'}${failed ? `, ${failed} did not work` : ''}`
}

export const ASKING = 'Asking you before its next step'

/** What running work is at. `isAsking`: it waits for an answer of the operator's. */
export function workLine(work: Work, isAsking = false): string {
  const doing = workNow(work)
  // A tool still under way is named even while a question is open.
  if (isAsking && !(doing && 'tool' in doing)) return ASKING
  if (!doing) return 'Thinking'
  return 'note' in doing ? doing.note : doingSentence(doing.tool)
}

export function doneLine(work: Work): string {
  // Stopped steps are in `steps` but in neither `tools` nor `failed`. Three stopped steps give "3
  // steps were under way"; one failed and two stopped give "1 step did not work".
  const { tools, steps, failed } = workSummary(work)
  if (failed && !tools.length) return `${failed} step${failed === 1 ? '' : 's'} did not work`
  if (steps && !tools.length) return `${steps} step${steps === 1 ? ' was' : 's were'} under way`
  return doneSummary(tools) + (failed ? ` (${failed} did not work)` : '')
}
