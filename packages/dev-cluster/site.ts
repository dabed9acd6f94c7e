import { createChannels, type Channels } from './channels'
import { openCluster, type Cluster, type Origins } from './cluster'
import { ApiError } from './errors'
import { createFaults, type Faults } from './faults'
import type { UploadedFile } from './routes'
import type { Profile } from './seed/profiles'

export interface ApiRequest {
  method: string
  /** What follows `/api/v1/`, still encoded; it may end in a query of its own. */
  path: string
  query?: Record<string, unknown>
  body?: unknown
  token?: string
  websocketId?: string
  ip: string
  files?: readonly UploadedFile[]
}

export interface Reply {
  status: number
  result: unknown
  /** Sent as it stands in place of the result. */
  raw?: string
}

export interface RecordedCall {
  n: number
  method: string
  path: string
  query: Record<string, string>
  body: unknown
  user: string | null
}

/** One of the clusters behind the address: its data, which a reset replaces, and the lines to its pages, which stay. */
export interface Site {
  readonly cluster: Cluster
  readonly channels: Channels
  readonly faults: Faults
  /** The newest calls, oldest first. */
  readonly calls: readonly RecordedCall[]
  answer(request: ApiRequest): Promise<Reply>
  reset(now?: number): void
  /** Registers an open line; the answer takes it off again. */
  attach(cut: () => void, connection?: string): () => void
  /** Cuts every line, and takes no new one for so many milliseconds. */
  cut(ms?: number): void
  /** Cuts the line of one window, which may come back at once. */
  cutOne(connection: string): void
  /** Says goodbye to every page, and then does the same as `cut`. */
  goDown(ms?: number): void
  readonly unreachable: boolean
  end(): void
}

const CALLS_KEPT = 1000
const NEEDS_NO_TOKEN = 'GET info'
/** Calls that are kept nowhere: up to 20 a second come from every window. */
const RELAY = 'blueprintactions/realtime/'

export interface SiteOptions {
  profile: Profile
  seed: string
  now: () => number
  quiet: boolean
  origins?: Origins
}

const ORIGINS: Origins = { cluster: 'http://localhost:8000', studio: 'http://localhost:5173' }

export function createSite(options: SiteOptions): Site {
  const { profile, seed, origins = ORIGINS } = options
  const channels = createChannels()
  const faults = createFaults()
  const calls: RecordedCall[] = []
  /** By how each is cut: the connection that goes by it. */
  const lines = new Map<() => void, string>()
  let counter = 0
  let unreachableUntil = 0
  let current = open(options.now)

  function open(now: () => number) {
    const opened = openCluster({ profile, seed, origins, now, channels, goDown })
    opened.cluster.traffic.quiet(options.quiet)
    return opened
  }

  function goDown(ms?: number): void {
    channels.tell({ server: 'down' })
    site.cut(ms)
  }

  async function answer(request: ApiRequest): Promise<Reply> {
    const { cluster, match } = current
    const started = performance.now()
    const method = request.method.toUpperCase()
    const [path = '', inner] = request.path.split('?', 2)
    const query = { ...textsOf(request.query), ...Object.fromEntries(new URLSearchParams(inner)) }
    const body = request.body ?? {}
    const findUser = () => cluster.tokens.userOf(request.token)
    const quiet = path.startsWith(RELAY)
    if (!quiet) record({ n: ++counter, method, path, query, body, user: findUser()?.username ?? null })

    const reply = await decide().catch(refusal)
    if (!quiet) {
      const level = reply.status < 400 ? 'info' : reply.status < 500 ? 'warn' : 'error'
      const took = Math.round(performance.now() - started)
      cluster.logs.write(level, 'HTTP', `${method} /api/v1/${path} ${reply.status} in ${took} ms`)
    }
    return reply

    async function decide(): Promise<Reply> {
      const played = await faults.play(method, path)
      if (played) return played
      // They may have been renamed while the call was delayed.
      const user = findUser()
      if (`${method} ${path}` !== NEEDS_NO_TOKEN) {
        const refused = user ? faults.expired.get(user.username) : 'INVALID_ACCESS_TOKEN'
        if (refused) throw new ApiError(refused)
      }
      const { answer: answerOf, params } = match(method, path.split('/').map(decode))
      const { websocketId = 'system', ip, files = [] } = request
      const result = await answerOf({ user: user!, params, query, body, websocketId, ip, files })
      return { status: 200, result: result === undefined ? {} : result }
    }
  }

  function record(call: RecordedCall): void {
    calls.push(call)
    if (calls.length > CALLS_KEPT) calls.shift()
  }

  const site: Site = {
    get cluster() {
      return current.cluster
    },
    channels,
    faults,
    calls,
    answer,
    reset(now) {
      current.end()
      faults.clear()
      unreachableUntil = 0
      const ahead = now === undefined ? 0 : now - options.now()
      current = open(() => options.now() + ahead)
    },
    attach(cut, connection = '') {
      lines.set(cut, connection)
      return () => void lines.delete(cut)
    },
    cut(ms = 0) {
      unreachableUntil = Date.now() + ms
      for (const cut of lines.keys()) cut()
    },
    cutOne(connection) {
      for (const [cut, id] of lines) if (id === connection) cut()
    },
    goDown,
    get unreachable() {
      return Date.now() < unreachableUntil
    },
    end() {
      current.end()
      goDown()
    },
  }
  return site
}

export function refusal(error: unknown): Reply {
  if (error instanceof ApiError) return { status: error.status, result: { ...error.fields, error: error.code } }
  console.error(error)
  return { status: 500, result: { error: 'INTERNAL_ERROR' } }
}

/** The query as answers see it, all in texts. Over the socket it may also carry numbers and booleans. */
function textsOf(query: Record<string, unknown> = {}): Record<string, string> {
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== null)
  return Object.fromEntries(given.map(([key, value]) => [key, String(value)]))
}

export function decode(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    throw new ApiError('ROUTE_NOT_FOUND')
  }
}
