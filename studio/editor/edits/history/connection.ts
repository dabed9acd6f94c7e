import { ClusterSocket } from '#core/cluster/cluster-socket'
import type { Eventhub } from '#core/events/eventhub'
import type { Lifetime } from '#core/events/lifetime'

/** Knows whether the window can reach its cluster, and lets others wait until it can. */
export function createConnection(hub: Pick<Eventhub, 'on' | 'off'>, lifetime: Lifetime) {
  let isOffline = ClusterSocket.state === 'closed'
  let isLeft = false
  const waiting: ((isOpen: boolean) => void)[] = []
  const goOn = (isOpen: boolean) => waiting.splice(0).forEach((tell) => tell(isOpen))

  function follow(state: string): void {
    isOffline = state !== 'open'
    if (!isOffline) goOn(true)
  }
  lifetime.follow(hub, 'connection:state', follow)
  lifetime.own(() => {
    isLeft = true
    goOn(false)
  })

  return {
    isOffline: () => isOffline,
    /** Waits for the connection. False: the page was left before there was one. */
    open: () => new Promise<boolean>((resolve) => (isOffline && !isLeft ? waiting.push(resolve) : resolve(!isOffline))),
  }
}

export type Connection = ReturnType<typeof createConnection>
