import { messageOf } from '#libs/values'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { bearerFrom } from '../../agents/mcp/guards'
import { createRequestHandler, type Authentication } from '../../agents/mcp/http'
import { ownProgramsOnly } from '../../agents/mcp/own-program'
import { createProtocol, type ProtocolOptions } from '../../agents/mcp/protocol'
import type { Logger } from '../../lib/types'
import type { Grant, Grants } from '../gate/grants'

const PATH = '/chat'

/**
 * Where engines call the studio's tools: on this machine alone, while a conversation runs, each with the token of its
 * conversation. Agents of other programs have a door of their own, and neither opens the other.
 */
export function createRoute({
  grants,
  log,
  ...protocol
}: Pick<ProtocolOptions<Grant>, 'listTools' | 'callTool' | 'serverInfo' | 'instructionsFor'> & {
  grants: Pick<Grants, 'resolve' | 'count'>
  log: Logger
}) {
  let server: Server | null = null
  let starting: Promise<boolean> | null = null
  const portFor = () => (server?.address() as AddressInfo | null)?.port ?? null

  /** The token first: who has none learns nothing of the paths. */
  function authenticate({ headersDistinct, url = '' }: IncomingMessage): Authentication<Grant> {
    const grant = grants.resolve(bearerFrom(headersDistinct))
    if (!grant) return { refuse: 401 }
    const path = url.replace(/[?#].*$/s, '').replace(/\/$/, '')
    return path === PATH ? { subject: grant } : { refuse: 404 }
  }

  async function listen(): Promise<boolean> {
    const { handle } = createProtocol<Grant>(protocol)
    const made = ownProgramsOnly(createServer(createRequestHandler({ handle, authenticate, portFor, log })))
    try {
      await new Promise<void>((resolve, reject) => {
        made.once('error', reject)
        made.listen(0, '127.0.0.1', resolve)
      })
    } catch (error) {
      log.error('the assistant route could not start:', messageOf(error))
      return false
    }
    made.removeAllListeners('error').on('error', (error) => log.error('assistant route error:', error.message))
    server = made
    log.info(`assistant route listening on 127.0.0.1:${portFor()} (loopback only, one grant per conversation)`)
    return true
  }

  async function stop(): Promise<void> {
    const closing = server
    if (!closing) return
    server = null
    await new Promise<void>((resolve) => {
      closing.close(() => resolve())
      // An engine keeps its connection open.
      closing.closeAllConnections()
    })
  }

  return {
    /** False: it could not be opened. */
    async start(): Promise<boolean> {
      if (server) return true
      starting ??= listen().finally(() => (starting = null))
      return starting
    },
    stop,
    async stopIfIdle(): Promise<void> {
      if (!grants.count()) await stop()
    },
    url: (): string | null => (server ? `http://127.0.0.1:${portFor()}${PATH}` : null),
  }
}

export type Route = ReturnType<typeof createRoute>
