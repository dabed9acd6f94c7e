import { expect, it, vi } from 'vitest'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { block, type, wire } from '../../ground/test-blocks'
import { matchCachedTypes } from './match-cached-types'
import type { OfferedType } from './offered-type'
import type { Knowledge } from './ranking'
import { createTypeSearch, findPreviousActionableAction } from './search'
import { escapeRegExp, searchBody } from './search-body'

const named = (name: string, fields: Partial<ActionTypeDefinition> = {}): [string, ActionTypeDefinition] => [
  name,
  { ...type(['value'], ['value']), type: name, name, group: 'text', ...fields },
]
const from = (action: ActionRecord, id = 'value', method: 'in' | 'out' = 'out') => ({
  action,
  method,
  pin: { id, type: id },
})
const limits = { origin: from(block('a')), previousType: 'source', allowUiComponents: false, templates: ['page'] }

it.each<[string, Partial<ActionTypeDefinition>, boolean]>([
  ['', {}, true],
  ['LOWER case', { aliases: ['lower'], keywords: 'in case' }, true],
  ['lower case', { aliases: ['lower'] }, false],
  ['', { deprecated: true }, false],
  ['', { type: 'uicomponent_row' }, false],
  ['', { template_guid: 'other' }, false],
  ['', { template_guid: 'page' }, true],
  ['', { required_parent_elements: ['loop'] }, false],
  ['', { required_parent_elements: 'source' }, true],
  ['t', { in_pins: [{ id: 'any', type: 'any_type' }] }, false],
  ['te', { in_pins: [{ id: 'any', type: 'any_type' }] }, true],
  ['', { in_pins: [{ id: 'flow', type: 'flow' }] }, false],
])('offers at once for "%s" a type with %o: %s', (search, fields, isOffered) => {
  expect(matchCachedTypes([named('text', fields)[1]], search, limits)).toHaveLength(isOffered ? 1 : 0)
})

it.each([
  ['<=', 'lowerequal'],
  ['a > b', 'a higher b'],
  ['==', 'equal'],
  ['!==', 'notdeepequal'],
  ['10 // 2', '10 divide 2'],
  ['e-mail', 'eminmail'],
  ['(a.b)', '\\(a\\.b\\)'],
])('finds "%s" by the words "%s"', (text, words) => expect(escapeRegExp(text)).toBe(words))

it('asks the cluster by signs and words, and for pins of any type from the second character on', () => {
  const body = (text: string) => JSON.stringify(searchBody(text, limits))
  expect(body('<=')).toContain('{"exact_match.keyword":{"value":"lowerequal","boost":1}}')
  expect(body('<=')).toContain('"in_pin_types.keyword":["value","any_type"]')
  expect(body('<')).toContain('"in_pin_types.keyword":["value"]')
  expect(body('<')).not.toContain('{"exact_match.keyword":')
})

it('looks past branches for the block before, also in a circle', () => {
  const branch = (guid: string, to: string) =>
    block(guid, { type: 'flow_branch', out_pins: [wire(to, 'flow', 'flow', 'flow')] })
  const all = [branch('a', 'b'), block('b'), branch('c', 'd'), branch('d', 'c')]
  const blocks = new Map(all.map((one) => [one._meta.guid, one]))
  expect(findPreviousActionableAction(blocks, 'a')?._meta.guid).toBe('b')
  expect(findPreviousActionableAction(blocks, 'c')).toBeNull()
})

function open(
  answers: unknown[],
  definitions: [string, ActionTypeDefinition][] = [named('text')],
  pin = 'value',
  method: 'in' | 'out' = 'in',
  usual: Knowledge | null = null,
) {
  const source = block('a', { type: 'source' })
  const request = vi.fn(async () => {
    const answer = answers.shift()
    if (answer instanceof Error) throw answer
    return answer as never
  })
  const types = { types: Object.fromEntries(definitions), getAllTypeValues: () => new Map(definitions) }
  const search = createTypeSearch({
    cluster: { request },
    types,
    blocks: new Map([['a', source]]),
    end: pin ? from(source, pin, method) : null,
    usual: Promise.resolve(usual),
  })
  const shown: string[][] = []
  const show = (found: readonly OfferedType[]) => {
    shown.push(found.map((row) => `${row.type} ${row._source ? JSON.stringify(row._source) : ''}`.trim()))
    return true
  }
  return { request, shown, look: (text: string) => search.searchMatchingItems(text, show) }
}

it('shows what the window has before the cluster answers, and keeps it when the cluster fails', async () => {
  const down = new Error('down')
  const { look, shown } = open([[named('texts')[1], named('text')[1], 'no type'], down, down])
  await look('text')
  expect(shown).toEqual([['text'], ['text', 'texts']])
  await look('tex')
  expect(shown.slice(2)).toEqual([['text'], ['text']])
  // The search fails instead of showing the rows of an earlier text, which would be taken for an answer.
  await expect(look('zebra')).rejects.toThrow()
})

it('puts a type that has a pin for the wire before one that only grows pins, however well that is named', async () => {
  const grown = named('text', { out_pins: [], out_pin_types: ['any_type'] })[1]
  const { look, shown } = open([[grown, named('long text')[1]]], [])
  await look('text')
  expect(shown).toEqual([['long text', 'text']])
})

it('a block that would only give a value its error comes last', async () => {
  const error = { id: 'error', type: 'value' }
  const failing = named('text to number', { out_pins: [{ id: 'number', type: 'number' }, error] })[1]
  const { look, shown } = open([[failing, named('text', { out_pins: [error, { id: 'text', type: 'value' }] })[1]]], [])
  await look('text')
  expect(shown).toEqual([['text', 'text to number']])
})

it('a block that starts another flow comes last for a value that is passed on', async () => {
  const flow = { id: 'flow', type: 'flow' }
  const value = { id: 'value', type: 'value' }
  const endpoint = named('endpoint', { in_pins: [value], out_pins: [flow] })[1]
  const log = named('log', { in_pins: [flow, value], out_pins: [flow] })[1]
  const { look, shown } = open([[endpoint, log]], [], 'value', 'out')
  await look('')
  expect(shown).toEqual([['log', 'endpoint']])
})

it.each<[string, string, string[], Knowledge | null]>([
  ['a text', 'value', ['value_default', 'known', 'a'], null],
  ['no pin', '', ['number_default', 'value_default', 'known', 'a'], null],
  ['a text, after which one is usual', 'value', ['a', 'value_default', 'known'], new Map([['a', 0.5]])],
])('for %s, the usual block comes first, then what the cluster found', async (_, pin, expected, usual) => {
  const near = [named('a'), named('value_default'), ...(pin ? [] : [named('number_default')])]
  const { look, shown } = open([[named('known')[1]]], near, pin, 'in', usual)
  await look('')
  expect(shown.at(-1)).toEqual(expected)
})

it('an answer takes no better block away that was already shown', async () => {
  const { look, shown } = open([[named('log out')[1]], []], [named('log')])
  await look('log')
  await look('lo')
  expect(shown).toEqual([['log'], ['log', 'log out'], ['log'], ['log']])
})

it('answers the only type that can follow, unless something was typed or the cluster said nothing', async () => {
  const only = named('text')[1]
  const { look } = open([[only], [only], new Error('down')])
  expect(await look('')).toBe(only)
  expect(await look('t')).toBeUndefined()
  expect(await look('')).toBeUndefined()
})

it('offers the values of a pin that takes no others, whatever is typed', async () => {
  const forced_options = ['asc', { value: 1, group: 'Best' }]
  const pin = { id: 'order', type: 'order', state: 'Order', forced: true, forced_options }
  const { look, shown, request } = open([[named('order_default')[1]]], [['source', { in_pins: [pin] }]], 'order')
  await look('')
  await look('zebra')
  const values = [
    'order_default {"group":"Order","value":"asc","default_value":"asc"}',
    'order_default {"group":"Best","value":1,"default_value":1}',
  ]
  expect(shown).toEqual([values, values])
  expect(request).toHaveBeenCalledTimes(1)
})
