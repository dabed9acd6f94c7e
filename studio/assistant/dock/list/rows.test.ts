/*
 * Checks how the list words the age of a conversation, and how the page's own cluster is merged
 * with the groups from the overview and then searched.
 */
import { expect, test } from 'vitest'
import { ago, shownGroups } from './rows'

const MINUTE = 60_000
/**
 * Noon in local time, so that whole days back stay clear of midnight.
 */
const now = new Date(2027, 0, 20, 12).getTime()

// The rows sit on the borders: 1439 minutes round up to 24 hours, and one minute more is already
// yesterday.
test.each([
  [0.4, 'now'],
  [1, '1 min'],
  [59, '59 min'],
  [60, '1 h'],
  [1439, '24 h'],
  [1440, 'yesterday'],
  [2879, 'yesterday'],
])('%s minutes ago reads %s', (minutes, text) => expect(ago(now - minutes * MINUTE, now)).toBe(text))

test('what is older has its date', () => {
  // Three days before the 20th. Only the day is matched, whatever form the date takes.
  expect(ago(now - 3 * 1440 * MINUTE, now)).toMatch(/17/)
})

const talk = (title: string) => ({
  id: title,
  title,
  createdAt: 0,
  updatedAt: 0,
  live: false,
  busy: false,
  waiting: false,
})
const other = { host: 'other.example', name: 'Other', color: '#112233', conversations: [talk('Old orders')] }
const own = { host: 'own.example', color: '#445566', conversations: [talk('New orders'), talk('')] }
/**
 * Same host as `own` but with an empty list: the name is taken from here, the conversations from
 * `own`.
 */
const stale = { host: own.host, name: 'Own', color: '#000000', conversations: [] }

// A cluster that the overview doesn't have yet comes first.
test.each([
  { groups: [other, stale], search: '', shown: ['Other: Old orders', 'Own: New orders, '] },
  { groups: [other], search: '', shown: ['own.example: New orders, ', 'Other: Old orders'] },
  { groups: [], search: '', shown: ['own.example: New orders, '] },
  { groups: [other, stale], search: ' OLD ', shown: ['Other: Old orders'] },
  // What has no title yet is found by the words that stand in its place.
  { groups: [other], search: 'new conv', shown: ['own.example: '] },
  { groups: [other], search: 'nothing', shown: [] },
])('the page’s own cluster keeps its place, with what it knows itself: "$search"', ({ groups, search, shown }) => {
  // An untitled conversation shows as an empty text, hence the comma at the end of some expected
  // lines.
  const texts = shownGroups({ groups, own, search }).map(
    ({ label, conversations }) => `${label}: ${conversations.map(({ title }) => title).join(', ')}`,
  )
  expect(texts).toEqual(shown)
})
