// Colours, axes and cut names of charts in a conversation. No colour is used twice in a chart.

export const SERIES_COLORS = [
  '#3987e5',
  '#d95926',
  '#199e70',
  '#c98500',
  '#d55181',
  '#008300',
  '#9085e9',
  '#e66767',
] as const
/** For what adds up the rest. */
export const OTHER_COLOR = '#6f6e69'
/** Steps of the heat scale, from the quietest to the busiest. */
export const RAMP = ['#1c5cab', '#2a78d6', '#5598e7', '#86b6ef', '#b7d3f6'] as const

const between = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value))

/** The colour of a series. Those beyond the eighth share the last one. */
export const seriesColor = (index: number): string => SERIES_COLORS[between(0, index, SERIES_COLORS.length - 1)]!

export function heatColor(value: number, max: number): string | null {
  if (!(value > 0 && max > 0)) return null
  return RAMP[between(0, Math.floor((value / max) * RAMP.length - 1e-9), RAMP.length - 1)]!
}

export function niceStep(span: number, count: number): number {
  const raw = Math.max(span / Math.max(1, count), 1e-300)
  const power = 10 ** Math.floor(Math.log10(raw))
  return power * ([1, 2, 2.5, 5].find((step) => raw / power <= step) ?? 10)
}

export interface ChartScale {
  min: number
  max: number
  ticks: number[]
}

/** A scale with round numbers that always holds zero. */
export function niceScale(low: number, high: number, count = 6): ChartScale {
  const least = Math.min(0, low)
  const most = Math.max(0, high) || (least === 0 ? 1 : 0)
  const step = niceStep(most - least, count)
  const [first, last] = [Math.floor(least / step), Math.ceil(most / step)]
  const ticks = Array.from({ length: last - first + 1 }, (_, i) => Number(((first + i) * step).toPrecision(12)))
  return { min: first * step, max: last * step, ticks }
}

/** At most `count` of the values, spread evenly from the first to the last. */
export function pickTicks(values: readonly number[], count: number): number[] {
  if (values.length <= count) return [...values]
  const apart = (values.length - 1) / (count - 1)
  return [...new Set(Array.from({ length: count }, (_, i) => values[Math.round(i * apart)]!))]
}

/** Signs that are as wide as two others. */
const WIDE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/gu
const charactersOf = (text: string) => text.length + (text.match(WIDE)?.length ?? 0)

/** Cuts a name that is too long for its room. */
export function fitText(text: string, width: number, each = 6.6): string {
  const room = Math.max(1, Math.floor(width / each))
  if (charactersOf(text) <= room) return text
  const [first = '', ...rest] = text
  let kept = first
  for (const sign of rest) {
    if (charactersOf(kept + sign) > room - 1) break
    kept += sign
  }
  return `${kept.trimEnd()}…`
}

/** The width of a figure that is printed in 12 px. One that is cut off would read as another. */
export const figureWidth = (text: string): number =>
  [...text].reduce((sum, sign) => sum + (/[.,:\s]/.test(sign) ? 3.4 : /[a-z%]/i.test(sign) ? 8.4 : 7.2), 0)
