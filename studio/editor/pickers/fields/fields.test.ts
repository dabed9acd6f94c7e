import { expect, it, test } from 'vitest'
import type { ActionRecord, FieldRef } from '../../model/records'
import { block } from '../../ground/test-blocks'
import { withFields } from '../block-change'
import { rowForEnter } from '../choice/pick'
import { fieldsAsText, fieldsInText } from './copied-fields'
import { typePicks } from './data-types'
import { fieldPicks, fieldQuery } from './field-picks'
import { loseField, pickField } from './field-ref'

const field = (name: string, type = 'value', more: Partial<FieldRef> = {}): FieldRef => ({
  field: name,
  type,
  guid: `g-${name}`,
  ...more,
})
const [total, city, lines] = [
  field('total', 'number'),
  field('city'),
  field('lines', 'array', { type_subtype: 'date' }),
]

const single = (own: Partial<ActionRecord> = {}) =>
  block('a', {
    type: 'object_field_getter',
    bp_fields: [total],
    bp_field: 'total',
    bp_field_guid: 'g-total',
    bp_field_type: 'number',
    label: 'kept',
    ...own,
  })
const several = (...bp_fields: FieldRef[]) => block('a', { type: 'object_new_fields', bp_fields, label: 'kept' })

const settings = ({ label, bp_fields, ...own }: ActionRecord) => [
  label,
  bp_fields?.map((one) => one.field).join(' '),
  ...['bp_field', 'bp_field_guid', 'bp_field_type', 'bp_field_type_subtype'].map((key) => own[key]),
]

test.each<[string, ActionRecord, FieldRef, boolean, unknown[]]>([
  ['another field', single(), lines, false, ['kept', 'lines', 'lines', 'g-lines', 'array', 'date']],
  ['its own field again', single(), total, false, ['kept']],
  ['one more', several(total), city, true, ['kept', 'total city']],
  ['one that it has, by name', several(total, city), field('city', 'value', { guid: 'new' }), true, ['kept', 'total']],
  ['its last one', several(total), total, true, ['kept', '']],
])('a block that is given %s', (_, before, ref, isOneOfSeveral, expected) => {
  const after = withFields(
    before,
    pickField(before, ref, isOneOfSeveral, () => undefined),
  )
  expect(settings(after)).toEqual([...expected, ...Array.from({ length: 6 - expected.length })])
})

test('a filter keeps its value for a field of the same type only', () => {
  const filter = single({ type: 'datatablefilter_basic', value: 'gt', custom_pins: [{ id: 'gt', type: 'number' }] })
  const valueFor = (ref: FieldRef) =>
    withFields(
      filter,
      pickField(filter, ref, false, () => undefined),
    ).value
  expect([valueFor(field('weight', 'number')), valueFor(city)]).toEqual(['gt', undefined])
})

test.each<[string, ActionRecord, FieldRef, unknown[]]>([
  ['that it works on', single(), total, ['kept']],
  ['among others', several(total, city), total, ['kept', 'city']],
  ['that it does not use', single(), city, settings(single())],
])('a block loses a deleted field %s', (_, before, ref, expected) => {
  const after = withFields(
    before,
    loseField(before, ref, () => undefined),
  )
  expect(settings(after)).toEqual([...expected, ...Array.from({ length: 6 - expected.length })])
})

const steps = { pick() {}, offer() {}, move() {}, remove() {} }

test.each<[string, ActionRecord, FieldRef[], string[]]>([
  ['', several(total, city), [city, lines], ['total held 1', 'city held 1', '> lines 1']],
  ['', several(total), [total], ['total held 0']],
  ['Order Id', several(), [], ['> Order Id offer']],
  ['Total', single(), [total], ['> total 1']],
  ['tot', single(), [total], ['tot offer', '> total 1']],
  ['Own', several(total, field('Own')), [], ['> Own']],
])('typing "%s" offers what Enter then does', (text, own, found, expected) => {
  const picks = fieldPicks(found, text, { block: own, colors: {} }, steps)
  const taken = rowForEnter(picks, 'result')
  const words = picks.map(({ name, kind, actions }) => [name, kind, actions?.length].filter((one) => one !== undefined))
  expect(words.map((row, at) => `${at === taken ? '> ' : ''}${row.join(' ')}`)).toEqual(expected)
})

it('finds only fields of the types that a block can use, for a query in lists too', () => {
  const filterFor = (type: string) => fieldQuery('a', block('a', { type }), { field_forced_type: ['files'] }).bool
  const types = ['file']
  expect(filterFor('file_of_object')).toMatchObject({ filter: [{ terms: { type: types } }] })
  expect(filterFor('query_has_file')).toMatchObject({
    filter: [{ bool: { should: [{ terms: { type: types } }, { terms: { type_subtype: types } }] } }],
  })
})

test.each([
  ['str', 'value'],
  ['da', 'date'],
  ['(', undefined],
])('two letters find a type: %s', (text, expected) => {
  const context = { colors: {}, labels: { value: 'String' } }
  const found = typePicks(['value', 'number', 'date'], text, context, () => {})
  expect(found[0]?.key).toBe(expected)
})

test.each<[string, string | null, string[] | null]>([
  ['what another block had', fieldsAsText([total, lines]), ['total', 'lines']],
  ['nothing', null, null],
  ['a text', 'Dear Sir or Madam', null],
  ['other JSON', '{"__bp_fields__": {"field": "a", "type": "value"}}', null],
  [
    'odd entries among good ones',
    JSON.stringify({
      __bp_fields__: [
        null,
        'total',
        [],
        {},
        { field: 'untyped' },
        { field: { a: 1 }, type: 'value' },
        { field: ' ', type: 'value' },
        { field: 'two\nlines', type: 'value' },
        { field: 'x'.repeat(1000), type: 'value' },
        { field: 'good', type: 'array', type_subtype: { a: 1 }, guid: ['b'], onclick: 'alert()' },
      ],
    }),
    ['good'],
  ],
])('fields are read from a clipboard with %s', (_, text, expected) => {
  expect(fieldsInText(text)?.map(({ field: name }) => name) ?? null).toEqual(expected)
})

test('of an entry only what makes a field is taken over', () => {
  const text = JSON.stringify({ __bp_fields__: [{ ...lines, state: 'Lines', value: { huge: true }, type_subtype: 7 }] })
  expect(fieldsInText(text)).toEqual([{ field: 'lines', type: 'array', guid: 'g-lines' }])
})
