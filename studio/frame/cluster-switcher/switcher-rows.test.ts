import { expect, test } from 'vitest'
import { isSwitcherToggle, switcherDigitIndex } from './switcher-keys'
import {
  blueprintRowsFrom,
  buildSwitcherRows,
  clusterEntryRoute,
  initialSelection,
  looksLikeHost,
  rankBlueprintRows,
  rankClusterRows,
  type SwitcherRow,
} from './switcher-rows'

const row = (host: string, more: Partial<SwitcherRow> = {}): SwitcherRow => ({
  host,
  username: '',
  lastSeen: 0,
  isCurrent: false,
  ...more,
})

test('rows come from saved sessions and the current cluster, the last used first', () => {
  const clusters = [
    { host: 'B.example', lastSeen: 50, color: '#123456', name: ' Plant\u202E  B ' },
    { host: 'no-session.example', lastSeen: 99 },
    { host: 'here.example', lastSeen: 70 },
  ]
  const sessions = [
    { host: ' b.example', username: 'old' },
    { host: 'b.example', username: 'ada' },
    { host: 'z.example', username: 'bo' },
    { host: 'a.example', username: 'bo' },
    { host: '', username: 'nobody' },
  ]
  expect(buildSwitcherRows(clusters, sessions, 'HERE.example')).toEqual([
    row('here.example', { lastSeen: 70, isCurrent: true }),
    row('b.example', { username: 'ada', lastSeen: 50, color: '#123456', name: 'Plant B' }),
    row('a.example', { username: 'bo' }),
    row('z.example', { username: 'bo' }),
  ])
  expect(buildSwitcherRows(clusters, [], '')).toEqual([])
})

test('clusters rank by host, then name, then user; equal ones keep their order', () => {
  const rows = [
    row('1.example', { username: 'the-lab' }),
    row('2.example', { username: 'Lab' }),
    row('3.example', { name: 'Our lab' }),
    row('4.example', { name: 'Lab two' }),
    row('my-lab.example'),
    row('labs.example'),
    row('lab.example'),
    row('lab'),
    row('other.example'),
  ]
  const hosts = rankClusterRows(rows, ' LAB ').map(({ host }) => host)
  const best = ['lab', 'labs.example', 'lab.example', 'my-lab.example']
  expect(hosts).toEqual([...best, '4.example', '3.example', '2.example', '1.example'])
  expect(rankClusterRows(rows, ' ')).toEqual(rows)
})

test('blueprints show only for a query: those of the very host first, eight at most', () => {
  const cached = [
    { guid: 'g1', title: 'Stock order', category: '', updated: 0 },
    { guid: 'g2', title: 'Order intake', category: '', updated: 0 },
    { guid: 'order-3', title: '', category: '', updated: 0 },
    { guid: '', title: 'Order without an address', category: '', updated: 0 },
  ]
  const rows = blueprintRowsFrom('A.example', cached).map((blueprint) => ({ ...blueprint, clusterName: 'Plant' }))
  const titles = (query: string) => rankBlueprintRows(rows, query).map(({ title }) => title)
  expect([titles(''), titles('order')]).toEqual([[], ['Order intake', 'order-3', 'Stock order']])
  expect([titles('plant').length, titles('a.example').length, titles('none').length]).toEqual([3, 3, 0])
  const many = Array.from({ length: 20 }, (_, i) => ({ ...rows[0]!, guid: String(i) }))
  expect(rankBlueprintRows(many, 'a.example')).toHaveLength(8)
})

test('the selection begins at the best cluster', () => {
  const rows = [row('here', { isCurrent: true }), row('a')]
  expect([initialSelection(rows, ''), initialSelection(rows, 'h')]).toEqual([1, 0])
  expect(initialSelection(rows.slice(0, 1), '')).toBe(-1)
})

test.each([
  ['a.example', '/A.example/usage?tab=2', '/A.example/usage?tab=2'],
  ['A.example', '/a.example', '/a.example'],
  ['a.example', '/a.example.evil/usage', '/a.example/'],
  ['a.example', '//evil/a.example/', '/a.example/'],
  ['a.example', null, '/a.example/'],
  [' ', '/a.example/', null],
])('%s is entered, after %s, at %s', (host, saved, route) => expect(clusterEntryRoute(host, saved)).toBe(route))

test.each([
  ['localhost', true],
  ['localhost:8000', true],
  [' Plant-1.example:443 ', true],
  ['10.0.0.5', true],
  ['plant', false],
  ['plant.', false],
  ['a.example/x', false],
  ['a b.example', false],
])('%s as a host: %s', (query, is) => expect(looksLikeHost(query)).toBe(is))

test('shortcuts take either modifier, and digits by their place on the keyboard', () => {
  const press = (key: string, code: string, more = {}) => ({
    key,
    code,
    ctrlKey: true,
    metaKey: false,
    shiftKey: true,
    altKey: false,
    ...more,
  })
  const command = { ctrlKey: false, metaKey: true }
  expect([press('K', 'KeyK'), press('k', 'KeyK', command)].map(isSwitcherToggle)).toEqual([true, true])
  const others = [press('K', 'KeyK', { altKey: true }), press('k', 'KeyK', { shiftKey: false })]
  expect(others.map(isSwitcherToggle)).toEqual([false, false])
  const digits = [press('!', 'Digit1'), press('(', 'Digit9', command), press(')', 'Digit0'), press('1', 'Numpad1')]
  expect(digits.map(switcherDigitIndex)).toEqual([0, 8, -1, -1])
})
