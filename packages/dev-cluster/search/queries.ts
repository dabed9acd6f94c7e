import { numberOf, optionsOf, refuse, textsOf } from './body'
import { NONE, type Clause } from './clause'
import { asText, fieldOf, type Field, type TextTest } from './fields'
import { askedWordsOf, fitsWhole, holdsInRow, isNear, wordsOf } from './words'

// Searches for words over several fields, as the search boxes and pickers send them.

interface WeightedField {
  field: Field
  weight: number
}

/** The longest query. A text that was pasted by mistake would keep the cluster busy for ever. */
const LONGEST = 2000
const ONLY_STARS = /^\*+$/
const SIMPLE = ['query', 'fields', 'default_operator', 'analyze_wildcard', 'boost']

export function simpleQuery(input: unknown): Clause {
  const options = optionsOf(input, 'simple_query_string', SIMPLE)
  return wordQuery(options, 'simple_query_string')
}

/** A simple query; but "*text*" is sought as it stands, blanks and signs included. */
export function queryString(input: unknown): Clause {
  const options = optionsOf(input, 'query_string', SIMPLE)
  const query = queryOf(options, 'query_string')
  if (query.length < 2 || !query.startsWith('*') || !query.endsWith('*')) return wordQuery(options, 'query_string')
  const boost = numberOf(options.boost, 'boost', 1)
  const fields = fieldsOf(options.fields)
  const inExactText = fitsWhole(query, false)
  const inText = fitsWhole(query, true)
  return heaviest(fields, (field) => (field.exact ? inExactText : inText), boost)
}

function wordQuery(options: Record<string, unknown>, place: string): Clause {
  const query = queryOf(options, place)
  const boost = numberOf(options.boost, 'boost', 1)
  if (ONLY_STARS.test(query)) return () => boost

  const { terms, either } = termsOf(query, fieldsOf(options.fields))
  const every = !either && String(options.default_operator ?? 'or').toLowerCase() === 'and'
  const wanted = terms.filter((term) => !term.not)
  const unwanted = terms.filter((term) => term.not)
  if (terms.length === 0) return () => NONE

  return (record) => {
    let best = wanted.length === 0 ? 1 : NONE
    for (const { clause } of wanted) {
      const weight = clause(record)
      if (weight === NONE && every) return NONE
      best = Math.max(best, weight)
    }
    if (best === NONE || unwanted.some(({ clause }) => clause(record) !== NONE)) return NONE
    return best * boost
  }
}

interface Term {
  not: boolean
  clause: Clause
}

function termsOf(query: string, fields: readonly WeightedField[]): { terms: Term[]; either: boolean } {
  const terms: Term[] = []
  let either = false
  for (const [part, phrase] of query.matchAll(/-?"([^"]*)"|\S+/g)) {
    if (part === 'OR' || part === '|') {
      either = true
      continue
    }
    const not = part.startsWith('-') && part.length > 1
    const text = phrase ?? (not ? part.slice(1) : part)
    const words = askedWordsOf(text)
    if (words.length === 0 && (not || !ONLY_STARS.test(text))) continue
    const rows = phrase === undefined ? words.map((word) => holdsInRow([word])) : [holdsInRow(words)]
    const whole = phrase === undefined ? fitsWhole(text, false, false) : (value: string) => value === phrase
    const inText: TextTest = (value) => rows.every((test) => test(value))
    terms.push({ not, clause: heaviest(fields, (field) => (field.exact ? whole : inText)) })
  }
  return { terms, either }
}

const MULTI = ['query', 'fields', 'type', 'fuzziness', 'boost']

export function multiMatch(input: unknown): Clause {
  const options = optionsOf(input, 'multi_match', MULTI)
  const words = wordsOf(queryOf(options, 'multi_match'))
  const boost = numberOf(options.boost, 'boost', 1)
  const fields = fieldsOf(options.fields)
  if (words.length === 0) return () => NONE
  const test = matchTest(words, options.type ?? 'best_fields', options.fuzziness === 'AUTO')
  return heaviest(fields, () => test, boost)
}

function matchTest(words: readonly string[], type: unknown, fuzzy: boolean): TextTest {
  if (type === 'phrase') return holdsInRow(words)
  if (type === 'phrase_prefix') return holdsInRow([...words.slice(0, -1), `${words.at(-1)}*`])
  if (type !== 'best_fields') refuse(`Unknown type in multi_match: ${String(type)}`)
  const wrong = (word: string) => (!fuzzy || word.length < 3 ? 0 : word.length < 6 ? 1 : 2)
  return (text) => wordsOf(text).some((found) => words.some((word) => isNear(word, found, wrong(word))))
}

function queryOf(options: Record<string, unknown>, place: string): string {
  if (typeof options.query !== 'string') refuse(`${place} has no query`)
  if (options.query.length > LONGEST) refuse(`${place} has a query of more than ${LONGEST} characters`)
  return options.query.trim()
}

/** The fields to search, heaviest first, so that the first one that matches also gives the score. */
function fieldsOf(input: unknown): WeightedField[] {
  const paths = input === undefined || input === null ? [] : textsOf(input, 'fields')
  return (paths.length > 0 ? paths : ['_all'])
    .map((path) => {
      const [name = '', weight] = path.split('^')
      return { field: fieldOf(name), weight: numberOf(weight, path, 1) }
    })
    .toSorted((a, b) => b.weight - a.weight)
}

/** The score is the weight of the heaviest field with a text that passes, times the boost. */
function heaviest(fields: readonly WeightedField[], testFor: (field: Field) => TextTest, boost = 1): Clause {
  const tries = fields.map(({ field, weight }) => ({ field, score: weight * boost, passes: asText(testFor(field)) }))
  return (record) => {
    for (const { field, score, passes } of tries) if (field.some(record, passes)) return score
    return NONE
  }
}
