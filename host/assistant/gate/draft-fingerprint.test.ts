import { expect, test } from 'vitest'
import {
  adoptableGuids,
  contentsOf,
  draftFingerprint,
  publishCounts,
  revisionsOf,
  stagedGuids,
} from './draft-fingerprint'
import { publishedBlocks } from './outbound'

const staged = (guid: string, unsaved: unknown) => ({ _meta: { guid, update_hash: `#${guid}` }, unsaved })
test('a draft is known value for value, and never when it was read in part', () => {
  const rows = [{ guid: 'a' }]
  const print = draftFingerprint([staged('a', { x: 1, y: 2 })], rows)
  expect(draftFingerprint([staged('a', { y: 2, x: 1 }), { _meta: { guid: 'b' } }], rows)).toEqual(print)
  expect(draftFingerprint([staged('a', { x: 1, y: 3 })], rows)).not.toEqual(print)
  expect(draftFingerprint([staged('b', {})], rows)).toBeNull()
  expect(draftFingerprint([], [])).toEqual([])
  const whole = { _meta: { guid: 'a' }, _effective: { staged: true } }
  expect(stagedGuids([whole, staged('b', null)])).toEqual(['a'])
  expect(revisionsOf([staged('a', 0), whole], ['a'])).toBeNull()
  expect(revisionsOf([staged('a', 0), { _meta: { guid: 'b' } }], ['a'])).toEqual({ a: '#a' })
  expect([revisionsOf([staged('a', 0)], ['a', 'b']), revisionsOf([], [])]).toEqual([null, {}])
})

test('only the own draft is published, or an earlier one of the operator’s own assistant', () => {
  const earlier = [
    { guid: 'b', modified_user: 'ann - AI', is_created: true, is_removed: true },
    { guid: 'a', modified_user: 'ann - AI' },
    { guid: 'c', modified_user: 'joann - AI' },
    { guid: 'd', modified_user: 'ann' },
  ]
  expect(adoptableGuids(earlier, 'ann - AI')).toEqual(['a', 'b'])
  expect(publishCounts(earlier, 'ann - AI')).toEqual({
    readable: true,
    created: 1,
    removed: 1,
    updated: 1,
    byOthers: 2,
    earlier: true,
  })
  const mixed = [...earlier, { guid: 'e', mine: true }]
  expect(adoptableGuids(mixed, 'ann - AI')).toBeNull()
  // Of the others one was made and removed again.
  expect(publishCounts(mixed, 'ann - AI')).toMatchObject({ updated: 1, byOthers: 3, earlier: false })
  expect(adoptableGuids(earlier, null)).toBeNull()
})

test('what runs for real is the same while others only stage something', () => {
  const mail = { _meta: { guid: 'a', update_hash: '1' }, type: 'function_email', to: 'Ann' }
  const staged = { ...mail, _meta: { guid: 'a', update_hash: '2' }, unsaved: { ...mail, to: 'Bo' } }
  const contents = (block: object) => contentsOf(publishedBlocks([block]))
  expect(contents(staged)).toEqual(contents(mail))
  expect(contents({ ...mail, to: 'Bo' })).not.toEqual(contents(mail))
})
