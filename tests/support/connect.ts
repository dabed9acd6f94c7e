/*
 * Wires an event hub, a cluster socket and its channels together with fixed answers for sign-in
 * and page, so tests can connect without a login.
 */
import { createChannels } from '#core/cluster/channels'
import { createClusterSocket } from '#core/cluster/cluster-socket'
import { openTransport } from '#core/cluster/socket-transport'
import { createEventhub } from '#core/events/eventhub'

/** The connection of one window to its cluster, and its bus. */
export function connect(host: string, token: string) {
  const hub = createEventhub()
  const cluster = createClusterSocket({
    hub,
    open: openTransport,
    rest: { customHost: host, ready: async () => {} },
    auth: {
      access_token: token,
      authenticated: true,
      // Answers the same token every time, so a connection stays with one person throughout.
      tokenFor: () => token,
      noteName() {},
      isDeadTokenError: () => false,
      logout: async () => {},
    },
    page: { isAtStart: () => true, goToStart() {}, loadStart() {} },
  })
  return { hub, cluster, ...createChannels({ socket: cluster, hub }) }
}
