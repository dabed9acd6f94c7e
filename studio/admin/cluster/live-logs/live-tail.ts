import { shallowReactive } from 'vue'
import type { LogStream, LogStreamOptions, LogStreamStatus } from './log-stream-api'
import { createLogView } from './log-view'

interface LiveTailOptions {
  open(options: LogStreamOptions): Pick<LogStream, 'start' | 'stop'>
  nextFrame(draw: () => void): unknown
}

/** The node that answers this window, and all of them; anything else is a host. */
export const SELF = 'self'
export const ALL = '*'
export const nodeLabel = (node: string): string => (node === SELF ? 'current node' : node === ALL ? 'all nodes' : node)

/** The log that the operator follows. One stream is open at a time, and each new choice opens it afresh. */
export function createLiveTail({ open, nextFrame }: LiveTailOptions) {
  const tail = shallowReactive({
    level: 'debug',
    /** The chosen labels, in the order in which they were chosen. */
    labels: [] as readonly string[],
    /** Further labels, as typed. */
    otherLabels: '',
    node: SELF,
    /** True if the cluster can't show the lines of other nodes. */
    isSelfOnly: false,
    isPaused: false,
    /** Keeps the newest line in sight. */
    isAtEnd: true,
    connection: { status: 'connecting' } as LogStreamStatus,
    gapSeconds: 0,
  })
  const view = createLogView(nextFrame)
  let stream: ReturnType<typeof open> | null = null

  const labelFilter = () =>
    [...tail.labels, ...tail.otherLabels.split(',').map((label) => label.trim())].filter(Boolean).join(',')

  function hearStatus(connection: LogStreamStatus): void {
    const { status, gapSeconds = 0 } = connection
    tail.connection = connection
    if (status === 'cluster_unavailable') {
      tail.isSelfOnly = true
      selectNode(SELF)
    } else if (gapSeconds > 1) {
      tail.gapSeconds = gapSeconds
      view.appendDivider(`reconnected — ${gapSeconds}s gap`)
    } else if (status === 'connected') tail.gapSeconds = 0
  }

  function start(): void {
    stop()
    stream = open({
      level: tail.level,
      scope: labelFilter(),
      node: tail.node,
      onLog: (line) => tail.isPaused || view.appendLine(line),
      onMeta: ({ dropped }) => typeof dropped === 'number' && view.setDropped(dropped),
      onStatus: hearStatus,
    })
    stream.start()
  }

  function stop(): void {
    stream?.stop()
    stream = null
  }
  /** A field may tell its last change when the page has already gone. */
  const restart = () => stream && start()

  function selectNode(node: string): void {
    if (node === tail.node) return
    Object.assign(tail, { node, gapSeconds: 0, isAtEnd: true })
    view.reset()
    view.appendDivider(`switched to ${nodeLabel(node)}`)
    restart()
  }

  return {
    tail,
    shown: view.shown,
    start,
    stop,
    selectNode,

    /** Changes the filter. The lines on screen stay. */
    filter(by: Partial<Pick<typeof tail, 'level' | 'labels' | 'otherLabels'>>): void {
      Object.assign(tail, by)
      view.setDropped(0)
      restart()
    },

    pause(isPaused: boolean): void {
      tail.isPaused = isPaused
      if (!isPaused) tail.isAtEnd = true
    },

    clear: view.clear,
  }
}

export type LiveTail = ReturnType<typeof createLiveTail>
