import { expect, test } from 'vitest'
import { block, type, wire } from '../ground/test-blocks'
import { hasPin, newPin, onBlock, ownPins, pinForWire, withWires, withWords, wordsOf, type NewPin } from './own-pins'
import type { ActionRecord, PinDef, PinEnd, Side } from './records'

const pins = (...ids: string[]): PinDef[] => ids.map((id) => ({ id, type: 'value', state: id }))
const definition = type(['formula'], ['flow'], { add_custom_in_pins: true })

test.each<[typed: Partial<NewPin>, id: string, label: string]>([
  [{ id: ' My \t Pin ' }, 'my_pin', 'my \t pin'],
  [{ id: 'sum', label: 'Total SUM' }, 'sum', 'total sum'],
  [{}, '1700000000', ''],
])('a new pin of %o is %s', (typed, id, state) => {
  const pin = newPin({ id: '', label: '', type: 'number', ...typed }, 1_700_000_000)
  expect(pin).toEqual({
    id,
    state,
    type: 'number',
    description: null,
    required: true,
    optional: false,
    add_to_function: true,
  })
})

test.each<[id: string, side: Side, isThere: boolean]>([
  ['value', 'in', true],
  ['formula', 'in', true],
  ['item', 'out', true],
  ['item', 'in', false],
])('the block has a pin "%s" on its %s side: %s', (id, side, isThere) => {
  const own = block('a', { custom_pins: pins('Value'), pre_custom_out_pins: pins('item') })
  expect(hasPin(own, definition, side, id)).toBe(isThere)
})

/** The wires of a pin after a change, as both of their blocks have them. */
function wired(changed: readonly ActionRecord[], id: string) {
  const own = changed.find(({ _meta }) => _meta.guid === 'own')!
  const seen = (one: ActionRecord, side: Side) =>
    one[`${side}_pins`].map(({ action_guid, in_id, out_id }) => `${action_guid} ${out_id}>${in_id}`)
  return {
    own: [...seen(own, 'in'), ...seen(own, 'out')].filter((text) => text.includes(id)),
    others: changed.flatMap((one) => (one === own ? [] : [...seen(one, 'in'), ...seen(one, 'out')])),
    left: own.remember_disconnected_pins,
  }
}

const remembered = (action_guid: string, in_id: string, method = 'out') => ({
  action_guid,
  in_id,
  out_id: 'total',
  method,
  type: 'value',
})
const far = (guid: string, method: Side, id: string, fields: Partial<ActionRecord> = {}): PinEnd => ({
  action: block(guid, fields),
  method,
  pin: { id, type: 'value', state: 'Total' },
})

test('a pin made for a wire gets a free name, that wire, and those that the block remembers of it', () => {
  const dragged = far('a', 'in', 'total')
  const full = far('full', 'in', 'x', { in_pins: [wire('z', 'o', 'x')] })
  const others = [dragged, far('b', 'in', 'x'), full]
  const own = block('own', {
    custom_out_pins: pins('sum'),
    remember_disconnected_pins: [
      remembered('b', 'x'),
      remembered('full', 'x'),
      remembered('gone', 'x'),
      remembered('b', 'y', 'in'),
      { ...remembered('b', 'x'), out_id: 'sum' },
    ],
  })
  const context = {
    records: new Map(others.map(({ action }) => [action._meta.guid, action])),
    typeOf: () => undefined,
    username: 'me',
    endAt: ({ guid }: { guid: string }) => others.find(({ action }) => action._meta.guid === guid),
  }
  const pin = newPin(pinForWire(dragged, own, {}))
  const changed = withWires(onBlock(own, 'out', pin), [dragged], {
    ...context,
    endAt: (at) => context.endAt(at) ?? null,
  })
  expect(ownPins(changed[0]!, 'out').map(({ id, state }) => `${id} ${state}`)).toEqual(['sum sum', 'total total'])
  expect(wired(changed, 'total')).toEqual({
    own: ['a total>total', 'b total>x'],
    others: ['own total>total', 'own total>x'],
    left: [remembered('b', 'y', 'in'), { ...remembered('b', 'x'), out_id: 'sum' }],
  })
})

test('a name that is taken is numbered', () => {
  const dragged = far('a', 'out', 'Result')
  const own = block('own', { custom_pins: pins('result', 'result_1') })
  expect(pinForWire(dragged, own, definition)).toEqual({ id: 'result_2', label: 'Total', type: 'value' })
})

test('an edit of a pin leaves what somebody else has changed meanwhile', () => {
  const pin: PinDef = { id: 'a', type: 'value', state: 'Old', description: 'Why', required: true }
  const read = wordsOf(pin)
  const theirs = { ...pin, description: 'Because' }
  expect(withWords(theirs, { ...read, label: '' }, read)).toEqual(theirs)
  expect(withWords(theirs, { ...read, label: 'New', required: false }, read)).toEqual({
    ...theirs,
    state: 'New',
    required: false,
    optional: true,
  })
  expect(withWords(pin, { ...read, description: '' }, read).description).toBe('')
})
