import { textOf } from '#libs/values'

/** How long after its last call an agent counts as still at work. */
const DRIVING_HOLD_MS = 15_000
/** It comes from outside, and stands in the editor's bar. */
const LONGEST_NAME = 200

export interface DrivingTracker {
  /** To be said before the tool runs: the marker matters most while a slow one works. */
  toolCalled(host: unknown, tool: unknown): void
  isDriving(host: string): boolean
  /** Without a word to anyone. */
  stopAll(): void
}

/** Makes a state of single calls: an agent is at work on this cluster. */
export function createDrivingTracker({
  broadcast,
}: {
  /** To the windows on that cluster. Said at every call, since the tool's name is part of it. */
  broadcast(host: string, state: { active: boolean; tool: string | null }): void
}): DrivingTracker {
  const holds = new Map<string, NodeJS.Timeout>()

  return {
    toolCalled(named, tool) {
      if (typeof named !== 'string' || named === '') return
      const host = named.toLowerCase()
      clearTimeout(holds.get(host))
      const rest = (): void => {
        holds.delete(host)
        broadcast(host, { active: false, tool: null })
      }
      holds.set(host, setTimeout(rest, DRIVING_HOLD_MS))
      broadcast(host, { active: true, tool: textOf(tool).slice(0, LONGEST_NAME) })
    },
    isDriving: (host) => holds.has(host.toLowerCase()),
    stopAll() {
      holds.forEach(clearTimeout)
      holds.clear()
    },
  }
}
