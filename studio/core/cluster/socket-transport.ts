import { isObject } from '#libs/values'

export interface TransportEvents {
  open(): void
  data(frame: Record<string, unknown>): void
  /** Also for an attempt that never opened. */
  close(): void
  reconnectScheduled(waitMs: number): void
  /** The other end keeps silent, and is to be asked something. */
  quiet(): void
}

export interface SocketTransport {
  /** False when there is no open connection: the frame is not sent, and not kept either. */
  write(frame: object): boolean
  /** Nothing is reported any more. */
  destroy(): void
}

const MIN_WAIT_MS = 500
const MAX_WAIT_MS = 30_000
const LOOKS_EVERY_MS = 15_000
/** Looks in a row at which nothing was heard. Over a slow line nothing else comes through while a large answer does. */
const MOST_SILENT_LOOKS = 8

/** One lasting connection that carries a JSON document per frame and is opened again for as long as it is wanted. */
export function openTransport(address: string, events: TransportEvents): SocketTransport {
  /** None during the pause between two attempts, and in the end. */
  let socket: WebSocket | null = null
  let timer: ReturnType<typeof setTimeout>
  let looking: ReturnType<typeof setInterval>
  let silentLooks = 0
  let wait = MIN_WAIT_MS

  function connect(): void {
    const own = (socket = new WebSocket(address))
    const on = (type: 'open' | 'message' | 'close', handler: (event: Event) => void) =>
      own.addEventListener(type, (event) => {
        if (own === socket) handler(event)
      })
    // A network that swallows packets would otherwise hold up the next attempt for minutes.
    timer = setTimeout(() => own.close(), MAX_WAIT_MS)
    on('open', () => {
      clearTimeout(timer)
      wait = MIN_WAIT_MS
      watch()
      events.open()
    })
    on('message', (event) => {
      silentLooks = 0
      const frame = readFrame((event as MessageEvent).data)
      if (frame) events.data(frame)
    })
    on('close', reconnect)
  }

  function letGo(): void {
    clearTimeout(timer)
    clearInterval(looking)
    const own = socket
    socket = null
    own?.close()
  }

  function reconnect(): void {
    letGo()
    timer = setTimeout(connect, wait)
    events.reconnectScheduled(wait)
    wait = Math.min(wait * 2, MAX_WAIT_MS)
    events.close()
  }

  /** A connection can lead nowhere any more while the browser believes in it for a quarter of an hour. */
  function watch(): void {
    let last = Date.now()
    silentLooks = 0
    looking = setInterval(() => {
      const now = Date.now()
      // The computer slept, and may have woken up in another network: the next answer decides.
      if (now - last > 2 * LOOKS_EVERY_MS) silentLooks = MOST_SILENT_LOOKS - 1
      last = now
      if (silentLooks === MOST_SILENT_LOOKS) reconnect()
      else if (silentLooks++ > 0) events.quiet()
    }, LOOKS_EVERY_MS)
  }

  connect()
  return {
    write(frame) {
      if (!socket || socket.readyState !== socket.OPEN) return false
      socket.send(JSON.stringify(frame))
      return true
    },
    destroy: letGo,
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
