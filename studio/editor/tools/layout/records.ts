import type { ActionRecord, Position } from '../../model/records'

export type LayoutMode = 'tidy' | 'arrange'

/** What one run lays out; for the whole blueprint the scope is empty. */
export interface LayoutTarget {
  readonly mode: LayoutMode
  readonly kind: 'frame' | 'selection' | 'blueprint'
  readonly scope: readonly string[]
}

/** Where a block stands, and how large it is if it is a frame. */
export interface LayoutPlace {
  readonly position: Position
  readonly width?: number
  readonly height?: number
}

export interface LayoutMove {
  readonly guid: string
  readonly before: LayoutPlace
  readonly after: LayoutPlace
}

/** The cluster's answer, as far as it is of use here. */
export interface LayoutResult {
  readonly moves: readonly LayoutMove[]
  readonly leftInPlace: {
    /** Changed while the cluster worked. */
    readonly conflicts: readonly string[]
    /** With somebody else's unsaved work. */
    readonly foreign: readonly string[]
    readonly failed: readonly string[]
  }
  /** Wired to nothing. */
  readonly unwired: readonly string[]
  /** Frames that the cluster adds around those. */
  readonly newFrames: readonly unknown[]
  /** Types whose pins the cluster knows otherwise than this page. */
  readonly drift: readonly unknown[]
  readonly warnings: readonly unknown[]
}

export interface UnwiredBlocks {
  readonly text: string
  readonly guids: readonly string[]
  /** The frames that were added for them. */
  readonly frames: readonly string[]
}

/** What the bar at the foot of the canvas says. */
export interface LayoutBarRecord {
  readonly state: 'busy' | 'error' | 'preview' | 'result'
  readonly target: LayoutTarget
  readonly headline: string
  readonly notes: readonly string[]
  readonly retry: boolean
  /** The step that "Undo" takes back. */
  readonly transactionId: string | null
  readonly unwired: UnwiredBlocks | null
}

export const isRemoved = ({ _meta, is_removed }: ActionRecord): boolean => Boolean(_meta.removed || is_removed)
