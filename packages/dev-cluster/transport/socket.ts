import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { ApiError } from '../errors'
import { EventStream } from '../routes'
import { refusal, type Site } from '../site'
import { LARGEST_BODY } from './body'

const PING_EVERY = 25_000
const GOING_AWAY = 1001

interface Frame {
  uri?: unknown
  query?: Record<string, unknown>
  body?: unknown
  method?: unknown
  requestid?: unknown
  access_token?: unknown
  channel?: unknown
}

/** Takes over an upgraded connection and speaks one JSON document per text frame on it. */
export function createSockets() {
  // A frame above the body limit is still read, so that its request gets an answer.
  const server = new WebSocketServer({ noServer: true, maxPayload: 4 * LARGEST_BODY })
  return {
    accept: (site: Site, request: IncomingMessage, socket: Duplex, head: Buffer) =>
      server.handleUpgrade(request, socket, head, (opened) => serve(site, opened, request.socket.remoteAddress ?? '')),
    close: () => server.close(),
  }
}

/** Speaks with one page for as long as its socket is open. */
export function serve(site: Site, socket: WebSocket, ip: string): void {
  const send = (frame: object) => socket.send(JSON.stringify(frame))
  const { connection, close } = site.channels.connect(send)
  const detach = site.attach(() => {
    socket.close(GOING_AWAY)
    setTimeout(() => socket.terminate(), 500).unref()
  }, connection.id)
  const ping = setInterval(() => socket.ping(), PING_EVERY)
  socket.on('close', () => {
    clearInterval(ping)
    detach()
    close()
  })
  socket.on('error', () => socket.terminate())
  socket.on('message', (data: Buffer) => {
    const frame = parse(data)
    if (!frame) return
    const token = typeof frame.access_token === 'string' ? frame.access_token : undefined
    const method = String(frame.method ?? 'get')
    if (typeof frame.channel === 'string') {
      const user = site.cluster.tokens.userOf(token)
      if (!user || site.faults.expired.has(user.username)) return
      if (method === 'subscribe') connection.channels.add(frame.channel)
      if (method === 'unsubscribe') connection.channels.delete(frame.channel)
      return
    }
    void reply(frame, method, token, data.length)
  })

  async function reply(frame: Frame, method: string, token: string | undefined, size: number): Promise<void> {
    const { uri, query, body, requestid } = frame
    const [, path] = /^\/?api\/v1\/(.*)$/s.exec(String(uri)) ?? []
    const { status, result, raw } =
      size > LARGEST_BODY
        ? refusal(new ApiError('REQUEST_BODY_TOO_LARGE'))
        : path === undefined
          ? refusal(new ApiError('ROUTE_NOT_FOUND'))
          : await site.answer({ method, path, query, body, token, websocketId: connection.id, ip })
    if (raw !== undefined) socket.send(raw)
    else if (result instanceof EventStream) send({ requestid, code: 500, result: { error: 'STREAMING_UNSUPPORTED' } })
    else send({ requestid, code: status === 200 && made(method, result) ? 201 : status, result })
  }
}

/** Whether a call has made a record: a POST that answers with one has. */
const made = (method: string, result: unknown): boolean =>
  method.toUpperCase() === 'POST' && typeof result === 'object' && result !== null && '_meta' in result

function parse(data: Buffer): Frame | null {
  try {
    const frame: unknown = JSON.parse(data.toString())
    return typeof frame === 'object' && frame !== null ? frame : null
  } catch {
    return null
  }
}
