import { expect, test } from 'vitest'
import { block, wire } from '../ground/test-blocks'
import type { PinEnd, PinEntry, Side } from './records'
import { getConnectedCurve, traceWire } from './wire-path'
import { canAttachToPin } from './wire-rules'
import { isPinLiteral, isWire, joinedTo, joinPins, partBlocks } from './wires'

test.each<[string, PinEntry, string]>([
  ['a wire', wire('b', 'out', 'in'), 'wire'],
  ['a constant, null included', { in_id: 'a', value: null }, 'literal'],
  ['neither', { in_id: 'a' }, ''],
  ['a wire being dragged', { in_id: 'a', dragging: true, value: 1 }, ''],
])('an entry is %s', (_, entry, kind) => {
  expect([isWire(entry) && 'wire', isPinLiteral(entry) && 'literal'].filter(Boolean).join()).toBe(kind)
})

const end = (guid: string, method: Side, type = 'value', fields = {}): PinEnd => ({
  action: block(guid, fields),
  pin: { id: 'pin', type },
  method,
})
const literal = { in_id: 'pin', value: 5 }

test('a wire is made and removed on both blocks, and nothing else of them changes', () => {
  const [other, limit] = [wire('c', 'pin', 'x'), { in_id: 'limit', value: 5 }]
  const [a, b] = [end('a', 'out', 'value', { out_pins: [other] }), end('b', 'in', 'value', { in_pins: [limit] })]
  // Some definitions have numbers as pin ids.
  const [source, target] = joinPins(a, { ...b, pin: { type: 'value', id: 3 as unknown as string } })
  expect(source!.out_pins).toEqual([other, wire('b', 'pin', '3')])
  expect(target!.in_pins).toEqual([limit, wire('a', 'pin', '3')])
  expect(partBlocks(source!, target, wire('b', 'pin', '3'), 'out')).toEqual([a.action, b.action])
  expect(partBlocks(target!, source, wire('a', 'pin', '3'), 'in')).toEqual([b.action, a.action])
  expect(partBlocks(target!, undefined, wire('a', 'pin', '3'), 'in')).toEqual([b.action])
})

test.each([
  ['what its source works on', { bp_field_type: 'object' }, {}, 'object'],
  ['texts, when they are typed in', { type: 'array_values_default', bp_field_type: 'object' }, {}, 'value'],
  ['numbers, into a block of numbers', {}, { type: 'array_values_numbers' }, 'number'],
  ['nobody knows what', {}, {}, undefined],
])('an array wire carries %s', (_, source, sink, subtype) => {
  const joined = joinPins(end('a', 'out', 'array', source), end('b', 'in', 'array', sink))
  expect([joined[0]!.out_pins[0]!.type_subtype, joined[1]!.in_pins[0]!.type_subtype]).toEqual([subtype, subtype])
})

test('a storage wire brings the storages, and a wire to a function says how many pins it brings', () => {
  const [, target] = joinPins(end('a', 'out', 'storage', { storages: ['orders'] }), end('b', 'in', 'storage'))
  expect(target!.storages).toEqual(['orders'])
  const pin = { id: 'pin', type: 'execute_function', custom_function_required_pins: [literal, literal] as never }
  const [source] = joinPins(end('a', 'out', pin.type), end('b', 'in', pin.type), { out_pins: [pin] })
  expect(source!.out_pins).toEqual([{ ...wire('b', 'pin', 'pin', pin.type), skip_custom_pins: 2 }])
})

const held = { in_pins: [wire('x', 'o', 'pin')] }

test.each([
  ['an out-pin may meet an in-pin', end('b', 'in'), end('a', 'out'), null],
  ['a pin of the same side may not', end('b', 'out'), end('a', 'out'), 'same side'],
  ['unless the block stops lines', end('b', 'out', 'value', { type: 'value_line_stop' }), end('a', 'out'), null],
  [
    'but such a block takes no second wire either',
    end('b', 'out', 'value', { ...held, type: 'value_line_stop' }),
    end('a', 'out'),
    'filled',
  ],
  [
    'nor does the pin that is dragged to it',
    end('b', 'in', 'value', { type: 'value_line_stop' }),
    end('a', 'in', 'value', held),
    'filled',
  ],
  ['nor one of the same block', end('a', 'in'), end('a', 'out'), 'same block'],
  ['nor one that is wired', end('b', 'in', 'value', held), end('a', 'out'), 'filled'],
  ['in whichever direction it is dragged', end('a', 'out'), end('b', 'in', 'value', held), 'filled'],
  [
    'nor one with a constant',
    end('b', 'in', 'value', { in_pins: [{ in_id: 'pin', value: 0 }] }),
    end('a', 'out'),
    'literal',
  ],
  [
    'a mark of dragging holds nothing',
    end('b', 'in', 'value', { in_pins: [{ in_id: 'pin', dragging: true }] }),
    end('a', 'out'),
    null,
  ],
  [
    'an out-pin takes many wires',
    end('b', 'in'),
    end('a', 'out', 'value', { out_pins: [wire('x', 'pin', 'i')] }),
    null,
  ],
  [
    'but one of the flow',
    end('b', 'in', 'flow'),
    end('a', 'out', 'flow', { out_pins: [wire('x', 'pin', 'i')] }),
    'flow',
  ],
  ['types must agree', end('b', 'in', 'number'), end('a', 'out'), 'type'],
  [
    'a block in my own draft of a removal takes none',
    end('b', 'in', 'value', { is_removed: true, modified_user: 'me' }),
    end('a', 'out'),
    'removed',
  ],
  [
    'one that a colleague removes still does',
    end('b', 'in', 'value', { is_removed: true, modified_user: 'ines' }),
    end('a', 'out'),
    null,
  ],
])('%s', (_, target, dragged, refusal) => {
  expect(canAttachToPin(target, dragged, 'me')).toBe(refusal)
})

test.each([
  ['value', 2],
  ['flow', 1],
])('a block whose out-pin is wired takes the wires of another one as far as a %s pin may', (type, count) => {
  const own = block('a', { out_pins: [wire('x', 'o', 'i', type)] })
  const other = block('b', { in_pins: [wire('a', 'o', 'i', type)] })
  expect(joinedTo(other, own).out_pins).toHaveLength(count)
})

test.each([
  [[100, 100, 400, 200], 'M 100 100 H 105 M 105 100 C 250 100 250 200 395 200 M 395 200 H 400'],
  [[400, 300, 100, 100], 'M 400 300 H 405 M 400 300 C 500 300 500 195 250 195 S 0 100 100 100 M 95 100 H 100'],
  [[400, 100, 100, 400], 'M 400 100 H 405 M 400 100 C 500 100 500 157.5 250 232.5 S 0 400 100 400 M 95 400 H 100'],
  [[400, 100, 350, 150], 'M 400 100 H 405 M 400 100 C 500 100 500 95 375 107.5 S 250 150 350 150 M 345 150 H 350'],
])('the path of a wire from %j', ([x = 0, y = 0, toX = 0, toY = 0], path) => {
  expect(getConnectedCurve({ x, y }, { x: toX, y: toY })).toBe(path)
})

test('a wire is drawn where its path runs', () => {
  const curves: number[][] = []
  const pen = { moveTo() {}, lineTo() {}, bezierCurveTo: (...points: number[]) => void curves.push(points) }
  traceWire(pen, { x: 400, y: 100 }, { x: 100, y: 400 })
  // The second curve's first handle mirrors the handle before it, as "S" says.
  expect(curves).toEqual([
    [500, 100, 500, 157.5, 250, 232.5],
    [0, 307.5, 0, 400, 100, 400],
  ])
})
