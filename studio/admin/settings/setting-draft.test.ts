import { expect, test } from 'vitest'
import { collectSetting, draftOf, hide, isHidden, newerThan, recordToSend, reveal } from './setting-draft'

const SHOWN = '••••••'
const record = { _meta: { guid: 'a' }, label: 'token', value: SHOWN, description: '', is_secure: true }

test('what the cluster shows in place of a secure value neither stands in the field nor goes back', () => {
  const draft = draftOf(record)
  expect([draft.value, isHidden(draft), collectSetting(draft).value]).toEqual(['', true, null])
  expect(recordToSend(record, { description: 'New' })).not.toHaveProperty('value')
})

test('to look at a secret is no change; to type another one is, until it is hidden again', () => {
  const draft = draftOf(record)
  reveal(draft, 'pa55')
  expect([draft.value, collectSetting(draft).value]).toEqual(['pa55', null])
  draft.value = 'pa56'
  expect(recordToSend(record, collectSetting(draft))).toEqual({ ...record, value: 'pa56' })
  hide(draft)
  expect([draft.value, collectSetting(draft).value, isHidden(draft)]).toEqual(['', null, true])
})

test('a secret that arrives late takes no typed one away', () => {
  const draft = draftOf(record)
  draft.value = 'new'
  reveal(draft, 'pa55')
  expect(draft.value).toBe('new')
})

test('a readable value can be changed, but not emptied unseen', () => {
  const draft = draftOf({ ...record, value: '16:00', is_secure: false })
  expect([draft.value, collectSetting(draft).value]).toEqual(['16:00', null])
  draft.value = ''
  expect([isHidden(draft), collectSetting(draft).value]).toEqual([false, ''])
})

test.each([
  [
    'a value that a colleague has changed is asked about',
    { value: '16:00' },
    { value: '17:00' },
    { value: '18:00' },
    ['17:00'],
  ],
  ['one that this save leaves alone is not', { value: '16:00' }, { value: '17:00' }, { description: 'New' }, []],
  ['nor one that was typed alike', { value: '16:00' }, { value: '17:00' }, { value: '17:00' }, []],
  ['nor a secret that is as it was', { is_secure: true }, { value: SHOWN, is_secure: true }, { value: 'x' }, []],
  [
    'a secret that was replaced is, and not told',
    { value: SHOWN, is_secure: true, _meta: { update_hash: 'a' } },
    { value: SHOWN, is_secure: true, _meta: { update_hash: 'b' } },
    { value: 'x' },
    [undefined],
  ],
])('%s', (_, opened, stored, changed, asked) => {
  expect(newerThan(opened, stored, changed).map(({ value }) => value)).toEqual(asked)
})
