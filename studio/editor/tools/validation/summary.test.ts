import { expect, test } from 'vitest'
import { makeFinding } from '../../model/findings'
import { emptyValidationState, setMark } from '../../edits/drafts/validation-state'
import { validationCounts, validationRows, validationSubtitle, validationSummary } from './summary'

const found = (...grades: ('error' | 'choice')[]) => grades.map((grade) => makeFinding({ grade, source: 'shape' }))

test.each([
  ['is refused', { code: 'unknown_field' }, 'would refuse'],
  ['is saved before its storage is chosen', { code: 'missing_selector' }, 'saves these blocks as they are'],
  ['is saved with an odd wire', { grade: 'choice' as const }, 'saves these blocks as they are'],
])('says of a block that %s what becomes of it', (_, finding, words) => {
  const state = emptyValidationState()
  setMark(state, 'a', 'amber', [makeFinding({ grade: 'error', source: 'shape', ...finding })])
  expect(validationSubtitle(state, validationCounts(state))).toContain(words)
  // Beside others, only the old block is said to be refused.
  setMark(state, 'old', 'amber', found('error'))
  expect(validationSubtitle(state, validationCounts(state))).toContain('would refuse the old blocks')
})

test('says the worst in one line, and lists the worst first', () => {
  const state = emptyValidationState()
  const summary = () => validationSummary(validationCounts(state))
  const said = [summary()]
  state.dropped.push({ guid: 'd', name: 'Gone', by: 'ines' })
  said.push(summary())
  setMark(state, 'c', 'amber', found('choice'))
  said.push(summary())
  setMark(state, 'n', 'amber', [makeFinding({ grade: 'error', source: 'shape', code: 'missing_selector' })])
  said.push(summary())
  setMark(state, 'o', 'amber', found('choice', 'error'))
  setMark(state, 'p', 'amber', found('error'))
  said.push(summary())
  setMark(state, 'h', 'red', found('error'))
  state.held.add('h')
  said.push(summary())
  state.unreadable = true
  said.push(summary())
  expect(said).toEqual([
    '',
    '1 change was dropped',
    '1 wire needs a look',
    '1 block is incomplete',
    '2 old blocks need updating',
    '1 block could not be saved',
    'Changes could not be saved',
  ])
  expect(validationRows(state).map(({ kind, guid }) => `${kind} ${guid}`)).toEqual([
    'held h',
    'choice c',
    'incomplete n',
    'old o',
    'old p',
    'dropped d',
  ])
})
