// What each form of chart draws, as the host process reads it from the cluster's answers. Times are in milliseconds
// since 1970, shares and ratios are fractions.

/** How the figures of a chart are written. */
export interface ChartFigures {
  format: 'number' | 'currency' | 'percent' | 'duration'
  /** The code of a currency, as "EUR". */
  currency: string | null
}

export interface ChartChange {
  field: string
  old: string
  new: string
}

export interface ChartEvent {
  at: number
  text: string
  detail: string
  warn: boolean
  changes: ChartChange[]
  /** The time since the event before. */
  gap: number | null
}

/** One point of a line. Without a second number the line has a gap there. */
export type ChartPoint = [x: number, y: number | null]

export interface ChartNode {
  label: string
  value: number
}

export interface LinePlot extends ChartFigures {
  xType: 'time' | 'number'
  /** The calendar interval of the points, as "day". */
  interval: string | null
  series: { label: string; points: ChartPoint[] }[]
  xLabel: string
  yLabel: string
  /** The time zone in which the cluster counted. */
  timeZone?: string
}

export interface PartsPlot extends ChartFigures {
  parts: { label: string; value: number; share: number }[]
  total: number
  /** The last part adds up what isn't shown. */
  other: boolean
}

export interface ChartPlots {
  number: ChartFigures & {
    value: number
    trend: ChartPoint[] | null
    /** What the first number of each point is: a time, unless it says otherwise. */
    xType?: 'time' | 'number'
    timeZone?: string
    compare: { value: number; delta: number; ratio: number | null; label: string } | null
  }
  kpis: { tiles: (ChartFigures & { label: string; value: number })[] }
  bars: ChartFigures & {
    layout: 'ranked' | 'grouped' | 'stacked'
    categories: string[]
    series: { label: string; values: (number | null)[] }[]
    /** The last category adds up what isn't shown. */
    other: boolean
    xLabel: string
    yLabel: string
  }
  line: LinePlot
  area: LinePlot
  pie: PartsPlot
  donut: PartsPlot
  sankey: ChartFigures & {
    left: ChartNode[]
    right: ChartNode[]
    /** `from` and `to` are the numbers of nodes. */
    links: { from: number; to: number; value: number }[]
    leftLabel: string
    rightLabel: string
  }
  /** Everything is in the chart's table. */
  table: object
  timeline: { events: ChartEvent[] }
  diff: { at: number | null; user: string; action: string; changes: ChartChange[] }
  /** `cells[weekday][hour]`, from Monday. */
  heatmap: ChartFigures & { cells: number[][]; max: number; days: string[] }
}
