import { toValue, watch, type MaybeRefOrGetter } from 'vue'
import { ClusterSocket, type BroadcastMessage } from './cluster-socket'
import { eventhub, type Eventhub } from '../events/eventhub'

export interface Follower {
  hear?(broadcast: BroadcastMessage): void
  /** The connection was lost and is back: what was said in between is lost. */
  readAgain?(): void
}

interface ChannelsOptions {
  socket: Pick<typeof ClusterSocket, 'subscribe' | 'unsubscribe'>
  hub: Pick<Eventhub, 'on' | 'off'>
}

/** The cluster knows only whether this window hears a channel. Who in the window does is counted here. */
export function createChannels({ socket, hub }: ChannelsOptions) {
  const channels = new Map<string, { followers: number; subscribed: Promise<unknown> }>()
  // One that fails needs no answer: the next connection subscribes again.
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
    // Who reads first and listens then misses what happens in between.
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
     * Follows a channel, or whichever one a ref or getter names. It ends with the component that calls this, or when the
     * answer is called.
     */
    followChannel: (channel: MaybeRefOrGetter<string | null | undefined>, follower: Follower = {}): (() => void) =>
      watch(
        () => toValue(channel),
        (name, _, onCleanup) => void (name && onCleanup(join(name, follower))),
        { immediate: true, flush: 'sync' },
      ),

    /** Whoever asks the cluster after this misses nothing that is said on a channel that is followed. */
    untilHeard: async (channel: string): Promise<void> => void (await channels.get(channel)?.subscribed),
  }
}

export type Channels = ReturnType<typeof createChannels>

export const { followChannel, untilHeard } = createChannels({ socket: ClusterSocket, hub: eventhub })
