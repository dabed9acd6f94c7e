import { expect, test } from 'vitest'
import { block } from '../../ground/test-blocks'
import { newsOf, type ForeignChange } from './colleague-news'

const by = (modified_user: string, fields = {}) => block('a', { value: 'mine', modified_user, ...fields })
const removed = { is_removed: true }
const takenBack = { ...removed, is_created: true }
const saved = block('a', { value: 'saved' })
/** The operator had set and saved "mine". */
const savedMine: Partial<ForeignChange> = {
  isSystem: true,
  hasOwnWork: false,
  isOwn: ({ newValue }) => newValue === 'mine',
}
const wired = { ...saved, out_pins: [{ action_guid: 'b', type: 'flow', out_id: 'o', in_id: 'i' }] }

test.each<
  [
    string,
    Partial<ForeignChange>,
    ...(Parameters<typeof newsOf> extends [unknown, ...infer Rest] ? Rest : never),
    string | null,
  ]
>([
  ['a colleague goes on with it', {}, by('me'), by('ines'), null],
  ['a colleague removes it', {}, by('me'), by('ines', removed), 'removed by ines'],
  ['a colleague removes it, who had never saved it', {}, by('me'), by('ines', takenBack), 'gone by ines'],
  ['and saves', { isSystem: true }, by('ines', takenBack), null, null],
  ['a colleague removes what is no work of mine', { hasOwnWork: false }, by('tomas'), by('ines', removed), null],
  ['a colleague uses what I removed', {}, by('me', removed), by('ines'), 'stays by ines'],
  [
    'a colleague removes the neighbour of what I removed, and so takes a wire off it',
    { saved: wired },
    by('me', removed),
    block('a', { value: 'saved', modified_user: 'ines' }),
    null,
  ],
  [
    'a colleague removes what I took a wire off',
    { saved: wired },
    block('a', { value: 'saved', modified_user: 'me' }),
    by('ines', removed),
    null,
  ],
  ['a colleague resets a draft with work of mine', { method: 'undo' }, by('ines'), saved, 'reset by ines'],
  ['a colleague resets a new block with work of mine', { method: 'removed' }, by('ines'), null, 'reset by ines'],
  [
    'a draft with work of mine is saved',
    { isSystem: true },
    by('ines'),
    block('a', { value: 'mine' }),
    'saved by undefined',
  ],
  ['my agent saves', { isSystem: true }, by('me - AI'), block('a', { value: 'mine' }), null],
  [
    'my agent builds on my draft',
    { isSystem: true, saved },
    by('me'),
    by('me - AI', { value: 'its' }),
    'overridden by me - AI',
  ],
  ['and on one of before', { isSystem: true }, by('me'), by('me - AI', { value: 'its' }), 'overridden by me - AI'],
  ['my agent leaves my text as it is', { isSystem: true, saved }, by('me'), by('me - AI', { label: 'new' }), null],
  ['my agent gives my draft back', { isSystem: true, saved }, by('me - AI', { value: 'its' }), by('me'), null],
  ['my agent resets its draft', { isSystem: true, method: 'undo' }, by('me - AI'), saved, 'reset by me - AI'],
  ['a removal is saved', { isSystem: true }, by('ines', removed), null, 'gone by ines'],
  [
    'a removal of what I took a wire off is saved',
    { isSystem: true, saved: wired },
    block('a', { value: 'saved', modified_user: 'ines', ...removed }),
    null,
    null,
  ],
  ['my removal is saved', { isSystem: true }, by('me', removed), null, null],
  ['somebody goes back to a snapshot', { isSystem: true }, by('me'), saved, 'restored by undefined'],
  [
    'somebody goes back to a snapshot that is older than what I saved',
    savedMine,
    block('a', { value: 'mine' }),
    saved,
    'restored by undefined',
  ],
  [
    'the same, where a colleague has typed over it since',
    { ...savedMine, saved: block('a', { value: 'mine' }) },
    by('ines', { value: 'hers' }),
    saved,
    'restored by undefined',
  ],
  [
    'a colleague saves what she has typed over it',
    { ...savedMine, saved: block('a', { value: 'mine' }) },
    by('ines', { value: 'hers' }),
    block('a', { value: 'hers' }),
    null,
  ],
  [
    'and than what others saved',
    { isSystem: true, hasOwnWork: false, isOwn: () => false },
    block('a', { value: 'hers' }),
    saved,
    null,
  ],
])('%s', (_, change, shown, next, expected) => {
  const news = newsOf({ method: 'updated', isSystem: false, username: 'me', hasOwnWork: true, ...change }, shown, next)
  expect(news && `${news.kind} by ${news.who}`).toBe(expected)
})
