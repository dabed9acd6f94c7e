import { isObject } from '#libs/values'

export interface TransportEvents {
  open(): void
  data(frame: Record<string, unknown>): void
  /** Also for an attempt that never opened. */
  close(): void
  reconnectScheduled(waitMs: number): void
}

export interface SocketTransport {
  /** False when there is no open connection: the frame is not sent, and not kept either. */
  write(frame: object): boolean
  /** Nothing is reported any more. */
  destroy(): void
}

const MIN_WAIT_MS = 500
const MAX_WAIT_MS = 30_000

/** One lasting connection that carries a JSON document per frame and is opened again for as long as it is wanted. */
export function openTransport(address: string, events: TransportEvents): SocketTransport {
  let socket: WebSocket
  let timer: ReturnType<typeof setTimeout>
  let wait = MIN_WAIT_MS
  let destroyed = false

  function connect(): void {
    socket = new WebSocket(address)
    const on = (type: 'open' | 'message' | 'close', handler: (event: Event) => void) =>
      socket.addEventListener(type, (event) => {
        if (!destroyed) handler(event)
      })
    // A network that swallows packets would otherwise hold up the next attempt for minutes.
    timer = setTimeout(() => socket.close(), MAX_WAIT_MS)
    on('open', () => {
      clearTimeout(timer)
      wait = MIN_WAIT_MS
      events.open()
    })
    on('message', (event) => {
      const frame = readFrame((event as MessageEvent).data)
      if (frame) events.data(frame)
    })
    on('close', () => {
      clearTimeout(timer)
      timer = setTimeout(connect, wait)
      events.reconnectScheduled(wait)
      wait = Math.min(wait * 2, MAX_WAIT_MS)
      events.close()
    })
  }

  connect()
  return {
    write(frame) {
      if (destroyed || socket.readyState !== socket.OPEN) return false
      socket.send(JSON.stringify(frame))
      return true
    },
    destroy() {
      destroyed = true
      clearTimeout(timer)
      socket.close()
    },
  }
}

function readFrame(data: unknown): Record<string, unknown> | null {
  try {
    const frame: unknown = JSON.parse(String(data))
    return isObject(frame) ? frame : null
  } catch {
    return null
  }
}
