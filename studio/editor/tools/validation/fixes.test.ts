import { expect, test } from 'vitest'
import { makeFinding, type ValidationFinding } from '../../model/findings'
import type { ActionRecord, PinEntry } from '../../model/records'
import { block, wire } from '../../ground/test-blocks'
import { fixProposals, restoreProposal } from './fix-proposals'
import { wordsToText } from '../../model/words'

type Found = Partial<ValidationFinding> & { code: string }

function propose(blocks: readonly ActionRecord[], ...found: Found[]) {
  const before = JSON.stringify(blocks)
  const findings = found.map((one) => makeFinding({ grade: 'error', source: 'shape', guid: 'a', ...one }))
  const proposals = fixProposals(findings, {
    block: (guid) => blocks.find(({ _meta }) => _meta.guid === guid),
    typeName: () => null,
  })
  expect(JSON.stringify(blocks)).toBe(before)
  return proposals
}
/** The descriptions in each proposal, by block. */
const said = (proposals: ReturnType<typeof propose>) =>
  proposals.map(({ changes }) =>
    Object.fromEntries(changes.map(({ guid, lines }) => [guid, lines.map(wordsToText).join('; ')])),
  )

const state = { message: '"Not found" is the display state of the pin not_found', didYouMean: 'not_found' }
const toState = wire('b', 'Not found', 'flow', 'flow')
const flow = wire('b', 'o', 'i', 'flow')
const aged = (fields: object) => fields as Partial<ActionRecord>

const repaired: [what: string, a: Partial<ActionRecord>, found: Found, line: string, after: Partial<ActionRecord>][] = [
  [
    'an old setting',
    aged({ display_label: 'x' }),
    { code: 'unknown_field', path: 'display_label', didYouMean: 'label' },
    'Rename the old setting display_label to label',
    { label: 'x' },
  ],
  [
    'an old setting whose new name is taken',
    aged({ display_label: 'x', label: 'y' }),
    { code: 'unknown_field', path: 'display_label', didYouMean: 'label' },
    'Remove the old setting display_label',
    { label: 'y' },
  ],
  [
    'an old setting of a wire',
    { in_pins: [{ in_id: 'i', value: 1, wire_color: 'red' }] },
    { code: 'unknown_field', path: 'in_pins[0].wire_color' },
    'Remove the old setting wire_color from a wire',
    { in_pins: [{ in_id: 'i', value: 1 }] },
  ],
  [
    'an old name of its type',
    { type: 'print' },
    { code: 'unknown_type', path: 'type', didYouMean: 'log', message: 'print is an alias of log' },
    'Change its type name from print to log',
    { type: 'log' },
  ],
  [
    'a wire that is there twice',
    { out_pins: [flow, wire('b', 'o', 'j'), flow] },
    { code: 'duplicate_wire', path: 'out_pins[2]', conflict: 'out_pins[0]' },
    'Remove the second copy of the wire to Orders, so it runs once',
    { out_pins: [flow, wire('b', 'o', 'j')] },
  ],
  [
    'an empty entry',
    { in_pins: [{ in_id: 'i' }, { in_id: 'j', value: null }] },
    { code: 'invalid_pin', path: 'in_pins[0]' },
    'Remove an incomplete wire entry',
    { in_pins: [{ in_id: 'j', value: null }] },
  ],
  [
    'wires to a block that is gone',
    { in_pins: [wire('gone', 'o', 'i'), flow, wire('gone', 'o', 'j')] },
    { code: 'dangling_action_guid', pin: 'in_pins', target: 'gone' },
    'Remove the wire to a block that no longer exists',
    { in_pins: [flow] },
  ],
]
test.each(repaired)('repairs %s', (_, fields, found, line, after) => {
  const [proposal, ...others] = propose([block('a', fields), block('b', { label: 'Orders' })], found)
  expect([said([proposal!]), others]).toEqual([[{ a: line }], []])
  expect(proposal!.changes[0]!.after).toEqual(block('a', after))
  expect(proposal!.recheck).toEqual(found.target ? [found.target] : [])
})

const unfit: [what: string, a: Partial<ActionRecord>, found: Found][] = [
  ['was not stored', aged({ old: 1 }), { code: 'unknown_field', path: 'old', grade: 'stored' }],
  ['waits for another', {}, { code: 'HELD_WITH' }],
  ['is not on the canvas', {}, { code: 'unknown_field', path: 'type', guid: 'x' }],
  ['has lost the setting since', {}, { code: 'unknown_field', path: 'old' }],
  ['would lose its _meta', {}, { code: 'unknown_field', path: '_meta' }],
  ['is of a type that nobody knows', {}, { code: 'unknown_type', path: 'type', didYouMean: 'log', message: 'no type' }],
  [
    'has two wires that differ',
    { out_pins: [flow, wire('b', 'other', 'i', 'flow')] },
    { code: 'duplicate_wire', path: 'out_pins[1]', conflict: 'out_pins[0]' },
  ],
  ['has a constant there', { in_pins: [{ in_id: 'i', value: null }] }, { code: 'invalid_pin', path: 'in_pins[0]' }],
  [
    'is wired to a block that is there',
    { out_pins: [flow] },
    { code: 'dangling_action_guid', pin: 'out_pins', target: 'b' },
  ],
  [
    'names a pin on this side only',
    { out_pins: [toState] },
    { code: 'unknown_pin', path: 'out_pins[0].out_id', allowed: ['not_found'], ...state },
  ],
  [
    'would get another id than the cluster means',
    { custom_pins: [{ id: 'a b', type: 'value' }] },
    { code: 'whitespace_id', path: 'custom_pins[0].id', didYouMean: 'ab' },
  ],
]
test.each(unfit)('offers no repair for a block that %s', (_, fields, found) => {
  expect(propose([block('a', fields), block('b')], found)).toEqual([])
})

test('a pin named by its label gets its id on both blocks of the wire', () => {
  const blocks = [block('a', { out_pins: [toState] }), block('b', { in_pins: [{ ...toState, action_guid: 'a' }] })]
  const found = { code: 'unknown_pin', path: 'out_pins[0].out_id', allowed: ['not_found'], ...state }
  const proposals = propose(blocks, found)
  const line = 'Use the pin id not_found instead of the name Not found'
  expect(said(proposals)).toEqual([{ a: line, b: line }])
  const ends = proposals[0]!.changes.flatMap(({ after }) => [...after.in_pins, ...after.out_pins])
  expect(ends.map(({ out_id }) => out_id)).toEqual(['not_found', 'not_found'])
})

test('a pin that gets another id keeps its wires', () => {
  const entry = (guid: string): PinEntry => wire(guid, 'o', 'my pin')
  const custom_pins = [{ id: 'my pin', type: 'value' }]
  const blocks = [block('a', { custom_pins, in_pins: [entry('b')] }), block('b', { out_pins: [entry('a')] })]
  const proposals = propose(blocks, { code: 'whitespace_id', path: 'custom_pins[0].id', didYouMean: 'my_pin' })
  const line = 'Rename the pin id my pin to my_pin'
  expect(said(proposals)).toEqual([{ a: line, b: line }])
  expect(JSON.stringify(proposals[0]!.changes.map(({ after }) => after))).not.toContain('my pin')
})

test('repairs that touch the same block belong together', () => {
  const old = (guid: string, path: string) => ({ code: 'unknown_field', guid, path })
  const blocks = [
    block('a', { old: 1, older: 2, out_pins: [toState] }),
    block('b', { old: 1, in_pins: [{ ...toState, action_guid: 'a' }] }),
    block('c', { old: 1 }),
  ]
  const both = { code: 'unknown_pin', path: 'out_pins[0].out_id', allowed: ['not_found'], ...state }
  const proposals = propose(blocks, old('a', 'old'), old('a', 'older'), both, old('b', 'old'), old('c', 'old'))
  expect(proposals.map(({ id }) => id)).toEqual([
    'fix:a,b:unknown_field,unknown_field,unknown_pin,unknown_field',
    'fix:c:unknown_field',
  ])
  expect(proposals[0]!.changes.map(({ after }) => 'old' in after || 'older' in after)).toEqual([false, false])
})

test.each<[now: Partial<ActionRecord>, lines: string[]]>([
  [{ modified_user: 'me' }, ['Drop your change to this block']],
  [
    { position: [32, 0], width: 1, label: 'x' },
    ['Move it back to where it was', 'Put back its setting label', 'Put back its setting width'],
  ],
  [{ out_pins: [flow] }, ['Put its wires back as they were saved']],
])('says what putting a block back changes: %j', (now, lines) => {
  const [change] = restoreProposal(block('a', now), block('a'), 'A').changes
  expect(change!.lines.map(wordsToText)).toEqual(lines)
})
