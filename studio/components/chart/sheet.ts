// Many small charts that are read together: one time axis, one scale, and one colour for each name.

import { valueAt } from '#components/format/row'
import { sheetScale, type Scale } from './geometry'
import { filledOf, longestOf, nameOf, type StatsBucket, type StatsSeries } from './series'
import { numberIn } from './values'

export interface Sheet {
  buckets: readonly StatsBucket[]
  scale: Scale
  /** The names of the series, in the order of their colours. */
  names: readonly string[]
}

/** The data that one chart adds to its sheet. */
export interface SheetPart {
  buckets: readonly StatsBucket[]
  highest: number
  names: readonly string[]
}

export function partOf(answer: readonly StatsSeries[], path: string): SheetPart {
  const filled = filledOf(answer)
  const values = filled.flatMap(({ data }) => data.map((bucket) => numberIn(valueAt(bucket, path)) ?? 0))
  return { buckets: longestOf(filled), highest: Math.max(0, ...values), names: filled.map(nameOf) }
}

/**
 * Makes the sheet for several charts. Its scale ends at `least` or higher. Unchanged parts are taken from the last
 * sheet, so that a chart draws again only what has changed.
 */
export function sheetOf(parts: readonly SheetPart[], names: readonly string[], least: number, last?: Sheet): Sheet {
  const scale = sheetScale(Math.max(least, ...parts.map(({ highest }) => highest)))
  const buckets = newestOf(parts)
  const isSame = last && keysOf(last.buckets) === keysOf(buckets)
  const next = {
    buckets: isSame ? last.buckets : buckets,
    scale: last?.scale.high === scale.high ? last.scale : scale,
    names,
  }
  return isSame && last.scale === next.scale && last.names === names ? last : next
}

/** Keeps the last list when the next one holds the same. */
export const keptList = <Item>(next: readonly Item[], last?: readonly Item[]): readonly Item[] =>
  last?.length === next.length && next.every((item, i) => item === last[i]) ? last : next

/** The newest buckets of all charts, as many as the longest chart has. A chart that lags behind holds nothing back. */
function newestOf(parts: readonly SheetPart[]): StatsBucket[] {
  const all = new Map(parts.flatMap(({ buckets }) => buckets.map((bucket) => [bucket.key, bucket])))
  const longest = Math.max(0, ...parts.map(({ buckets }) => buckets.length))
  const inOrder = [...all.values()].toSorted((a, b) => Number(a.key) - Number(b.key))
  return inOrder.slice(inOrder.length - longest)
}

const keysOf = (buckets: readonly StatsBucket[]) => [buckets.length, buckets[0]?.key, buckets.at(-1)?.key].join(' ')
