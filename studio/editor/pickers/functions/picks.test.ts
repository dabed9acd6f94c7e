import { expect, test } from 'vitest'
import { block } from '../../ground/test-blocks'
import { rowForEnter, type EnterTakes, type Pick } from '../choice/pick'
import { functionPicks } from './function-picks'
import { modalPicks } from './modal-picks'
import { outletPicks, outletsOf } from './outlet-picks'

/** The keys of all rows, with "> " before the one that Enter takes. */
function shown(picks: readonly Pick[], takes: EnterTakes = 'offer'): string[] {
  const at = rowForEnter(picks, takes)
  return picks.map(({ key }, index) => (index === at ? `> ${key}` : key))
}
const steps = { choose() {}, create() {}, showAll() {} }

test('Enter makes a function, also where one has the name', () => {
  const found = [block('sum', { event: 'sum' })]
  expect(shown(functionPicks(found, 'sum', { colors: {}, companions: [] }, steps))).toEqual(['> new', 'sum'])
})

test('Enter makes a modal only where none has the name', () => {
  const found = [block('a', { event: 'Details' }), block('b', { event: 'details-2' })]
  const picks = (text: string) => modalPicks(found, text, {}, steps)
  expect([shown(picks('detail')), shown(picks('DETAILS'))]).toEqual([
    ['> new', 'a', 'b'],
    ['> a', 'b'],
  ])
})

test('outlets are counted over saved blocks and drafts, the own one first', () => {
  const rows = [
    { type: 'modal', outlet: 'b', unsaved: { outlet: 'b' } },
    { type: 'refresh', outlet: 'c', sub_outlets: ['a', 'b'] },
  ]
  const outlets = outletsOf(rows, (type) => type, 'c')
  const picks = (found: typeof outlets, text: string, showsAll = false) =>
    outletPicks(found, text, { current: 'c', showsAll }, steps)
  expect(picks(outlets, '').map(({ name, text }) => `${name}: ${text}`)).toEqual([
    'c: Used one time by refresh',
    'a: Used one time by refresh',
    'b: Used 3 times by modal, refresh',
  ])
  expect(shown(picks([], 'new'), 'result')).toEqual(['> new', 'all'])
  expect(shown(picks([], 'new', true), 'result')).toEqual(['> new'])
})
