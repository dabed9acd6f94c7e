/*
 * Writes the paragraph that closes a batch of helpers. `closingSummary` counts how many made a
 * change, opens with that number, adds what needs telling about single lanes in their order, and
 * ends with what is live and what still waits for a publish. The parts share the `Ended` view of a
 * lane, and the last one builds on what the sentences before it have said, so their order matters.
 */
import { asLine } from '#libs/letters'
import { DRAFT_GONE } from '#libs/assistant/events'
import { shortLine, type Lane } from './lane'

const NUMBERS = ['none', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']
const LONGEST = { title: 120, answer: 600, sentence: 200 }

const inWords = (count: number): string => NUMBERS[count] ?? `${count}`

type Ended = Pick<Lane, 'title' | 'state' | 'answer' | 'drafts' | 'draftGone' | 'live'>
/** Stopped or failed in the middle of its change. */
const isHalfDone = ({ state, drafts, draftGone, live }: Ended): boolean =>
  (state === 'stopped' || state === 'failed') && (drafts.length > 0 || draftGone || live)

const nameOf = ({ title }: Ended): string => `“${asLine(title).slice(0, LONGEST.title)}”`

function opening(made: number, staged: number, all: number, halfDone: boolean): string {
  // Only a single helper is told apart by `staged`. With more, drafts and published changes count
  // alike: 2 of 3 gives “Two of three helpers made their change.”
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
  // A mark ends the sentence only before a space or the end: “v1.2 is live. Fine?” gives “v1.2 is
  // live.” Without such a mark the whole line goes on to be shortened.
  const line = asLine(answer).slice(0, LONGEST.answer)
  return shortLine(/^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line, LONGEST.sentence)
}

function whatCameOf(lane: Ended): string[] {
  const { state, answer, drafts, draftGone } = lane
  const name = nameOf(lane)
  const left = draftGone ? [DRAFT_GONE] : drafts.length ? ['It left a draft.'] : []
  if (state === 'stopped') return [`${name} was stopped.`, ...left]
  if (state === 'failed') return [`${name} did not finish.`, ...left]
  // Changed and published lanes get no sentence of their own, as the opening has counted them.
  if (state !== 'question') return []
  if (draftGone) return [`${name} is done.`, ...left]
  const said = firstSentence(answer)
  return [`${name} needs your call.`, ...(said ? [`Its helper wrote: “${said}”`] : [])]
}

/** What is live and what is not, as far as the sentences before leave that open. */
function whatIsLive(lanes: readonly Ended[]): string[] {
  const hasDraft = lanes.some(({ drafts }) => drafts.length > 0)
  if (!hasDraft && !lanes.some(isHalfDone)) return []
  const live = lanes
    .filter((lane) => lane.live)
    .map((lane) => (lane.drafts.length || isHalfDone(lane) ? `part of ${nameOf(lane)}` : nameOf(lane)))
  // Whoever has ended a draft may have published it.
  const rest = live.length || lanes.some(({ draftGone }) => draftGone) ? 'The rest is not' : 'Nothing is'
  return [
    ...(live.length ? [`Already live: ${live.join(', ')}.`] : []),
    ...(hasDraft ? [`${rest} live until you publish.`] : []),
  ]
}

/** The studio's own words on what came of helpers that were started together. */
export function closingSummary(lanes: readonly Ended[]): string {
  // A question whose draft is gone counts as made, which fits the “is done” that `whatCameOf` says
  // of it.
  const staged = lanes.filter(
    ({ state, draftGone }) => state === 'changed' || (state === 'question' && draftGone),
  ).length
  const made = staged + lanes.filter(({ state }) => state === 'published').length
  return [
    opening(made, staged, lanes.length, lanes.some(isHalfDone)),
    ...lanes.flatMap(whatCameOf),
    ...whatIsLive(lanes),
  ].join(' ')
}
