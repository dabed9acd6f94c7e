import { expect, test } from 'vitest'
import { readBlock } from './read-block'

const _meta = { guid: 'a' }

test('a block is its draft with the stored _meta, without what no canvas could show', () => {
  const in_pins = [{ in_id: 'limit', value: null }, { in_id: 'left over from a drag', dragging: true }, 'nonsense']
  const draft = { _meta: { guid: 'older' }, type: 'value_default', position: [1, NaN], in_pins }
  expect(readBlock({ _meta, type: 'value_default', label: 'saved', unsaved: draft })).toEqual({
    ...{ _meta, type: 'value_default', in_pins: [{ in_id: 'limit', value: null }], out_pins: [] },
  })
})

test.each([null, {}, { _meta }, { _meta, type: '' }, { type: 'value_default' }])('%o is no block', (row) => {
  expect(readBlock(row)).toBeNull()
})
