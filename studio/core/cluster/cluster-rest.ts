import { isLocalClusterHost } from '#libs/local-host'
import { readText } from '#libs/read-text'
import { isObject } from '#libs/values'

/**
 * A request that got no answer: the connection went away, none came up, or the window moved to another cluster. Unlike
 * a refusal it says nothing about what the cluster did, so the caller keeps its work and may ask again.
 */
export class NoAnswerError extends Error {
  constructor() {
    super('The cluster did not answer.')
    this.name = 'NoAnswerError'
  }
}

export const isNoAnswer = (error: unknown): error is NoAnswerError => error instanceof NoAnswerError

/** The statuses by which a server in front of the cluster says that the cluster did not answer. */
const GATEWAY_FAILED: ReadonlySet<number> = new Set([502, 503, 504])

const MOST_BYTES = 64 * 2 ** 20

/** The token that may go to a host, or null. */
export type TokenSource = (host: string) => string | null

interface Response {
  status: number
  data: unknown
}

export function createClusterRest(send: typeof fetch = (...request) => fetch(...request)) {
  let tokenFor: TokenSource = () => null
  let ready: Promise<unknown> = Promise.resolve()

  const rest = {
    /** The cluster that the window works on, as the window's address writes it. */
    customHost: '',

    protocol: () => (isLocalClusterHost(rest.customHost) ? 'http://' : 'https://'),
    host: () => rest.customHost,
    port: () => (rest.protocol() === 'http://' ? ':8000' : ''),
    version: () => 'v1',

    /** The path is taken as it stands: callers encode what they put into it. */
    normalizedURL: (path: string, version = 'v1') =>
      `${rest.protocol()}${rest.host()}${rest.port()}/api/${version}/${path}`,

    useTokens(source: TokenSource): void {
      tokenFor = source
    },

    /**
     * Holds back every request to the cluster, here and on the socket, until `told` has settled. The desktop lets a
     * page reach the one cluster that its address names. So whoever changes the cluster in that address without loading
     * the page afresh calls `ClusterRest.holdRequests(saveRoute(host, route))` before anything asks the new cluster.
     */
    holdRequests(told: Promise<unknown>): void {
      ready = Promise.allSettled([ready, told])
    },
    ready: () => ready,

    request: <Answer = unknown>(method: string, path: string, { body }: { body?: unknown } = {}) =>
      rest.doRequest<Answer>(method, 'v1', path, undefined, body),

    async doRequest<Answer = unknown>(
      method: string,
      version: string,
      path: string,
      _headers?: unknown,
      body: unknown = {},
      noToken = false,
    ): Promise<Answer> {
      const address = rest.normalizedURL(path, version)
      const token = noToken ? null : tokenFor(rest.customHost)
      // The desktop opens the clusters to exactly these headers.
      const headers = { 'Content-Type': 'application/json', ...(token ? { 'x-authtoken': token } : {}) }
      const verb = method.toUpperCase()
      await ready
      const text = verb === 'GET' ? null : JSON.stringify(body)
      // Answers hold settings and tokens, which a cache would keep on disk. A redirect would pass the token on.
      const how = { cache: 'no-store', redirect: 'error' } as const
      const reply = await send(address, { method: verb, headers, body: text, ...how }).catch(() => {
        throw new NoAnswerError()
      })
      const read = readText(reply, MOST_BYTES).then((answer): unknown => JSON.parse(answer))
      const data = await read.catch((error: unknown) => {
        throw GATEWAY_FAILED.has(reply.status) ? new NoAnswerError() : error
      })
      return rest.handleResponse({ status: reply.status, data }) as Answer
    },

    get: <Answer = unknown>(version: string, path: string, noToken = false) =>
      rest.doRequest<Answer>('get', version, path, undefined, undefined, noToken),
    getNoAuth: <Answer = unknown>(version: string, path: string) => rest.get<Answer>(version, path, true),
    post: <Answer = unknown>(version: string, path: string, body?: unknown, noToken = false) =>
      rest.doRequest<Answer>('post', version, path, undefined, body, noToken),
    postNoAuth: <Answer = unknown>(version: string, path: string, body?: unknown) =>
      rest.post<Answer>(version, path, body, true),

    handleResponse({ status, data }: Response): unknown {
      const error = isObject(data) ? data.error : undefined
      if (status === 200 && !error) return data
      if (isObject(error)) throw new Error(String(error.message))
      throw new Error(error === undefined ? JSON.stringify(data) : String(error))
    },

    /** The version of the page bundle that the studio's own server has now. */
    async getLocalVersion(): Promise<unknown> {
      const reply = await send(`/static/version.json?t=${Date.now()}`)
      const data: unknown = await reply.json()
      if (!reply.ok) throw new Error(String(isObject(data) ? data.error : data))
      return data
    },
  }
  return rest
}

export type ClusterRestClient = ReturnType<typeof createClusterRest>

export const ClusterRest = createClusterRest()
