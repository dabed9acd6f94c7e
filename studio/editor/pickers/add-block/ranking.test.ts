import { expect, it } from 'vitest'
import { rankedKnowledge } from './knowledge'
import { calculateMatchScore, knowledgeBoost, sortResultsByMatchQuality, valueTyped } from './ranking'

const offered = (name: string, group = 'text', type = 'text_default') => ({ name, group, type })

it.each([
  ['string', offered('string'), 10_000 + 100 + 500 + 2000 + 50],
  ['string', offered('string concat'), 5000 + 100 + 500 + 2000 + 100 / 3],
  ['  Text STRING ', offered('string'), 8000 + 100 + 80 + 50 + 500 + 1000 + 50],
  ['string zebra', offered('string'), 100 + 250 + 50],
  ['value', { ...offered('order', ''), _source: { name: 'value' } }, 10_000 + 100 + 500 + 2000 + 50],
  [' ', offered('string'), 0],
])('"%s" fits %o by %d', (search, type, score) => {
  expect(calculateMatchScore(type, search)).toBeCloseTo(score)
})

it('puts a type whose other name was typed before those that hold some of its words', () => {
  const types = [offered('create document'), { ...offered('storage event'), aliases: ['Document created'] }]
  expect(sortResultsByMatchQuality(types, 'document created', null)[0]).toBe(types[1])
})

it.each([
  [11, 0],
  [12, 1250],
])('what followed in %i cases counts %i points', (total, boost) => {
  const knowledge = rankedKnowledge({ total, suggestions: [{ type: 'text_default', share: 0.5 }, {}, null] })
  expect(knowledgeBoost(offered('string'), knowledge)).toBe(boost)
})

it('puts what usually follows first, then goes by name and group', () => {
  const types = [offered('b'), offered('a', 'z'), offered('a', 'y'), offered('c', 'x', 'usual')]
  const order = (search: string) => sortResultsByMatchQuality(types, search, new Map([['usual', 0.1]]))
  expect(order('')).toEqual([types[3], types[2], types[1], types[0]])
  expect(order('b')[0]).toBe(types[0])
})

it.each([
  ['', 0],
  ['Desc', 2],
  ['c', 0],
  ['s', 3],
  ['best', 3],
  ['zebra', -1],
])('of the values that a pin takes, "%s" means the one at %i', (typed, at) => {
  const values = [{ value: 'asc' }, { value: 'descending' }, { value: 'desc' }, { value: 'score', group: 'Best' }]
  expect(
    valueTyped(
      values.map((_source) => ({ ...offered('order'), _source })),
      typed,
    ),
  ).toBe(at)
})
