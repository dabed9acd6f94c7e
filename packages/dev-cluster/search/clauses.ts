import { fieldIn, isObject, numberOf, optionsOf, refuse, textsOf } from './body'
import { NONE, type Clause } from './clause'
import { asText, fieldOf, textOf, type Field, type TextTest } from './fields'
import { multiMatch, queryString, simpleQuery } from './queries'
import { fitsWhole, fitsWord } from './words'

type Test = (record: object) => boolean

const CLAUSES: Record<string, (input: unknown) => Clause> = {
  term(input) {
    const [path, asked] = fieldIn(input, 'term')
    const { value, ignoreCase, boost } = valueOf(asked, 'term')
    return scored(equalsAny(path, Array.isArray(value) ? value : [value], ignoreCase), boost)
  },
  terms(input) {
    const [path, asked] = fieldIn(input, 'terms')
    if (!Array.isArray(asked)) refuse('terms must list values')
    return scored(equalsAny(path, asked))
  },
  exists(input) {
    const { field } = optionsOf(input, 'exists', ['field'])
    if (typeof field !== 'string') refuse('exists must name a field')
    return scored(exists(field))
  },
  range(input) {
    const [path, asked] = fieldIn(input, 'range')
    return scored(within(path, asked))
  },
  wildcard(input) {
    const [path, asked] = fieldIn(input, 'wildcard')
    const { value, ignoreCase, boost } = valueOf(asked, 'wildcard')
    const field = fieldOf(path)
    const pattern = String(value)
    const whole = fitsWhole(pattern, ignoreCase || !field.exact)
    const word = fitsWord(pattern)
    const test: TextTest = field.exact ? whole : (text) => whole(text) || word(text)
    return scored(someText(field, test), boost)
  },
  prefix(input) {
    const [path, asked] = fieldIn(input, 'prefix')
    const { value, ignoreCase, boost } = valueOf(asked, 'prefix')
    const field = fieldOf(path)
    const fold = folding(ignoreCase || !field.exact)
    const start = fold(String(value))
    return scored(
      someText(field, (text) => fold(text).startsWith(start)),
      boost,
    )
  },
  simple_query_string: simpleQuery,
  query_string: queryString,
  multi_match: multiMatch,
  bool,
}

const PARTS = ['must', 'filter', 'must_not', 'should', 'minimum_should_match']

export function bool(input: unknown): Clause {
  const parts = optionsOf(input ?? {}, 'bool', PARTS)
  const must = clausesIn(parts.must, 'must')
  const filter = clausesIn(parts.filter, 'filter')
  const mustNot = clausesIn(parts.must_not, 'must_not')
  const should = clausesIn(parts.should, 'should')
  const free = must.length === 0 && filter.length === 0
  const least = numberOf(parts.minimum_should_match, 'minimum_should_match', should.length > 0 && free ? 1 : 0)

  return (record) => {
    let score = 0
    for (const clause of filter) if (clause(record) === NONE) return NONE
    for (const clause of must) {
      const part = clause(record)
      if (part === NONE) return NONE
      score += part
    }
    for (const clause of mustNot) if (clause(record) !== NONE) return NONE
    let matched = 0
    for (const clause of should) {
      const part = clause(record)
      if (part === NONE) continue
      matched++
      score += part
    }
    return matched >= least ? score : NONE
  }
}

// Pages put null or {} into a list for a filter that is not set.
function clausesIn(part: unknown, place: string): Clause[] {
  const list = Array.isArray(part) ? part : [part]
  return list.flatMap((input) => {
    if (input === undefined || input === null) return []
    if (!isObject(input)) refuse(`${place} must hold clauses`)
    const [entry, ...more] = Object.entries(input)
    if (!entry) return []
    if (more.length > 0) refuse(`One clause of ${place} holds ${Object.keys(input).join(', ')}`)
    const [kind, asked] = entry
    const make = Object.hasOwn(CLAUSES, kind) ? CLAUSES[kind] : undefined
    return [make ? make(asked) : refuse(`Unknown clause in ${place}: ${kind}`)]
  })
}

/** The filters that a body may carry beside `bool`, each with plain fields and values. */
export function shortForm(body: Record<string, unknown>): Test[] {
  const tests: Test[] = []
  if (body.exists !== undefined) tests.push(...textsOf(body.exists, 'exists').map(exists))
  if (body.term !== undefined) tests.push(...fieldTests(body.term, 'term'))
  if (body.term_not !== undefined) {
    tests.push(
      ...fieldTests(body.term_not, 'term_not').map(
        (test): Test =>
          (record) =>
            !test(record),
      ),
    )
  }
  if (body.term_should !== undefined) {
    const any = fieldTests(body.term_should, 'term_should')
    tests.push((record) => any.some((test) => test(record)))
  }
  return tests
}

function fieldTests(input: unknown, place: string): Test[] {
  if (!isObject(input) || Object.keys(input).length === 0) refuse(`${place} must name a field`)
  return Object.entries(input).map(([path, asked]) => {
    const { value } = valueOf(asked, place)
    if (typeof value === 'string') return equalsAny(path, value.split('|'))
    return equalsAny(path, Array.isArray(value) ? value : [value])
  })
}

/** The value that a clause asks of its field, which stands there by itself or in an object with options. */
function valueOf(asked: unknown, place: string): { value: unknown; ignoreCase: boolean; boost: number } {
  if (!isObject(asked)) return { value: asked, ignoreCase: false, boost: 1 }
  const options = optionsOf(asked, place, ['value', 'boost', 'case_insensitive'])
  if (options.value === undefined) refuse(`${place} has no value`)
  return {
    value: options.value,
    ignoreCase: options.case_insensitive === true,
    boost: numberOf(options.boost, 'boost', 1),
  }
}

function scored(test: Test, boost = 1): Clause {
  return (record) => (test(record) ? boost : NONE)
}

function equalsAny(path: string, wanted: readonly unknown[], ignoreCase = false): Test {
  const field = fieldOf(path)
  const fold = folding(ignoreCase || !field.exact)
  const texts = new Set(
    wanted
      .map(textOf)
      .filter((text) => text !== undefined)
      .map(fold),
  )
  return someText(field, (text) => texts.has(fold(text)))
}

function someText(field: Field, test: TextTest): Test {
  const passes = asText(test)
  return (record) => field.some(record, passes)
}

function folding(ignoreCase: boolean): (text: string) => string {
  return ignoreCase ? (text) => text.toLowerCase() : (text) => text
}

function exists(path: string): Test {
  const field = fieldOf(path)
  return (record) => field.some(record, (value) => value !== null && value !== '')
}

const TIME_FIELD = /^_meta\.|(^|\.)(run_on|executed|expiry|\w*(_at|_seen|_time|last_activity|timestamp))$/
const MILLISECONDS = 100_000_000_000

function within(path: string, asked: unknown): Test {
  const field = fieldOf(path)
  const isTime = TIME_FIELD.test(path)
  // Tables ask for times in milliseconds, other pages and the records use seconds.
  const inUnit = (number: number) => (isTime && number >= MILLISECONDS ? number / 1000 : number)
  const bounds = optionsOf(asked, 'range', ['gt', 'gte', 'lt', 'lte'])
  const bound = (key: string, none: number) => inUnit(numberOf(bounds[key], key, none))
  const [gt, gte] = [bound('gt', -Infinity), bound('gte', -Infinity)]
  const [lt, lte] = [bound('lt', Infinity), bound('lte', Infinity)]
  return (record) =>
    field.some(record, (value) => {
      if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === '')) return false
      const number = inUnit(Number(value))
      return number > gt && number >= gte && number < lt && number <= lte
    })
}
