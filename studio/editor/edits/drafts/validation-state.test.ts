import { expect, test } from 'vitest'
import { block, wire } from '../../ground/test-blocks'
import { makeFinding, type RefusalReading, type ValidationFinding } from '../../model/findings'
import * as validation from './validation-state'

const { emptyValidationState, heldGroupMembers, markHeld, settleWritten, markChecked, dropChange } = validation

const finding = (guid: string, grade: ValidationFinding['grade'] = 'error') =>
  makeFinding({ grade, source: 'shape', guid, code: grade })
const refusal = (guid: string): RefusalReading => ({ kind: 'validation', findings: [finding(guid)] })
const [a, b, c] = [block('a', { out_pins: [wire('b', 'o', 'i')] }), block('b'), block('c')]

function held(...groups: string[][]) {
  const state = emptyValidationState()
  markHeld(state, refusal(groups[0]![0]!), groups.flat(), [a, b, c], groups)
  return state
}
const marks = (state: validation.ValidationState) =>
  Object.fromEntries([...state.marks].map(([guid, { tone, findings }]) => [guid, `${tone} ${findings[0]!.code}`]))

test('a block that is held with a refused one says with which', () => {
  const state = held(['b', 'a'], ['c'])
  expect(marks(state)).toEqual({ b: 'red error', a: 'red HELD_WITH', c: 'red HELD_WITH' })
  expect(state.marks.get('a')!.findings[0]).toMatchObject({ source: 'canvas', target: 'b' })
})

test('groups that meet become one; who leaves has none', () => {
  const state = held(['a', 'b'], ['c', 'd'])
  validation.joinGroup(state, ['b', 'c'])
  expect(heldGroupMembers(state, 'd')).toEqual(['d', 'a', 'b', 'c'])
  const dropped = { guid: 'd', name: 'the name', by: 'ines' }
  dropChange(state, dropped)
  expect([heldGroupMembers(state, 'd'), heldGroupMembers(state, 'a')]).toEqual([['d'], ['a', 'b', 'c']])
  expect(state.dropped).toEqual([dropped])
  validation.dismissDropped(state, 'd')
  expect(state.dropped).toEqual([])
})

test('a refusal that names no block marks none, and ends with the last held block', () => {
  const state = emptyValidationState()
  markHeld(state, { kind: 'unreadable', findings: [] }, ['a', 'b'], [a, b], [['a', 'b']])
  expect([marks(state), state.unreadable]).toEqual([{}, true])
  settleWritten(state, [a], [])
  expect(state.unreadable).toBe(true)
  dropChange(state, { guid: 'b', name: 'b', by: 'ines' })
  expect([state.unreadable, state.held.size]).toEqual([false, 0])
})

test('a write that was taken clears what it settles, and nothing else', () => {
  const state = held(['a', 'b'])
  markChecked(state, ['a', 'c'], [finding('a'), finding('c')])
  // A check leaves refused blocks alone.
  expect(marks(state)).toEqual({ a: 'red error', b: 'red HELD_WITH', c: 'amber error' })
  settleWritten(state, [a, b, c], [finding('a', 'choice'), finding('b', 'stored')])
  expect(marks(state)).toEqual({ a: 'amber choice', b: 'red stored', c: 'amber error' })
  expect([...state.held]).toEqual(['b'])
  settleWritten(state, [a, b, c], [])
  markChecked(state, ['c'], [])
  expect([marks(state), state.held.size]).toEqual([{}, 0])
})
