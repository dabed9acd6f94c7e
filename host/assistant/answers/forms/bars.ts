/*
 * Draws bars in two ways: one ranked series, or several series in groups or stacks. The builder
 * reads the axes and options and checks them, then hands over to one of two generators, each of
 * which returns a plot, a table of the same values and notes for the reader. Helpers add to the
 * shared notes list as they work, so its order follows theirs. Code after a call to `refuse`
 * relies on that call not returning.
 */
import { groupName, isAdditive } from '../facts'
import { axis, formatOf, textColumn, topOf, valueColumn, type Axis, type Fields, type Shown } from '../reading'
import type { Steps } from '../steps'
import type { Builder, ChartSource, Drawing } from '../types'
import { refuse } from '../words'
import { foldRest, MAX_ITEMS, rank, unlistedNote, type Sort } from './ranking'
import { firstSeries, fromSources, nested, yOf } from './series'

interface Read {
  x: Axis
  y: Axis
  shown: Shown
}

export const bars: Builder = (args, sources) => {
  const read = { x: axis(args.x, 'x', 'bars'), y: axis(args.y, 'y', 'bars'), shown: formatOf(args) }
  // Defaults depend on the request: one source without `series` is ranked from the highest down,
  // while a `series` or a second source gives groups.
  const { layout = args.series !== undefined || sources.length > 1 ? 'grouped' : 'ranked', sort = 'desc' } = args
  if (layout !== 'ranked' && layout !== 'grouped' && layout !== 'stacked')
    return refuse('`layout` is "ranked", "grouped" or "stacked".')
  if (sort !== 'desc' && sort !== 'asc' && sort !== 'none')
    return refuse('`sort` is "desc", "asc" or "none" (the cluster\'s own order).')
  return layout === 'ranked' ? ranked(args, sources, { ...read, sort }) : sideBySide(args, sources, { ...read, layout })
}

function* ranked(
  args: Fields,
  sources: readonly ChartSource[],
  { x, y, shown, sort }: Read & { sort: Sort },
): Steps<Drawing> {
  if (sources.length > 1 || args.series !== undefined)
    refuse('Ranked bars show one series. Use "layout": "grouped" or "stacked" for several.')
  const source = sources[0]!
  const { field, label } = yOf(source, y)
  const notes: string[] = []
  const top = topOf(args, MAX_ITEMS)
  // Ranking comes before folding, so the limit on items cuts the list in its chosen order.
  const ranking = yield* rank(source, x.field, field, sort, notes)
  const { parts, other } = foldRest(ranking, top ?? MAX_ITEMS, false, notes)
  // Names are put into words after ranking, and the table reuses these texts by index, so both
  // must keep the order of `parts`.
  const categories = parts.map(({ name }) => groupName(source, x.field, name))
  // May stay empty on the plot's axis; "Value" fills in just for the series and the table column,
  // which need a name.
  const yLabel = label || y.label
  return {
    plot: {
      layout: 'ranked',
      categories,
      series: [{ label: yLabel || 'Value', values: parts.map(({ value }) => value) }],
      other,
      xLabel: x.label,
      yLabel,
      ...shown,
    },
    table: {
      columns: [textColumn(x.label || 'Category'), valueColumn(yLabel || 'Value', shown)],
      rows: parts.map(({ value }, i) => [categories[i]!, value]),
    },
    notes: [...notes, ...unlistedNote(source, field, 'this chart')],
  }
}

/** Several series, in groups or on top of each other. */
function* sideBySide(
  args: Fields,
  sources: readonly ChartSource[],
  { x, y, shown, layout }: Read & { layout: 'grouped' | 'stacked' },
): Steps<Drawing> {
  if (args.top !== undefined) refuse('`top` is for ranked bars, a pie and a donut.')
  // A `series` argument splits groups by an inner aggregation; without it the series come from the
  // sources themselves.
  const split = args.series === undefined ? null : yield* nested(args.series, sources, x.field)
  const all = split ?? (yield* fromSources(sources, x.field, y))
  const notes: string[] = []
  const kept = firstSeries(all.series, notes)
  const count = all.categories.length
  if (count > MAX_ITEMS) notes.push(`Showing the first ${MAX_ITEMS} of ${count} categories.`)
  const categories = all.categories.slice(0, MAX_ITEMS).map((name) => groupName(sources[0]!, x.field, name))
  // `valueAt` takes a position in the full category list. Cutting that list from the front keeps
  // positions equal; dropping or reordering entries would pair values with the wrong names.
  const series = kept.map(({ label, valueAt }) => ({ label, values: categories.map((_, i) => valueAt(i)) }))
  if (layout === 'stacked') {
    // With a split, the value must be the record count. Otherwise every source has to draw a count
    // or a sum, so a single average among them is enough to refuse.
    const addsUp = split
      ? split.value === 'doc_count'
      : sources.every((source) => isAdditive(source, yOf(source, y).field))
    if (!addsUp)
      refuse(
        'Only counts and sums stack: a stack\'s height adds its parts up. Use "layout": "grouped" for averages, minimums or maximums.',
      )
    // Null marks a missing value and is let through. The check runs on the series and categories
    // kept after the cuts.
    if (series.some(({ values }) => values.some((value) => value !== null && value < 0)))
      refuse('A stack cannot hold a value below zero. Use "layout": "grouped".')
    notes.push('The height of each stack adds up its parts, worked out by Kelm Studio.')
  }
  return {
    plot: { layout, categories, series, other: false, xLabel: x.label, yLabel: y.label, ...shown },
    table: {
      columns: [textColumn(x.label || 'Category'), ...series.map(({ label }) => valueColumn(label, shown))],
      rows: categories.map((label, i) => [label, ...series.map(({ values }) => values[i]!)]),
    },
    notes,
  }
}
