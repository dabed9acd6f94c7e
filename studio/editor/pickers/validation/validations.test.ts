import { expect, it } from 'vitest'
import { block, wire } from '../../ground/test-blocks'
import { withFields } from '../block-change'
import { rowsOf } from '../choice/rows-of'
import { choose, cleaned, cleanPattern, exposeRule, rulesFor, rulesToTry, validationPicks } from './validations'

const validation = (guid: string, more = {}) => ({
  _meta: { guid, update_hash: 'new' },
  key: guid,
  type: 'text',
  ...more,
})
const [min] = rulesFor({ type: 'number' }).filter(({ name }) => name === 'min')

it('stores no rule that is off or of the other type, but a zero', () => {
  const all = { required: false, pattern: '', minlength: 3, min: 0, max: 9, step: '' as never, validation_field: 'x' }
  expect(cleaned(validation('a', { ...all, type: 'number' }))).toEqual(
    validation('a', { type: 'number', min: 0, max: 9 }),
  )
  expect(cleaned(validation('a', all))).toEqual(validation('a', { minlength: 3 }))
})

it.each([
  ['/^a\\/b$/gi', '^a\\/b$'],
  ['/a/x', '/a/x'],
  ['a/b', 'a/b'],
])('the pattern %s is %s', (typed, pattern) => expect(cleanPattern(typed)).toBe(pattern))

it.each([
  ['one', 'a', false, 'b', ['b']],
  ['the same again', 'a', false, 'a', []],
  ['the same, saved', 'a', true, 'a', ['a new']],
  ['a further one', 'a b', false, 'c', ['a', 'b', 'c'], true],
  ['one of several again', 'a b', false, 'a', ['b'], true],
  ['one of several, saved', 'a b', true, 'a', ['a new', 'b'], true],
])('a block that chooses %s', (_, held, replaces, taken, left, several = false) => {
  const own = block('x', { validation: held.split(' ').map((guid) => ({ _meta: { guid }, key: guid })) })
  const fields = choose(own, validation(taken, { key: replaces ? `${taken} new` : taken }), { several, replaces })
  expect((fields.validation as { key: string }[]).map(({ key }) => key)).toEqual(left)
})

it.each([
  ['', [], ['> New validation']],
  ['', ['phone', 'mail'], ['> phone ✓', 'mail']],
  ['Mail', ['mail work', 'mail'], ['mail work', '> mail']],
  ['ma', ['mail'], ['> ma', 'mail']],
])('typing "%s" and finding %j: %j', (text, found, rows) => {
  const own = block('x', { validation: [{ _meta: { guid: 'phone' } }] })
  const steps = { choose() {}, edit() {}, create() {}, remove() {} }
  const picks = validationPicks(
    found.map((guid) => validation(guid)),
    text,
    { block: own, colors: {} },
    steps,
  )
  expect(rowsOf(picks)).toEqual(rows)
})

it('a rule that comes through a pin is tried with what is wired to it', () => {
  const rules = validation('a', { type: 'number', min: 5, max: 9 })
  const own = block('x')
  const exposed = withFields(own, exposeRule(own, rules, min!))
  expect(exposed.custom_pins).toEqual([{ id: 'min-a', type: 'number', state: 'min' }])
  const wired = { ...exposed, in_pins: [wire('b', 'number', 'min-a')] }
  const blocks = new Map([['b', block('b', { default_value: 0 })]])
  expect([own, exposed, wired].map((one) => rulesToTry(rules, one, blocks))).toEqual([
    { min: 5, max: 9 },
    { max: 9 },
    { min: 0, max: 9 },
  ])
  expect(withFields(exposed, exposeRule(exposed, rules, min!)).custom_pins).toEqual([])
})
