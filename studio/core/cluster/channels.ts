import { toValue, watch, type MaybeRefOrGetter } from 'vue'
import { ClusterSocket, type BroadcastMessage } from './cluster-socket'
import { eventhub, type Eventhub } from '../events/eventhub'

export interface Follower {
  hear?(broadcast: BroadcastMessage): void
  /** The connection is back after an interruption. Messages in between are lost, so records have to be read again. */
  readAgain?(): void
}

interface ChannelsOptions {
  socket: Pick<typeof ClusterSocket, 'subscribe' | 'unsubscribe'>
  hub: Pick<Eventhub, 'on' | 'off'>
}

/** Shares one subscription to a channel among everybody in the window who follows it. */
export function createChannels({ socket, hub }: ChannelsOptions) {
  const channels = new Map<string, { followers: number; subscribed: Promise<unknown> }>()
  // A failed subscription needs no answer: the next connection subscribes again.
  const subscribe = (name: string): Promise<unknown> => socket.subscribe(name).catch(() => {})

  hub.on('connection:state', (state) => {
    if (state === 'open') for (const [name, channel] of channels) channel.subscribed = subscribe(name)
  })

  function join(name: string, { hear, readAgain }: Follower): () => void {
    const channel = channels.get(name) ?? { followers: 0, subscribed: subscribe(name) }
    channels.set(name, channel)
    channel.followers++
    let isHere = true
    let isBehind = false

    const take = (broadcast: BroadcastMessage): void => {
      if ((broadcast.channel_id ?? name) === name) hear?.(broadcast)
    }
    // Records are read again only after the subscription, or changes in between would be missed.
    const catchUp = async (state: 'open' | 'closed'): Promise<void> => {
      const wasBehind = isBehind
      isBehind = state === 'closed'
      if (!wasBehind || isBehind) return
      await channel.subscribed
      if (isHere && !isBehind) readAgain?.()
    }
    hub.on('broadcast', take)
    hub.on('connection:state', catchUp)

    return () => {
      isHere = false
      hub.off('broadcast', take)
      hub.off('connection:state', catchUp)
      if (--channel.followers) return
      channels.delete(name)
      // A subscription may still be waiting for the connection.
      void channel.subscribed.then(() => (channels.has(name) ? null : socket.unsubscribe(name))).catch(() => {})
    }
  }

  return {
    /**
     * Follows a channel, or whichever one a ref or getter names, until the calling component or the returned function
     * ends it.
     */
    followChannel: (channel: MaybeRefOrGetter<string | null | undefined>, follower: Follower = {}): (() => void) =>
      watch(
        () => toValue(channel),
        (name, _, onCleanup) => void (name && onCleanup(join(name, follower))),
        { immediate: true, flush: 'sync' },
      ),

    /** Waits until the window hears a channel that it follows: records that are read afterwards miss no message. */
    untilHeard: async (channel: string): Promise<void> => void (await channels.get(channel)?.subscribed),
  }
}

export type Channels = ReturnType<typeof createChannels>

export const { followChannel, untilHeard } = createChannels({ socket: ClusterSocket, hub: eventhub })
