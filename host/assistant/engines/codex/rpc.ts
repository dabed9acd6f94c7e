import { fieldsOf } from '#libs/values'
import { fieldsIn } from '../records'
import type { Fields } from '../records'

// Codex is asked and asks back in JSON-RPC, one message a line. What nobody answers is refused, so that a new kind of
// question never gets a yes.

const REFUSED = { code: -32601, message: 'not supported by this client' }
const CLOSED = 'the connection to the engine is closed'

/** `code`: the number of the program's error. Its message can name the account, and is for no log. */
export type RpcError = Error & { code?: number }

export interface RpcOptions {
  /** False: the program takes no more. */
  write(line: string): boolean
  onNotification(method: string, params: Fields): void
  /** Answers now or later. One that fails refuses. */
  onRequest(method: string, params: Fields): unknown
}

export function createRpc({ write, onNotification, onRequest }: RpcOptions) {
  const waiting = new Map<unknown, { resolve(result: unknown): void; reject(error: RpcError): void }>()
  let lastId = 0
  let isOpen = true

  async function answer(id: unknown, method: string, params: Fields): Promise<void> {
    let said: object
    try {
      said = { result: await onRequest(method, params) }
    } catch {
      said = { error: REFUSED }
    }
    if (isOpen) write(JSON.stringify({ id, ...said }))
  }

  function settle(id: unknown, result: unknown, error: unknown): void {
    const asked = waiting.get(id)
    waiting.delete(id)
    if (error === undefined || error === null) return asked?.resolve(result)
    const { code, message } = fieldsOf(error)
    const said = typeof message === 'string' && message !== '' ? message : 'the engine refused the request'
    asked?.reject(Object.assign(new Error(said), typeof code === 'number' && { code }))
  }

  function take(line: string): void {
    const { id, method, params, result, error } = fieldsIn(line)
    if (typeof method !== 'string') settle(id, result, error)
    else if (id === undefined || id === null) onNotification(method, fieldsOf(params))
    else void answer(id, method, fieldsOf(params))
  }

  return {
    /** Takes the program's lines. */
    hear(lines: readonly string[]): void {
      for (const line of lines) if (isOpen) take(line)
    },

    /** Fails when the program refuses, and when the connection is closed before it has answered. */
    request: (method: string, params: object = {}): Promise<unknown> =>
      new Promise((resolve, reject) => {
        if (!isOpen) return reject(new Error(CLOSED))
        const id = ++lastId
        waiting.set(id, { resolve, reject })
        if (!write(JSON.stringify({ id, method, params }))) settle(id, null, { message: CLOSED })
      }),

    notify: (method: string): boolean => isOpen && write(JSON.stringify({ method })),

    /** Nothing is heard, said or waited for any more. The program goes on. */
    close(): void {
      isOpen = false
      for (const id of waiting.keys()) settle(id, null, { message: CLOSED })
    },
  }
}

export type Rpc = ReturnType<typeof createRpc>
