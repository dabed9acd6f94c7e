import { messageOf } from '#libs/values'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Logger } from '../../lib/types'
import { bearerFrom, clusterFromPath, contentTypeIsJson, hostAllowed, originRejected, tokensMatch } from './guards'
import { isOwnProgram } from './own-program'
import { errorReply, PARSE_ERROR } from './protocol'
import type { Reply } from './protocol'

/** Clients give an answer up that doesn't begin, or doesn't go on, for five minutes. A tool can ask the operator that long. */
const SIGN_OF_LIFE_MS = 30_000

/** Keeps a body without end out of the memory; far above what any tool is sent. */
const MAX_BODY_BYTES = 16 * 1024 * 1024

const HEADERS = { 'Content-Type': 'application/json', 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' }

/** Whom a request acts for, or how it is refused. */
export type Authentication<Subject> = { subject: Subject } | { refuse: 401 } | { refuse: 404; message?: string }

/** Checks the one token that holds for all clusters; the path says which cluster is meant. */
export function byClusterPath({
  tokenFor,
  clusterAllowed,
}: {
  tokenFor(): string
  clusterAllowed(host: string): boolean
}) {
  return ({ headersDistinct, url }: IncomingMessage): Authentication<string> => {
    if (!tokensMatch(bearerFrom(headersDistinct), tokenFor())) return { refuse: 401 }
    const host = clusterFromPath(url)
    // A cluster that isn't shared looks like a path that doesn't exist.
    if (host && clusterAllowed(host)) return { subject: host }
    return { refuse: 404, message: 'no such endpoint, expected /mcp/<cluster host>' }
  }
}

/**
 * Answers one request with one message, on a server of `ownProgramsOnly`. Everything is asked for anew each time, so that
 * a change holds at once.
 */
export function createRequestHandler<Subject>({
  handle,
  authenticate,
  portFor,
  signOfLifeMs = SIGN_OF_LIFE_MS,
  log,
}: {
  handle(subject: Subject, message: unknown): Promise<Reply | null>
  authenticate(request: IncomingMessage): Authentication<Subject>
  /** The port that is listened on. */
  portFor(): number | null
  /** How often a client that waits hears something. */
  signOfLifeMs?: number
  log: Logger
}) {
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headersDistinct: headers, method } = request
    const refuse = (status: number, error: string, extra?: Record<string, string>) =>
      send(response, status, { error }, extra)

    /** Also why the sender may not speak, as an answer. */
    const subjectOf = (): { subject: Subject } | null => {
      const sender = authenticate(request)
      if (!('refuse' in sender)) return sender
      if (sender.refuse === 401) refuse(401, 'unauthorized', { 'WWW-Authenticate': 'Bearer' })
      else refuse(404, sender.message ?? 'no such endpoint')
      return null
    }

    // Until the sender is known nothing is read, and a refusal says no more than that it is one.
    if (!hostAllowed(headers, portFor())) return refuse(403, 'forbidden')
    if (originRejected(headers)) return refuse(403, 'this endpoint does not serve browser origins')
    if (method !== 'POST') return refuse(405, 'only POST is supported', { Allow: 'POST' })
    // The connection is closed already.
    if (!(await isOwnProgram(request.socket))) return
    if (!subjectOf()) return
    if (!contentTypeIsJson(headers)) return refuse(415, 'expected content-type: application/json')

    let body: string | null
    try {
      body = await readBody(request)
    } catch (error) {
      return log.warn('MCP request failed while reading its body:', messageOf(error))
    }
    if (body === null) {
      response.once('finish', () => request.destroy())
      return refuse(413, 'request body is too large', { Connection: 'close' })
    }
    let message: unknown
    try {
      message = JSON.parse(body)
    } catch {
      return send(response, 400, errorReply(null, PARSE_ERROR, 'request body is not valid JSON'))
    }
    // What let the sender in may have ended while the body came.
    const sender = subjectOf()
    if (!sender) return
    // Blanks before a document are part of it.
    const waiting = setInterval(() => {
      if (!response.headersSent) response.writeHead(200, HEADERS)
      response.write(' ')
    }, signOfLifeMs)
    const reply = await handle(sender.subject, message).finally(() => clearInterval(waiting))
    send(response, reply ? 200 : 202, reply)
  }

  return (request: IncomingMessage, response: ServerResponse): void => {
    answer(request, response).catch((error: unknown) => {
      log.error('MCP request handler failed:', messageOf(error))
      if (response.headersSent) response.destroy()
      else send(response, 500, { error: 'internal error' })
    })
  }
}

/** Without a body only the status is sent. */
function send(response: ServerResponse, status: number, body: object | null, extra?: Record<string, string>): void {
  // Made before the head is sent: a failure must not leave half an answer.
  const text = body ? JSON.stringify(body) : undefined
  if (!response.headersSent) response.writeHead(status, { ...HEADERS, ...extra })
  response.end(text)
}

/** The text of a request's body; null when it is too large. */
const readBody = (request: IncomingMessage): Promise<string | null> =>
  new Promise((resolve, reject) => {
    const chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= MAX_BODY_BYTES) return void chunks.push(chunk)
      chunks.length = 0
      resolve(null)
    })
    request.once('end', () => resolve(Buffer.concat(chunks).toString()))
    request.once('error', reject)
    request.once('close', () => reject(new Error('the connection was closed')))
  })
