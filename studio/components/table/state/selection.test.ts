import { expect, test } from 'vitest'
import { createSelection } from './selection'

test('a row is selected when its own guid is, whatever else is', () => {
  let shown = ['a', 'b', 'c']
  const selection = createSelection({ shown: () => shown })
  selection.selectResult('b')
  selection.selectAllResults()
  expect([selection.selected_guids, selection.allSelected()]).toEqual([['b', 'a', 'c'], true])

  shown = ['x', 'y', 'z']
  const other = createSelection({ shown: () => shown })
  for (const guid of ['a', 'b', 'c']) other.selectResult(guid)
  expect([other.isSelected('x'), other.allSelected(), other.hiddenCount()]).toEqual([false, false, 3])
  other.selectAllResults()
  other.selectAllResults()
  expect(other.selected_guids).toEqual([])
})
