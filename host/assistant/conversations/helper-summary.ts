import { asLine } from '#libs/letters'
import { DRAFT_GONE } from '#libs/assistant/events'
import { shortLine, type Lane } from './lane'

const NUMBERS = ['none', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']
const LONGEST = { title: 120, answer: 600, sentence: 200 }

const inWords = (count: number): string => NUMBERS[count] ?? `${count}`

type Ended = Pick<Lane, 'title' | 'state' | 'answer'> & Partial<Pick<Lane, 'drafts' | 'draftGone'>>
/** Stopped or failed in the middle of its change. */
const isHalfDone = ({ state, drafts = [], draftGone = false }: Ended): boolean =>
  (state === 'stopped' || state === 'failed') && (drafts.length > 0 || draftGone)

function opening(made: number, staged: number, all: number, halfDone: boolean): string {
  if (all === 1) {
    if (!made) return halfDone ? 'The helper did not finish its change.' : 'The helper made no change.'
    return staged ? 'The helper made its change.' : 'The helper made its change and published it.'
  }
  if (made === all) return `All ${inWords(all)} helpers made their change.`
  if (!made) return `None of the ${inWords(all)} helpers ${halfDone ? 'finished their change' : 'made a change'}.`
  const some = inWords(made)
  return `${some[0]!.toUpperCase()}${some.slice(1)} of ${inWords(all)} helpers made their change.`
}

function firstSentence(answer: string): string {
  const line = asLine(answer).slice(0, LONGEST.answer)
  return shortLine(/^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line, LONGEST.sentence)
}

function whatCameOf(lane: Ended): string[] {
  const { title, state, answer, draftGone } = lane
  const name = `“${asLine(title).slice(0, LONGEST.title)}”`
  const left = draftGone ? [DRAFT_GONE] : isHalfDone(lane) ? ['It left a draft.'] : []
  if (state === 'stopped') return [`${name} was stopped.`, ...left]
  if (state === 'failed') return [`${name} did not finish.`, ...left]
  if (state !== 'question') return []
  if (draftGone) return [`${name} is done.`, ...left]
  const said = firstSentence(answer)
  return [`${name} needs your call.`, ...(said ? [`Its helper wrote: “${said}”`] : [])]
}

/** The studio's own words on what came of helpers that were started together. */
export function closingSummary(lanes: readonly Ended[]): string {
  const staged = lanes.filter(
    ({ state, draftGone }) => state === 'changed' || (state === 'question' && draftGone),
  ).length
  const made = staged + lanes.filter(({ state }) => state === 'published').length
  const hasDraft = lanes.some((lane) => lane.state === 'changed' || (isHalfDone(lane) && !lane.draftGone))
  return [
    opening(made, staged, lanes.length, lanes.some(isHalfDone)),
    ...lanes.flatMap(whatCameOf),
    ...(hasDraft ? ['Nothing is live until you publish.'] : []),
  ].join(' ')
}
