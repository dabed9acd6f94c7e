import { expect, test } from 'vitest'
import { block } from '../ground/test-blocks'
import { findPinLiteral, parsePinLiteral, removePinLiteral, setPinLiteral, shortLiteralText } from './literals'

test.each<[string, unknown, unknown]>([
  [' 42 ', 7, 42],
  ['1e3', 7, 1000],
  ['', 7, 'This pin holds a number.'],
  ['Infinity', 7, 'This pin holds a number.'],
  ['-9007199254740992', 7, -9007199254740992],
  ['9007199254740993', 7, 'That many digits would be stored as 9007199254740992.'],
  ['42', 'text', '42'],
  [' x ', 'text', ' x '],
  ['TRUE', false, true],
  ['yes', false, 'This pin holds true or false.'],
  ['{"a":[1]}', null, { a: [1] }],
  ['{', {}, expect.stringMatching(/^This is not valid JSON: ./)],
])('%j typed over %j is %j', (text, current, expected) => {
  const parsed = parsePinLiteral(text, current)
  expect(parsed.ok ? parsed.value : parsed.error).toEqual(expected)
})

test('a constant is told from a wire, and null is one', () => {
  const { in_pins } = block('a', {
    in_pins: [
      { in_id: 'x', action_guid: 'b', out_id: 'o', value: 1 },
      { in_id: 'x', dragging: true },
      { in_id: 'x', value: null },
    ],
  })
  expect(findPinLiteral(in_pins, 'x')).toBe(in_pins[2])
  expect(setPinLiteral(in_pins, 'x', 5)).toEqual([in_pins[0], in_pins[1], { in_id: 'x', value: 5 }])
  expect(removePinLiteral(in_pins, 'x')).toEqual(in_pins.slice(0, 2))
})

test('a long value is cut for its block', () => {
  expect([shortLiteralText('abc'), shortLiteralText('a'.repeat(22)), shortLiteralText('a'.repeat(23))]).toEqual([
    '"abc"',
    `"${'a'.repeat(22)}"`,
    `"${'a'.repeat(20)}...`,
  ])
})
