import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ValueSuggestion } from '../../search/query'
import { createCompletions, type Completions } from './completions'

let list: Completions
let answers: ((values: ValueSuggestion[]) => void)[]

beforeEach(() => {
  vi.useFakeTimers()
  answers = []
  const suggestValues = () => new Promise<ValueSuggestion[]>((resolve) => answers.push(resolve))
  const fields = [
    { name: 'method', values: ['GET', 'POST', 'PUT'] },
    { name: 'user', suggestValues },
  ]
  list = createCompletions({ schema: () => ({ fields }) })
})
afterEach(() => void vi.useRealTimers())

const labels = () => (list.showAutocomplete ? list.suggestItems.map(({ label }) => label) : null)

test('a completion takes the place of the word that the caret is in', () => {
  list.suggest('slow method:=p fast', 14)
  expect(list.apply(list.suggestItems[0]!)).toEqual({ text: 'slow method:=POST fast', caret: 17 })
})

test('fetched values are written so that they are read back whole', async () => {
  list.suggest('user:=', 6)
  await vi.advanceTimersByTimeAsync(200)
  answers[0]!([{ value: 'Ann "A" Lee', label: 'Ann', hint: 'ann@example.com' }])
  await vi.advanceTimersByTimeAsync(0)
  expect(list.suggestItems).toEqual([
    { insert: String.raw`user:="Ann \"A\" Lee"`, label: 'Ann', hint: 'ann@example.com', final: true },
  ])
})

test('values that come after the next key, or after the box was left, are not shown', async () => {
  list.suggest('user:=a', 7)
  await vi.advanceTimersByTimeAsync(200)
  list.suggest('user:=ab', 8)
  answers[0]!([{ value: 'late' }])
  await vi.advanceTimersByTimeAsync(200)
  expect(labels()).toBe(null)
  list.close()
  answers[1]!([{ value: 'too late' }])
  await vi.advanceTimersByTimeAsync(0)
  expect(labels()).toBe(null)
})
