import { NoAnswerError } from '#core/cluster/cluster-rest'
import { expect, test, vi } from 'vitest'
import { createRemoval } from './removal'

test('deleting stops at the first refusal, and what is gone by then, or was before, is not asked for again', async () => {
  const gone: string[] = []
  const done = vi.fn()
  const remove = async (guid: string) => {
    if (guid === 'a') throw new Error('DOCUMENT_NOT_FOUND')
    if (guid === 'b') throw new Error('IN_USE')
  }
  const removal = createRemoval({ remove, nameOf: (guid) => `Item ${guid}`, removed: (guid) => gone.push(guid), done })
  removal.askSelection()
  await removal.deleteResult(['a', 'b', 'c'])
  expect(removal.error).toBe('1 of 3 deleted. Item b could not be: IN_USE')
  expect([gone, removal.askingSelection, done.mock.calls.length]).toEqual([['a'], false, 0])

  removal.deleteResultRow({ _meta: { guid: 'b' } })
  await removal.deleteResult(['b'])
  expect([removal.deleteRow, removal.error]).toEqual([{ guid: 'b', error: 'IN_USE' }, ''])
  removal.cancel()
  await removal.deleteResult(['c'])
  expect([gone, removal.deleteRow.guid, done.mock.calls.length]).toEqual([['a', 'c'], '', 1])
})

test('what was asked for without an answer is asked for once more, and may be gone if that has none either', async () => {
  const remove = vi.fn().mockRejectedValue(new NoAnswerError())
  const done = vi.fn()
  const removal = createRemoval({ remove, nameOf: (guid) => `Item ${guid}`, removed: vi.fn(), done })
  remove.mockRejectedValueOnce(new NoAnswerError()).mockRejectedValueOnce(new Error('DOCUMENT_NOT_FOUND'))
  removal.deleteResultRow({ _meta: { guid: 'a' } })
  await removal.deleteResult(['a'])
  expect([removal.deleteRow.guid, done.mock.calls.length]).toEqual(['', 1])

  await removal.deleteResult(['a', 'b'])
  expect(removal.error).toBe('0 of 2 deleted. Item a may not have been: The cluster did not answer.')
})
