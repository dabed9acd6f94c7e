/** The Assistant's knowledge of the blueprint that the operator sees. */
export interface CanvasContext {
  readonly host: string
  readonly blueprint: string
  /** By which most addresses name the blueprint. */
  readonly shortId?: string
  readonly blueprintTitle: string
  readonly selection: readonly string[]
  readonly draft: AgentDraftSummary | null
}

/** Blocks that agents have changed and nobody has saved. */
export interface AgentDraftSummary {
  readonly count: number
  /** Did the operator's own agent change all of them? */
  readonly own: boolean
}
