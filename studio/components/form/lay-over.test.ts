import { expect, test } from 'vitest'
import { layArranged, layOver } from './lay-over'

test.each([
  // stored now, as read, as typed, what is sent
  ['nothing changed here', 'a c', 'a b', 'a b', 'a c'],
  ['each added one', 'a b', 'a', 'a c', 'a b c'],
  ['each took one away', 'b c', 'a b c', 'a b', 'b'],
  ['both added the same', 'a b', 'a', 'a b', 'a b'],
  ['both took the same away', 'b', 'a b', 'b', 'b'],
  ['one moved here is the same list', 'a b c', 'a b', 'b a', 'a b c'],
  ['changed here, another there', 'a=1 b=2', 'a=1 b=1', 'a=2 b=1', 'a=2 b=2'],
  ['changed here, taken away there', 'b', 'a=1 b', 'a=2 b', 'b a=2'],
])('%s', (_, stored, before, after, sent) => {
  const list = (text: string) => text.split(' ')
  expect(layOver(list(stored), list(before), list(after), (entry) => entry.split('=')[0])).toEqual(list(sent))
})

test('a list stays as it was arranged until others change it', () => {
  expect(layArranged(['a', 'b'], ['a', 'b'], ['c', 'a', 'c'])).toEqual(['c', 'a', 'c'])
  expect(layArranged(['b'], ['a', 'b'], ['c', 'a', 'b'])).toEqual(['b', 'c'])
})
