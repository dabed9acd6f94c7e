import { expect, test } from 'vitest'
import { selectForEviction } from './eviction'
import { buildQueue, promote, RECENT_WINDOW_SECONDS } from './tier-queue'

test('first the open blueprint, then the own, the recent and the old ones, each newest first', () => {
  const now = 2 * RECENT_WINDOW_SECONDS
  const blueprints = [
    { guid: 'old', updated: now - RECENT_WINDOW_SECONDS - 1 },
    { guid: 'still recent', updated: now - RECENT_WINDOW_SECONDS },
    { guid: 'newest', updated: now, createdByName: 'Demo' },
    { guid: 'without a time', createdByName: 'ines' },
    { guid: 'own, older', updated: 1, createdByName: 'demo' },
    { guid: 'own, same time', updated: 1, createdByName: 'demo' },
    { guid: 'own', updated: 5, createdByName: 'demo' },
    { guid: 'open', updated: 2, createdByName: 'demo' },
  ]
  const queue = buildQueue({ blueprints, currentUser: 'demo', openGuids: ['open'] })
  expect(queue.map(({ guid, tier }) => `${tier} ${guid}`)).toEqual([
    '0 open',
    '1 own',
    '1 own, older',
    '1 own, same time',
    '2 newest',
    '2 still recent',
    '3 old',
    '3 without a time',
  ])
  expect(promote(queue, 'old')[0]).toEqual({ guid: 'old', tier: 0 })
  expect(promote(queue, 'old')).toHaveLength(8)
  expect(promote(queue, 'gone')).toEqual(queue)
})

test('room is made by what was opened longest ago, and the open blueprint stays', () => {
  const entries = [
    { guid: 'open', bytes: 50, lastOpened: 0 },
    { guid: 'today', bytes: 30, lastOpened: 9 },
    { guid: 'never', bytes: 20, lastOpened: 0 },
    { guid: 'long ago', bytes: 10, lastOpened: 1 },
  ]
  const chosen = (capBytes: number) => selectForEviction({ entries, capBytes, protectedGuids: ['open'] })
  expect([chosen(110), chosen(109), chosen(90), chosen(89), chosen(1)]).toEqual([
    [],
    ['never'],
    ['never'],
    ['never', 'long ago'],
    ['never', 'long ago', 'today'],
  ])
})
