import { expect, it, test, vi } from 'vitest'
import { isAnyUndone, saveBesideOthers } from './save-beside-others'

it('lays the changes over once more when another save went over them, and only then', async () => {
  vi.useFakeTimers()
  let stored = { rights: ['a', 'b'] }
  const write = vi.fn(async ({ rights }: typeof stored) => {
    stored = { rights: rights.filter((right) => right !== 'a') }
    // Another save has read the record before this one, and writes it afterwards.
    if (write.mock.calls.length === 1) stored = { rights: ['a', 'b', 'c'] }
  })
  const isUndone = ({ rights }: typeof stored) => rights.includes('a')
  const saving = saveBesideOthers({ read: async () => stored, newerIn: () => [], write, isUndone })
  await vi.runAllTimersAsync()
  expect([await saving, write.mock.calls.length]).toEqual([{ rights: ['b', 'c'] }, 2])
  vi.useRealTimers()
})

test.each([
  ['a value that is back', { name: 'old' }, { name: 'new' }, true],
  ['a value that somebody has changed since', { name: 'theirs' }, { name: 'new' }, false],
  ['a field that was sent as it was', { name: 'old' }, { name: 'old' }, false],
  [
    'a removed entry that is back beside a new one',
    { list: [{ key: 1 }, { key: 2 }, { key: 3 }] },
    { list: [{ key: 1 }] },
    true,
  ],
  [
    'an added entry that is gone',
    { list: [{ key: 1 }, { key: 2 }] },
    { list: [{ key: 1 }, { key: 2 }, { key: 3 }] },
    true,
  ],
  ['entries that others have added and removed', { list: [{ key: 4 }] }, { list: [{ key: 1 }] }, false],
])('%s: undone %#', (_, stored, sent, undone) => {
  const previous = { name: 'old', list: [{ key: 1 }, { key: 2 }] }
  expect(isAnyUndone(stored, previous, sent)).toBe(undone)
})
