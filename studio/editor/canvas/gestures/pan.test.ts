import { expect, test, vi } from 'vitest'
import type { Moment, Press, Release } from '../pointer'
import { createSelection } from '../../ground/selection'
import { createPan } from './pan'

test.each([
  ['a click on a block selects it', 1, false, 'pointerup', ['a'], 0],
  ['a drag from a block pans', 40, false, 'pointerup', [], -40],
  ['a second finger takes the click back', 0, false, 'pointercancel', [], 0],
  ['where nothing can be changed a click is none', 0, true, 'pointerup', [], 0],
])('for whoever may not move blocks %s', (_, distance, readOnly, type, selected, panned) => {
  const selection = createSelection()
  const panViewX = vi.fn((_dx?: number, _dy?: number) => {})
  const camera = { view: { x: 0, y: 0, zoom: 1 }, panViewX }
  const at = (x: number) => ({ event: { button: 0, type }, place: { x, y: 0 } }) as Moment
  const hold = createPan({ camera, selection, isReadOnly: { value: readOnly } })({ ...at(0), head: 'a' } as Press)!
  if (distance > 1) hold.move(at(distance))
  hold.release({ ...at(distance), pin: null } as Release)
  expect([[...selection.activeActions], panViewX.mock.calls[0]?.[0] ?? 0]).toEqual([selected, panned])
})
