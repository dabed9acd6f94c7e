// The cluster over HTTP, as the operator whose token it was handed.

import { createLine } from './line'

/** A refusal of the cluster, with its code. */
export class ClusterError extends Error {
  constructor(
    readonly code: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(code)
  }
}

/** The cluster had an error of its own. Part of the work may have been done before it. */
class ClusterFault extends Error {}

/** The cluster was not reached, never answered, or broke off with an error of its own. */
export class NoAnswer extends Error {
  constructor(
    sentence: string,
    readonly mayHaveDone: boolean,
  ) {
    super(sentence)
  }
}

export interface Ask {
  query?: Record<string, string | number | undefined>
  body?: unknown
  /** A field that every answer to this has. Anything else is none: a proxy in between says `{}` or `null`, too. */
  expects?: string
}

export interface KelmClient {
  /** How agents name the cluster: "env:" and its host name. */
  readonly name: string
  /** Ends with the signal, since nothing can have come of it. */
  read<T>(method: 'GET' | 'POST', path: string, ask?: Ask, signal?: AbortSignal): Promise<T>
  /** Is never sent after the signal. Waits for the answer once it is sent, since it may have been done. */
  write<T>(method: 'POST' | 'PUT' | 'DELETE', path: string, ask?: Ask, signal?: AbortSignal): Promise<T>
  /** The name under which the operator is signed in. */
  username(): Promise<string>
}

/** Shorter than the time that the studio gives a tool, so that there is an answer and not only an end. */
const DEADLINE = 100_000
/** Fewer than the browser opens to one server: what waits there for a connection can't be called back. */
const AT_ONCE = 5

export function createKelmClient({ baseUrl, token }: { baseUrl: string; token: string }): KelmClient {
  const origin = new URL(baseUrl)
  const inLine = createLine(AT_ONCE)

  async function ask<T>(
    method: string,
    path: string,
    { query = {}, body, expects }: Ask,
    signal?: AbortSignal,
  ): Promise<T> {
    const url = new URL(`/api/v1/${path}`, origin)
    for (const [key, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(key, String(value))
    const response = await fetch(url, {
      method,
      headers: { 'content-type': 'application/json', 'x-authtoken': token },
      body: method === 'GET' ? undefined : JSON.stringify(body ?? {}),
      // The token belongs to this cluster alone.
      redirect: 'error',
      signal: AbortSignal.any([AbortSignal.timeout(DEADLINE), ...(signal ? [signal] : [])]),
    })
    if (response.status === 500) throw new ClusterFault()
    if (response.status > 500) throw new Error(`status ${response.status}`)
    const answer: unknown = await response.json()
    const code = (answer as { error?: unknown } | null)?.error
    if (response.ok && !code) {
      if (expects && !Object.hasOwn(Object(answer), expects)) throw new Error(`no ${expects} in the answer`)
      return answer as T
    }
    const { error: _, ...fields } = (answer ?? {}) as Record<string, unknown>
    throw new ClusterError(String(code ?? `status ${response.status}`), fields)
  }

  const withoutAnswer = (error: unknown, isWrite: boolean, signal?: AbortSignal): unknown => {
    if (error instanceof ClusterError) return error
    if (signal?.aborted) return new NoAnswer('This was stopped. Nothing was changed.', false)
    const what = error instanceof ClusterFault ? 'The cluster had an error of its own.' : 'The cluster gives no answer.'
    return new NoAnswer(isWrite ? what : `${what} Try again in a moment.`, isWrite)
  }

  let me: Promise<{ username: string }> | null = null

  const client: KelmClient = {
    name: `env:${origin.hostname}`,
    read: (method, path, options = {}, signal) =>
      inLine(() => ask<never>(method, path, options, signal), signal).catch((error: unknown) => {
        throw withoutAnswer(error, false, signal)
      }),
    write(method, path, options = {}, signal) {
      let isSent = false
      const send = () => {
        isSent = true
        return ask<never>(method, path, options)
      }
      return inLine(send, signal).catch((error: unknown) => {
        throw isSent ? withoutAnswer(error, true) : new NoAnswer('This was stopped. Nothing more was changed.', false)
      })
    },
    async username() {
      me ??= client.read('GET', 'users/me')
      try {
        return (await me).username
      } catch (error) {
        me = null
        throw error
      }
    },
  }
  return client
}
