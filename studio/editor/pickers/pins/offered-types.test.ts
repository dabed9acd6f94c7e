import { expect, test } from 'vitest'
import { type } from '../../ground/test-blocks'
import { meantType, offeredTypes } from './offered-types'

const known = [type(['number', 'flow', 'content', 'number2', 'zigbeeconnection'], ['sound'])]

test.each<[own: unknown, version: number, has: string[], hasNot: string[]]>([
  [undefined, 90429, ['content', 'number', 'state'], ['flow', 'sound', 'zigbeeconnection']],
  [undefined, 90430, ['number', 'connection'], ['content']],
])('with %o on a cluster of version %i a pin can be %j, not %j', (own, version, has, hasNot) => {
  const { types, connections } = offeredTypes({ custom_pin_types: own }, known, version)
  expect(types).toEqual(expect.arrayContaining(has))
  expect(types.filter((one) => hasNot.includes(one))).toEqual([])
  expect(types.filter((one) => one === 'number')).toHaveLength(1)
  expect(connections).toEqual(expect.arrayContaining(['httpconnection', 'zigbeeconnection']))
})

test('a type of block may name its own', () => {
  const own = { custom_pin_types: ['value', 'number', 'value'] }
  expect(offeredTypes(own, known, 0)).toEqual({ types: ['number', 'value'], connections: [] })
})

test.each([
  ['Num', 'number'],
  ['value', 'value'],
  ['val', 'value'],
  ['', undefined],
  ['x', undefined],
])('"%s" means %s', (typed, meant) => {
  expect(meantType(typed, ['number', 'value', 'values'])).toBe(meant)
})
