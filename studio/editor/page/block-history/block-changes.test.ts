import { describe, expect, it } from 'vitest'
import { entriesOf } from './block-changes'
import { avatarColor, initialsOf, userOf } from './history-texts'

const save = (changes: object[], more = {}) => ({
  _meta: { guid: 's', created: 10 },
  created_by: { user: { firstname: 'Ines', lastname: 'Duarte' } },
  revisions: [
    { timestamp: 9000, operations: JSON.stringify([{ type: 'update', actionGuid: 'b', changes }]) },
    { timestamp: 9000, operations: 'not JSON, but names b' },
  ],
  ...more,
})

/** The changes as text, as in "label: -gone +new", with notes in brackets. */
const told = (record: object) =>
  entriesOf(record as never, 'b').flatMap(({ summary }) =>
    summary.map(({ label, removed, added, note }) => {
      const lines = [...removed.map((line) => ['-', line] as const), ...added.map((line) => ['+', line] as const)]
      return note
        ? `(${note})`
        : `${label}: ${lines.map(([sign, { text, guid = '' }]) => sign + text + guid).join(' ')}`
    }),
  )

const wire = (in_id: string, action_guid: string, more = {}) => ({
  in_id,
  out_id: 'o',
  type: 'value',
  action_guid,
  ...more,
})

it.each([
  ['a value', { key: 'value', previousValue: 'a', newValue: 'b' }, ['Value: -a +b']],
  ['a new value', { key: 'customPins', newValue: { a: 1 } }, ['Custom pins: +{"a":1}']],
  [
    'another function',
    { key: 'function', previousValue: { event: 'check', _meta: {} }, newValue: { event: 'validate', _meta: {} } },
    ['Function: -check +validate'],
  ],
  ['a long text', { key: 'value', newValue: 'x'.repeat(250) }, [`Value: +${'x'.repeat(200)}…`]],
  ['a place', { key: 'position', previousValue: [1, 2], newValue: [3, 4] }, ['(Moved block)']],
  ['its author', { key: 'modified_user', previousValue: 'a', newValue: 'b' }, []],
  ['a wire less', { key: 'in_pins', previousValue: [wire('object', 'x')], newValue: [] }, ['In pins: -object → x']],
  [
    'a wire with another label',
    { key: 'in_pins', previousValue: [wire('object', 'x')], newValue: [wire('object', 'x', { state: 's' })] },
    ['In pins: -object → x +object → x'],
  ],
  [
    'a field more',
    { key: 'bp_fields', previousValue: [{ field: 'a' }], newValue: [{ field: 'a' }, { field: 'b', type: 'date' }] },
    ['Bp fields: +b — date'],
  ],
  ['a secret', { key: 'oauth_access_token', previousValue: 'one', newValue: 'two' }, ['Oauth access token: -••• +•••']],
])('tells %s', (_, change, lines) => expect(told(save([change]))).toEqual(lines))

it.each([
  ['changed_out_pins', '[{"out_id":"flow"},{"out_id":"object"}]', '[]', ['Output connections: -flow, object']],
  ['changed_value', '""', '"new"', ['Value: +new']],
  ['changed_position', '[1,2]', '[3,4]', ['(Moved block)']],
  ['changed_geo_area', 'null', 'plain', ['Geo area: +plain']],
])('tells %s as the cluster noticed it', (type, previous_value, current_value, lines) => {
  const noticeable_changes = [
    { action_guid: 'b', type, previous_value, current_value },
    { action_guid: 'c', type },
  ]
  expect(told(save([], { revisions: [], noticeable_changes }))).toEqual(lines)
})

it('steps by a clock that is ahead were taken before the save, in their order', () => {
  const operations = JSON.stringify([{ type: 'update', actionGuid: 'b' }])
  const revisions = [90_000, 88_000].map((timestamp) => ({ timestamp, operations }))
  expect(entriesOf(save([], { revisions }), 'b').map(({ time }) => time)).toEqual([10_999, 8999])
})

describe('whoever saved', () => {
  it.each([
    [{ user: { firstname: 'Zid', lastname: 'Vizedido' } }, undefined, 'Zid Vizedido', 'ZV'],
    [{ username: 'admin' }, undefined, 'admin', 'AD'],
    ['guid', { name: 'Sky' }, 'Sky', 'SK'],
    [undefined, undefined, 'Unknown', 'UN'],
  ])('%j, %j is %s', (created_by, first, name, initials) => {
    expect([userOf(created_by, first), initialsOf(name)]).toEqual([name, initials])
  })

  it('always has the same colour', () => {
    expect(avatarColor('Ines Duarte')).toBe(avatarColor('Ines Duarte'))
    expect(avatarColor('Ines Duarte')).not.toBe(avatarColor('Robin Vale'))
  })
})
