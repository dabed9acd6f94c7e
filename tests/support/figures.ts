import { loadavg } from 'node:os'

export const median = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1]!

/** The load of the machine: while others work on it, figures say little. */
export const load = (): string => loadavg()[0]!.toFixed(1)

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** Microseconds of the processor's time, whatever else the machine does meanwhile. */
  tdur?: number
  args: { name?: string }
}

/** The longest pieces of work on the page's main thread, in milliseconds: none of them lets a frame through. */
export function longestTasks(trace: Buffer): number[] {
  const { traceEvents } = JSON.parse(trace.toString()) as { traceEvents: TraceEvent[] }
  const threads = traceEvents.filter(({ args }) => args.name === 'CrRendererMain')
  const isOnPage = ({ pid, tid }: TraceEvent) => threads.some((thread) => thread.pid === pid && thread.tid === tid)
  const tasks = traceEvents.filter((event) => event.name === 'RunTask' && isOnPage(event))
  return tasks.map(({ tdur = 0 }) => tdur / 1000).toSorted((a, b) => b - a)
}
