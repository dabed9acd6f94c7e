// Charts come back from the disk of the computer. One that is damaged there is never drawn in part.

import type { ChartFigures, ChartPlots, LinePlot, PartsPlot } from '#libs/assistant/chart-plots'
import type { ChartForm, ChartRecord } from '#libs/assistant/charts'
import { isObject } from '#libs/values'
import { isTime, isTimeZone } from './formats'

type Check = (value: unknown) => boolean
/**
 * A field that is left out here is not tested at all. `xType` of a line needs no more than its own
 * check, while the shape of `series` is settled in a second step.
 */
type Fields<Checked> = { [Name in keyof Checked]?: Check }

const number = Number.isFinite as Check
const text: Check = (value) => typeof value === 'string'
const oneOf =
  (...values: unknown[]): Check =>
  (value) =>
    values.includes(value)
const maybe =
  (check: Check): Check =>
  (value) =>
    value === null || value === undefined || check(value)
/**
 * An empty list passes, since `every` finds nothing to object to.
 */
const list =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every((one) => check(one))
/**
 * The order matters. `isObject` comes first so that fields can be read, and `more` comes last so
 * that it can rely on the types that the field checks have proved. Fields without a check are
 * ignored.
 */
const record =
  <Checked>(fields: Fields<Checked>, more: (checked: Checked) => boolean = () => true): Check =>
  (value) =>
    isObject(value) &&
    Object.entries<Check | undefined>(fields).every(([name, check]) => check!(value[name])) &&
    more(value as Checked)

const figures: Fields<ChartFigures> = {
  format: oneOf('number', 'currency', 'percent', 'duration'),
  currency: maybe(text),
}
const named = { label: text, value: number }
const changes = list(record<ChartPlots['diff']['changes'][number]>({ field: text, old: text, new: text }))
/**
 * A point is a pair of place and value. The value may be null, the place may not: with numbers as
 * places, `[5, null]` passes and `[null, 5]` does not.
 */
const points = (x: Check) => list((one) => Array.isArray(one) && x(one[0]) && maybe(number)(one[1]))
/** Points say whether they stand at times. */
const placed = (xType: unknown) => points(xType === 'number' ? number : isTime)

/**
 * Series are first checked as mere objects, because the check for their points depends on `xType`,
 * which is known to be valid once the fields have passed.
 */
const line = record<LinePlot>(
  {
    ...figures,
    xType: oneOf('time', 'number'),
    interval: maybe(text),
    timeZone: maybe(isTimeZone),
    series: list(isObject),
  },
  ({ xType, series }) => series.every(record({ label: text, points: placed(xType) })),
)
const parts = record<PartsPlot>({ ...figures, parts: list(record({ ...named, share: number })), total: number })

/**
 * Rules between fields stand in the second argument. With three categories, each series of bars
 * needs three values, null where there is none. A link of a sankey holds indexes: with two entries
 * in `left`, `from` may be 0 or 1, while 2, -1 and 0.5 are no keys of the array and fail. A table
 * needs just an object here, as its columns and rows are checked apart from the plot.
 */
const PLOTS: Record<ChartForm, Check> = {
  number: record<ChartPlots['number']>(
    {
      ...figures,
      value: number,
      timeZone: maybe(isTimeZone),
      compare: maybe(record({ delta: number, ratio: maybe(number), label: text })),
    },
    ({ xType, trend }) => maybe(placed(xType))(trend),
  ),
  kpis: record<ChartPlots['kpis']>({ tiles: list(record({ ...figures, ...named })) }),
  bars: record<ChartPlots['bars']>(
    {
      ...figures,
      layout: oneOf('ranked', 'grouped', 'stacked'),
      categories: list(text),
      series: list(record({ label: text, values: list(maybe(number)) })),
    },
    ({ categories, series }) => series.every(({ values }) => values.length === categories.length),
  ),
  line,
  area: line,
  pie: parts,
  donut: parts,
  sankey: record<ChartPlots['sankey']>(
    {
      ...figures,
      left: list(record(named)),
      right: list(record(named)),
      links: list(record({ from: number, to: number, value: number })),
    },
    ({ left, right, links }) => links.every(({ from, to }) => from in left && to in right),
  ),
  table: isObject,
  timeline: record<ChartPlots['timeline']>({
    events: list(record({ at: isTime, text, detail: text, changes, gap: maybe(number) })),
  }),
  diff: record<ChartPlots['diff']>({ at: maybe(isTime), user: text, action: text, changes }),
  heatmap: record<ChartPlots['heatmap']>(
    { ...figures, cells: list(list(number)), max: number, days: list(text) },
    ({ cells, days }) => days.length === 7 && cells.length === 7 && cells.every(({ length }) => length === 24),
  ),
}

/**
 * Each chart that isn't blocked needs this, whatever its form. Rows must be arrays, but their
 * cells are not looked at.
 */
const table = record<ChartRecord['table']>({
  columns: list(record({ label: text, format: maybe(text), currency: maybe(text) })),
  rows: list(Array.isArray),
})

/** Whether the cluster warned of the figures: then there are none to draw. */
export const isBlocked = ({ warnings }: ChartRecord): boolean => Array.isArray(warnings) && warnings.length > 0

/** Whether everything is there that the chart's form draws. */
export const isWhole = (chart: ChartRecord): boolean =>
  chart.v === 1 &&
  Object.hasOwn(PLOTS, chart.form) &&
  text(chart.title) &&
  (isBlocked(chart) || (table(chart.table) && PLOTS[chart.form](chart.plot)))
