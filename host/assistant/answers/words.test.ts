/*
 * Pins down what the words of a chart may hold. Numbers that name a moment pass, and the first
 * other number is refused and quoted. The rest is about length: a text becomes one short line, and
 * a cut one still begins as the whole would.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { labelOf, modelText, plain } from './words'

test.each([
  ['Revenue in 2026'],
  ['Orders per day, last 30 days'],
  ['Q3 revenue'],
  ['Sign-ups week 38'],
  ['Orders since 24 Oct'],
  ['Since September 1st'],
  ['Sinds 3 juni'],
  ['Peak at 9:30'],
  ['Orders in 2026-09'],
  // In full width, and shown in plain digits.
  ['２０２６', '2026'],
  ['  Two\n words\u200b ', 'Two words'],
])('%s names no quantity', (text, shown = text) => {
  expect(modelText(text, 'title', 80)).toBe(shown)
})

// Moments are taken out first, so of "1,204 orders in 2026" only 1,204 is left to find. NFKC comes
// before that: it makes ③ a 3 and splits ½ at its slash, but leaves ❸ as it is.
test.each([
  ['Top 5 customers', '5'],
  ['Growth of 3.5%', '3.5'],
  ['1,204 orders in 2026', '1,204'],
  ['٤٢ orders', '٤٢'],
  ['③ orders', '3'],
  ['❸ orders', '❸'],
  ['Half: ½', '1'],
  // The words only begin like months.
  ['24 declined payments', '24'],
  ['Marketing 12', '12'],
])('%s is refused for its number', (text, found) => {
  expect(() => modelText(text, 'title', 80)).toThrow(`\`title\` carries a number ("${found}").`)
})

test('what is left of words is a short line', () => {
  for (const none of ['', ' \u200b\n', 5, null])
    expect(() => modelText(none, 'title', 80)).toThrow('`title` is a short line of text.')
  // Cut first: what nobody sees isn't looked at.
  expect(modelText(`${'a'.repeat(79)} 12345`, 'title', 80)).toBe(`${'a'.repeat(79)}…`)
  expect([null, '', undefined, false, 0.1, { a: 1 }].map((value) => labelOf(value))).toEqual([
    '(none)',
    '(none)',
    '(none)',
    'false',
    '0.1',
    '{"a":1}',
  ])
})

test('a long text is cut as if all of it had been read', () => {
  // Up to 200 units against a first slice of 32 to 96 characters, so both ways through `plain` are
  // taken.
  const text = fc.string({ unit: fc.constantFrom('a', ' ', '\n', '\u200b', '👩‍🚀'), maxLength: 200 })
  fc.assert(
    fc.property(text, fc.integer({ min: 4, max: 12 }), (given, most) => {
      const whole = plain(given, 10_000)
      const line = plain(given, most)
      expect(line.length).toBeLessThanOrEqual(most)
      if (whole.length <= most) expect(line).toBe(whole)
      else expect([line.endsWith('…'), whole.startsWith(line.slice(0, -1))]).toEqual([true, true])
    }),
  )
})
