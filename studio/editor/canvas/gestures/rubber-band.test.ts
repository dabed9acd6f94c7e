import { expect, test } from 'vitest'
import { createSelection } from '../../ground/selection'
import type { Press } from '../pointer'
import { createRubberBand } from './rubber-band'

test.each([
  ['on empty canvas one selected block goes', null, ['a'], true, []],
  ['on its head it stays', 'a', ['a'], true, ['a']],
  ['several stay, for the menu that is about them', null, ['a', 'b'], true, ['a', 'b']],
  ['where nothing can be changed the menu is not about them', null, ['a', 'b'], false, []],
])('at a right press %s', (_, head, before, mayEdit, after) => {
  const selection = createSelection()
  selection.select(before)
  const { gesture } = createRubberBand({ blocks: new Map() }, { selection, canEdit: () => mayEdit, setHelpText() {} })
  gesture({ event: { button: 2 }, head, place: { x: 0, y: 0 }, point: { x: 0, y: 0 } } as Press)
  expect([...selection.activeActions]).toEqual(after)
})
