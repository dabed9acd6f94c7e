import type { ActionRecord, Position } from '../../model/records'

export type LayoutMode = 'tidy' | 'arrange'

/** What one run lays out. For the whole blueprint the scope is empty. */
export interface LayoutTarget {
  readonly mode: LayoutMode
  readonly kind: 'frame' | 'selection' | 'blueprint'
  readonly scope: readonly string[]
}

/** The place of a block, and the size of a frame. */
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

/** The parts of the cluster's answer that are used here. */
export interface LayoutResult {
  readonly moves: readonly LayoutMove[]
  readonly leftInPlace: {
    /** Guids of blocks that were changed while the cluster worked. */
    readonly conflicts: readonly string[]
    /** Guids of blocks with somebody else's unsaved work. */
    readonly foreign: readonly string[]
    readonly failed: readonly string[]
  }
  /** Guids of blocks without any wire. */
  readonly unwired: readonly string[]
  /** Frames that the cluster adds around blocks without wires. */
  readonly newFrames: readonly unknown[]
  /** Types whose pins differ between the cluster and this page. */
  readonly drift: readonly unknown[]
  readonly warnings: readonly unknown[]
}

export interface UnwiredBlocks {
  readonly text: string
  readonly guids: readonly string[]
  /** Guids of the frames that were added for these blocks. */
  readonly frames: readonly string[]
}

/** The contents of the bar at the foot of the canvas. */
export interface LayoutBarRecord {
  readonly state: 'busy' | 'error' | 'preview' | 'result'
  readonly target: LayoutTarget
  readonly headline: string
  readonly notes: readonly string[]
  readonly retry: boolean
  /** The id of the step that "Undo" takes back. */
  readonly transactionId: string | null
  readonly unwired: UnwiredBlocks | null
}

export const isRemoved = ({ _meta, is_removed }: ActionRecord): boolean => Boolean(_meta.removed || is_removed)
