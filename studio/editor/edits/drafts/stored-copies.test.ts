import { expect, test } from 'vitest'
import { block } from '../../ground/test-blocks'
import { createStoredCopies } from './stored-copies'
import { UNHEARD } from './told-edits'

test.each([
  ['carried along counts', { note: 'first' }, 'first'],
  ['had set does not', { note: 'before' }, 'second'],
])('a newer return to the value that a given-up write from here %s', (_, base, then) => {
  const stored = createStoredCopies({ begin() {}, isNewer: () => true, note() {} })
  const sent = block('a', { note: 'first', value: 'mine' })
  stored.begin(block('a', base))
  stored.take(block('a', { note: 'second', modified_user: 'ines' }), 'theirs')
  const { complete } = stored.take(sent, UNHEARD, [{ base: block('a', base), copy: sent, since: 0 }])
  expect(complete.note).toBe(then)
})
