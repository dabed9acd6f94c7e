import { expect, test } from 'vitest'
import type { ActionRecord, PinEntry } from '../model/records'
import { block, wire } from '../test-blocks'
import { joinEdits } from './join-edits'

const [b, c, d] = ['b', 'c', 'd'].map((guid) => wire(guid, 'o', guid)) as [PinEntry, PinEntry, PinEntry]
const x = (value: unknown) => ({ in_id: 'x', value })

const cases: [name: string, fields: [base: object, here: object, theirs: object], joined: Partial<ActionRecord>][] = [
  ['fields of both', [{}, { value: 1 }, { label: 'l' }], { value: 1, label: 'l' }],
  ['the field from here', [{ value: 0 }, { value: 1 }, { value: 2 }], { value: 1 }],
  ['an emptied field', [{ value: 0 }, {}, { value: 0, label: 'l' }], { value: undefined, label: 'l' }],
  ['wires of both', [{ out_pins: [b] }, { out_pins: [b, c] }, { out_pins: [b, d] }], { out_pins: [b, d, c] }],
  ['the same wire once', [{}, { out_pins: [b] }, { out_pins: [b] }], { out_pins: [b] }],
  ['no wire that either cut', [{ out_pins: [b, c, d] }, { out_pins: [c, d] }, { out_pins: [b, c] }], { out_pins: [c] }],
  ['one entry for a pin', [{ in_pins: [x(0)] }, { in_pins: [x(1)] }, { in_pins: [x(2), b] }], { in_pins: [b, x(1)] }],
]
test.each(cases)('two edits of one block leave %s', (_, fields, joined) => {
  const [base, here, theirs] = fields.map((own) => block('a', own)) as [ActionRecord, ActionRecord, ActionRecord]
  expect(joinEdits(base, here, theirs)).toMatchObject(joined)
})
