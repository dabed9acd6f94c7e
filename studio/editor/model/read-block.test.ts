import { expect, test } from 'vitest'
import { readBlock, storedBlock } from './read-block'
import type { ActionRecord } from './records'

const _meta = { guid: 'a' }

test('a block is its draft with the stored _meta, without what no canvas could show', () => {
  const in_pins = [
    null,
    { in_id: 'left over from a drag', dragging: true },
    'nonsense',
    { in_id: 'limit', value: null },
  ]
  const odd = { position: [1, 1e20], width: -300, height: 1e9 }
  const draft = { _meta: { guid: 'older' }, type: 'value_default', in_pins, ...odd }
  expect(readBlock({ _meta, type: 'value_default', label: 'saved', unsaved: draft })).toEqual({
    _meta,
    type: 'value_default',
    in_pins: [{ in_id: 'limit', value: null }],
    out_pins: [],
    _unread: odd,
  })
})

test.each([null, {}, { _meta }, { _meta, type: '' }, { type: 'value_default' }])('%o is no block', (row) => {
  expect(readBlock(row)).toBeNull()
})

const note = { id: 'note', type: 'value', state: null }
const more = { id: 'more', type: 'value' }
const look = { element: 'main', key: 'class' }
type Edit = (block: ActionRecord) => Partial<ActionRecord>

test.each<[what: string, stored: object, edit: Edit, written: object]>([
  ['a list that was none', { custom_pins: 'none' }, () => ({ custom_pins: [more] }), { custom_pins: [more] }],
  [
    'another entry of the list',
    { custom_pins: [null, note] },
    ({ custom_pins = [] }) => ({ custom_pins: [more, ...custom_pins] }),
    { custom_pins: [more, note, null] },
  ],
  [
    'another field of the entry',
    { custom_pins: [note, { ...note, id: 7 }] },
    ({ custom_pins = [] }) => ({ custom_pins: custom_pins.map((pin) => ({ ...pin, info: 'Help' })) }),
    {
      custom_pins: [
        { ...note, info: 'Help' },
        { ...note, id: 7, info: 'Help' },
      ],
    },
  ],
  [
    'the odd field of the entry',
    { custom_pins: [note] },
    () => ({ custom_pins: [{ ...more, id: 'note', state: 'Note' }] }),
    { custom_pins: [{ ...note, state: 'Note' }] },
  ],
  [
    'a list with two entries of one name',
    { attributes: [look, { ...look, custom: 1 }] },
    ({ attributes = [] }) => ({ attributes: [...attributes, { key: 'id' }] }),
    { attributes: [look, { ...look, custom: 1 }, { key: 'id' }] },
  ],
  ['the entry itself, by taking it away', { custom_pins: [note] }, () => ({ custom_pins: [] }), { custom_pins: [] }],
])('what cannot be read goes back as it was after an edit of %s', (_, stored, edit, written) => {
  const block = readBlock({ _meta, type: 'value_default', ...stored })!
  expect(storedBlock({ ...block, ...edit(block) })).toEqual({
    _meta,
    type: 'value_default',
    in_pins: [],
    out_pins: [],
    ...written,
  })
})
