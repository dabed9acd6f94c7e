import { expect, test } from 'vitest'
import { makeFinding, type ValidationFinding } from './findings'
import { block, wire } from '../ground/test-blocks'
import { findingWords, parseFieldMappingConflict } from './finding-words'
import { wordsToText, type ValidationContext, type WordSegment } from './words'

const blocks = [
  block('a', {
    in_pins: [wire('b', 'value', 'my in')],
    out_pins: [wire('b', 'Not found', 'flow', 'flow'), wire('b', 'value', 'x')],
    custom_pins: [{ id: 'my pin', type: 'value' }],
  }),
  block('b', { label: ' Orders ' }),
  block('c', { label: ' ' }),
]
const context: ValidationContext = {
  block: (guid) => blocks.find(({ _meta }) => _meta.guid === guid),
  typeName: (type) => (type === 'value_default' ? 'Text' : null),
}

/** Writes code in angle brackets and names in stars. */
const marked = (part: WordSegment) =>
  typeof part === 'string' ? part : 'code' in part ? `<${part.code}>` : `*${part.name}*`

const ids = (count: number) => Array.from({ length: count }, (_, index) => `p${index}`)
const conflict =
  'FIELD_MAPPING_CONFLICT: label is mapped as text in storage "blocks", ' +
  'but the document has a list at unsaved.label. See'

test.each<[code: string, found: Partial<ValidationFinding>, title: string, detail?: string]>([
  ['no_such_code', { path: 'storages[0].x' }, "Kelm refused this block's <storages>."],
  ['toString', {}, "Kelm refused this block's <settings>."],
  ['unknown_type', { path: 'type' }, "This block's type does not exist on this cluster."],
  [
    'unknown_type',
    { path: 'type', didYouMean: 'log', message: 'print is an alias of log' },
    'This block uses an old name for its type.',
    'Its current name is <log>.',
  ],
  [
    'unknown_field',
    { path: 'in_pins[0].wire_color', didYouMean: 'color' },
    'One of its wires carries an old setting, <wire_color>, that Kelm no longer uses.',
    'Its current name is <color>.',
  ],
  ['unknown_field', { path: 'old' }, 'This block carries an old setting, <old>, that Kelm no longer uses.'],
  [
    'unknown_pin',
    { path: 'out_pins[0].out_id', didYouMean: 'not_found', message: 'is the display state of', allowed: ['not_found'] },
    "A wire uses the pin name <Not found> where the pin's id is <not_found>.",
  ],
  [
    'unknown_pin',
    { path: 'in_pins[0].in_id', allowed: ids(3) },
    'A wire points at a pin <my in> this block does not have.',
    'Its pins are <p0>, <p1> and <p2>.',
  ],
  [
    'unknown_pin',
    { path: 'in_pins[7].in_id', allowed: ids(10) },
    'A wire points at a pin <in_pins[7].in_id> this block does not have.',
    'Its pins are <p0>, <p1>, <p2>, <p3>, <p4>, <p5>, <p6>, <p7> and 2 more.',
  ],
  [
    'whitespace_id',
    { path: 'custom_pins[0]', didYouMean: 'my_pin' },
    'The pin id <my pin> contains a space.',
    'Without it: <my_pin>.',
  ],
  ['whitespace_id', { path: 'custom_pins[4].id' }, 'A pin id contains a space.'],
  [
    'duplicate_in_pin',
    { path: 'in_pins[0]' },
    'Pin <my in> has two wires feeding it. Only one is used.',
    'Remove the one you no longer want.',
  ],
  ['duplicate_wire', { path: 'out_pins[0]' }, 'The wire to *Orders* is stored twice, so *Orders* runs twice.'],
  ['duplicate_wire', { path: 'out_pins[1]' }, 'The wire to *Orders* is stored twice.'],
  ['duplicate_wire', { path: 'in_pins[5]' }, 'The wire from another block is stored twice.'],
  [
    'orphan_in_pin',
    { target: 'c' },
    'The wire from *Text* is stored on this block only.',
    'Connect it again, or remove it.',
  ],
  ['FIELD_MAPPING_CONFLICT', { message: 'No room' }, 'Kelm could not store this block.'],
  [
    'FIELD_MAPPING_CONFLICT',
    { message: conflict },
    'Kelm could not store this block: <unsaved.label> holds a list where text is expected.',
  ],
  [
    'HELD_WITH',
    {},
    'Waiting for another block, so the wire between them is saved whole.',
    'It is saved as soon as that block is fixed.',
  ],
])('a finding in words: %s %j', (code, found, title, detail) => {
  const finding = makeFinding({ grade: 'error', source: 'shape', guid: 'a', ...found, code })
  const words = findingWords(finding, context)
  expect(words.title.map(marked).join('')).toBe(title)
  expect(words.detail?.map(marked).join('')).toBe(detail)
  // The sentence is complete even without a canvas to look at.
  expect(wordsToText(findingWords(finding).title)).not.toMatch(/undefined|null|object/)
})

test('the sentence about a field of another kind is found anywhere in the message', () => {
  expect(parseFieldMappingConflict(`Failed. ${conflict}`)).toEqual({
    field: 'label',
    mappedAs: 'text',
    storage: 'blocks',
    got: 'a list',
    at: 'unsaved.label',
  })
})
