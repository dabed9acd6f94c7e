import { Logger } from '#core/events/logger'
import { isObject, messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import { reasonOf } from '../../form/refusal'
import { guidOf, recordsIn, valueAt, type Row } from '../../format/row'

export interface RowsOptions {
  /** Sends the search as it stands now. */
  ask(page: { fresh: boolean; limit: number; offset: number }): Promise<unknown>
  mapData?(row: Row): Row
  /** Makes the rows to show out of all rows loaded so far. */
  transform(rows: readonly Row[]): readonly Row[]
}

const log = new Logger('Advanced Table')

/** The rows, loaded page by page. */
export function createRows({ ask, mapData = (row) => row, transform }: RowsOptions) {
  let latest = 0
  /** The number of records that the last answer knew of. */
  let known = 0

  const rows = shallowReactive({
    results: [] as readonly Row[],
    rawResults: [] as readonly Row[],
    hits: 0,
    limit: 50,
    /** The offset of the last page that came. */
    offset: 0,
    loading: false,
    loadingMore: false,
    hasMore: true,
    /** Was a search ever answered? Only then does an empty list mean that there is nothing. */
    answered: false,
    /** Why the last search, or the last next page, did not come. */
    failure: '',
    moreFailure: '',
    busy: false,

    /**
     * Loads a page of rows. Resolves to the total that the reply of a first page gave, or to nothing when no first page
     * was taken over. An answer is dropped when another search was sent meanwhile. With `whole` all pages that were
     * loaded are read again at once.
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
          // Records that were removed meanwhile have moved others up, past the beginning of this page.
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

    /** Takes out a record that is gone from the cluster. */
    drop(guid: string): void {
      const isLeft = (row: Row) => guidOf(row) !== guid
      if (!rows.rawResults.every(isLeft)) rows.hits = Math.max(0, rows.hits - 1)
      rows.rawResults = rows.rawResults.filter(isLeft)
      rows.results = rows.results.filter(isLeft)
    },

    /** Sorts the loaded rows, until the cluster has answered the search in that order. */
    sort(key: string, type: 'asc' | 'desc'): void {
      const ascending = rows.results.toSorted((a, b) => compare(valueAt(a, key), valueAt(b, key)))
      rows.results = type === 'asc' ? ascending : ascending.toReversed()
    },

    /** Drops whatever is still on its way. */
    stop(): void {
      latest++
    },
  })
  return rows
}

/** Leaves out repeated rows. A record made between two pages moves the last row of one to the top of the next. */
function withoutRepeats(rows: readonly Row[]): readonly Row[] {
  const seen = new Set<string>()
  return rows.filter((row) => {
    const guid = guidOf(row)
    const isNew = !guid || !seen.has(guid)
    seen.add(guid)
    return isNew
  })
}

/** Orders missing values first, then smaller ones. */
function compare(a: unknown, b: unknown): number {
  const [hasA, hasB] = [a !== undefined && a !== null, b !== undefined && b !== null]
  if (!hasA || !hasB) return Number(hasA) - Number(hasB)
  return a! < b! ? -1 : Number(a! > b!)
}

export type Rows = ReturnType<typeof createRows>
