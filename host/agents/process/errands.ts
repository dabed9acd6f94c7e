// The agent process asks its cluster by way of the host, and so of the browser: only that knows the operator's proxy
// and certificates.

import { readText } from '#libs/read-text'
import { isObject, messageOf } from '#libs/values'
import { MOST_BYTES } from '../../clusters/sync/cluster-client'

/** One request. To the host: address and options, or neither to give it up. Back: the answer or the failure. */
interface Errand {
  errand: unknown
  address?: string
  what?: RequestInit
  status?: number
  text?: string
  failure?: string
}

type Post = (errand: Errand) => void

const isErrand = (message: unknown): message is Errand => isObject(message) && 'errand' in message

/** The agent process's end: a `fetch` that leaves its requests to the host. */
export function createErrands(post: Post) {
  const waiting = new Map<unknown, Post>()
  let lastId = 0

  const send: typeof fetch = (address, { signal, ...what } = {}) =>
    new Promise((resolve, reject) => {
      const errand = ++lastId
      const giveUp = (): void => {
        waiting.delete(errand)
        post({ errand })
        reject(signal!.reason as Error)
      }
      waiting.set(errand, ({ status, text, failure }) => {
        signal?.removeEventListener('abort', giveUp)
        if (status === undefined) reject(new TypeError(failure))
        // Some answers may have no text, not even an empty one.
        else resolve(new Response(text || null, { status }))
      })
      post({ errand, address: String(address), what })
      if (signal?.aborted) giveUp()
      else signal?.addEventListener('abort', giveUp, { once: true })
    })

  return {
    fetch: send,
    /** Answers whether the message was meant for this end. */
    hear(message: unknown): boolean {
      if (!isErrand(message)) return false
      waiting.get(message.errand)?.(message)
      waiting.delete(message.errand)
      return true
    },
  }
}

/** The host's end. It sends requests to the process's own cluster only. */
export function runErrands({ origin, fetch, post }: { origin: string; fetch: typeof globalThis.fetch; post: Post }) {
  const running = new Map<unknown, AbortController>()

  async function ask(address: string, what: RequestInit): Promise<Partial<Errand>> {
    if (new URL(address).origin !== new URL(origin).origin) throw new Error('not an address of this cluster')
    // A redirect isn't followed: it may lead to another server.
    const answer = await fetch(address, { ...what, redirect: 'manual' })
    return { status: answer.status, text: await readText(answer, MOST_BYTES) }
  }

  async function run(errand: unknown, address: string, what?: RequestInit): Promise<void> {
    const control = new AbortController()
    running.set(errand, control)
    const failed = (error: unknown) => ({ failure: messageOf(error) })
    const answer = await ask(address, { ...what, signal: control.signal }).catch(failed)
    running.delete(errand)
    post({ errand, ...answer })
  }

  return {
    /** Answers whether the message was meant for this end. */
    hear(message: unknown): boolean {
      if (!isErrand(message)) return false
      const { errand, address, what } = message
      if (address) void run(errand, address, what)
      else running.get(errand)?.abort()
      return true
    },
    /** Aborts all requests; for when the process is gone. */
    end: (): void => running.forEach((control) => control.abort()),
  }
}
