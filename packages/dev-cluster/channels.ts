import { randomUUID } from 'node:crypto'

export interface Item {
  channel_id: string
  event?: string
  message?: unknown
  websocket_id?: string
  [extra: string]: unknown
}

/** One open window, as far as broadcasts go. */
export interface Connection {
  readonly id: string
  readonly channels: Set<string>
  send(frame: object): void
}

export interface Channels {
  /** Opens a connection. `close` ends its subscriptions and its presence with it. */
  connect(send: (frame: object) => void): { connection: Connection; close(): void }
  /** Reaches every subscriber, the one that caused it included. `cause` is a connection's id or "system". */
  publish(channel: string, event: string, message: unknown, cause?: string, extra?: object): void
  push(items: Item | readonly Item[]): void
  /** Sends one frame to every connection. */
  tell(frame: object): void
  /** Answers how to take the listener away again. */
  onClose(listener: (websocketId: string) => void): () => void
}

export function createChannels(): Channels {
  const connections = new Set<Connection>()
  const listeners = new Set<(websocketId: string) => void>()

  const channels: Channels = {
    connect(send) {
      const connection: Connection = { id: randomUUID(), channels: new Set(), send }
      connections.add(connection)
      send({ type: '_id', id: connection.id })
      return {
        connection,
        close() {
          if (connections.delete(connection)) for (const listener of listeners) listener(connection.id)
        },
      }
    },
    publish: (channel_id, event, message, websocket_id = 'system', extra = {}) =>
      channels.push({ channel_id, event, message, websocket_id, ...extra }),
    push(items) {
      const list = [items].flat() as Item[]
      for (const { channels: subscribed, send } of connections) {
        const heard = list.filter((item) => subscribed.has(item.channel_id))
        if (heard.length > 0) send({ broadcast: Array.isArray(items) ? heard : heard[0] })
      }
    },
    tell(frame) {
      for (const { send } of connections) send(frame)
    },
    onClose(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  return channels
}
