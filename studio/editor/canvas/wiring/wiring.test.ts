// @vitest-environment happy-dom
import { questions } from '#core/dialogs/question'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { block, type, wire } from '../../ground/test-blocks'
import { setUpWiring } from './test-wiring'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const types = { value_default: type(['value'], ['value']) }
const [from, to] = [block('a'), block('b', { position: [0, 1000] })]
// Pins of such a block lie 90 below its corner: an in-pin 30 from its left, an out-pin 30 from its right.
const OUT: [number, number] = [178, 90]
const IN = { x: 1030, y: 90 }
const setUp = (blocks = [from, to]) => {
  const room = setUpWiring(types, blocks)
  const missed = vi.fn()
  room.wiring.onMissed(missed)
  const wires = () => [...room.blocks.records.values()].map(({ in_pins, out_pins }) => [...in_pins, ...out_pins])
  return { ...room, missed, wires }
}
const joined = [[wire('b', 'value', 'value')], [wire('a', 'value', 'value')]]

test('a wire let go on a pin stands on both blocks, as one step', () => {
  const { press, markOf, wires, steps } = setUp()
  press(['a', 'out', 'value'], OUT)(IN.x, IN.y, markOf('b', 'in', 'value'))
  expect(wires()).toEqual(joined)
  expect(steps).toEqual(['Connected actions'])
})

test.each([
  ['39 px beside a free pin it snaps to it', IN.x - 39, IN.y + 39, joined, 0],
  ['at 40 px a block is looked for', IN.x - 40, IN.y, [[], []], 1],
  ['beside its beginning it was not meant', OUT[0] + 50, OUT[1] - 50, [[], []], 0],
])('a wire let go elsewhere: %s', (_, x, y, expected, times) => {
  const { press, wires, missed, wiring } = setUp()
  press(['a', 'out', 'value'], OUT)(x, y)
  expect(wires()).toEqual(expected)
  expect(missed).toHaveBeenCalledTimes(times)
  // The wire stays in sight until whoever looks for a block has reset it.
  expect(wiring.dragged.value !== null).toBe(times > 0)
  wiring.resetDragging()
  expect(wiring.dragged.value).toBeNull()
})

test('without a mouse the first pin waits for one that fits', () => {
  const { wiring, wires } = setUp()
  const end = (guid: string, method: 'in' | 'out') => wiring.endAt({ guid, method, id: 'value', type: 'value' })!
  wiring.connectByKey(end('a', 'out'))
  expect([end('a', 'in'), end('b', 'out'), end('b', 'in')].map(wiring.canConnect)).toEqual([false, false, true])
  wiring.clearHighlight()
  wiring.connectByKey(end('b', 'in'))
  expect(wires()).toEqual([[], []])
  wiring.connectByKey(end('a', 'out'))
  expect([wires(), wiring.isConnecting()]).toEqual([joined, false])
})

test('the wire goes onto the block as it is now, not as it was at the press', () => {
  const { press, markOf, blocks, record } = setUp()
  const release = press(['a', 'out', 'value'], OUT)
  blocks.put([{ ...from, label: 'from a colleague' }])
  release(IN.x, IN.y, markOf('b', 'in', 'value'))
  expect(record('a')).toMatchObject({ label: 'from a colleague', out_pins: joined[0] })
})

test('a press held for half a second is a drag, a shorter one a click', () => {
  const { press, wiring } = setUp()
  const release = press(['a', 'out', 'value'], OUT)
  vi.advanceTimersByTime(499)
  expect(wiring.dragged.value).toBeNull()
  vi.advanceTimersByTime(1)
  expect(wiring.dragged.value?.pin.id).toBe('value')
  release()
  expect(wiring.dragged.value).toBeNull()
})

test('a wire that is given up leaves no explanation of its pin behind', () => {
  const { press, hub, wires, wiring } = setUp()
  press(['a', 'out', 'value'], OUT)(IN.x, IN.y, null, 'pointercancel')
  expect([wires(), wiring.dragged.value]).toEqual([[[], []], null])
  expect(hub.emit.mock.lastCall).toEqual(['bp-action-tooltip:close'])
})

test('a pin tapped twice is joined with the next one that is clicked, until the right button ends it', () => {
  const { press, markOf, wires } = setUp()
  const click = (guid: string, side: 'in' | 'out', button = 0) =>
    press([guid, side, 'value'], OUT, button)(...OUT, markOf(guid, side, 'value'))
  const twice = () => [click('a', 'out'), click('a', 'out')]
  twice()
  window.dispatchEvent(new PointerEvent('pointerdown', { button: 2 }))
  click('b', 'in')
  expect(wires()).toEqual([[], []])
  twice()
  click('b', 'in')
  expect(wires()).toEqual(joined)
})

test('a right click takes off the wire of a pin, then the constant; of many wires only after a question', async () => {
  const others = ['c', 'd', 'e'].map((guid) => block(guid, { in_pins: [wire('a', 'value', 'value')] }))
  const source = block('a', { out_pins: others.map(({ _meta }) => wire(_meta.guid, 'value', 'value')) })
  const constant = block('b', { in_pins: [{ in_id: 'value', value: 1 }] })
  const { press, markOf, record, wires } = setUp([source, constant, ...others])
  const clear = (guid: string, side: 'in' | 'out') =>
    press([guid, side, 'value'], OUT, 2)(...OUT, markOf(guid, side, 'value'))

  clear('b', 'in')
  expect(record('b').in_pins).toEqual([])
  clear('a', 'out')
  expect(questions.value[0]).toMatchObject({ text: 'Are you sure you want to disconnect 3 lines?' })
  expect(record('a').out_pins).toHaveLength(3)
  questions.value[0]!.answer(true)
  await vi.runAllTimersAsync()
  expect(wires().flat()).toEqual([])
})

test('of a wire and a constant on the same pin nothing is left', () => {
  const held = { in_pins: [wire('a', 'value', 'value'), { in_id: 'value', value: 1 }, { in_id: 'limit', value: 5 }] }
  const { press, markOf, wires } = setUp([block('a', { out_pins: [wire('b', 'value', 'value')] }), block('b', held)])
  press(['b', 'in', 'value'], OUT, 2)(...OUT, markOf('b', 'in', 'value'))
  expect(wires()).toEqual([[], [{ in_id: 'limit', value: 5 }]])
})

const flowAndValue = { value_default: type(['value', 'flow'], ['value', 'flow']) }
test.each<[string, string, number, ['in' | 'out', string], string | null]>([
  ['with a value', 'b', 0, ['in', 'value'], 'This pin carries a value'],
  ['of another type', 'b', 33, ['in', 'flow'], 'Only a wire of this type'],
  ['on the same side', 'b', 0, ['out', 'value'], 'from an out-pin to an in-pin'],
  ['of its own block', 'a', 0, ['in', 'value'], 'cannot be connected to itself'],
  ['right beside it, where the hand slipped', 'a', 33, ['out', 'flow'], null],
])('a wire let go on a pin %s says there why it does not hold', (_, guid, below, [side, id], reason) => {
  const held = block('b', { position: [0, 1000], in_pins: [{ in_id: 'value', value: 0 }] })
  const { press, markOf, help } = setUpWiring(flowAndValue, [from, held])
  const x = (guid === 'a' ? 0 : 1000) + (side === 'in' ? 30 : OUT[0])
  press(['a', 'out', 'value'], OUT)(x, OUT[1] + below, markOf(guid, side, id))
  const told = help.mock.calls.filter(([, { at }]) => at).map(([text, { ms, at }]) => [String(text), ms, at.y])
  expect(told).toEqual(reason ? [[expect.stringContaining(reason), 2500, OUT[1] + below]] : [])
})

test('a pin that takes no more wires says so', () => {
  const flow = { value_default: type(['flow'], ['flow']) }
  const blocks = [block('a', { out_pins: [wire('b', 'flow', 'flow')] }), block('b')]
  const { wiring, help } = setUpWiring(flow, blocks)
  const isFree = (guid: string) => wiring.takesMore(wiring.endAt({ guid, method: 'out', id: 'flow', type: 'flow' })!)
  expect([isFree('b'), help.mock.calls.length]).toEqual([true, 0])
  expect([isFree('a'), String(help.mock.lastCall?.[0])]).toEqual([false, expect.stringContaining('Disconnect pin')])
})

test('whoever may not edit pans from a pin as from anywhere', () => {
  const { press, markOf, may, wires, wiring } = setUp()
  may.edit = false
  press(['a', 'out', 'value'], OUT)(IN.x, IN.y, markOf('b', 'in', 'value'))
  expect([wires(), wiring.dragged.value]).toEqual([[[], []], null])
})

test('in a view of the past a click on a pin explains it and picks out its wires, and a drag pans', () => {
  const wired = [block('a', { out_pins: joined[0] }), block('b', { in_pins: joined[1] })]
  const { press, may, hub, isHighlighting } = setUp(wired)
  Object.assign(may, { edit: false, look: true })
  const isExplained = () => hub.emit.mock.calls.some(([event]) => event === 'bp-action-tooltip:open')
  const click = (moved: number) => {
    press(['a', 'out', 'value'], OUT)
    window.dispatchEvent(Object.assign(new PointerEvent('pointerup'), { x: OUT[0] + moved, y: OUT[1] }))
    return [isExplained(), isHighlighting()]
  }
  expect([click(30), click(0)]).toEqual([
    [false, false],
    [true, true],
  ])
})
