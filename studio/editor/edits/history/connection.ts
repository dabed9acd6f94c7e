import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { Eventhub } from '#core/events/eventhub'
import type { Lifetime } from '#core/events/lifetime'

/** Knows whether the window can reach its cluster, and lets others wait until it can. */
export function createConnection(hub: Pick<Eventhub, 'on' | 'off'>, lifetime: Lifetime) {
  let isOffline = ClusterSocket.state === 'closed'
  const waiting: (() => void)[] = []

  function follow(state: string): void {
    isOffline = state !== 'open'
    if (!isOffline) for (const goOn of waiting.splice(0)) goOn()
  }
  lifetime.follow(hub, 'connection:state', follow)

  return {
    isOffline: () => isOffline,
    open: () => new Promise<void>((resolve) => (isOffline ? waiting.push(resolve) : resolve())),
  }
}

export type Connection = ReturnType<typeof createConnection>
