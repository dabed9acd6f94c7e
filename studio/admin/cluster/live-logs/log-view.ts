import { textOf } from '#libs/values'
import { shallowRef } from 'vue'
import type { LogLine } from './log-stream-api'
import { formatTime } from './log-texts'

/** A line of the log, or a divider, which has a message alone. */
export interface LogEntry {
  /** Counts up by one. */
  id: number
  isDivider?: boolean
  node?: string
  time?: string
  level?: string
  label?: string
  message: string
}

/** Neighbours that are drawn together; a group that hasn't changed is the same array as before. */
export interface LogGroup {
  id: number
  entries: readonly LogEntry[]
}

const MOST_ENTRIES = 2000
/** The size of a group: small enough to draw two of them in each frame, and large enough to need few. */
const GROUP = 100

/** Keeps the newest entries. However many lines come, they are drawn once a frame, and only in a visible window. */
export function createLogView(nextFrame: (draw: () => void) => unknown) {
  const shown = shallowRef({ groups: [] as readonly LogGroup[], lineCount: 0, dropped: 0 })
  let entries: LogEntry[] = []
  let lastId = 0
  let lineCount = 0
  let dropped = 0
  let isDue = false

  function change(): void {
    if (isDue) return
    isDue = true
    nextFrame(() => {
      isDue = false
      shown.value = { groups: groupsOf(entries, shown.value.groups), lineCount, dropped }
    })
  }

  function append(entry: Omit<LogEntry, 'id'>): void {
    entries.push({ ...entry, id: ++lastId })
    if (entries.length > MOST_ENTRIES) entries.shift()
    change()
  }

  return {
    shown,
    appendLine({ node, time, level, label, message }: LogLine): void {
      lineCount++
      append({
        node: textOf(node),
        time: formatTime(time),
        level: textOf(level) || 'info',
        label: textOf(label),
        message: textOf(message),
      })
    },
    appendDivider: (message: string): void => append({ message, isDivider: true }),
    setDropped(count: number): void {
      dropped = count
      change()
    },
    /** Removes the lines, but keeps the counts. */
    clear(): void {
      entries = []
      change()
    },
    reset(): void {
      entries = []
      lineCount = dropped = 0
      change()
    },
  }
}

function groupsOf(entries: readonly LogEntry[], before: readonly LogGroup[]): LogGroup[] {
  const groups: LogGroup[] = []
  const known = new Map(before.map((group) => [group.id, group]))
  for (let from = 0; from < entries.length;) {
    const id = Math.floor(entries[from]!.id / GROUP)
    const to = Math.min(entries.length, from + GROUP - (entries[from]!.id % GROUP))
    const old = known.get(id)
    const isSame = old && old.entries[0] === entries[from] && old.entries.length === to - from
    groups.push(isSame ? old : { id, entries: entries.slice(from, to) })
    from = to
  }
  return groups
}
