import { expect, test } from 'vitest'
import type { ActionRecord, PinEntry } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { joinEdits, replacedValues } from './join-edits'

const [b, c, d] = ['b', 'c', 'd'].map((guid) => wire(guid, 'o', guid)) as [PinEntry, PinEntry, PinEntry]
const x = (value: unknown) => ({ in_id: 'x', value })

const own = (...ids: string[]) => ({ custom_pins: ids.map((id) => ({ id, type: 'value' })) })
const calls = (guid: string, pin: string) => ({ function: { _meta: { guid } }, ...own(pin) })

const looks = (...values: string[]) => ({
  attributes: values.map((value) => ({ element: 'main', key: 'class', value })),
})
const shows = (pin: object) => ({ content_pins: [{ content: 'column', ...pin }] })

const said = (...texts: string[]) => ({
  comment_messages: texts.map((text) => ({ username: 'ines', text, timestamp: 7 })),
})

const cases: [name: string, fields: [base: object, here: object, theirs: object], joined: Partial<ActionRecord>][] = [
  ['fields of both', [{}, { value: 1 }, { label: 'l' }], { value: 1, label: 'l' }],
  ['the field from here', [{ value: 0 }, { value: 1 }, { value: 2 }], { value: 1 }],
  ['an emptied field', [{ value: 0 }, {}, { value: 0, label: 'l' }], { value: undefined, label: 'l' }],
  ['wires of both', [{ out_pins: [b] }, { out_pins: [b, c] }, { out_pins: [b, d] }], { out_pins: [b, d, c] }],
  ['the same wire once', [{}, { out_pins: [b] }, { out_pins: [b] }], { out_pins: [b] }],
  [
    'one wire from where a flow goes on',
    [{}, { out_pins: [wire('b', 'o', 'i', 'flow')] }, { out_pins: [wire('c', 'o', 'i', 'flow'), wire('d', 'p', 'i')] }],
    { out_pins: [wire('d', 'p', 'i'), wire('b', 'o', 'i', 'flow')] },
  ],
  ['no wire that either cut', [{ out_pins: [b, c, d] }, { out_pins: [c, d] }, { out_pins: [b, c] }], { out_pins: [c] }],
  ['its pins in the new order', [own('a', 'b'), own('b', 'a'), own('a', 'c', 'b')], own('b', 'a', 'c')],
  ['the pins that either gave it', [own('a', 'b'), own('b', 'c'), own('a', 'b', 'd')], own('b', 'd', 'c')],
  ['the pins of the function that is called', [{}, calls('f', 'a'), calls('g', 'b')], calls('f', 'a')],
  ['each of two classes', [looks('a', 'b'), looks('a', 'c'), looks('d', 'b')], looks('d', 'c')],
  [
    'the copies and the further pins',
    [shows({}), shows({ duplicate_count: 1 }), shows({ extended_pins: 2 })],
    shows({ duplicate_count: 1, extended_pins: 2 }),
  ],
  [
    'a pin that only one of them took away',
    [{ extended_pins: 1 }, { extended_pins: 1, in_pins: [wire('b', 'o', 'i_extended_0000')] }, { extended_pins: 0 }],
    { extended_pins: 1 },
  ],
  ['what both wrote', [said('a', 'b'), said('b', 'mine'), said('a', 'b', 'theirs')], said('b', 'theirs', 'mine')],
  ['one entry for a pin', [{ in_pins: [x(0)] }, { in_pins: [x(1)] }, { in_pins: [x(2), b] }], { in_pins: [b, x(1)] }],
]
test.each(cases)('two edits of one block leave %s', (_, fields, joined) => {
  const [base, here, theirs] = fields.map((own) => block('a', own)) as [ActionRecord, ActionRecord, ActionRecord]
  expect(joinEdits(base, here, theirs)).toMatchObject(joined)
})

const custom_pins = [{ id: 'result', type: 'value' }]
const wired = { custom_pins, out_pins: [b] }
const removed = { is_removed: true, out_pins: [] }

test.each<[string, here: object, theirs: object, isKept: boolean]>([
  ['removed there while it is edited here', { ...wired, value: 1 }, removed, true],
  ['removed here while it is edited there', removed, { ...wired, value: 1 }, true],
  ['removed here while an earlier edit is saved', removed, wired, false],
  ['removed here while its neighbour is removed', removed, { custom_pins, out_pins: [] }, false],
  ['removed there while its neighbour is removed', { custom_pins, out_pins: [] }, removed, false],
])('a block that is %s', (_, here, theirs, isKept) => {
  const joined = joinEdits(block('a', wired), block('a', here), block('a', theirs))
  expect([joined.is_removed !== true, joined.out_pins]).toEqual([isKept, []])
  if (isKept) expect(joined).toMatchObject({ value: 1, custom_pins })
})

const told = (id?: string, info?: string) => ({ custom_pins: id ? [{ id, type: 'value', info }] : [] })
const path = (language: string, url: string) => ({ language, url })

test.each<[string, fields: [base: object, now: object, theirs: object], unknown[]]>([
  ['what stood there before is put in its place', [{ value: 1 }, { value: 1 }, { value: 2 }], [2]],
  ['it stays', [{ value: 1 }, { value: 2, label: 'l' }, { value: 2 }], []],
  [
    'each wrote the path of another language',
    [{}, { l10n: [path('de', 'zwei'), path('en', 'two')] }, { l10n: [path('de', 'zwei')] }],
    [],
  ],
  ['each wrote a comment', [said('a'), said('a', 'theirs', 'mine'), said('a', 'theirs')], []],
  ['both wrote the same path', [{}, { l10n: [path('de', 'eins')] }, { l10n: [path('de', 'zwei')] }], ['zwei']],
  ['both wrote about one pin', [told('a'), told('a', 'mine'), told('a', 'theirs')], ['theirs']],
  ['the pin is gone', [told('a', 'old'), told(), told('a', 'theirs')], []],
  [
    'an attribute is gone',
    [{ attributes: [{ key: 'k' }] }, {}, { attributes: [{ key: 'k', type: 'value', value: 'theirs' }] }],
    ['theirs'],
  ],
  ['it is a secret', [{}, {}, { oauth_access_token: 'SECRET' }], ['•••']],
])("of a colleague's value is told, when %s", (_, fields, values) => {
  const [base, now, theirs] = fields.map((own) => block('a', own)) as [ActionRecord, ActionRecord, ActionRecord]
  expect(replacedValues(base, now, theirs)).toEqual(values)
})
