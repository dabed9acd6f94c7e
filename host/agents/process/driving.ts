import { textOf } from '#libs/values'

/** How long after its last call an agent counts as still at work. */
const DRIVING_HOLD_MS = 15_000
/** A tool's name comes from outside and stands in the editor's bar, so a long one is cut. */
const LONGEST_NAME = 200

export interface DrivingTracker {
  /** Call this before the tool runs: the marker matters most while a slow one works. */
  toolCalled(host: unknown, tool: unknown): void
  isDriving(host: string): boolean
  /** Forgets all agents without telling the windows. */
  stopAll(): void
}

/** Turns single tool calls into a state: whether an agent is at work on the cluster. */
export function createDrivingTracker({
  broadcast,
}: {
  /** Tells the windows on that cluster. Called for every tool call, since the state holds the tool's name. */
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
