// Lets tests talk to the cluster as a page does.
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { WebSocket } from 'ws'

export interface Frame {
  requestid?: string
  code?: number
  result?: unknown
  broadcast?: unknown
  [field: string]: unknown
}

/** Asks over HTTP. `host` chooses the cluster, as the address in a browser does (`fetch` would not send it). */
export async function ask(url: string, method: string, path: string, options: AskOptions = {}) {
  const { token, body, host, headers = {} } = options
  const text = body === undefined || typeof body === 'string' || Buffer.isBuffer(body) ? body : JSON.stringify(body)
  const sent = request(new URL(path.startsWith('/') ? path : `/api/v1/${path}`, url), {
    method,
    agent: false,
    headers: {
      'content-type': 'application/json',
      // Without it a DELETE loses its body.
      ...(text !== undefined && { 'content-length': String(Buffer.byteLength(text)) }),
      ...(token && { 'x-authtoken': token }),
      ...(host && { host }),
      ...headers,
    },
  }).end(text)
  const [response] = (await once(sent, 'response')) as [IncomingMessage]
  const answer = Buffer.concat(await response.toArray()).toString()
  const json = response.headers['content-type']?.includes('json')
  return { status: response.statusCode, headers: response.headers, body: json ? JSON.parse(answer) : answer }
}

export interface AskOptions {
  token?: string
  body?: unknown
  host?: string
  headers?: Record<string, string>
}

/** Uses a test control. */
export const play = async (url: string, name: string, body: unknown = {}, host?: string) =>
  (await ask(url, 'POST', `/dev/${name}`, { body, host })).body

export async function tokenFor(url: string, user = 'demo', host?: string): Promise<string> {
  return (await ask(url, 'GET', `/dev/token?user=${user}`, { host })).body.token
}

/** One window's connection. Frames that nobody waited for stay in `frames`. */
export async function openWindow(url: string, token?: string, options: { headers?: Record<string, string> } = {}) {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/ws`, options)
  const frames: Frame[] = []
  const waiting = new Set<() => void>()
  socket.on('message', (data) => {
    frames.push(JSON.parse(String(data)))
    for (const look of waiting) look()
  })
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
  let counter = 0

  /** Takes the first frame that fits, now or later. */
  const next = (fits: (frame: Frame) => boolean): Promise<Frame> =>
    new Promise((resolve) => {
      function look(): void {
        const index = frames.findIndex(fits)
        if (index < 0) return
        waiting.delete(look)
        resolve(frames.splice(index, 1)[0]!)
      }
      waiting.add(look)
      look()
    })

  const id = String((await next((frame) => frame.type === '_id')).id)
  return {
    id,
    socket,
    frames,
    next,
    closed: new Promise<void>((resolve) => socket.once('close', () => resolve())),
    send: (frame: object) => socket.send(JSON.stringify({ access_token: token, entity: 1, ...frame })),
    async request(method: string, path: string, options: { query?: object; body?: unknown } = {}) {
      const requestid = `0_${++counter}`
      const frame = { uri: `/api/v1/${path}`, method, requestid, access_token: token, entity: 1, ...options }
      socket.send(JSON.stringify(frame))
      const { code, result } = await next((frame) => frame.requestid === requestid)
      return { code, result: result as never }
    },
    close: () => socket.close(),
  }
}
