import { expect, test } from 'vitest'
import { block, type, wire } from '../ground/test-blocks'
import {
  addInOutPin,
  addPin,
  addSwitchCase,
  clearFunctionSlot,
  parallelFunctionSlots,
  removeCustomPin,
  removeElseifPin,
  removePin,
  removeSwitchPin,
  type PinChange,
} from './pin-changes'
import type { ActionRecord, ActionTypeDefinition } from './records'
import { upgrade } from './upgrades'

const plain = type(['value'], [], { create_more_pins: 'value' })
const elseif = type(['flow', 'condition'], ['flow'], { add_elseif_pins: true })

/** Applies a change to a block that is wired to "other" alone, and answers the changed block. */
function change(applied: PinChange, fields: Partial<ActionRecord>, definition: ActionTypeDefinition) {
  const changed = block('a', fields)
  const back = (entries: ActionRecord['in_pins']) =>
    entries.filter(({ action_guid }) => action_guid).map((entry) => ({ ...entry, action_guid: 'a' }))
  const other = block('other', { in_pins: back(changed.out_pins), out_pins: back(changed.in_pins) })
  const records = new Map([
    ['a', changed],
    ['other', other],
  ])
  const after = new Map([
    ...records,
    ...applied({ block: changed, definition, records }).map((one) => [one._meta.guid, one] as const),
  ])
  const [own, there] = [after.get('a')!, after.get('other')!]
  const ids = [...own.in_pins.map(({ in_id }) => in_id), ...own.out_pins.map(({ out_id }) => out_id)]
  const wired = (one: ActionRecord) =>
    [...one.in_pins, ...one.out_pins].flatMap(({ action_guid, in_id, out_id }) =>
      action_guid ? `${out_id}>${in_id}` : [],
    )
  expect(wired(there).toSorted()).toEqual(wired(own).toSorted())
  return { own, ids }
}

const extended = (...numbers: number[]) =>
  numbers.map((number) => wire('other', `o${number}`, `value_extended_000${number}`))

test.each<[string, PinChange, Partial<ActionRecord>, ActionTypeDefinition, [number?, number?], string[]]>([
  ['a pin more', addPin, {}, plain, [1, undefined], []],
  ['a branch more', addPin, { extended_pins: 1 }, elseif, [2, 2], []],
  ['an expression more', addInOutPin, { extended_pins: 1 }, plain, [2, 1], []],
  [
    'a pin fewer',
    removePin,
    { extended_pins: 3, in_pins: extended(0, 2) },
    plain,
    [2, undefined],
    ['value_extended_0000'],
  ],
  ['none left', removePin, { extended_pins: 0, in_pins: extended(0) }, plain, [0, undefined], []],
  [
    'a branch fewer, with those behind it',
    removeElseifPin({ id: 'condition_extended_0001_condition', type: 'condition' }),
    {
      extended_pins: 3,
      in_pins: [wire('other', 'o', 'condition'), { in_id: 'condition_extended_0002_condition', value: true }],
      out_pins: [wire('other', 'flow_extended_0000', 'i', 'flow'), wire('other', 'flow_extended_0001', 'j', 'flow')],
    },
    elseif,
    [2, 2],
    ['condition', 'flow_extended_0000'],
  ],
])('%s', (_, applied, fields, definition, counts, left) => {
  const { own, ids } = change(applied, fields, definition)
  expect([own.extended_pins, own.out_extended_pins]).toEqual(counts)
  expect(ids).toEqual(left)
})

test('a case goes with its wire', () => {
  const fields = {
    type: 'switch',
    options: ['new', 'paid'],
    out_pins: [wire('other', 'flow_new', 'i'), wire('other', 'flow_paid', 'j')],
  }
  const { own, ids } = change(removeSwitchPin({ id: 'flow_new', type: 'flow', state: 'new' }, 'flow'), fields, plain)
  expect([own.options, ids]).toEqual([['paid'], ['flow_paid']])
})

test("a parameter goes with its wire, and another side's pin of that name stays", () => {
  const pins = [
    { id: 'order', type: 'object' },
    { id: 'note', type: 'value' },
  ]
  const wires = {
    in_pins: [wire('other', 'o', 'order')],
    out_pins: [wire('other', 'order', 'i'), wire('other', 'note', 'j')],
  }
  const { own, ids } = change(
    removeCustomPin(pins[0]!, 'out'),
    { custom_out_pins: pins, custom_pins: pins, ...wires },
    {},
  )
  expect([own.custom_out_pins, own.custom_pins, ids]).toEqual([[pins[1]], pins, ['order', 'note']])
})

test('a block of an old version keeps its wires on pins of other names', () => {
  const fields = {
    type: 'object_first_defined',
    in_pins: [wire('other', 'o', 'object_0'), wire('other', 'o', 'object_1')],
  }
  const { own, ids } = change(upgrade, fields, {})
  expect([own.type, ids]).toEqual(['object_logical_or', ['first', 'second']])
})

const calls = (name: string) => ({ event: name, custom_out_pins: [{ id: 'x', type: 'value' }] })

test('without a function slot its wires are gone, and those of later slots lead to the same functions as before', () => {
  const fields = {
    selected_functions: [calls('one'), null, calls('two'), calls('three')],
    in_pins: [
      wire('other', 'a', 'f1_x'),
      wire('other', 'b', 'f3_x'),
      wire('other', 'c', 'f4_x'),
      { in_id: 'f4_y', value: 5 },
      wire('other', 'd', 'flow'),
    ],
    out_pins: [wire('other', 'result_3', 'i'), wire('other', 'result_2', 'j')],
  }
  const { own, ids } = change(clearFunctionSlot(2), fields, { choose_functions_max: 4 })
  expect(own.selected_functions?.map((slot) => slot?.event)).toEqual(['one', 'three'])
  expect(own.custom_pins?.map(({ id }) => id)).toEqual(['f1_x', 'f2_x'])
  expect(ids).toEqual(['f1_x', 'f2_x', 'f2_y', 'flow', 'result_2'])
})

test.each([
  [[], 1],
  [[{}, {}], 3],
  [[{}, {}, {}], 3],
])('with %j chosen of three there are %i slots', (selected_functions, count) => {
  const slots = parallelFunctionSlots({
    block: block('a', { selected_functions }),
    definition: { choose_functions_max: 3 },
  })
  expect(slots).toHaveLength(count)
})

test.each<[type: string, text: string, added: object | null, fields?: Partial<ActionRecord>]>([
  ['switch', ' Red ', { options: ['red', 'Red'] }, { options: ['red'] }],
  ['switch', 'Red', { options: ['Red'] }, { options: ['Red'] }],
  ['switch', ' ', null],
  ['uicomponent_switch', 'Red', { custom_pins: [{ id: 'switch-Red', state: 'Red', type: 'uicomponent' }] }],
])('%s gets the case "%s": %j', (kind, text, added, fields) => {
  expect(addSwitchCase(block('a', { type: kind, ...fields }), text)).toEqual(added)
})
