import type { LayoutMode, LayoutTarget } from './records'

/** The data of the event "bp:layout". Anybody on the page may send it, so nothing in it is certain. */
export interface LayoutRequest {
  readonly mode?: unknown
  /** Guids of blocks, or "selection". */
  readonly scope?: unknown
  /** The guid of the frame whose blocks are laid out. */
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

/** What a request is about. A single selected block counts as none: the whole blueprint is laid out then. */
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

/** A block's size for the cluster, which needs width and height together. Null if neither size nor pins are known. */
export function layoutSizeEntry(w: number, h: number, pins: Readonly<Record<string, number>>): LayoutSize | null {
  const known = Object.entries(pins).filter(([, y]) => isMeasure(y))
  const hasSize = isMeasure(w) && isMeasure(h) && w > 0 && h > 0
  if (!hasSize && !known.length) return null
  return { ...(hasSize && { w, h }), ...(known.length && { pins: Object.fromEntries(known) }) }
}
