// Records that cross the page bridge. Those of the Assistant stand in assistant/; those of the agent tools pass unread.

/** One saved sign-in, in the clear. */
export interface SessionRecord {
  host: string
  username: string
  /** The user's guid: names come again on other clusters. A session that a browser handed over lacks it. */
  user?: string
  token: string
}

/** What pages tell each other of sign-ins. A new session brings its token, as storage may still show others the old one. */
export type SessionNews = (SessionRecord & { what: 'saved' }) | (SavedSession & { what: 'ended' })

export interface SavedSession {
  host: string
  username: string
}

export interface VaultStatus {
  available: boolean
  backend: string | null
  /** null: the host process could not be asked. */
  encrypted: boolean | null
  /** Tokens are not encrypted only because the desktop's keyring is locked. */
  isLocked?: boolean
}

/** One known cluster; `lastSeen` in milliseconds. */
export interface ClusterRecord {
  host: string
  lastSeen: number
  color?: string
  name?: string
}

export type ProbeResult =
  | { ok: boolean; status: number; info: unknown }
  | { ok: false; reason: 'invalid-host' | 'unreachable' }

export interface OpenClusterEntry {
  host: string
  title: string
}

export interface DeepLinkPrompt {
  host: string
  path: string
}

export type MenuActionName = 'settings' | 'sign-out' | 'find' | 'fit' | 'tidy' | 'arrange' | 'copy-link' | 'whats-new'

export interface MenuAction {
  action: MenuActionName
}

export interface AboutFacts {
  version: string
  packaged: boolean
  platform: string
  arch: string
  osVersion: string | null
  runtime: string | null
  webEngine: string | null
  scriptEngine: string | null
}

export interface CacheSummary {
  guid: string
  title: string
  category: string
  updated: number
}

export interface CacheRecord extends CacheSummary {
  actions: unknown[]
}

export interface CacheStats {
  count: number
  bytes: number
}

/** Why a request of the background sync failed. `status`: the cluster's refusal; 0: nothing came from it. */
export interface SyncError {
  status: number
  message: string
}

export interface SyncStatus {
  state: 'idle' | 'running' | 'paused' | 'error'
  done: number
  total: number
  host: string | null
  lastError: SyncError | null
}

export interface AgentDrivingEvent {
  host: string
  active: boolean
  tool: string | null
}

export interface AgentAccessStatus {
  enabled: boolean
  running: boolean
  port: number | null
  url: string | null
  clusters: string[]
  auditPath: string | null
  lastError: string | null
}

/** The folder in which an outside agent finds its instructions. */
export interface AgentWorkspace {
  path: string
  /** No instructions were there before. */
  created: boolean
  /** Why it could not be written. */
  error?: string
}

export interface NotificationEvent {
  type: string
  host: string
  title: string
  body: string
  count: number
  critical: boolean
}

/** What became of an event: at most one of the three is true, and none when `error` says why nothing was shown. */
export interface NotificationResult {
  delivered: boolean
  /** The cluster's window is in front: the sender shows the notice inside it. */
  suppressed: boolean
  throttled: boolean
  error?: string
}

export type UpdatePhase = 'check' | 'download' | 'install'

export interface UpdateStatus {
  /** unsupported: a development build; manual: a system on which the application does not update itself. */
  state: 'idle' | 'downloading' | 'downloaded' | 'error' | 'unsupported' | 'manual'
  version: string | null
  error: string | null
  /** Whole percent, while downloading. */
  percent: number | null
  /** While downloading: how far it is; for an error: what failed. */
  phase: UpdatePhase | null
  /** The error was a passing network failure. */
  network: boolean
  /** The operator has set this offer or this error aside. */
  dismissed: boolean
}

/** The status as a page gets it on request; `here`: the page is one that shows the update bar. */
export type UpdateStatusAnswer = UpdateStatus & { here: boolean }

export interface DebugLogReport {
  text: string
  lines: number
  chars: number
  empty: boolean
  /** Lines left out because they belong to other clusters. */
  withheld: number
}

export interface CanvasCommand {
  id: number
  kind: 'state' | 'fit' | 'select' | 'blocks'
  target?: unknown
  options?: unknown
  blocks?: unknown
}

/** What a window shows, as its canvas tells after each command. */
export interface CanvasState {
  path: string
  host: string | null
  blueprint: string | null
  /** A blueprint is drawn. */
  canvasReady: boolean
  /** It is drawn as this device kept it; the newest version is on its way. */
  isCopy?: boolean
  /** The operator looks at something else in its place, as the blueprint's text. */
  isHidden?: boolean
  /** The share of the page's width that lies beside the open panel of the Assistant. */
  besidePanel?: number
  /** After a select: the blocks that are marked now. */
  selected?: string[]
  /** After delivered blocks: how many the canvas shows. */
  rendered?: number
}

export type CanvasReply = { id: number; ok: true; result: unknown } | { id: number; ok: false; error: string }

/** A refusal that names its reason by a code. */
export interface Refusal {
  ok: false
  reason: string
}
