// Every form of chart in the states that are hard to draw: where one looks at them, and what tests and figures open.

import type { ChartFigures, ChartPlots, LinePlot } from '#libs/assistant/chart-plots'
import type { ChartColumn, ChartForm, ChartRecord } from '#libs/assistant/charts'

const DAY = 86_400_000
const START = Date.UTC(2026, 11, 10)
const NAMES = ['De Groene Hof', 'Moss & Daughters', 'Tuinland Noord', 'Garten Weber', 'Jardin Lemaire', 'Hofje 12']
const LONG = 'Coöperatieve Tuinbouwvereniging "Het Hoge Noorden" van Groningen en Drenthe'

const plain: ChartFigures = { format: 'number', currency: null }
const euros: ChartFigures = { format: 'currency', currency: 'EUR' }
const text = (label: string): ChartColumn => ({ label, format: 'text' })
const values = (label: string, { format, currency }: ChartFigures = plain): ChartColumn => ({
  label,
  format,
  currency,
  align: 'end',
})

function chart<Form extends ChartForm>(
  form: Form,
  plot: ChartPlots[Form],
  table: ChartRecord['table'] = { columns: [], rows: [] },
  more: Partial<ChartRecord> = {},
): ChartRecord {
  return {
    v: 1,
    form,
    title: 'Revenue by customer',
    subtitle: 'This quarter',
    counted: ['Counted in storage "orders": 1,284 records where created from 2026-10-01, grouped by customer.'],
    table,
    plot: { ...plot },
    query: '{ "aggs": {} }',
    truncated: false,
    ...more,
  }
}

type Bars = ChartPlots['bars']
function bars(categories: string[], series: Bars['series'], plot: Partial<Bars> = {}, more?: Partial<ChartRecord>) {
  const whole: Bars = { ...euros, layout: 'ranked', other: false, xLabel: '', yLabel: '', ...plot, categories, series }
  const rows = categories.map((name, i) => [name, ...series.map((one) => one.values[i] ?? null)])
  return chart(
    'bars',
    whole,
    { columns: [text('Customer'), ...series.map(({ label }) => values(label, whole))], rows },
    more,
  )
}
const one = (...all: (number | null)[]) => [{ label: 'Total', values: all }]

function line(form: 'line' | 'area', series: LinePlot['series'], plot: Partial<LinePlot> = {}) {
  const whole: LinePlot = { ...plain, xType: 'time', interval: 'day', xLabel: '', yLabel: '', ...plot, series }
  const rows = series[0]!.points.map(([x], i) => [x, ...series.map(({ points }) => points[i]?.[1] ?? null)])
  const columns: ChartColumn[] = [{ label: 'Time', format: 'date' }, ...series.map(({ label }) => values(label, whole))]
  return chart(form, whole, { columns, rows }, { title: 'Orders per day' })
}
const days = (all: (number | null)[], step = DAY) =>
  all.map((value, i): [number, number | null] => [START + i * step, value])
const wave = (length: number, height = 60) =>
  Array.from({ length }, (_, i) => Math.round(height * (1 + Math.sin(i / 3) * Math.cos(i / 17))))

function parts(form: 'pie' | 'donut', all: Record<string, number>, figures = plain) {
  const total = Object.values(all).reduce((sum, value) => sum + value, 0)
  const shares = Object.entries(all).map(([label, value]) => ({ label, value, share: value / total }))
  const columns = [text('Channel'), values('Orders', figures), values('Share', { format: 'percent', currency: null })]
  const rows = shares.map(({ label, value, share }) => [label, value, share])
  return chart(form, { ...figures, parts: shares, total, other: 'Other' in all }, { columns, rows })
}

const number = (plot: Partial<ChartPlots['number']>) =>
  chart(
    'number',
    { ...plain, value: 163, trend: null, compare: null, ...plot },
    { columns: [text(''), values('Value')], rows: [['Now', 163]] },
  )
const tiles = (...all: [string, number, ChartFigures][]) =>
  chart('kpis', { tiles: all.map(([label, value, figures]) => ({ label, value, ...figures })) })

function flow(left: string[], right: string[], heads = ['Channel', 'Status']) {
  const links = left.flatMap((_, from) => right.map((_, to) => ({ from, to, value: 400 / (1 + from * from * 3 + to) })))
  const side = (names: string[], end: 'from' | 'to') =>
    names.map((label, i) => ({
      label,
      value: links.reduce((sum, link) => sum + (link[end] === i ? link.value : 0), 0),
    }))
  const [leftLabel, rightLabel] = heads as [string, string]
  return chart('sankey', { ...plain, left: side(left, 'from'), right: side(right, 'to'), links, leftLabel, rightLabel })
}

const heat = (valueAt: (day: number, hour: number) => number) => {
  const cells = Array.from({ length: 7 }, (_, day) => Array.from({ length: 24 }, (_, hour) => valueAt(day, hour)))
  const max = Math.max(...cells.flat())
  return chart('heatmap', { ...plain, cells, max, days: ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'] })
}

const change = { field: 'status', old: '"new"', new: '"sent to the customer with the first van of Monday"' }
const event = (after: number, text: string, more = {}) => ({
  at: START + after,
  text,
  detail: '',
  warn: false,
  changes: [],
  gap: after || null,
  ...more,
})

const wide: ChartColumn[] = [
  text('Customer'),
  { label: 'Since', format: 'date' },
  { label: 'Last order', format: 'time' },
  values('Total', euros),
  values('Share', { format: 'percent', currency: null }),
  text('Note'),
]
const ranked = bars(NAMES, one(18_420.35, 12_911.8, 9846.1, 7210.45, 5388.2, 2964.75))
const many = Array.from({ length: 30 }, (_, i) => `Customer ${i + 1}`)

export const exhibits: Record<string, ChartRecord | null> = {
  'bars, few': ranked,
  'bars, one': bars(['constructor'], one(5)),
  'bars, most': bars([...many, 'Other'], one(...many.map((_, i) => 9000 / (i + 1)), 31_000), { other: true, ...plain }),
  'bars, below zero, missing and equal': bars(['Gain', 'Gain', 'Loss', '__proto__'], one(10, 10, -5, null), plain),
  'bars, long figures': bars(['Gain', 'Loss'], one(1_234_567_890.12, -987_654_321.98)),
  'bars, nothing': bars(['Gain', 'Loss'], one(0, 0), plain),
  'bars, long names': bars([LONG, '東京都立園芸高等学校同窓会事務局', 'Hofje 12'], one(3, 2, 1), plain),
  'bars, grouped': bars(
    NAMES.slice(0, 3),
    [
      { label: 'Web shop', values: [98, 40, null] },
      { label: 'Phone', values: [12, -30, 8] },
    ],
    { ...plain, layout: 'grouped' },
  ),
  'bars, stacked': bars(
    NAMES.slice(0, 3),
    [
      { label: 'Web shop', values: [3, 4, 1] },
      { label: 'Phone', values: [null, 1, 0] },
      { label: 'Shop', values: [2, 1, 5] },
    ],
    { ...plain, layout: 'stacked' },
  ),
  'bars, grouped, long marks': bars(
    NAMES.slice(0, 3),
    [
      { label: 'Packed', values: [2000, 900, 600] },
      { label: 'Sent', values: [1400, 700, 60] },
    ],
    { format: 'duration', currency: null, layout: 'grouped' },
  ),
  'bars, stacked, long marks': bars(
    NAMES.slice(0, 2),
    [
      { label: 'Packed', values: [9900, 4200] },
      { label: 'Sent', values: [5400, 60] },
    ],
    { format: 'duration', currency: null, layout: 'stacked' },
  ),
  'line, few': line(
    'line',
    [
      { label: 'Web shop', points: days(wave(21)) },
      { label: 'Phone', points: days(wave(21, 12)) },
    ],
    { timeZone: 'Europe/Amsterdam' },
  ),
  'line, one value': line('line', [{ label: 'Orders', points: days([7]) }]),
  'line, most': line('line', [{ label: 'Orders', points: days(wave(1200)) }]),
  'line, a gap and a long figure': line(
    'line',
    [{ label: 'Revenue', points: days([100_000, 250_000, null, 90_000, 1_234_567_890.12]) }],
    euros,
  ),
  'line, hours': line('line', [{ label: 'Orders', points: days(wave(30), DAY / 24) }], {
    interval: 'hour',
    timeZone: 'Europe/Amsterdam',
  }),
  'line, numbers': line(
    'line',
    [
      {
        label: 'Orders',
        points: [
          [1, 5],
          [500, 8],
          [2500, 2],
        ],
      },
    ],
    { xType: 'number', interval: null },
  ),
  'area, below zero': line('area', [{ label: 'Stock', points: days([40, -20, 0, -35, 60]) }]),
  'area, several': line('area', [
    { label: 'Web shop', points: days(wave(9)) },
    { label: 'Phone', points: days(wave(12, 12)) },
  ]),
  'pie, few': parts('pie', { 'Web shop': 60, Phone: 30, Market: 6, Other: 4 }),
  'donut, few': parts('donut', { 'Web shop': 18_420.35, Phone: 12_911.8, [LONG]: 9846.1 }, euros),
  'donut, one': parts('donut', { 'Web shop': 12, Phone: 0 }),
  'number, few': number({ compare: { value: 290, delta: -127, ratio: -0.438, label: 'last week' } }),
  'number, alone': number({ value: 1_234_567.5, ...euros }),
  'number, trend': number({ trend: days([3, 5, null, 4, 9]) }),
  'number, trend and change': number({
    trend: days(wave(40)),
    compare: { value: 0, delta: 163, ratio: null, label: 'the earlier period' },
  }),
  'number, trend over numbers': number({
    trend: [
      [1, 4],
      [2, 8],
    ],
    xType: 'number',
  }),
  'figures, few': tiles(['Revenue', 18_420.35, euros], ['Orders', 163, plain]),
  'figures, most': tiles(
    ['Revenue', 1_234_567.89, euros],
    ['Orders', -163, plain],
    ['Returned', 0.123, { format: 'percent', currency: null }],
    ['Time until it is sent to the customer', 93_784, { format: 'duration', currency: null }],
  ),
  'flow, few': flow(['Web shop', 'Phone', 'Other'], ['Paid', 'Open']),
  'flow, most': flow([...many.slice(0, 7), LONG], [...many.slice(7, 14), 'Other'], ['', '']),
  'heatmap, few': heat((day, hour) => Math.max(0, Math.round(40 * Math.sin((hour - 6) / 4) - day * 4))),
  'heatmap, nothing': heat(() => 0),
  'table, few': chart(
    'table',
    {},
    {
      columns: wide,
      rows: NAMES.map((name, i) => [name, START - i * 40 * DAY, START, 1800 / (i + 1), 0.1 * i, i % 2 ? null : LONG]),
    },
  ),
  'table, most': chart(
    'table',
    {},
    { columns: wide.slice(0, 4), rows: Array.from({ length: 200 }, (_, i) => [`Customer ${i}`, START, START, i]) },
    { truncated: true },
  ),
  'timeline, few': chart('timeline', {
    events: [
      event(0, 'Order placed', { detail: 'web shop' }),
      event(185_000, LONG, { warn: true, detail: '500' }),
      event(DAY, 'Order changed', { changes: [change] }),
    ],
  }),
  'diff, few': chart('diff', {
    at: START,
    user: 'Sanne de Vries',
    action: 'updated',
    changes: [change, { field: LONG, old: '', new: '42' }],
  }),
  masked: { ...ranked, masked: { unlock: 'Ask an administrator of this cluster.' } },
  flagged: {
    ...ranked,
    plot: {},
    table: { columns: [], rows: [] },
    query_cut: true,
    warnings: [{ field: 'totl', problem: 'unknown field', suggestion: 'total' }],
  },
  damaged: { ...ranked, plot: { ...ranked.plot, series: [{ label: 'Total', values: [1] }] } },
  'no longer kept': null,
}

/** As many charts as a long conversation has, with the largest among them. */
export function crowd(count: number): (ChartRecord | null)[] {
  const all = Object.values(exhibits)
  return Array.from({ length: count }, (_, i) => all[i % all.length]!)
}
