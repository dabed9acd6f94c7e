/*
 * Draws single figures: one number with an optional trend and comparison, or a row of two to four
 * tiles. Every figure passes through one reader that refuses whatever is not a number. The trend
 * borrows the point reading of the line form, and the comparison is worked out from the main
 * figure, which therefore has to be read first. Results used for a trend or comparison are handed
 * back in `also`, next to the plot and table.
 */
import { isObject } from '#libs/values'
import { zoneOf } from '../facts'
import { axis, axisIfGiven, checkKeys, formatOf, rowsOf, textColumn, valueAt, valueColumn, type Axis } from '../reading'
import type { Builder, ChartSource, Resolve } from '../types'
import { LABEL_CHARS, modelText, refuse } from '../words'
import { latest, MAX_POINTS, readXs, xColumn, ysOf } from './lines'

const MAX_TILES = 4

/** The figure at a source: a number, or a metric's value. */
function oneNumber({ value, path, id }: ChartSource, wanted: Axis | null): number {
  // An object is read at the wanted field, or at `value` when none was named, so { value: 12.5 }
  // gives 12.5. A bare number stands for itself, but not if a field was asked for, since it has
  // none. A null metric is refused, not shown as 0.
  const own = isObject(value) ? valueAt(value, wanted?.field ?? 'value') : wanted ? undefined : value
  if (typeof own !== 'number')
    return refuse(
      `"${path}" in ${id} is not one number. Point the path at a metric (such as "aggs.spent") or at "total".`,
    )
  return own
}

function* trendOf(given: unknown, resolve: Resolve) {
  if (!isObject(given))
    return refuse('`trend` is { "from": { "result", "path" }, "x": { "field" }, "y": { "field" } }.')
  checkKeys(given, ['from', 'x', 'y'], '`trend`')
  const source = resolve(given.from, 'trend.from')
  const [x, y] = [axis(given.x, 'trend.x', 'trend'), axis(given.y, 'trend.y', 'trend')]
  const rows = rowsOf(source)
  const { xType, xs } = yield* readXs(rows, x.field, 'trend')
  // Values and moments are read from the same rows, so `ys[i]` belongs to `xs[i]`.
  const ys = yield* ysOf(rows, y.field)
  const { points } = yield* latest(xs, (i) => ys[i]!, MAX_POINTS)
  // The zone is that of the trend's own result, which need not be the one behind the figure.
  // Without one the key is left out of the plot.
  const timeZone = zoneOf(source.record)
  const along = { xType, ...(timeZone !== null && { timeZone }) }
  return { along, points, use: { source, field: y.field, role: 'trend' as const } }
}

function compareOf(given: unknown, now: number, resolve: Resolve) {
  if (!isObject(given))
    return refuse(
      '`compare` is { "from": { "result", "path" }, "label": "August" }: the same figure for an earlier period.',
    )
  checkKeys(given, ['from', 'value', 'label'], '`compare`')
  const source = resolve(given.from, 'compare.from')
  const before = oneNumber(source, axisIfGiven(given.value, 'compare.value', 'compare'))
  const delta = now - before
  const label = given.label === undefined ? 'the earlier period' : modelText(given.label, 'compare.label', LABEL_CHARS)
  // Dividing by the absolute value gives the ratio the sign of the change: from -50 to -25 the
  // delta is 25 and the ratio 0.5, a rise. From 0 there is no ratio, so it is null.
  const ratio = before === 0 ? null : delta / Math.abs(before)
  return { figures: { value: before, delta, ratio, label }, use: { source, field: null } }
}

export const number: Builder = function* (args, sources, resolve) {
  if (sources.length > 1) refuse('A number shows one result. For several side by side, use kpis.')
  const shown = formatOf(args)
  const value = oneNumber(sources[0]!, axisIfGiven(args.value, 'value', 'number'))
  const trend = args.trend === undefined ? null : yield* trendOf(args.trend, resolve)
  const compare = args.compare === undefined ? null : compareOf(args.compare, value, resolve)
  const earlier = compare?.figures
  return {
    plot: {
      value,
      trend: trend && trend.points,
      ...trend?.along,
      compare: earlier ?? null,
      ...shown,
    },
    table: {
      columns: [trend ? xColumn(trend.along.xType, '', 'date') : textColumn(''), valueColumn('Value', shown)],
      rows: trend
        ? trend.points
        : [
            ['Now', value],
            ...(earlier
              ? [
                  [earlier.label, earlier.value],
                  ['Change', earlier.delta],
                ]
              : []),
          ],
    },
    notes: earlier ? [`The change against ${earlier.label} is worked out by Kelm Studio from both results.`] : [],
    also: [trend, compare].flatMap((more) => more?.use ?? []),
  }
}

export const kpis: Builder = (_, sources) => {
  if (sources.length < 2 || sources.length > MAX_TILES)
    refuse(`kpis shows 2 to ${MAX_TILES} figures: \`from\` is a list, one entry per figure, each with a \`label\`.`)
  // Format and value field come from each entry and not from the call, so a sum of money and a
  // plain count can stand side by side. The index goes into the argument names, so a refusal can
  // point at the entry.
  const tiles = sources.map((source, i) => {
    const { entry } = source
    if (typeof entry.label !== 'string') refuse('Each kpis entry needs a `label` that says what the figure is.')
    const label = modelText(entry.label, `from[${i}].label`, LABEL_CHARS)
    return { label, value: oneNumber(source, axisIfGiven(entry.value, `from[${i}].value`, 'kpis')), ...formatOf(entry) }
  })
  return {
    plot: { tiles },
    table: {
      columns: tiles.map((tile) => valueColumn(tile.label, tile)),
      rows: [tiles.map(({ value }) => value)],
    },
  }
}
