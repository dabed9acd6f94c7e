import { expect, test } from 'vitest'
import type { ActionRecord, PinDef, WireEntry } from '../../model/records'
import { block, type, wire } from '../../ground/test-blocks'
import { followFunctions, mendFunctions } from './follow-functions'

const pins = (ids: string, pinType = 'value'): PinDef[] =>
  ids
    .split(' ')
    .filter(Boolean)
    .map((id) => ({ id, type: pinType }))
const idsOf = (list: readonly PinDef[] | undefined) => (list ?? []).map(({ id }) => id).join(' ')

const ITEM = { id: 'item', type: '$bp_field_type' }
const TYPES = {
  function_foreach: {
    ...type(['flow', 'array'], ['flow']),
    out_pins: [{ id: 'execute_function', type: 'execute_function', custom_function_required_pins: [ITEM] }],
  },
  function_custom_execute_from_trigger: type(['execute_function'], ['execute_function']),
}

/** Makes blocks with flow wires, written as "from > to". */
function setUp(flows: string, blocks: Record<string, Partial<ActionRecord>>) {
  const records = new Map(Object.entries(blocks).map(([guid, fields]) => [guid, block(guid, fields)]))
  const put = (guid: string, fields: Partial<ActionRecord>) => records.set(guid, { ...records.get(guid)!, ...fields })
  const connect = (flow: string): ActionRecord[] => {
    const [from, to] = flow.split(' > ') as [string, string]
    const ends = [records.get(from)!, records.get(to)!] as const
    return [
      { ...ends[0], out_pins: [...ends[0].out_pins, wire(to, 'flow', 'flow', 'flow')] },
      { ...ends[1], in_pins: [...ends[1].in_pins, wire(from, 'flow', 'flow', 'flow')] },
    ]
  }
  for (const flow of flows.split(', ').filter(Boolean)) for (const end of connect(flow)) put(end._meta.guid, end)

  const scenery = { records, typeOf: (name: string) => TYPES[name as keyof typeof TYPES] }
  /** Makes an edit, and answers which other blocks it changes. */
  function edit(...edited: ActionRecord[]): string {
    const { blocks: changed } = followFunctions(edited, scenery, 'me')
    for (const one of changed) records.set(one._meta.guid, one)
    const others = changed.filter(({ _meta }) => !edited.some((one) => one._meta.guid === _meta.guid))
    return others
      .map(({ _meta }) => _meta.guid)
      .sort()
      .join(' ')
  }
  const get = (guid: string) => records.get(guid)!
  return {
    get,
    edit,
    scenery,
    connect: (flow: string) => edit(...connect(flow)),
    change: (guid: string, fields: Partial<ActionRecord>) => edit({ ...get(guid), ...fields }),
    returned: (guid: string) => idsOf(get(guid).function_return_pins as PinDef[]),
    taken: (guid: string) => idsOf(get(guid).custom_pins),
    given: (guid: string) => idsOf(get(guid).function?.function_return_pins),
  }
}

const trigger = { type: 'trigger_custom_function', event: 'total' }
const calls = (guid: string, fields: Partial<ActionRecord> = {}) => ({
  type: 'function_custom_execute',
  function: { _meta: { guid }, event: 'total' },
  ...fields,
})

/** A flow with a loop in its middle and two ends, and a block that calls it. */
const twoEnds = () =>
  setUp('start > if, if > step, step > if, if > one, if > other', {
    start: trigger,
    if: {},
    step: {},
    call: calls('start'),
    one: { type: 'function_return', custom_pins: pins('b 10') },
    other: { type: 'function_return', custom_pins: pins('b 10') },
  })

test('what one return gives, the function gives on all of its ends and to all of its callers', () => {
  const { change, returned, taken, given, get } = twoEnds()
  expect(change('other', { custom_pins: pins('b 10 a 9') })).toBe('call one start')
  expect([taken('one'), taken('other'), returned('start'), given('call')]).toEqual(Array(4).fill('9 10 b a'))
  expect(get('start').function_return_guids).toEqual(['one', 'other'])

  change('one', { custom_pins: pins('9 10 a') })
  expect([taken('other'), returned('start'), given('call')]).toEqual(Array(3).fill('9 10 a'))
  expect(change('one', { position: [9, 9] })).toBe('')

  change('other', { custom_pins: pins('9 a 10 c b') })
  change('other', { custom_pins: pins('9 10 c b a') })
  expect([taken('one'), taken('other'), returned('start'), given('call')]).toEqual(Array(4).fill('9 10 c b a'))
})

test('a return joins with its pins and leaves without them, wherever the flow is cut', () => {
  const { connect, edit, get, returned, taken, given } = setUp('start > step', {
    start: trigger,
    step: {},
    call: calls('start'),
    end: { type: 'function_return', custom_pins: pins('a') },
  })
  connect('step > end')
  expect([returned('start'), given('call')]).toEqual(['a', 'a'])
  edit({ ...get('start'), out_pins: [] }, { ...get('step'), in_pins: [] })
  expect([returned('start'), given('call'), taken('end')]).toEqual(['', '', 'a'])
  expect(get('start').function_return_guids).toEqual([])
})

test('functions that share a return give the same', () => {
  const { connect, change, returned } = setUp('first > end, second > own', {
    first: trigger,
    second: trigger,
    end: { type: 'function_return', custom_pins: pins('a') },
    own: { type: 'function_return', custom_pins: pins('b') },
  })
  connect('second > end')
  expect([returned('first'), returned('second')]).toEqual(['a b', 'a b'])
  expect(change('end', { custom_pins: pins('a b') })).toBe('')
})

test('a return that draws a component has the pin for it already', () => {
  const { connect, returned, taken } = setUp('start > one', {
    start: trigger,
    one: { type: 'function_return', custom_pins: pins('a') },
    draw: { type: 'uicomponent_foreach_return' },
  })
  connect('start > draw')
  expect([returned('start'), taken('one'), taken('draw')]).toEqual(['a uicomponent', 'a uicomponent', 'a'])
})

test.each([
  ['follow the parameters', 'total', 'second first order'],
  ['stay while the function has no name', '', 'old'],
])('the pins of a caller %s', (_, event, expected) => {
  const { change, taken } = setUp('', {
    start: { ...trigger, event, pre_custom_out_pins: pins('first second') },
    call: calls('start', { custom_pins: pins('old') }),
  })
  change('start', { custom_out_pins: pins('order') })
  expect(taken('call')).toBe(expected)
})

test('a parameter that is taken away takes the wires of its callers along', () => {
  const { change, get, taken } = setUp('', {
    start: { ...trigger, custom_out_pins: pins('order total') },
    value: { out_pins: [wire('call', 'value', 'order'), wire('call', 'value', 'total')] },
    call: calls('start', {
      custom_pins: pins('order total'),
      in_pins: [wire('value', 'value', 'order'), wire('value', 'value', 'total')],
    }),
  })
  expect(change('start', { custom_out_pins: pins('total') })).toBe('call value')
  const wired = [get('value').out_pins, get('call').in_pins].map((ends) => ends.map(({ in_id }) => in_id).join())
  expect([taken('call'), ...wired]).toEqual(['total', 'total', 'total'])
})

test('so does a returned value that is taken away, on every return of the function', () => {
  const { change, get } = setUp('start > if, if > one, if > other', {
    start: trigger,
    if: {},
    value: { out_pins: [wire('one', 'value', 'rate'), wire('other', 'value', 'rate'), wire('other', 'value', 'name')] },
    one: { type: 'function_return', custom_pins: pins('rate name'), in_pins: [wire('value', 'value', 'rate')] },
    other: {
      type: 'function_return',
      custom_pins: pins('rate name'),
      in_pins: [wire('value', 'value', 'rate'), wire('value', 'value', 'name')],
    },
    call: calls('start', { out_pins: [wire('sink', 'rate', 'value'), wire('sink', 'name', 'text')] }),
    sink: { in_pins: [wire('call', 'rate', 'value'), wire('call', 'name', 'text')] },
  })
  change('one', { custom_pins: pins('name') })
  const ids = (guid: string, side: 'in' | 'out') =>
    get(guid)[`${side}_pins`].flatMap((entry) => (entry.type === 'flow' ? [] : entry[`${side}_id`]))
  expect([ids('one', 'in'), ids('other', 'in'), ids('call', 'out')]).toEqual([[], ['name'], ['name']])
  expect([get('value').out_pins.map(({ in_id }) => in_id), ids('sink', 'in')]).toEqual([['name'], ['text']])
})

test('a wire stays where the caller has a pin of that name all the same', () => {
  const { change, get } = setUp('', {
    start: { ...trigger, custom_out_pins: pins('order') },
    value: { out_pins: [wire('call', 'value', 'order')] },
    call: calls('start', { custom_pins: pins('order'), in_pins: [wire('value', 'value', 'order')] }),
  })
  change('start', { custom_out_pins: [], pre_custom_out_pins: pins('order') })
  expect([get('call').in_pins.length, get('value').out_pins.length]).toEqual([1, 1])
})

test('callers show the new name of a renamed function', () => {
  const { change, get } = setUp('', { start: trigger, call: calls('start') })
  expect(change('start', { event: 'sum' })).toBe('call')
  expect(get('call').function?.event).toBe('sum')
})

/** A loop whose block is about to call a function. */
function loop(called: string, loopFields: Partial<ActionRecord> = {}) {
  const world = setUp('', {
    start: trigger,
    plain: calls('start'),
    each: { type: 'function_foreach', ...loopFields },
    run: calls(called, { type: 'function_custom_execute_from_trigger' }),
  })
  const calling = (guid: string): WireEntry => wire(guid, 'execute_function', 'execute_function', 'execute_function')
  const { each, run } = { each: world.get('each'), run: world.get('run') }
  const wired = [
    { ...each, out_pins: [calling('run')] },
    { ...run, in_pins: [calling('each')] },
  ]
  return { ...world, wired }
}

test('a function offers what the loop that calls it hands over; only others have to bring it', () => {
  const { edit, change, get, taken, wired } = loop('start')
  expect(edit(...wired)).toBe('plain start')
  expect(get('start').pre_custom_out_pins).toEqual([{ id: 'item', type: 'value' }])
  expect([taken('plain'), taken('run')]).toEqual(['item', ''])
  change('each', { bp_field_type: 'number' })
  expect(get('start').pre_custom_out_pins).toEqual([{ id: 'item', type: 'number' }])
})

test('so does a function of another blueprint, which is not on this canvas', () => {
  const { scenery, wired } = loop('far', { bp_field_type: 'date' })
  const { elsewhere, blocks } = followFunctions(wired, scenery, 'me')
  expect([...elsewhere]).toEqual([['far', [{ id: 'item', type: 'date' }]]])
  expect(blocks).toHaveLength(2)
})

test.each([
  ['one value that fits', 'sum', ['sum'], false],
  ['two, so the operator decides', 'sum rest', [], false],
  ['none yet', '', [], true],
])('a block waits for its function to return what it was added for: %s', (_, results, wires, isWaiting) => {
  const { change, get } = setUp('', {
    sink: {},
    run: { type: 'function_custom_execute_from_trigger', tmp_pin_out: { action: 'sink', pin: pins('in')[0] } },
  })
  change('run', { function: { _meta: { guid: 'far' }, event: 'total', function_return_pins: pins(results) } })
  expect(get('run').out_pins.map(({ out_id }) => out_id)).toEqual(wires)
  expect(get('sink').in_pins.map(({ out_id }) => out_id)).toEqual(wires)
  expect('tmp_pin_out' in get('run')).toBe(isWaiting)
})

test('functions are brought into line, also where somebody has removed and saved one meanwhile', () => {
  const { scenery } = twoEnds()
  const mend = (...guids: string[]) => mendFunctions(new Map(guids.map((guid) => [guid, []])), scenery)
  expect(mend('gone', 'start')).toEqual(mend('start'))
})

test('what a function and its callers lack alike needs no mending', () => {
  const { scenery, change } = twoEnds()
  const mend = () => mendFunctions(new Map([['start', []]]), scenery)
  for (const block of mend()) change(block._meta.guid, block)
  const { function: called } = scenery.records.get('call')!
  change('call', { function: { ...called, is_public: false } })
  expect(mend()).toEqual([])
})
