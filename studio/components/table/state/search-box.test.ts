import { assert, constantFrom, oneof, property, string } from 'fast-check'
import { beforeEach, expect, test, vi } from 'vitest'
import { tokenizeSearch } from '../../search/tokenize'
import { createSearchBox, type SearchBox } from './search-box'

const status = { name: 'status_code', alias: 'status', label: 'Status' }
const schema = { fields: [status, { name: 'tags' }, { name: 'uri' }] }
const search = vi.fn()
let box: SearchBox

beforeEach(() => {
  search.mockReset()
  box = createSearchBox({ schema: () => schema, search })
})

test.each([
  ['status:>=400 slow', ['status:>=400'], 'slow'],
  ['status: slow', [], 'status: slow'],
  ['tags:+ tags:-', ['tags:+', 'tags:-'], ''],
  ['uri:/a uri:/a', ['uri:/a'], ''],
  ['unknown:x', [], 'unknown:x'],
  // A quote left open would take in whatever is typed next.
  ['uri:"/a b', ['uri:"/a b"'], ''],
])('%s becomes the chips %j and leaves %j', (typed, chips, left) => {
  box.search_value = typed
  box.commit()
  expect([box.search_tokens, box.search_value]).toEqual([chips, left])
})

test('a chip says its filter in words', () => {
  box.search_value = 'status:>=400'
  box.commit()
  expect(box.chips()).toEqual([{ type: 'field', label: 'Status', text: '≥ 400' }])
})

test('a clicked value comes back as exactly that value, and whatever is typed behind it stays apart', () => {
  assert(
    property(oneof(string(), string({ unit: constantFrom(...`"'\\, :=!~<>+-a`) })), (value) => {
      const own = createSearchBox({ schema: () => schema, search })
      own.addSearchToken('uri', value)
      own.search_value = 'word'
      const tokens = tokenizeSearch(own.text(), schema).map((token) => [token.field, token.op, token.value])
      expect(tokens).toEqual([...(value ? [['uri', '', value]] : []), [undefined, undefined, 'word']])
    }),
  )
})

test('a filter is added once, also the number 0, but never an empty one', () => {
  for (const value of [0, 0, '', null, undefined]) box.addSearchToken('status', value)
  expect(box.search_tokens).toEqual(['status:0'])
  expect(search).toHaveBeenCalledTimes(1)
})

test('a tag is chosen and given up by the same click', () => {
  const tag = { name: 'Orders', _meta: { guid: 't1' } }
  box.selectblueprintTag({ name: 'without a guid' })
  box.selectblueprintTag(tag)
  expect(box.checkboxTags).toEqual([tag])
  box.selectblueprintTag({ ...tag })
  expect(box.checkboxTags).toEqual([])
  expect(search).toHaveBeenCalledTimes(2)
})
