import { asLine } from '#libs/letters'
import { shortLine, type Lane } from './lane'

const NUMBERS = ['none', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']
const LONGEST = { title: 120, answer: 600, sentence: 200 }

const inWords = (count: number): string => NUMBERS[count] ?? `${count}`

type Ended = Pick<Lane, 'title' | 'state' | 'answer'> & Partial<Pick<Lane, 'drafts'>>
/** Stopped or failed in the middle: its draft can still be published or discarded. */
const isHalfDone = ({ state, drafts = [] }: Ended): boolean =>
  (state === 'stopped' || state === 'failed') && drafts.length > 0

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
  const { title, state, answer } = lane
  const name = `“${asLine(title).slice(0, LONGEST.title)}”`
  const left = isHalfDone(lane) ? ['It left a draft.'] : []
  if (state === 'stopped') return [`${name} was stopped.`, ...left]
  if (state === 'failed') return [`${name} did not finish.`, ...left]
  if (state !== 'question') return []
  const said = firstSentence(answer)
  return [`${name} needs your call.`, ...(said ? [`Its helper wrote: “${said}”`] : [])]
}

/** The studio's own words on what came of helpers that were started together. */
export function closingSummary(lanes: readonly Ended[]): string {
  const staged = lanes.filter(({ state }) => state === 'changed').length
  const made = staged + lanes.filter(({ state }) => state === 'published').length
  const halfDone = lanes.some(isHalfDone)
  return [
    opening(made, staged, lanes.length, halfDone),
    ...lanes.flatMap(whatCameOf),
    ...(staged || halfDone ? ['Nothing is live until you publish.'] : []),
  ].join(' ')
}
