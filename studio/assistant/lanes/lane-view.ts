import { DRAFT_GONE, type LaneState } from '#libs/assistant/events'
import type { Lane, Transcript } from '../transcript/items'
import { laneUnpublished } from '../transcript/lanes'
import { publishes, toolKindLabel } from '../transcript/tool-sentences'
import { ASKING, workLine } from '../transcript/work-texts'

export interface LaneView {
  state: 'starting' | 'running' | 'waiting' | LaneState
  line: string
  /** From 0 to 1; null: the helper has ended. */
  progress: number | null
  chips: { text: string; tone: 'ok' | 'join' | 'wait' }[]
  /** What the helper wants to know. */
  answer: string
  /** The blueprints that it has changed and nobody has published. */
  drafts: string[]
  canStop: boolean
}

const NUMBERS = ['no', 'one', 'two', 'three', 'four', 'five']
export const numberWord = (count: number): string => NUMBERS[count] ?? `${count}`

const lastWork = (transcript: Transcript | null) => transcript?.items.findLast((item) => item.kind === 'work')

/** How far a helper is once it has used such a tool. */
const REACHED: Readonly<Record<string, number>> = {
  Read: 0.3,
  'Looked up': 0.3,
  Checked: 0.3,
  Source: 0.55,
  Staged: 0.65,
  Tested: 0.85,
}
const [STARTING, WORKING] = [0.08, 0.15]

/** It never falls while the helper works on one message. */
export function laneProgress(transcript: Transcript | null): number {
  const work = lastWork(transcript)
  if (!work) return STARTING
  const steps = work.log.filter((entry) => entry.type === 'step')
  return Math.max(WORKING, ...steps.map(({ tool }) => REACHED[toolKindLabel(tool)] ?? WORKING))
}

function changedLine({ shared, badge, result }: Lane, drafts: number): string {
  const jobs = badge.split('+').length
  const fixes = jobs === 2 ? 'both' : `all ${numberWord(jobs)}`
  const changed =
    shared && drafts === 1
      ? `1 blueprint, ${fixes} fixes in one draft`
      : `${drafts} ${drafts === 1 ? 'blueprint' : 'blueprints'} changed`
  return result?.tested ? `${changed}, tested` : changed
}

/** The last step on one of these drafts was a publish that failed. */
function hasFailedPublish(transcript: Transcript | null, drafts: readonly string[]): boolean {
  const log = (transcript?.items ?? []).flatMap((item) => (item.kind === 'work' ? item.log : []))
  const steps = log.filter((entry) => entry.type === 'step')
  return drafts.some((guid) => {
    const last = steps.findLast(({ blueprint }) => blueprint === guid)
    return last?.outcome === 'failed' && publishes(last.tool)
  })
}

/** Where a helper is. Its own transcript knows more than its last result: it may have got another message since. */
export function laneView(lane: Lane, transcript: Transcript | null, isPublishing = false): LaneView {
  const chips: LaneView['chips'] = lane.shared ? [{ text: 'shared', tone: 'join' }] : []
  const atWork = { progress: laneProgress(transcript), answer: '', drafts: [], canStop: true }
  if (transcript?.questions.length)
    return {
      ...atWork,
      state: 'waiting',
      line: transcript.busy ? ASKING : 'Asking you a question',
      chips: [...chips, { text: 'waiting for you', tone: 'wait' }],
    }
  if (transcript?.busy || (!lane.result && !transcript?.ended)) {
    const work = lastWork(transcript)
    const hasBegun = transcript?.items.some(({ kind }) => kind !== 'user')
    const line = work ? workLine(work) : hasBegun ? 'Thinking' : 'Starting'
    return { ...atWork, state: hasBegun ? 'running' : 'starting', line, chips }
  }

  const { state, answer, draftGone } = lane.result ?? { state: 'stopped', answer: '', draftGone: false }
  const drafts = laneUnpublished(lane)
  const settled = { progress: null, chips, answer: '', drafts: [], canStop: false }
  if (state === 'published' || (state === 'changed' && !drafts.length))
    return { ...settled, state: 'published', line: 'Published', chips: [...chips, { text: 'published', tone: 'ok' }] }
  if (state === 'changed') {
    const changed = { ...settled, state, drafts }
    if (!isPublishing && hasFailedPublish(transcript, drafts)) {
      const line = 'The publish failed. Its steps say why.'
      return { ...changed, line, chips: [...chips, { text: 'still a draft', tone: 'wait' }] }
    }
    // The draft is read before the operator is asked, which takes long on a slow cluster.
    const line = isPublishing ? 'Getting ready to publish' : changedLine(lane, drafts.length)
    return { ...changed, line, chips: [...chips, { text: 'ready', tone: 'ok' }] }
  }
  if (state === 'question' && draftGone) return { ...settled, state, line: DRAFT_GONE }
  if (state === 'question')
    return {
      ...settled,
      state,
      line: answer.includes('?') ? 'No change made. Question for you.' : 'No change made.',
      answer,
    }
  const line = state === 'failed' ? 'Did not finish' : 'Stopped'
  return { ...settled, state, line: draftGone ? `${line}. ${DRAFT_GONE}` : line, drafts }
}
