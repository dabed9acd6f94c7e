import { isObject } from '#libs/values'
import { followChannel } from './channels'
import type { BroadcastMessage } from './cluster-socket'
import { windowHost } from '../window/desktop'
import { eventhub } from '../events/eventhub'
import { Logger } from '../events/logger'
import { goTo } from '../window/navigation'

const log = new Logger('Devtools')

let stopFollowing: (() => void) | undefined

/** Lets a debugger on the cluster bring this window to a block, on the channel that the address names. */
export const DevtoolsListener = {
  listener: null as string | null,

  addWebsocketListener(id: string): void {
    if (!id) return log.error('addWebsocketListener: Could not find id')
    const channel = `custom-broadcast-${id}`
    if (DevtoolsListener.listener === channel) {
      return log.debug('addWebsocketListener: Already listening to id')
    }
    stopFollowing?.()
    DevtoolsListener.listener = channel
    stopFollowing = followChannel(channel, { hear: DevtoolsListener.handleEvents })
  },

  removeWebsocketListener(): void {
    stopFollowing?.()
    DevtoolsListener.listener = null
  },

  handleEvents({ message }: BroadcastMessage): void {
    const { blueprint, action } = isObject(message) ? message : {}
    if (typeof blueprint !== 'string' || !blueprint || typeof action !== 'string' || !action) {
      return log.debug('handleEvents: Debug does not contains blueprint or action')
    }
    const host = windowHost()
    if (!host) return log.error('handleEvents: Could not find current host')
    const route = `/${host}/blueprints/view/${encodeURIComponent(blueprint)}`
    if (location.pathname.toLowerCase().startsWith(route.toLowerCase())) {
      eventhub.emit('blueprint:focus-action', action)
      return
    }
    const debug = new URLSearchParams(location.search).get('debug')
    void goTo(`${route}?${new URLSearchParams({ ...(debug && { debug }), action_guid: action })}`)
  },
}
