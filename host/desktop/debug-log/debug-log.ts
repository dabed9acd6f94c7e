import type { Level } from '../../lib/logger'
import { createScrubber } from './scrub'

const MAX_LINES = 2000

export interface DebugLogEntry {
  /** ISO 8601 in UTC. */
  at: string
  scope: string
  level: Level
  /** The cluster that the line belongs to, where its writer knew it. */
  host: string | null
  text: string
}

export interface DebugLog {
  push(scope: string, level: Level, text: string, host?: string | null): void
  /** The oldest first. */
  entries(): DebugLogEntry[]
  noteHosts(hosts: readonly string[]): void
  /** Every cluster seen in this run, those forgotten since included. */
  hosts(): string[]
  /** Have lines been dropped? */
  trimmed(): boolean
}

/** The newest log lines of this run, in memory only and without the operator's secrets. */
export function createDebugLog({
  max = MAX_LINES,
  home,
  now = Date.now,
}: {
  max?: number
  home?: string
  now?(): number
} = {}): DebugLog {
  const scrub = createScrubber({ home })
  const lines: DebugLogEntry[] = []
  const seen = new Set<string>()
  let trimmed = false

  const noteHosts = (hosts: readonly string[]): void => {
    for (const host of hosts) if (host) seen.add(host.toLowerCase())
  }

  return {
    push(scope, level, text, host) {
      if (host) noteHosts([host])
      const at = new Date(now()).toISOString()
      lines.push({ at, scope, level, host: host?.toLowerCase() || null, text: scrub(text) })
      if (lines.length <= max) return
      lines.shift()
      trimmed = true
    },
    entries: () => [...lines],
    noteHosts,
    hosts: () => [...seen],
    trimmed: () => trimmed,
  }
}
