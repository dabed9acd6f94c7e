import type { IncomingMessage, ServerResponse } from 'node:http'
import { CONTROLS, VIEWS } from '../controls'
import { ApiError } from '../errors'
import { publicFile } from '../resources/assets'
import { dashboardAt } from '../home-automation/dashboard'
import { EventStream } from '../routes'
import { decode, refusal, type Reply, type Site } from '../site'
import { readBody } from './body'
import { CLIENT_SCRIPT } from './client-script'
import type { CrossOrigin } from './cross-origin'
import { authorize } from './oauth-provider'
import { notePage } from './sign-in-page'
import { frameOf, sendPage, signIn } from './sign-in'

export interface HttpOptions {
  crossOrigin: CrossOrigin
  studioOrigin: string
}

interface Exchange {
  site: Site
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** The part of the address that the row's expression caught. */
  rest: string
}

const API = /^(?:\/[^/]+)?\/api\/v1\/(.*)$/

export function createHttp({ crossOrigin, studioOrigin }: HttpOptions) {
  const pages: readonly [RegExp, (exchange: Exchange) => unknown][] = [
    [API, api],
    [/^\/dev\/([\w-]+)$/, control],
    [/^\/dev\/oauth\/authorize$/, authorize],
    [/^\/login\/?$/, (exchange) => signIn({ ...exchange, studioOrigin })],
    [
      /^\/security\/?$/,
      ({ site, response }) =>
        sendPage(response, notePage('Two-factor', 'Methods cannot be changed on this cluster.', frameOf(site))),
    ],
    [
      /^\/static-chunks\/kelm-cluster-ws\.js$/,
      ({ response }) =>
        response.writeHead(200, { 'content-type': 'text/javascript', 'cache-control': 'no-cache' }).end(CLIENT_SCRIPT),
    ],
    [/^\/static\/(.+)$/, asset],
  ]

  return (site: Site, request: IncomingMessage, response: ServerResponse): Promise<void> =>
    answer(site, request, response).catch((error: unknown) => sendJson(response, refusal(error)))

  async function answer(site: Site, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { origin, host = '' } = request.headers
    for (const [name, value] of Object.entries(crossOrigin.headers(origin))) response.setHeader(name, value)
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    const url = new URL(`http://${host}${request.url}`)
    const isControl = url.pathname.startsWith('/dev/')
    if (isControl && !crossOrigin.admits(origin, host)) throw new ApiError('FORBIDDEN_ORIGIN', {}, 403)
    if (site.unreachable && !isControl) return void request.socket.destroy()
    for (const [path, answer] of pages) {
      const match = path.exec(url.pathname)
      if (match) return void (await answer({ site, request, response, url, rest: match[1] ?? '' }))
    }
    const dashboard = dashboardAt(site.cluster.store, decode(url.pathname.slice(1)))
    if (dashboard) return sendPage(response, notePage(dashboard, 'Made by home automation.', frameOf(site)))
    sendPage(response, notePage('Nothing here', 'This cluster is used through Kelm Studio.', frameOf(site)), 404)
  }
}

async function api({ site, request, response, url, rest }: Exchange): Promise<void> {
  const { access_token, ...query } = Object.fromEntries(url.searchParams)
  const reply = await readBody(request).then(
    ({ body, files }) => {
      const token = String(request.headers['x-authtoken'] ?? access_token ?? '')
      const ip = request.socket.remoteAddress ?? ''
      return site.answer({ method: request.method ?? 'GET', path: rest, query, body, files, token, ip })
    },
    (error: unknown) => refusal(error),
  )
  if (reply.result instanceof EventStream) stream(site, response, reply.result)
  else if (reply.raw !== undefined) sendPage(response, reply.raw, reply.status)
  else sendJson(response, reply)
}

function stream(site: Site, response: ServerResponse, events: EventStream): void {
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' })
  response.flushHeaders()
  const stop = events.start((event, data) => response.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`))
  const detach = site.attach(() => response.destroy())
  response.on('close', () => {
    stop()
    detach()
  })
}

async function control({ site, request, response, url, rest }: Exchange): Promise<void> {
  const post = request.method === 'POST'
  try {
    const { body } = await readBody(request)
    const act = post ? CONTROLS[rest] : VIEWS[rest]
    if (!act) throw new ApiError('ROUTE_NOT_FOUND')
    const input = post ? (body as Record<string, unknown>) : Object.fromEntries(url.searchParams)
    const result = await (act as (site: Site, input: unknown) => unknown)(site, input)
    sendJson(response, { status: 200, result: result ?? {} })
  } catch (error) {
    sendJson(response, refusal(error))
  }
}

function asset({ site, response, rest }: Exchange): void {
  const file = publicFile(site.cluster.store, decode(rest))
  if (!file) return sendJson(response, refusal(new ApiError('DOCUMENT_NOT_FOUND')))
  response.writeHead(200, { 'content-type': file.type || 'application/octet-stream' }).end(file.data)
}

function sendJson(response: ServerResponse, { status, result }: Reply): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(result))
}
