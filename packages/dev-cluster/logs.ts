const LEVELS = ['debug', 'info', 'warn', 'error', 'panic'] as const
export type Level = (typeof LEVELS)[number]

export interface LogLine {
  node: string
  time: string
  level: Level
  label: string
  message: string
}

export interface LogFilter {
  /** The lowest level that is sent. */
  level: string
  /** No labels: all of them. */
  labels: readonly string[]
  /** "*" for every node. */
  node: string
}

export interface Logs {
  write(level: Level, label: string, message: string, node?: string): void
  readonly subscribers: number
  follow(filter: LogFilter, send: (line: LogLine) => void): () => void
}

/** The node that answers; the others are invented beside it. */
export const SERVING_NODE = 'node-1'

export function createLogs(now: () => number): Logs {
  const followers = new Set<{ filter: LogFilter; send: (line: LogLine) => void }>()
  return {
    get subscribers() {
      return followers.size
    },
    write(level, label, message, node = SERVING_NODE) {
      const line = { node, time: new Date(now()).toISOString(), level, label, message }
      for (const { filter, send } of followers) {
        if (LEVELS.indexOf(level) < LEVELS.indexOf(filter.level as Level)) continue
        if (filter.labels.length > 0 && !filter.labels.includes(label)) continue
        if (filter.node === '*' || filter.node === node) send(line)
      }
    },
    follow(filter, send) {
      const follower = { filter, send }
      followers.add(follower)
      return () => void followers.delete(follower)
    },
  }
}
