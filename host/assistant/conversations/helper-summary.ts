import { asLine } from '#libs/letters'
import { shortLine, type Lane } from './lane'

const NUMBERS = ['none', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']
const LONGEST = { title: 120, answer: 600, sentence: 200 }

const inWords = (count: number): string => NUMBERS[count] ?? `${count}`

function opening(made: number, staged: number, all: number): string {
  if (all === 1) {
    if (!made) return 'The helper made no change.'
    return staged ? 'The helper made its change.' : 'The helper made its change and published it.'
  }
  if (made === all) return `All ${inWords(all)} helpers made their change.`
  if (!made) return `None of the ${inWords(all)} helpers made a change.`
  const some = inWords(made)
  return `${some[0]!.toUpperCase()}${some.slice(1)} of ${inWords(all)} helpers made their change.`
}

function firstSentence(answer: string): string {
  const line = asLine(answer).slice(0, LONGEST.answer)
  return shortLine(/^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line, LONGEST.sentence)
}

function whatCameOf({ title, state, answer }: Pick<Lane, 'title' | 'state' | 'answer'>): string[] {
  const name = `“${asLine(title).slice(0, LONGEST.title)}”`
  if (state === 'stopped') return [`${name} was stopped.`]
  if (state === 'failed') return [`${name} did not finish.`]
  if (state !== 'question') return []
  const said = firstSentence(answer)
  return [`${name} needs your call.`, ...(said ? [`Its helper wrote: “${said}”`] : [])]
}

/** The studio's own words on what came of helpers that were started together. */
export function closingSummary(lanes: readonly Pick<Lane, 'title' | 'state' | 'answer'>[]): string {
  const staged = lanes.filter(({ state }) => state === 'changed').length
  const made = staged + lanes.filter(({ state }) => state === 'published').length
  return [
    opening(made, staged, lanes.length),
    ...lanes.flatMap(whatCameOf),
    ...(staged ? ['Nothing is live until you publish.'] : []),
  ].join(' ')
}
