import { ClusterSocket } from './cluster-socket'
import { windowHost } from './desktop'
import { eventhub } from './eventhub'
import { Logger } from './logger'
import { goTo } from './navigation'

/** What a debugger on the cluster publishes to bring a window to a block. */
interface DebugBroadcast {
  channel_id?: string
  message?: { blueprint?: string; action?: string } | null
}

const log = new Logger('Devtools')
const channelOf = (id: string) => `custom-broadcast-${id}`

/** Lets a debugger on the cluster bring this window to a block, on the channel that the address names. */
export const DevtoolsListener = {
  listener: null as string | null,

  async addWebsocketListener(id: string): Promise<void> {
    if (!id) return log.error('addWebsocketListener: Could not find id')
    await change(async () => {
      const channel = channelOf(id)
      if (DevtoolsListener.listener === channel) {
        return log.debug('addWebsocketListener: Already listening to id')
      }
      await stopFollowing()
      await ClusterSocket.subscribe(channel)
      DevtoolsListener.listener = channel
      eventhub.on('broadcast', DevtoolsListener.handleEvents)
    })
  },

  removeWebsocketListener: (): Promise<void> => change(stopFollowing),

  handleEvents({ channel_id: channel, message }: DebugBroadcast): void {
    if (channel !== DevtoolsListener.listener) return
    if (!message?.blueprint || !message.action) {
      return log.debug('handleEvents: Debug does not contains blueprint or action')
    }
    const host = windowHost()
    if (!host) return log.error('handleEvents: Could not find current host')
    const route = `/${host}/blueprints/view/${encodeURIComponent(message.blueprint)}`
    if (location.pathname.toLowerCase().startsWith(route.toLowerCase())) {
      eventhub.emit('blueprint:focus-action', message.action)
      return
    }
    const debug = new URLSearchParams(location.search).get('debug')
    goTo(`${route}?${new URLSearchParams({ ...(debug && { debug }), action_guid: message.action })}`)
  },
}

async function stopFollowing(): Promise<void> {
  const channel = DevtoolsListener.listener
  if (!channel) return
  await ClusterSocket.unsubscribe(channel).catch(() => {}) // a lost connection has ended the subscription itself
  DevtoolsListener.listener = null
  eventhub.removeListener('broadcast', DevtoolsListener.handleEvents)
}

// One after the other: every navigation asks, and a second subscription to one channel would answer it twice.
let changes: Promise<void> = Promise.resolve()
function change(run: () => Promise<void>): Promise<void> {
  changes = changes.then(run).catch((error) => log.error('Could not change the debug channel', error))
  return changes
}
