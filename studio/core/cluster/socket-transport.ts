import { isObject } from '#libs/values'

export interface TransportEvents {
  open(): void
  data(frame: Record<string, unknown>): void
  /** The connection is gone, or an attempt to open one has failed. */
  close(): void
  reconnectScheduled(waitMs: number): void
  /** The other end keeps silent and should be asked something. */
  quiet(): void
}

export interface SocketTransport {
  /** Sends a frame. Without an open connection it answers false, and the frame is dropped. */
  write(frame: object): boolean
  /** Ends a pause between two attempts to connect. */
  endPause(): void
  /** Closes the connection for good, without any further event. */
  destroy(): void
}

const MIN_WAIT_MS = 500
const MAX_WAIT_MS = 30_000
const LOOKS_EVERY_MS = 15_000
/** Silent looks in a row that end a connection. A slow line can be full with one large answer for that long. */
const MOST_SILENT_LOOKS = 8

/** A lasting connection that carries a JSON document per frame, and is opened again for as long as it is wanted. */
export function openTransport(address: string, events: TransportEvents): SocketTransport {
  /** Null between two attempts to connect, and after `destroy`. */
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

  /** Looks for signs of life: the browser may believe in a dead connection for a quarter of an hour. */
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

  const isOpen = (): boolean => socket !== null && socket.readyState === socket.OPEN

  /** Once the network is back nobody waits for the rest of a pause, or for an attempt that began without it. */
  function hurry(): void {
    if (!isOpen()) connectNow()
  }

  function connectNow(): void {
    letGo()
    wait = MIN_WAIT_MS
    connect()
  }

  window.addEventListener('online', hurry)
  connect()
  return {
    write(frame) {
      if (!isOpen()) return false
      socket!.send(JSON.stringify(frame))
      return true
    },
    endPause() {
      if (!socket) connectNow()
    },
    destroy() {
      window.removeEventListener('online', hurry)
      letGo()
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
