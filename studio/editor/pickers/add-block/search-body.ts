import type { Limits } from './match-cached-types'

/** Signs and the words by which the cluster knows them. Longer signs stand first, since they contain shorter ones. */
const SIGNS: readonly (readonly [sign: string | RegExp, word: string])[] = [
  ['%', 'modulo'],
  ['>=', 'higherequal'],
  ['<=', 'lowerequal'],
  ['<', 'lower'],
  ['>', 'higher'],
  ['-', 'min'],
  ['+', 'plus'],
  [/\/+/g, 'divide'],
  ['===', 'deepequal'],
  ['!==', 'notdeepequal'],
  ['==', 'equal'],
  ['!=', 'notequal'],
  ['=', 'singleequal'],
]

/** Replaces signs by words, since types are indexed by words: "<=" is found as "lowerequal". */
export const escapeRegExp = (text: string): string =>
  SIGNS.reduce((said, [sign, word]) => said.replaceAll(sign, word), text).replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

type Clause = Readonly<Record<string, unknown>>

const term = (field: string, value: unknown, boost: number): Clause => ({ term: { [field]: { value, boost } } })
const oneOf = (should: readonly Clause[]): Clause => ({ bool: { minimum_should_match: 1, should } })
const pinTypesOf = ({ method }: NonNullable<Limits['origin']>) =>
  method === 'in' ? 'out_pin_types.keyword' : 'in_pin_types.keyword'

const LIMIT = { limit: 10, constant_score: true }
const NOT_DEPRECATED: Clause = { term: { deprecated: true } }

/** The search for types that fit the wire and the words. */
export function searchBody(search: string, { origin, previousType, templates, allowUiComponents }: Limits) {
  const text = search.toLowerCase()
  const signs = escapeRegExp(search).toLowerCase()
  const isWide = search.length > 1
  const pin = origin?.pin.type

  const wishes = isWide
    ? [
        ...text.split(' ').map((word) => term('group.keyword', word, 1)),
        ...[...new Set([text, signs])].map((said) => term('exact_match.keyword', said, 1)),
      ]
    : []
  if (pin) {
    const first = origin.method === 'in' ? 'first_out_pin_type' : 'first_in_pin_type'
    wishes.push(term('group.keyword', pin, 1), term('type.keyword', pin, 2), term(`${first}.keyword`, pin, 10))
  }

  const must: Clause[] = []
  if (search) must.push(oneOf(wordClauses(text, signs)))
  if (previousType)
    must.push(oneOf(['none', previousType].map((type) => term('required_parent_elements.keyword', type, 0))))
  if (templates.length) {
    const hasNone = { bool: { must_not: [{ exists: { field: 'template_guid' } }] } }
    must.push(oneOf([{ terms: { 'template_guid.keyword': templates } }, hasNone]))
  }
  if (pin) must.push({ terms: { [pinTypesOf(origin)]: isWide ? [pin, 'any_type'] : [pin] } })

  const parts = ['uicomponent_', 'component_'].map((start) => ({ prefix: { 'type.keyword': start } }))
  return { ...LIMIT, bool: { should: wishes, must_not: [NOT_DEPRECATED, ...(allowUiComponents ? [] : parts)], must } }
}

function wordClauses(text: string, signs: string): Clause[] {
  const fields = ['exact_match', 'name', 'aliases', 'type', 'group', 'keywords']
  const weighted = ['exact_match^6', 'name^5', 'aliases^5', 'type^4', 'group^2', 'keywords^3']
  const match = (query: string, more: Clause): Clause => ({ multi_match: { query, ...more } })
  const best = { fields: weighted, type: 'best_fields', fuzziness: 'AUTO', boost: 2 }
  const phrase = { fields, type: 'phrase', boost: 5 }
  const begun = { fields: ['name', 'aliases', 'type', 'keywords'], type: 'phrase_prefix', boost: 3 }
  return [match(text, best), match(text, phrase), match(text, begun), match(signs, best), match(signs, phrase)]
}

/** The search for the one type that holds a fixed value of the pin. */
export const forcedBody = (origin: NonNullable<Limits['origin']>, forcedType: string) => ({
  ...LIMIT,
  bool: {
    must_not: [NOT_DEPRECATED],
    must: [term(pinTypesOf(origin), origin.pin.type, 0), term('type.keyword', `${forcedType}_default`, 0)],
  },
})
