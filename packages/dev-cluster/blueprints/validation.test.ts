import { describe, expect, it } from 'vitest'
import type { BlockFields, BlockType } from './records'
import { danglingWires, duplicates, orphanWires, shapeErrors } from './validation'

const types = new Map<string, Partial<BlockType>>([
  ['log', {}],
  ['old_log', { alias_of: 'log' }],
])
const wire = { action_guid: 'a', type: 'value', out_id: 'value', in_id: 'text' }
const other = { ...wire, action_guid: 'b' }

describe('a block by itself', () => {
  const cases: [string, BlockFields, object[]][] = [
    ['sound', { type: 'log', in_pins: [wire], out_pins: [wire, other] }, []],
    ['without a type', {}, [{ path: 'type', code: 'missing_type' }]],
    ['of an unknown type', { type: 'gone' }, [{ path: 'type', code: 'unknown_type', did_you_mean: undefined }]],
    [
      'of a type by its old name',
      { type: 'old_log' },
      [{ path: 'type', code: 'unknown_type', did_you_mean: 'log', message: expect.stringContaining('alias of') }],
    ],
    [
      'with a wire that names one pin only',
      { type: 'log', in_pins: [wire, { ...other, in_id: undefined }], out_pins: [{ ...wire, out_id: '' }] },
      [
        { path: 'in_pins[1].in_id', code: 'invalid_pin' },
        { path: 'out_pins[0].out_id', code: 'invalid_pin' },
      ],
    ],
    [
      'with two wires into one pin',
      { type: 'log', in_pins: [wire, other] },
      [{ path: 'in_pins[1]', code: 'duplicate_in_pin', conflict: 'in_pins[0]' }],
    ],
    [
      'with one wire twice',
      { type: 'log', in_pins: [wire, wire], out_pins: [other, wire, other] },
      [
        { path: 'in_pins[1]', code: 'duplicate_wire', conflict: 'in_pins[0]' },
        { path: 'out_pins[2]', code: 'duplicate_wire', conflict: 'out_pins[0]' },
      ],
    ],
    [
      'with a blank in the id of a pin of its own',
      { type: 'log', custom_pins: [{ id: 'total' }, { id: 'final price' }] },
      [{ path: 'custom_pins[1].id', code: 'whitespace_id', did_you_mean: 'final_price' }],
    ],
    [
      'with constants and a wire that is being dragged',
      { type: 'log', in_pins: [{ in_id: 'text', value: null }, { in_id: 'text', dragging: true }, wire] },
      [],
    ],
  ]
  it.each(cases)('%s', (_, block, errors) => {
    const found = shapeErrors(block, (type) => types.get(type) as BlockType | undefined)
    expect(found).toEqual(errors.map((error) => expect.objectContaining(error)))
  })
})

describe('blocks together', () => {
  const block = (guid: string, pins: BlockFields = {}) => ({ ...pins, _meta: { guid } })
  const to = (action_guid: string) => ({ ...wire, action_guid })

  it('finds the copies of a block that was sent twice', () => {
    const [first, second, again] = [block('a'), block('b'), block('a')]
    expect([...duplicates([first, second, again])]).toEqual([again])
  })

  it('finds wires to blocks that exist nowhere, on both sides', () => {
    const blocks = [block('a', { out_pins: [to('b'), to('gone')] }), block('b', { in_pins: [to('a'), to('lost')] })]
    expect(danglingWires(blocks, (guid) => 'ab'.includes(guid))).toMatchObject([
      { guid: 'a', index: 0, pin: 'out_pins', target: 'gone', severity: 'error' },
      { guid: 'b', index: 1, pin: 'in_pins', target: 'lost', severity: 'error' },
    ])
  })

  it('finds wires that stand on one of their blocks only', () => {
    const stored = new Map([
      ['a', block('a', { out_pins: [to('b'), to('c')] })],
      ['b', block('b', { in_pins: [to('a'), { ...to('c'), in_id: 'other' }] })],
      ['c', block('c', { in_pins: [{ ...to('a'), in_id: 'else' }] })],
    ])
    expect(orphanWires([stored.get('a')!, stored.get('b')!], (guid) => stored.get(guid))).toMatchObject([
      { guid: 'a', reason: 'orphan_out_pin', target: 'c' },
      { guid: 'b', reason: 'orphan_in_pin', target: 'c' },
    ])
  })
})
