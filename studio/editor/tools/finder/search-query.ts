/** Names of the blocks that compare or calculate with a sign. A sign that is searched alone means them. */
const SIGNS: Readonly<Record<string, string>> = {
  '===': 'deepequal',
  '!==': 'notdeepequal',
  '>=': 'higherequal',
  '<=': 'lowerequal',
  '==': 'equal',
  '!=': 'notequal',
  '%': 'modulo',
  '<': 'lower',
  '>': 'higher',
  '-': 'min',
  '+': 'plus',
  '/': 'divide',
  '=': 'singleequal',
}

export const spellOperators = (text: string): string => SIGNS[text.trim()] ?? text

const FIELDS = [
  'text^10',
  'name^10',
  'group^5',
  'stylings.key^5',
  'bp_fields.field^5',
  'bp_field^5',
  'fields^5',
  'event^5',
  'component_name^5',
  'storages^5',
  'options^5',
  'value^5',
  'default_value^5',
  'outlet^5',
  'redis_key^5',
  'custom_pins.name^5',
  'custom_pins.state^5',
  'custom_pins.value^5',
  'type^0',
]

/** Characters that have a meaning in the cluster's query language. */
const OF_QUERIES = /[+\-|"()~*\\]+/g

/** The search for blocks of one blueprint, by guid or by the beginnings of words. */
export function searchBody(text: string, blueprint: string): object {
  const words = spellOperators(text).toLowerCase().replace(OF_QUERIES, ' ').split(' ').filter(Boolean)
  const queries = words.length ? [words.map((word) => `${word}*`).join(' '), words.join(' ')] : []
  return {
    limit: 30,
    constant_score: true,
    bool: {
      minimum_should_match: 1,
      should: [
        { term: { '_meta.guid.keyword': { value: text, boost: 50 } } },
        ...queries.map((query) => ({ simple_query_string: { query, fields: FIELDS } })),
      ],
      must: [{ term: { 'blueprint_guid.keyword': { value: blueprint, boost: 0 } } }],
    },
  }
}
