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
  /** This window only listens. */
  isSilent: boolean
}

export type Handler = (message: Fields, from: string) => void

/** What the windows on one blueprint tell each other. The cluster adds who has sent a message. */
export function createChannel(options: ChannelOptions) {
  const { cluster, followChannel, state, sessions, lifetime, isConnected, isSilent } = options
  /** Late echoes still carry the name of a connection that is gone. */
  const formerIds = new Set<string>()
  const isOwn = (id: string): boolean => id === cluster.websocket_id || formerIds.has(id)

  function tell(event: string, message: object): void {
    // What is told later is of no use to anybody.
    if (isSilent || !state.blueprint || !isConnected()) return
    tellWindows(cluster, state.blueprint._meta.guid, event, message)
  }

  const hasCompany = (): boolean => sessions.count > 1 && sessions.has(cluster.websocket_id)

  return {
    isOwn,
    tell,
    hasCompany,

    /** Only when somebody is there to hear it. */
    tellOthers(event: string, message: object): void {
      if (hasCompany()) tell(event, message)
    },

    noteFormerId: (id: string): void => void formerIds.add(id),

    /** What this window has sent itself reaches only the handlers in `echoes`. */
    hear(handlers: Readonly<Record<string, Handler>>, echoes: Readonly<Record<string, Handler>>): void {
      const [ofOthers, ofOwn] = [{ ...handlers, ...echoes }, echoes].map((table) => new Map(Object.entries(table)))
      const hear = (item: BroadcastMessage) => {
        const message = isObject(item.message) ? item.message : {}
        // The cluster itself may tell that a window is gone.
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
