// Records that cross the page bridge. Those of the Assistant and of the agent tools pass through unread.

/** One saved sign-in, in the clear. */
export interface SessionRecord {
  host: string
  username: string
  token: string
}

export interface SavedSession {
  host: string
  username: string
}

export interface VaultStatus {
  available: boolean
  backend: string | null
  /** null: the host process could not be asked. */
  encrypted: boolean | null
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

export interface SyncStatus {
  state: 'idle' | 'running' | 'paused' | 'error'
  done: number
  total: number
  host: string | null
  lastError: string | null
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

export interface NotificationEvent {
  type: string
  host: string
  title: string
  body: string
  count: number
  critical: boolean
}

export interface CanvasCommand {
  id: number
  kind: 'state' | 'fit' | 'select' | 'blocks'
  target?: unknown
  options?: unknown
  blocks?: unknown
}

export type CanvasReply = { id: number; ok: true; result: unknown } | { id: number; ok: false; error: string }

/** A refusal that names its reason by a code. */
export interface Refusal {
  ok: false
  reason: string
}
