import { isAdditive, nounFor, unlistedRecords } from '../facts'
import { leastOf, numberAt, rowsOf, valueAt } from '../reading'
import { each, mapped, type Steps } from '../steps'
import type { ChartSource } from '../types'
import { countWords, refuse } from '../words'

// Categories of one result by their size, and what becomes of those that find no room.

export type Sort = 'desc' | 'asc' | 'none'

/** A category as the cluster names it. */
interface Item {
  name: unknown
  value: number
}
interface Ranking {
  source: ChartSource
  field: string
  sort: Sort
  /** The first categories in their order, and what the values of all others add up to. */
  first: Item[]
  others: number
  /** Of all categories. */
  count: number
  lowest: number
  /** The records in categories that the cluster left out of its list. */
  beyond: number
}
/** No form shows more. */
export const MAX_ITEMS = 30

export function* rank(source: ChartSource, x: string, field: string, sort: Sort, notes: string[]): Steps<Ranking> {
  const rows = rowsOf(source)
  const values = yield* mapped(rows, (row, i) => numberAt(row, field, 'y', i))
  /** Larger ones come first. */
  const sizes = yield* mapped(values, (value, i) =>
    value === null || sort === 'desc' ? value : sort === 'asc' ? -value : -i,
  )
  const least = yield* leastOf(sizes, MAX_ITEMS)
  const found: { place: number; size: number }[] = []
  let [count, lowest, others] = [0, Infinity, 0]
  yield* each(sizes, (size, place) => {
    if (size === null) return
    const value = values[place]!
    count++
    lowest = Math.min(lowest, value)
    if (size < least) others += value
    else found.push({ place, size })
  })
  const missing = rows.length - count
  if (missing === 1) notes.push('1 row without a value was left out.')
  else if (missing) notes.push(`${missing} rows without a value were left out.`)
  if (!count) refuse(`No row of "${source.path}" has a number at "${field}", so there is nothing to draw.`)
  const first = found
    .toSorted((a, b) => b.size - a.size)
    .map(({ place }) => ({ name: valueAt(rows[place], x), value: values[place]! }))
  const beyond = field === 'doc_count' ? unlistedRecords(source) : 0
  return { source, field, sort, first, others, count, lowest, beyond }
}

/** "12 records"; the records that the cluster left out of its list of categories. */
const unlistedWords = (source: ChartSource, count: number): string =>
  `${countWords(count)} ${nounFor(count, source.record)}`
const UNLISTED = 'in categories the cluster did not list'

/** Folds all beyond the wanted number into one category, if the values make a sum. `isWhole`: nothing may be missing. */
export function foldRest(
  { source, field, sort, first, others, count, beyond }: Ranking,
  wanted: number,
  isWhole: boolean,
  notes: string[],
): { parts: Item[]; other: boolean } {
  const unlisted = `${unlistedWords(source, beyond)} ${UNLISTED}`
  const parts = first.slice(0, wanted)
  const rest = count - parts.length
  if (!rest) {
    if (!beyond) return { parts, other: false }
    if (!isWhole) {
      notes.push(`${unlistedWords(source, beyond)} ${beyond === 1 ? 'is' : 'are'} ${UNLISTED}.`)
      return { parts, other: false }
    }
    notes.push(`Other (not listed) holds the ${unlisted}.`)
    return { parts: [...parts, { name: 'Other (not listed)', value: beyond }], other: true }
  }
  if (!isAdditive(source, field)) {
    notes.push(`Showing the top ${wanted} of ${countWords(count)}.`)
    return { parts, other: false }
  }
  const kind = sort === 'desc' ? 'smaller' : 'other'
  const many = sort === 'desc' ? `the ${countWords(rest)} smaller` : `the other ${countWords(rest)}`
  notes.push(
    `Other adds up ${rest === 1 ? `the one ${kind} category` : `${many} categories`}${beyond ? ` and ${unlisted}` : ''}.`,
  )
  const value = first.slice(wanted).reduce((sum, item) => sum + item.value, others + beyond)
  return { parts: [...parts, { name: 'Other', value }], other: true }
}

/** About records without a value here: their categories aren't on the list. */
export function unlistedNote(source: ChartSource, field: string, what: string): string[] {
  const count = field === 'doc_count' ? 0 : unlistedRecords(source)
  return count ? [`${unlistedWords(source, count)} ${UNLISTED} ${count === 1 ? 'is' : 'are'} not in ${what}.`] : []
}
