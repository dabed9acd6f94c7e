import type { LayoutMode, LayoutTarget } from './records'

/** What "bp:layout" carries; anybody on the page may send it. */
export interface LayoutRequest {
  readonly mode?: unknown
  /** Guids, or "selection". */
  readonly scope?: unknown
  /** The frame whose blocks are laid out. */
  readonly frame?: unknown
}

/** A block's size, and how far below its top the wires at its pins end. */
export interface LayoutSize {
  readonly w?: number
  readonly h?: number
  readonly pins?: Readonly<Record<string, number>>
}
export type LayoutSizes = Readonly<Record<string, LayoutSize>>

const COMPARISON_WIDTH = 2400
const LARGEST = 20_000

export const distinctGuids = (guids: unknown): string[] =>
  Array.isArray(guids) ? [...new Set(guids)].filter((guid) => typeof guid === 'string' && guid !== '') : []

export const modeOf = (mode: unknown): LayoutMode => (mode === 'arrange' ? 'arrange' : 'tidy')

/** A single selected block is no selection to lay out: then it is the whole blueprint. */
export function layoutTarget({ mode, scope }: LayoutRequest, selected: Iterable<string>): LayoutTarget {
  const named = distinctGuids(scope)
  const chosen = scope === 'selection' ? distinctGuids([...selected]) : []
  const guids = named.length ? named : chosen.length > 1 ? chosen : []
  return { mode: modeOf(mode), kind: guids.length ? 'selection' : 'blueprint', scope: guids }
}

export function layoutRequestBody(
  { mode, scope }: Pick<LayoutTarget, 'mode' | 'scope'>,
  sizes: LayoutSizes,
  { dryRun = false, compare = false } = {},
) {
  return {
    mode,
    ...(scope.length && { scope }),
    ...(Object.keys(sizes).length && { sizes }),
    ...(dryRun && { dry_run: true }),
    ...(compare && { render: 'compare', render_width: COMPARISON_WIDTH }),
  }
}

const isMeasure = (value: number): boolean => value >= 0 && value <= LARGEST

/** The cluster takes a size whole or not at all. */
export function layoutSizeEntry(w: number, h: number, pins: Readonly<Record<string, number>>): LayoutSize | null {
  const known = Object.entries(pins).filter(([, y]) => isMeasure(y))
  const hasSize = isMeasure(w) && isMeasure(h) && w > 0 && h > 0
  if (!hasSize && !known.length) return null
  return { ...(hasSize && { w, h }), ...(known.length && { pins: Object.fromEntries(known) }) }
}
