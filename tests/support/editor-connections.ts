import { ClusterRest } from '#core/cluster/cluster-rest'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { afterAll, beforeAll, beforeEach, vi } from 'vitest'
import { WebSocket } from 'ws'
import { createCluster } from '../../packages/dev-cluster/server'
import { play, tokenFor } from '../../packages/dev-cluster/test-client'
import { connect } from './connect'
import { ownAddress } from './own-address'
import type { Drafts } from '../../studio/editor/edits/drafts/drafts'

/** A socket like a browser's: it closes if it never opens, and who awaits a message hears it before the next. */
class BrowserSocket extends WebSocket {
  constructor(address: string) {
    super(address, { allowSynchronousEvents: false })
    this.on('error', () => {})
  }
}

/** A development cluster for the tests of one file, fresh for each, to which several people connect. */
export function serveEditors() {
  const address = ownAddress()
  const server = createCluster({ address, quiet: true })
  beforeAll(() => {
    vi.stubGlobal('WebSocket', BrowserSocket)
    ClusterRest.customHost = address
    return server.start()
  })
  afterAll(server.stop)
  beforeEach(() => play(server.url, 'reset'))

  return {
    url: server.url,

    /** The connection of one window, and its bus. */
    async connect(username: string) {
      const token = await tokenFor(server.url, username)
      const { hub, cluster, followChannel, untilHeard } = connect(address, token)

      /** Lets the window hear from now on what others do to a blueprint. */
      async function hearDrafts(
        blueprint: string,
        drafts: Pick<Drafts, 'broadcastEdited' | 'broadcastUnsaved' | 'broadcastUnsavedBulk'>,
      ): Promise<void> {
        const channel = `blueprintactions:updates:${blueprint}`
        followChannel(channel, {
          hear({ event, ...broadcast }: BroadcastMessage) {
            if (event === 'guid-unsaved') void drafts.broadcastUnsaved(broadcast)
            if (event === 'bulk-unsaved') void drafts.broadcastUnsavedBulk(broadcast)
            if (event === 'blocks-edited') drafts.broadcastEdited(broadcast)
          },
        })
        await untilHeard(channel)
      }
      return { hub, cluster, hearDrafts, untilHeard }
    },
  }
}
