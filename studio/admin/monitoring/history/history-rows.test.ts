import { File, Plus, ToggleLeft } from '@lucide/vue'
import { expect, test } from 'vitest'
import { describe, findChange, getHistoryTitle, getIcon } from './history-rows'

const row = (modification: object, message = '') => ({ message, modification: { ...modification } })
const pieces = (modification: object, message?: string) =>
  describe(row(modification, message)).map(({ text, is = '', kind = '' }) => [is, kind, text].filter(Boolean).join(' '))

test('a save is one row for each change of the block; in a blueprint it stands there itself, too', () => {
  const changes = ['b', 'a', 'b'].map((action_guid) => ({ action_guid, type: 'changed_value' }))
  const titles = (record: object, type: 'action' | 'blueprint') =>
    findChange(record as never, 'b', type).map(getHistoryTitle)
  expect(titles({ noticeable_changes: changes }, 'action')).toEqual(['changed_value', 'changed_value'])
  expect(titles({ noticeable_changes: changes }, 'blueprint')).toEqual([
    'blueprint_saved',
    ...Array(3).fill('changed_value'),
  ])
  for (const record of [{}, { noticeable_changes: [] }, { noticeable_changes: 'x' }]) {
    expect([...titles(record, 'action'), ...titles(record, 'blueprint')]).toEqual([])
  }
})

const json = (previous: unknown, current: unknown) => ({
  previous_value: previous === '' ? '' : JSON.stringify(previous),
  current_value: JSON.stringify(current),
})

test.each<[string, object, string[]]>([
  [
    'changed_out_pins',
    json([{ out_id: 'a' }, { out_id: 'b' }], [{ out_id: 'b' }, { out_id: 'c' }]),
    ['gone execute_function a', 'new value c'],
  ],
  ['changed_in_pins', json('', [{ in_id: 'count', value: 1 }]), ['new value count']],
  [
    'changed_fields',
    json([{ field: 'total' }, { field: 'currency' }], [{ field: 'total' }]),
    ['gone execute_function currency'],
  ],
  ['changed_storages', json(['orders'], ['<b>']), ['gone execute_function orders', 'new value <b>']],
  ['changed_array', json([1, { a: 1 }], [1, { a: 2 }]), ['gone execute_function {"a":1}', 'new value {"a":2}']],
  [
    'changed_array',
    { previous_value: 'no JSON', current_value: '["a"]' },
    ['gone execute_function no JSON', 'new value a'],
  ],
  [
    'changed_array',
    json([{ oauth_access_token: 'x' }], [{ oauth_access_token: 'y' }]),
    ['gone execute_function {"oauth_access_token":"•••"}', 'new value {"oauth_access_token":"•••"}'],
  ],
  ['removed_action', { action_type: 'storage_event' }, ['kind storage removed_action']],
  ['active_state', { action_type: 'web_page', current_value: 'false' }, ['web_page']],
  ['changed_value', json('a', 'b'), ['b']],
  ['changed_value', json('', [{ out_id: 'a' }, { in_id: 'b' }]), ['a, b']],
  ['changed_value', json('', [{ out_id: 'a' }, 'spring']), ['[{"out_id":"a"},"spring"]']],
  ['changed_value', { current_value: 'no JSON' }, ['no JSON']],
  ['changed_value', {}, ['-'.repeat(27)]],
])('%s, %j', (type, change, shown) => expect(pieces({ type, ...change })).toEqual(shown))

test('what has no value of its own shows the words of whoever saved; what was emptied has one', () => {
  expect(pieces({ type: 'blueprint_saved' }, 'For spring')).toEqual(['For spring'])
  for (const [before, after] of [
    ['a', ''],
    [['admin'], []],
    [5, null],
  ]) {
    expect(pieces({ type: 'changed_value', ...json(before, after) }, 'For spring')).toEqual([JSON.stringify(after)])
  }
})

test('switching a block off, and kinds of changes that are new here', () => {
  const off = row({ type: 'active_state', current_value: 'false' })
  expect([getHistoryTitle(off), getIcon(off)]).toEqual(['deactivated', ToggleLeft])
  const icons = ['added_page', 'removed_page', 'renamed'].map((type) => getIcon(row({ type })))
  expect(icons).toEqual([Plus, File, undefined])
})
