import { expect, test } from 'vitest'
import { cleanContext, cleanSlot } from './register'

const guid = (letter: string): string => `${letter.repeat(64)}a00`
const ticket = `att-${'0'.repeat(16)}`

test.each([
  ['x', {}],
  [{ page: 'x'.repeat(200), path: '/etc' }, { page: 'x'.repeat(120) }],
  [{ blueprintTitle: 'Orders', selection: 'x' }, {}],
  [
    { blueprint: guid('a'), blueprintTitle: 'Orders' },
    { blueprint: guid('a'), blueprintTitle: 'Orders' },
  ],
  [{ selection: [guid('a'), 'x', 7] }, { selection: [guid('a')] }],
  [{ attachments: ['/etc/passwd'] }, {}],
  [{ attachments: ['/etc/passwd', ...Array(9).fill(ticket)] }, { attachments: Array(8).fill(ticket) }],
])('of %j a model is told %j', (given, kept) => {
  expect(cleanContext(given)).toEqual(kept)
})

const place = { x: 0, bottom: 20_000, width: 300 }
test.each([
  [null, null],
  [place, place],
  [
    { ...place, room: 0, covered: 1, html: 'x' },
    { ...place, room: 0 },
  ],
  [
    { ...place, covered: true, mayNotPublish: true },
    { ...place, covered: true, mayNotPublish: true },
  ],
  [{ ...place, x: -1 }, undefined],
  [{ ...place, width: Infinity }, undefined],
  [{ ...place, room: '9' }, undefined],
  [[], undefined],
])('the place %j for a card is %j', (given, cleaned) => {
  expect(cleanSlot(given)).toEqual(cleaned)
})
