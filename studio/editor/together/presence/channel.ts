import { tellWindows, updatesOf } from '#core/blueprints/blueprint-channel'
import type { followChannel } from '#core/cluster/channels'
import type { BroadcastMessage } from '#core/cluster/cluster-socket'
import { isObject, textOf } from '#libs/values'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import type { Fields, Sessions } from './sessions'

export interface ChannelOptions extends Pick<Foundation, 'cluster' | 'state'> {
  followChannel: typeof followChannel
  sessions: Pick<Sessions, 'count' | 'has'>
  lifetime: Lifetime
  isConnected(): boolean
  /** Whether this window only listens. */
  isSilent: boolean
}

export type Handler = (message: Fields, from: string) => void

/** Exchanges messages with other windows on the blueprint. The cluster adds the sender to each. */
export function createChannel(options: ChannelOptions) {
  const { cluster, followChannel, state, sessions, lifetime, isConnected, isSilent } = options
  /** Ids of earlier connections, which late echoes still carry. */
  const formerIds = new Set<string>()
  const isOwn = (id: string): boolean => id === cluster.websocket_id || formerIds.has(id)

  function tell(event: string, message: object): void {
    // Without a connection nothing is sent: later nobody would need it.
    if (isSilent || !state.blueprint || !isConnected()) return
    tellWindows(cluster, state.blueprint._meta.guid, event, message)
  }

  const hasCompany = (): boolean => sessions.count > 1 && sessions.has(cluster.websocket_id)

  return {
    isOwn,
    tell,
    hasCompany,

    /** Sends a message if somebody else is there to hear it. */
    tellOthers(event: string, message: object): void {
      if (hasCompany()) tell(event, message)
    },

    noteFormerId: (id: string): void => void formerIds.add(id),

    /** Hears messages. Those that this window has sent itself only reach the handlers in `echoes`. */
    hear(handlers: Readonly<Record<string, Handler>>, echoes: Readonly<Record<string, Handler>>): void {
      const [ofOthers, ofOwn] = [{ ...handlers, ...echoes }, echoes].map((table) => new Map(Object.entries(table)))
      const hear = (item: BroadcastMessage) => {
        const message = isObject(item.message) ? item.message : {}
        // The sender, or the window that the cluster itself reports as gone.
        const from = textOf((item.websocket_id === 'system' && message.websocket_id) || item.websocket_id)
        const name = textOf(item.event).replaceAll('_', '-')
        const known = isOwn(from) ? ofOwn : ofOthers
        known!.get(name)?.(message, from)
      }
      lifetime.own(followChannel(() => state.blueprint && updatesOf(state.blueprint._meta.guid), { hear }))
    },
  }
}

export type Channel = ReturnType<typeof createChannel>
