import { expect, test } from 'vitest'
import { draftBarSentence, draftRevealDelay, isOwnAgentAuthor } from './agent-drafts'

test.each([
  [0, 10, 0],
  [3, 10, 180],
  [29, 30, 1260],
  [5, 2, 300],
  [2.5, 10, 0],
])('block %d of %d waits %d ms', (index, count, delay) => {
  expect(draftRevealDelay(index, count)).toBe(delay)
})

test.each([
  ['ines - AI', 'ines', true],
  ['ines - AI', 'tomas', false],
  [' - AI', '', false],
  ['ines', 'ines', false],
])('%s as the agent of %s: %s', (author, username, isOwn) => {
  expect(isOwnAgentAuthor(author, username)).toBe(isOwn)
})

test('the bar says whose drafts they are', () => {
  expect([draftBarSentence(1, true), draftBarSentence(12, false)]).toEqual([
    'Assistant draft, 1 block not published',
    'Agent draft, 12 blocks not published',
  ])
})
