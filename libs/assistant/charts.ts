// Charts of data answers, as the host process makes them and pages draw them.

export const CHART_FORMS = [
  'number',
  'kpis',
  'bars',
  'line',
  'area',
  'pie',
  'donut',
  'sankey',
  'table',
  'timeline',
  'diff',
  'heatmap',
] as const
export type ChartForm = (typeof CHART_FORMS)[number]

export interface ChartColumn {
  label: string
  format: 'text' | 'date' | 'time' | 'number' | 'currency' | 'percent' | 'duration'
  currency?: string | null
  align?: 'start' | 'end'
}

export interface ChartRecord {
  /** The version of the record: a page draws no other. */
  v: 1
  form: ChartForm
  title: string
  subtitle: string
  /** How it was counted, one sentence each. */
  counted: string[]
  /** A cell of a date or time is in milliseconds since 1970. */
  table: { columns: ChartColumn[]; rows: (string | number | null)[][] }
  /** The data that the form draws; empty where the cluster warned of the figures. */
  plot: Record<string, unknown>
  masked?: { unlock: string }
  warnings?: { field: string; problem: string; suggestion: string | null }[]
  /** The query that the cluster was sent. */
  query?: string
  query_cut?: true
  /** Rows of the table were left out. */
  truncated: boolean
}
