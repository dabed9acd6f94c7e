/*
 * Maps each chart form to the builder that draws it and to the arguments it takes. Forms that
 * share a builder's shape share one set of keys, so line and area, like pie and donut, accept the
 * same call.
 */
import type { ChartForm } from '#libs/assistant/charts'
import type { Builder } from '../types'
import { bars } from './bars'
import { diff, timeline, TIMELINE_KEYS } from './events'
import { kpis, number } from './figures'
import { sankey } from './flows'
import { heatmap } from './heatmap'
import { area, line } from './lines'
import { donut, pie } from './parts'
import { table } from './table'

interface Form {
  build: Builder
  /** What a call of it takes besides what all take. */
  keys: readonly string[]
  /** The same for each result that it names. */
  fromKeys?: readonly string[]
}

const SHOWN = ['format', 'currency']
const OVER_TIME = { keys: ['x', 'y', 'series', ...SHOWN], fromKeys: ['y'] }
const PARTS = { keys: ['x', 'y', 'top', ...SHOWN] }

/**
 * The Record type makes the compiler ask for an entry when a form is added to ChartForm. An
 * argument that a builder starts to read has to be listed here as well, in `fromKeys` if a single
 * result may set it.
 */
export const FORMS: Readonly<Record<ChartForm, Form>> = {
  number: { build: number, keys: ['value', 'trend', 'compare', ...SHOWN] },
  kpis: { build: kpis, keys: [], fromKeys: ['value', ...SHOWN] },
  bars: { build: bars, keys: ['x', 'y', 'sort', 'top', 'layout', 'series', ...SHOWN], fromKeys: ['y'] },
  line: { build: line, ...OVER_TIME },
  area: { build: area, ...OVER_TIME },
  pie: { build: pie, ...PARTS },
  donut: { build: donut, ...PARTS },
  sankey: { build: sankey, keys: ['x', 'series', ...SHOWN] },
  table: { build: table, keys: ['columns', 'top'] },
  timeline: { build: timeline, keys: TIMELINE_KEYS, fromKeys: TIMELINE_KEYS },
  diff: { build: diff, keys: ['changes'] },
  heatmap: { build: heatmap, keys: ['at', 'value', ...SHOWN] },
}
