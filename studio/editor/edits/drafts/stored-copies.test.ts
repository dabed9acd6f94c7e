import { expect, test } from 'vitest'
import { block } from '../../ground/test-blocks'
import { isWorkOn } from '../journal/fields'
import { createStoredCopies } from './stored-copies'
import { UNHEARD } from './told-edits'

test.each([
  ['carried along counts', { note: 'first' }, 'first'],
  ['had set does not', { note: 'before' }, 'second'],
])('a newer return to the value that a given-up write from here %s', (_, base, then) => {
  const stored = createStoredCopies({ begin() {}, isNewer: () => true, isSetIn: () => false, isWorkOn, note() {} })
  const sent = block('a', { note: 'first', value: 'mine' })
  stored.begin(block('a', base))
  stored.take(block('a', { note: 'second', modified_user: 'ines' }), 'theirs')
  const { complete } = stored.take(sent, UNHEARD, [{ base: block('a', base), copy: sent, since: 0 }])
  expect(complete.note).toBe(then)
})

test('a reset is not taken for what somebody wrote on a given-up write from here', () => {
  const stored = createStoredCopies({ begin() {}, isNewer: () => undefined, isSetIn: () => false, isWorkOn, note() {} })
  const [base, saved] = [block('a'), block('a', { value: 'mine' })]
  stored.begin(base)
  stored.take(block('a', { note: 'reset', value: 'mine', modified_user: 'ines' }), 'theirs')
  expect(stored.take(saved, undefined, [{ base, copy: saved, since: 0 }]).complete).toEqual(saved)
})
