import { objectOf, refuse } from './body'
import { fieldOf, firstValue, type Field } from './fields'

interface SortKey {
  field: Field
  down: boolean
}

/** The values of all records for one sort key. */
export interface Column {
  down: boolean
  values: readonly (string | number | undefined)[]
}

export function sortKeysOf(input: unknown): SortKey[] {
  if (input === undefined || input === null) return []
  return Object.entries(objectOf(input, 'sort')).map(([path, asked]) => {
    const direction = String(Array.isArray(asked) ? asked[0] : asked).toLowerCase()
    if (direction !== 'asc' && direction !== 'desc') refuse(`Unknown direction in sort: ${path}`)
    return { field: fieldOf(path), down: direction === 'desc' }
  })
}

export function columnsOf(keys: readonly SortKey[], records: readonly object[]): Column[] {
  return keys.map(({ field, down }) => ({ down, values: records.map((record) => sortValue(field, record)) }))
}

const SPARE = 100

/** The first records in the order of the columns; equal ones stay as they stood, those without a value come last. */
export function firstInOrder<T>(records: readonly T[], columns: readonly Column[], count: number): T[] {
  function compare(a: number, b: number): number {
    for (const { down, values } of columns) {
      const left = values[a]
      const right = values[b]
      if (left === right) continue
      if (left === undefined) return 1
      if (right === undefined) return -1
      return isBelow(left, right) !== down ? -1 : 1
    }
    return a - b
  }

  // A page needs few of many records: whatever comes after the last one kept is not sorted at all.
  const kept: number[] = []
  let last: number | undefined
  for (let index = 0; index < records.length; index++) {
    if (last !== undefined && compare(index, last) > 0) continue
    kept.push(index)
    if (kept.length < 2 * count + SPARE) continue
    kept.sort(compare)
    kept.length = count
    last = kept.at(-1)
  }
  kept.sort(compare)
  return kept.slice(0, count).map((index) => records[index] as T)
}

// Numbers come before texts.
function isBelow(left: string | number, right: string | number): boolean {
  return typeof left === typeof right ? left < right : typeof left === 'number'
}

function sortValue(field: Field, record: object): string | number | undefined {
  const value = firstValue(field, record)
  if (typeof value === 'string') return value.toLowerCase()
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'number' ? value : undefined
}
