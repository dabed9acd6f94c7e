import { expect, test } from 'vitest'
import { createShownValues, type Layer } from './shown-values'
import { splitValueSet } from './value-sets'
import { valueText } from './value-text'

test('a value set is split into what each block shows', () => {
  const blocks = splitValueSet(
    {
      a_pin_out_total: null,
      a_pin_out_f1_pin_out_x: 'kept whole',
      er_executed_a: true,
      er_executed_time_a: 12.5,
      er_executed_b: true,
      values_filled_a_pin_out_total: 'no value',
      foreach_loop: [{ index: '10' }, { index: 9, path: '0.7' }, { index: '1', values: { c_pin_out_d: 1 } }],
    },
    '0',
  )
  expect([...blocks.keys()]).toEqual(['a', 'b', 'loop'])
  expect(blocks.get('a')).toEqual({
    values: new Map([
      ['total', null],
      ['f1_pin_out_x', 'kept whole'],
    ]),
    time: 12.5,
  })
  expect(blocks.get('loop')?.iterations).toEqual([
    { index: '1', path: '0.0', values: { c_pin_out_d: 1 } },
    { index: 9, path: '0.7' },
    { index: '10', path: '0.2' },
  ])
})

test('a top-level iteration without a path is named by its place', () => {
  const [iteration] = splitValueSet({ foreach_loop: [{ index: 0 }] }).get('loop')!.iterations!
  expect(iteration!.path).toBe('0')
})

const layer = (values: Record<string, number>, flow: string[] = [], more: Partial<Layer> = {}): Layer => ({
  blocks: new Map(Object.entries(values).map(([guid, value]) => [guid, { values: new Map([['out', value]]) }])),
  flow: new Set(flow),
  session: 's',
  precompiled: new Set(),
  ...more,
})

test('another iteration takes all that was in the one before, and what it covered comes back', () => {
  const { begin, show, clear, known, lit: wires } = createShownValues()
  const drawn = () => Object.fromEntries([...known].map(([guid, { values: pins }]) => [guid, pins.get('out')]))
  const lit = () => [...wires()].sort()

  const run = layer({ loop: 1, constant: 5 }, ['start_loop'])
  begin([run])
  const first = { ...layer({ inner: 10, constant: 6 }, ['a_inner'], { outer: run }), loop: 'loop' }
  show(first)
  show({ ...layer({ deep: 100 }, ['inner_deep'], { outer: first }), loop: 'inner' })
  expect(drawn()).toEqual({ loop: 1, constant: 6, inner: 10, deep: 100 })
  expect(lit()).toEqual(['a_inner', 'inner_deep', 'start_loop'])

  show({ ...layer({ other: 20 }, ['a_other'], { outer: run }), loop: 'loop' })
  expect(drawn()).toEqual({ loop: 1, constant: 5, other: 20 })
  expect(lit()).toEqual(['a_other', 'start_loop'])

  // The second run doesn't reach these blocks: they keep their values, but not their highlighted wires.
  begin([layer({ loop: 2 }, ['start_loop'])])
  expect(drawn()).toEqual({ loop: 2, constant: 5, other: 20 })
  expect(lit()).toEqual(['start_loop'])
  clear()
  expect(drawn()).toEqual({})
})

test('a loop keeps its iterations when one of them speaks of the loop itself', () => {
  const { begin, show, known } = createShownValues()
  const iterations = [{ path: '0.0' }]
  const run = layer({}, [], { blocks: new Map([['loop', { values: new Map(), iterations }]]) })
  begin([run])
  show({ ...layer({ loop: 7 }, [], { outer: run }), loop: 'loop' })
  expect(known.get('loop')).toMatchObject({ iterations, loopLayer: run, values: new Map([['out', 7]]) })
})

test.each([
  [null, 'value', 'null', 'null'],
  [false, 'condition', 'false', 'false'],
  [{ bp_internal_values: true, bp_value_key: 'k' }, 'array', '[huge array]', 'huge'],
  [{ bp_internal_values: true, bp_value_key: 'k' }, 'object', '{huge object}', 'huge'],
  [{ bp_internal_values: true, bp_value_key: 'k' }, 'value', 'huge value', 'huge'],
  ['two\n  lines', 'value', 'two lines', 'string'],
  [[1, 2], 'array', '[1,2]', 'object'],
])('%j on a pin of type %s reads %s', (value, type, text, kind) => {
  expect(valueText(value, type, 180)).toEqual({ text, kind })
})

test('a value ends before the next block, and loses nothing that fits', () => {
  const texts = [180, 46, 20].map((width) => valueText('1000', 'value', width).text)
  expect(texts).toEqual(['1000', '1000', '…'])
})
