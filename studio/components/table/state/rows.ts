import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import { reasonOf } from '../../form/refusal'
import { guidOf, recordsIn, valueAt, type Row } from '../../format/row'

export interface RowsOptions {
  /** Sends the search as it stands now. */
  ask(page: { fresh: boolean; limit: number; offset: number }): Promise<unknown>
  mapData?(row: Row): Row
  /** From all rows loaded so far to the rows to show. */
  transform(rows: readonly Row[]): readonly Row[]
}

const log = new Logger('Advanced Table')

/** The rows, loaded page by page. */
export function createRows({ ask, mapData = (row) => row, transform }: RowsOptions) {
  let latest = 0
  /** How many records the last answer knew of. */
  let known = 0

  const rows = shallowReactive({
    results: [] as readonly Row[],
    rawResults: [] as readonly Row[],
    hits: 0,
    limit: 50,
    /** Of the last page that came. */
    offset: 0,
    loading: false,
    loadingMore: false,
    hasMore: true,
    /** Whether a search was ever answered: only then does an empty list mean that there is nothing. */
    answered: false,
    /** Why the last search, or the last next page, did not come. */
    failure: '',
    moreFailure: '',
    busy: false,

    /**
     * Resolves to what the reply of a first page gave as its total, or to nothing when no first page was taken over.
     * An answer is dropped when another search was sent meanwhile. `whole`: all pages that were loaded, at once.
     */
    async load(fresh = false, next = false, silent = false, whole = false): Promise<{ hits: unknown } | undefined> {
      const search = ++latest
      const last = whole ? rows.offset : 0
      const limit = last + rows.limit
      const offset = next ? rows.offset + limit : 0
      rows.busy = true
      rows.loadingMore = next
      rows.loading = !next && (!silent || rows.loading)
      try {
        const reply = await ask({ fresh, limit, offset })
        if (search !== latest) return undefined
        const hits = isObject(reply) ? reply.hits : undefined
        const before = known
        known = Number(hits) || 0
        if (next && known < before) {
          // What was removed meanwhile moved others up, past the beginning of this page.
          rows.offset = offset
          return await rows.load(true, false, true, true)
        }
        const found = recordsIn(isObject(reply) ? reply.results : reply)
        const loaded = found.map(mapData)
        rows.rawResults = next ? withoutRepeats([...rows.rawResults, ...loaded]) : withoutRepeats(loaded)
        rows.results = transform(rows.rawResults)
        rows.offset = offset + last
        rows.hasMore = found.length === limit
        rows.moreFailure = ''
        if (next) return undefined
        rows.hits = Number(hits) || 0
        rows.answered = true
        rows.failure = ''
        return { hits }
      } catch (error) {
        if (search !== latest) return undefined
        log.warn('Unable to execute search due to', messageOf(error))
        if (next) rows.moreFailure = reasonOf(error)
        else rows.failure = reasonOf(error)
        return undefined
      } finally {
        if (search === latest) Object.assign(rows, { busy: false, loading: false, loadingMore: false })
      }
    },

    /** Takes out what is gone from the cluster. */
    drop(guid: string): void {
      const isLeft = (row: Row) => guidOf(row) !== guid
      if (!rows.rawResults.every(isLeft)) rows.hits = Math.max(0, rows.hits - 1)
      rows.rawResults = rows.rawResults.filter(isLeft)
      rows.results = rows.results.filter(isLeft)
    },

    /** Sorts what is loaded, until the cluster has answered the search in that order. */
    sort(key: string, type: 'asc' | 'desc'): void {
      const ascending = rows.results.toSorted((a, b) => compare(valueAt(a, key), valueAt(b, key)))
      rows.results = type === 'asc' ? ascending : ascending.toReversed()
    },

    /** Whatever is still on its way comes too late. */
    stop(): void {
      latest++
    },
  })
  return rows
}

/** A record that was made between two pages moves the last row of the one to the top of the other. */
function withoutRepeats(rows: readonly Row[]): readonly Row[] {
  const seen = new Set<string>()
  return rows.filter((row) => {
    const guid = guidOf(row)
    const isNew = !guid || !seen.has(guid)
    seen.add(guid)
    return isNew
  })
}

/** Smaller first, and before it what has no value. */
function compare(a: unknown, b: unknown): number {
  const [hasA, hasB] = [a !== undefined && a !== null, b !== undefined && b !== null]
  if (!hasA || !hasB) return Number(hasA) - Number(hasB)
  return a! < b! ? -1 : Number(a! > b!)
}

export type Rows = ReturnType<typeof createRows>
