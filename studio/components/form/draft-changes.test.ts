import { expect, test } from 'vitest'
import { changesOf, redo } from './draft-changes'

const read = { name: 'Desk', texts: { nl: 'een', en: 'one' }, scopes: ['a', 'b'], password: '' }
type Draft = Partial<typeof read> | object

const cases: [
  name: string,
  typed: Draft,
  stored: Draft,
  then: Draft,
  seen: Draft,
  outcome: [count: number, boolean],
][] = [
  [
    'comes back beside what others changed',
    { name: 'Hall' },
    { texts: { nl: 'twee', en: 'one' } },
    { name: 'Hall' },
    {},
    [1, false],
  ],
  [
    'within a part',
    { texts: { nl: 'een', en: '1' } },
    { texts: { nl: 'twee', en: 'one' } },
    { texts: { nl: 'twee', en: '1' } },
    {},
    [1, false],
  ],
  [
    'is told where others changed the same',
    { name: 'Hall' },
    { name: 'Yard' },
    { name: 'Hall' },
    { name: 'Desk' },
    [1, true],
  ],
  [
    'takes nothing off a list that others extended',
    { scopes: ['b', 'c'] },
    { scopes: ['a', 'b', 'x'] },
    { scopes: ['b', 'x', 'c'] },
    {},
    [1, false],
  ],
  ['that was stored after all is no change', { name: 'Hall' }, { name: 'Hall' }, {}, {}, [0, false]],
  ['does not come with a secret', { password: 'hush', name: 'Hall' }, {}, { name: 'Hall' }, {}, [1, false]],
]
test.each(cases)('what was typed %s', (_, typed, stored, then, seen, [count, isContested]) => {
  const changes = changesOf(read, { ...read, ...typed }, ['password'])
  expect(JSON.stringify(changes)).not.toContain('hush')
  const draft = structuredClone({ ...read, ...stored })
  let before = {}
  const outcome = redo(draft, JSON.parse(JSON.stringify(changes)), () => (before = structuredClone(draft)))
  expect(outcome).toEqual({ count, isContested })
  expect(draft).toEqual({ ...read, ...stored, ...then })
  expect(before).toEqual({ ...read, ...stored, ...seen })
})
