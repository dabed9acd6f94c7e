// Where the bars of a chart stand, in pixels from the drawing's upper left corner.

import type { ChartPlots } from '#libs/assistant/chart-plots'
import { formatChartAxis, formatChartValue } from './formats'
import { figureWidth, fitText, niceScale, OTHER_COLOR, seriesColor } from './scales'

const GAP = 2
const ROW_GAP = 8
const BESIDE_FIGURE = 6
const GROUPED = 9
const STACKED = 14
const RANKED = 12
/** With less room for the bars, names go above them. */
const LEAST_PLOT = 40
/** The room at the right edge, within the drawing and beside it. */
const EDGE = 12
/** The marks of an axis are printed smaller than figures. */
const MARK_SIZE = 10.5 / 12

export interface Bar {
  path: string
  color: string
}

const px = (value: number) => Number(value.toFixed(2))

/** A bar from one place to another, round where it ends. */
export function barPath(from: number, to: number, top: number, thickness: number, isRound: boolean): string {
  const length = Math.abs(to - from)
  if (length < 0.499) return ''
  const r = isRound ? px(Math.min(4, thickness / 2, length)) : 0
  const [way, turn] = to > from ? [r, 1] : [-r, 0]
  const side = `h${px(to - from - way)}a${r} ${r} 0 0 ${turn} ${way} ${r}v${px(thickness - 2 * r)}`
  return `M${px(from)} ${top}${side}a${r} ${r} 0 0 ${turn} ${-way} ${r}H${px(from)}Z`
}

export function layBars(plot: ChartPlots['bars'], width: number) {
  const { layout, categories, series, format, currency } = plot
  const isRanked = layout === 'ranked'
  const isStacked = layout === 'stacked'
  const figures = series[0]?.values ?? []
  const stacks = categories.map((_, i) => series.reduce((sum, { values }) => sum + Math.max(0, values[i] ?? 0), 0))

  const beside = Math.round(Math.min(150, Math.max(72, width * 0.3)))
  const all = isStacked ? stacks : series.flatMap(({ values }) => values.map((value) => value ?? 0))
  const [low, high] = [Math.min(0, ...all), Math.max(0, ...all)]
  const scale = isRanked
    ? { min: low, max: high === low ? low + 1 : high, ticks: [] }
    : niceScale(low, high, Math.max(4, Math.floor((width - beside) / 70)))
  const marks = scale.ticks.map((tick) => formatChartAxis(tick, format, currency))
  const markWidth = Math.max(0, ...marks.map(figureWidth)) * MARK_SIZE

  // Figures stand behind the ends of their bars, those below zero before them. A long one gets the room that it needs.
  const printed = isRanked ? figures : isStacked ? stacks : []
  const roomFor = (values: readonly (number | null)[]) =>
    Math.max(
      0,
      ...values.map((value) => BESIDE_FIGURE + Math.floor(figureWidth(formatChartValue(value, format, currency)))),
    )
  const right =
    layout === 'grouped'
      ? Math.max(EDGE, Math.ceil(markWidth / 2) - EDGE)
      : Math.max(70, roomFor(printed.filter((value) => (value ?? 0) >= 0)))
  const before = roomFor(printed.filter((value) => (value ?? 0) < 0))

  const isTight = width - beside - before - right < LEAST_PLOT
  const areNamesAbove = isRanked && (isTight || categories.some((name) => fitText(name, beside - 14) !== name))
  const labelWidth = areNamesAbove ? 0 : beside
  const left = labelWidth + before

  const x = (value: number) =>
    left + ((value - scale.min) / (scale.max - scale.min)) * Math.max(1, width - left - right)
  // Every mark has its line. Where their names would touch, only some are named, zero among them.
  const [first = 0, second = 0] = scale.ticks
  const every = Math.ceil((markWidth + BESIDE_FIGURE) / (x(second) - x(first)))
  const ticks = scale.ticks.map((value, i) => ({
    value,
    x: x(value),
    text: (i - scale.ticks.indexOf(0)) % every ? '' : marks[i],
  }))

  const grouped = (GROUPED + GAP) * series.length - GAP
  const rowHeight = isRanked ? (areNamesAbove ? 32 : 18) : isStacked ? STACKED : Math.max(GROUPED, grouped)
  const plotHeight = categories.length * (rowHeight + ROW_GAP)

  const isOther = (i: number) => isRanked && plot.other && i === categories.length - 1
  const colorOf = (i: number, at: number) => (isOther(i) ? OTHER_COLOR : seriesColor(at))

  function stackAt(i: number, top: number): Bar[] {
    const shown = [...series.keys()].filter((at) => (series[at]!.values[i] ?? 0) > 0)
    let sum = 0
    return shown.map((at) => {
      const from = x(sum)
      sum += series[at]!.values[i]!
      const isLast = at === shown.at(-1)
      const to = Math.max(from + 0.5, x(sum) - (isLast ? 0 : GAP))
      return { path: barPath(from, to, top, STACKED, isLast), color: colorOf(i, at) }
    })
  }

  const rows = categories.map((name, i) => {
    const top = i * (rowHeight + ROW_GAP) + 4
    const barTop = top + (areNamesAbove ? 20 : 3)
    const barOf = (at: number, barAt: number, thickness: number) => ({
      path: barPath(x(0), x(series[at]!.values[i] ?? 0), barAt, thickness, true),
      color: colorOf(i, at),
    })
    const value = printed[i] ?? null
    const isNegative = value !== null && value < 0
    return {
      name,
      top,
      isOther: isOther(i),
      label: fitText(name, areNamesAbove ? width - 8 : labelWidth - 14),
      labelY: top + (areNamesAbove ? 6 : rowHeight / 2),
      bars: isRanked
        ? series.slice(0, 1).map((_, at) => barOf(at, barTop, RANKED))
        : isStacked
          ? stackAt(i, top)
          : series.map((_, at) => barOf(at, top + at * (GROUPED + GAP), GROUPED)),
      figure: layout !== 'grouped' && {
        text: formatChartValue(value, format, currency),
        x: x(value ?? 0) + (isNegative ? -BESIDE_FIGURE : BESIDE_FIGURE),
        y: barTop + 6,
        anchor: isNegative ? ('end' as const) : ('start' as const),
      },
    }
  })

  return {
    rows,
    rowHeight,
    plotHeight,
    height: plotHeight + (isRanked ? 0 : 20),
    areNamesAbove,
    labelX: areNamesAbove ? 0 : labelWidth - 10,
    ticks,
    zero: x(0),
    end: x(high),
    x,
    colorOf,
  }
}
