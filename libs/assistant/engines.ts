// The coding agents that the Assistant runs on, and what pages are told of them.

/** From the least to the most. */
export const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type Effort = (typeof EFFORTS)[number]

export type SetupState = 'unsupported' | 'not-installed' | 'untrusted' | 'not-signed-in' | 'version-unchecked' | 'ready'

/** Why a version may not run. */
export type VersionReason = 'old' | 'refused'

export interface EngineState {
  id: string
  name: string
  state: SetupState
  reason?: VersionReason
}

/** The engine in use, with what can be chosen of it. */
export interface EngineChoice {
  id: string
  name: string
  /** The value of the chosen model, or empty where the engine has none. */
  model: string
  effort: Effort | null
  /** The engine has said which models it has. */
  settled: boolean
  /** `more`: an earlier model of a family that is listed already. */
  models: { value: string; name: string; more: boolean }[]
  efforts: Effort[]
  recommended: Effort | null
}

export interface AssistantStatus {
  /** The state of the engine in use; unavailable: the page may not ask. */
  state: SetupState | 'unavailable'
  reason?: VersionReason
  /** Switched off for this cluster. */
  off: boolean
  /** Plans start without a question on this cluster. */
  autoStart: boolean
  engine?: EngineChoice
  engines?: EngineState[]
}

export type EngineAnswer =
  | { ok: true; engine: EngineChoice; engines: EngineState[] }
  | {
      ok: false
      reason: 'helper' | 'unknown' | 'not-ready' | 'busy' | 'unavailable'
      engine?: EngineChoice
      engines?: EngineState[]
    }

export type AttachmentKind = 'image' | 'pdf' | 'text'
