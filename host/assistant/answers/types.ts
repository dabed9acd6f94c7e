import type { ChartRecord } from '#libs/assistant/charts'
import type { KeptResult } from './results'
import type { Steps } from './steps'

/** A kept answer and the place in it that a chart reads. */
export interface ChartSource {
  id: string
  record: KeptResult
  path: string
  segments: readonly string[]
  /** What stands there. */
  value: unknown
  /** The model's name for it, or the empty text. */
  label: string
  /** As the model named it: some forms read more of it. */
  entry: Record<string, unknown>
}

/** One reading of a result, of which the chart says how it was counted. */
export interface ChartUse {
  source: ChartSource
  /** The field by which its rows are measured, or those nested in them where it is split. */
  field: string | null
  /** Where each row holds its breakdown. */
  split?: string | null
  role?: 'trend'
}

/** What a form makes of its sources. */
export interface Drawing extends Pick<ChartRecord, 'plot' | 'table'> {
  /** Sentences about what was worked out here. */
  notes?: string[]
  /** Results that the form looked up itself. */
  also?: ChartUse[]
}

export type Resolve = (entry: unknown, name: string) => ChartSource

/** In steps where it goes through all rows. */
export type Builder = (
  args: Record<string, unknown>,
  sources: readonly ChartSource[],
  resolve: Resolve,
) => Drawing | Steps<Drawing>
