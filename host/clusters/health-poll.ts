import type { Windows } from '#runtime/types'
import type { ClusterProbe } from './cluster-probe'
import { hostFromUrl } from '../lib/request-host'
import type { StudioTest } from '../lib/request-host'
import type { Logger } from '../lib/types'

export const POLL_INTERVAL_MS = 180_000

export interface HealthChange {
  host: string
  ok: boolean
}

export interface HealthPoll {
  start(): void
  stop(): void
  pass(): Promise<void>
  /** The last verdict of each watched cluster. */
  snapshot(): Map<string, boolean>
}

/** The clusters that the open windows show, each once. */
export const hostsOnScreen = (windows: Pick<Windows, 'all'>, isStudioUrl: StudioTest): string[] => [
  ...new Set(
    windows
      .all()
      .map(({ page }) => page.url())
      // The address of a cluster's login page begins with "login", which would be taken for a cluster.
      .filter(isStudioUrl)
      .map(hostFromUrl)
      .filter((host) => host !== null),
  ),
]

/** Tells when a cluster on screen goes away or comes back. The first probe only finds out where it stands. */
export function createHealthPoll({
  probe,
  hosts,
  onChange,
  log,
  intervalMs = POLL_INTERVAL_MS,
}: {
  probe: ClusterProbe
  hosts(): string[]
  onChange(change: HealthChange): void
  log: Logger
  intervalMs?: number
}): HealthPoll {
  const verdicts = new Map<string, boolean>()
  let timer: NodeJS.Timeout | undefined
  let running = false

  const check = async (host: string): Promise<void> => {
    const ok = await probe(host).then(
      (result) => result.ok,
      () => false,
    )
    const before = verdicts.get(host)
    verdicts.set(host, ok)
    if (before === undefined || before === ok) return
    log.info('cluster', host, ok ? 'is reachable again' : 'became unreachable')
    onChange({ host, ok })
  }

  const pass = async (): Promise<void> => {
    // Slow clusters can make a pass outlast the interval.
    if (running) return
    running = true
    try {
      const watched = hosts()
      for (const host of verdicts.keys()) if (!watched.includes(host)) verdicts.delete(host)
      for (const host of watched) await check(host)
    } finally {
      running = false
    }
  }

  return {
    start: () => void (timer ??= setInterval(() => void pass(), intervalMs)),
    stop() {
      clearInterval(timer)
      timer = undefined
    },
    pass,
    snapshot: () => new Map(verdicts),
  }
}
