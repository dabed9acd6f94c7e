/*
 * Lets long paragraphs grow piece by piece and checks that runsOf leaves ended runs alone and
 * loses no letter.
 */
import { expect, test } from 'vitest'
import { textBlocks } from './markup'
import { runsOf } from './runs'

const partsOf = (text: string) => {
  const [block] = textBlocks(text)
  return block?.type === 'paragraph' ? block.parts : []
}

test.each([
  ['sentences', 'The **order** goes to the `desk`. It waits there. '.repeat(400)],
  ['no sentence ends', 'one word after another '.repeat(800)],
  ['no word ends', 'x'.repeat(20_000)],
  ['letters of two units', '🚚'.repeat(20_000)],
])('a run of a growing paragraph stays as it is once the next one has begun: %s', (_name, text) => {
  let before = runsOf(partsOf(text.slice(0, 1000)))
  for (let length = 1000; length <= text.length; length += 333) {
    const parts = partsOf(text.slice(0, length))
    const runs = runsOf(parts)
    // The last run before was still open, so it may change.
    expect(runs.slice(0, before.length - 1)).toEqual(before.slice(0, -1))
    expect(runs.flatMap((run) => run.parts.map((part) => part.text)).join('')).toBe(
      parts.map((part) => part.text).join(''),
    )
    before = runs
  }
  // RUN takes at most 4000 letters, and a letter of two units counts twice in length.
  expect(Math.max(...before.map((run) => run.text.length))).toBeLessThanOrEqual(8000)
  // With a single run, the comparison above would prove nothing.
  expect(before.length).toBeGreaterThan(3)
})
