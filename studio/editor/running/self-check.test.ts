import { expect, test } from 'vitest'
import { block, wire } from '../ground/test-blocks'
import { checkReturns } from './self-check'

test('a return block is compared with what the descriptions of its pins say', () => {
  const pins = [
    ['text', 'value', 'abc', 'abc'],
    ['none', 'object', 'null', null],
    ['yes', 'condition', 'true', true],
    ['count', 'number', '12', 12],
    ['list', 'array', '[1, 2]', [1, 2]],
    ['broken', 'object', '{', null],
  ] as const
  const returns = block('r', {
    type: 'function_return',
    in_pins: [wire('start', 'flow', 'flow', 'flow'), ...pins.map(([id, type]) => wire('s', id, id, type))],
    custom_pins: pins.map(([id, type, description]) => ({ id, type, description })),
  })
  const values: Record<string, unknown> = Object.fromEntries(pins.map(([id, , , value]) => [`s_pin_out_${id}`, value]))
  const check = () => checkReturns([returns, block('x', { type: 'function_return' })], new Set(['r']), values).get('r')!
  expect(check()).toEqual({ pins: new Set(['text', 'none', 'yes', 'count', 'list']), isAll: false })
  values.s_pin_out_broken = '[unreadable]'
  expect(check().isAll).toBe(true)
})
