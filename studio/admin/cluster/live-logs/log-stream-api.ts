import { EventSource } from 'eventsource'
import { Auth } from '#core/session/auth'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { EntityStore } from '#core/session/entity-store'
import { Logger } from '#core/events/logger'
import { isObject, textOf } from '#libs/values'

export interface DebugScope {
  scope: string
  expires_at?: string
  /** The time that is left, in the cluster's words. */
  ttl_left?: string
}

export interface ScopeState {
  scopes?: readonly DebugScope[]
  /** The longest time for which a scope can be on. */
  max_ttl_seconds?: number
  subscriber_count?: number
}

export interface LogLine {
  /** The host that wrote it. */
  node?: string
  time?: string
  level?: string
  label?: string
  message?: string
}

export interface LogStreamMeta {
  /** The number of lines that the cluster has dropped for this viewer so far. */
  dropped?: number
}

/** The meaning of a refusal to open the stream, by its status. */
const REFUSALS = {
  401: { status: 'forbidden', reason: 'Not authenticated.' },
  403: { status: 'forbidden', reason: 'You must be a cluster owner (is_root_user).' },
  429: { status: 'too_many' },
  500: { status: 'unsupported' },
  503: { status: 'cluster_unavailable' },
} as const

export interface LogStreamStatus {
  status:
    | 'connecting'
    | 'reconnecting'
    | 'connected'
    | 'disconnected'
    | (typeof REFUSALS)[keyof typeof REFUSALS]['status']
  /** The time between the last line and the moment when the stream was open again. */
  gapSeconds?: number
  reason?: string
}

export interface LogStreamOptions {
  /** The lowest level to deliver. */
  level?: string
  /** The labels to deliver, joined by commas; none means all. */
  scope?: string
  /** A host, "*" for every node, or "self" for the one that answers. */
  node?: string
  onLog?(line: LogLine): void
  onMeta?(meta: LogStreamMeta): void
  onStatus?(status: LogStreamStatus): void
}

interface Platform {
  rest: Pick<typeof ClusterRest, 'customHost' | 'normalizedURL' | 'ready'>
  auth: Pick<typeof Auth, 'tokenFor'>
  entity(): number
  send: typeof fetch
  /** Its stream opens again by itself after it broke off, and ends for good when the cluster refuses it. */
  openSource(address: string): EventSource
  now(): number
}

/** The longest time for a request. The browser has only six connections to a cluster, for all windows together. */
const PATIENCE_MS = 30_000

const SENTENCES = new Map([
  ['INVALID_BODY', 'Invalid request body.'],
  ['MISSING_SCOPE', 'A scope is required.'],
  ['TOO_MANY_LOG_SUBSCRIBERS', 'Too many viewers — close another session.'],
  ['CLUSTER_TAIL_UNAVAILABLE', 'Single-node mode — remote tail is unavailable on this node.'],
  ['STREAMING_UNSUPPORTED', 'The server does not support streaming responses.'],
])

const log = new Logger('LibsSyslog')

export function createLogStreamApi({ rest, auth, entity, send, openSource, now }: Platform) {
  const token = () => auth.tokenFor(rest.customHost)
  const common = (signals: readonly AbortSignal[] = []): RequestInit => {
    const held = token()
    return {
      headers: { 'x-entity': String(entity()), ...(held && { 'x-authtoken': held }) },
      credentials: 'include',
      cache: 'no-store',
      redirect: 'error',
      signal: AbortSignal.any([...signals, AbortSignal.timeout(PATIENCE_MS)]),
    }
  }

  async function request<Answer>(method: string, path: string, body?: object): Promise<Answer> {
    await rest.ready()
    const options = common()
    const headers = { ...options.headers, ...(body && { 'Content-Type': 'application/json' }) }
    const content = body && JSON.stringify(body)
    const answer = await send(rest.normalizedURL(path), { ...options, method, headers, body: content })
    if (!answer.ok) throw new Error(await refusalOf(answer))
    return answer.json()
  }

  /** A live stream of log lines. After `stop` it reports nothing; one that was given up is not opened again. */
  class LogStream {
    private source: EventSource | null = null
    private leaving = new AbortController()
    private closed = false
    private everConnected = false
    private lastLineAt: number | null = null

    constructor(private readonly options: LogStreamOptions) {}

    /** The stream's address. It holds the token, since an event stream sends no headers: never write it anywhere. */
    streamURL(): string {
      const { level = 'debug', scope, node } = this.options
      const query = Object.entries({ level, scope, node: node === 'self' ? '' : node, access_token: token() })
      const given = query.filter((entry): entry is [string, string] => Boolean(entry[1]))
      const stream = rest.normalizedURL('_system/logs/stream')
      return given.length ? `${stream}?${new URLSearchParams(given)}` : stream
    }

    start(): void {
      this.stop()
      this.closed = false
      this.leaving = new AbortController()
      this.open()
    }

    stop(): void {
      this.closed = true
      this.leaving.abort()
      this.source?.close()
      this.source = null
    }

    private open(): void {
      this.setStatus(this.everConnected ? 'reconnecting' : 'connecting')
      const source = (this.source = openSource(this.streamURL()))
      const hear = <Data>(event: string, take: (data: Data) => void) =>
        source.addEventListener(event, ({ data }: MessageEvent<string>) => {
          if (this.closed) return
          const parsed = parseRecord(data)
          if (parsed) take(parsed as Data)
          else log.warn(`Could not parse ${event} frame`)
        })
      source.addEventListener('open', () => {
        const { lastLineAt } = this
        const isGap = this.everConnected && lastLineAt !== null
        this.everConnected = true
        this.setStatus('connected', isGap ? { gapSeconds: Math.round((now() - lastLineAt) / 1000) } : {})
      })
      hear<LogLine>('log', (line) => {
        this.lastLineAt = now()
        this.options.onLog?.(line)
      })
      hear<LogStreamMeta>('meta', (meta) => this.options.onMeta?.(meta))
      source.addEventListener('error', () => {
        if (this.closed) return
        if (source.readyState !== source.CLOSED) this.setStatus('reconnecting')
        else if (this.everConnected) this.setStatus('disconnected')
        else void this.probeFailure()
      })
    }

    /** Finds out why the stream could not be opened, as an event stream doesn't tell. */
    private async probeFailure(): Promise<void> {
      const { signal } = this.leaving
      let status = 0
      try {
        const answer = await send(this.streamURL(), common([signal]))
        status = answer.status
        // The answer may be a stream by now, which nobody reads.
        answer.body?.cancel().catch(() => {})
      } catch {
        // Without an answer nothing is known.
      }
      const refusal = REFUSALS[status as keyof typeof REFUSALS] ?? { status: 'disconnected' }
      if (!signal.aborted) this.setStatus(refusal.status, refusal)
    }

    private setStatus(status: LogStreamStatus['status'], extra: Partial<LogStreamStatus> = {}): void {
      if (!this.closed) this.options.onStatus?.({ ...extra, status })
    }
  }

  return {
    LogStream,
    listScopes: () => request<ScopeState>('GET', '_system/logs/scopes'),
    listNodes: () => request<unknown>('GET', '_system/nodes'),
    /** Switches a scope on. One that is on already stays on for longer. */
    enableScope: (scope: string, seconds?: number) =>
      request<ScopeState>('POST', '_system/logs/scopes', { scope, ttl_seconds: seconds || undefined }),
    disableScope: (scope: string) => request<ScopeState>('DELETE', `_system/logs/scopes/${encodeURIComponent(scope)}`),
  }
}

function parseRecord(text: string): object | null {
  try {
    const parsed: unknown = JSON.parse(text)
    return isObject(parsed) ? parsed : null
  } catch {
    return null
  }
}

async function refusalOf(answer: Response): Promise<string> {
  const body: unknown = await answer.json().catch(() => null)
  const code = isObject(body) ? textOf(body.error) : ''
  const known = SENTENCES.get(code)
  if (known) return known
  if (answer.status === 401) return 'Not authenticated.'
  if (answer.status === 403) return 'You must be a cluster owner (is_root_user) to view logs.'
  return code || `Request failed (${answer.status})`
}

export type LogStream = InstanceType<ReturnType<typeof createLogStreamApi>['LogStream']>

export const logStreamApi = createLogStreamApi({
  rest: ClusterRest,
  auth: Auth,
  entity: EntityStore.get,
  send: (...request) => fetch(...request),
  // The browser's own gives up as soon as a cluster on this machine is away for a moment.
  openSource: (at) => new EventSource(at, { withCredentials: true }),
  now: Date.now,
})
