import type { Readable, Writable } from 'node:stream'
import { createEvents } from '#libs/events'
import type { Commands, Events } from './protocol-types'
import type { Off } from '../types'

type Command = keyof Commands
type Parameters<C extends Command> = Commands[C][0] extends void ? [] : [Commands[C][0]]
type Answer<C extends Command> = Commands[C] extends [unknown, infer Result] ? Result : void

/** One conversation with the browser itself, or with one page, frame or worker in it. */
export interface Session {
  send<C extends Command>(command: C, ...parameters: Parameters<C>): Promise<Answer<C>>
  /** Sends without interest in the answer: the page may be gone by the time it arrives. */
  tell<C extends Command>(command: C, ...parameters: Parameters<C>): void
  on<E extends keyof Events>(event: E, listener: (payload: Events[E]) => void): Off
}

export interface Connection {
  browser: Session
  session(id: string): Session
  forget(id: string): void
  /** Settles when the browser has closed its end; every open call has then been rejected. */
  closed: Promise<void>
}

interface Message {
  id?: number
  method?: keyof Events
  params?: never
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** Speaks the browser's protocol over a pair of pipes: JSON texts, each ended by a zero byte. */
export function connect(toBrowser: Writable, fromBrowser: Readable): Connection {
  const waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void; command: string }>()
  const sessions = new Map<string, ReturnType<typeof createSession>>()
  let lastId = 0
  let open = true

  const createSession = (sessionId?: string) => {
    const events = createEvents<Events>()
    const send: Session['send'] = (command, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(new Error(`${command}: the browser is gone`))
        const id = ++lastId
        waiting.set(id, { resolve, reject, command })
        toBrowser.write(`${JSON.stringify({ id, method: command, params, sessionId })}\0`)
      })
    const tell: Session['tell'] = (command, ...parameters) => void send(command, ...parameters).catch(() => {})
    return { send, tell, on: events.on, emit: events.emit }
  }
  const browser = createSession()

  const receive = ({ id, method, params, result, error, sessionId }: Message) => {
    if (id === undefined) {
      const session = sessionId === undefined ? browser : sessions.get(sessionId)
      session?.emit(method!, params!)
      return
    }
    const call = waiting.get(id)
    waiting.delete(id)
    if (error) call?.reject(new Error(`${call.command}: ${error.message}`))
    else call?.resolve(result as never)
  }

  let parts: Buffer[] = []
  fromBrowser.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = Buffer.concat(parts).toString()
      parts = []
      start = end + 1
      receive(JSON.parse(text) as Message)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
  toBrowser.on('error', () => {})
  fromBrowser.on('error', () => {})

  const closed = new Promise<void>((resolve) => {
    fromBrowser.once('close', () => {
      open = false
      for (const { reject, command } of waiting.values()) reject(new Error(`${command}: the browser is gone`))
      waiting.clear()
      resolve()
    })
  })

  return {
    browser,
    session(id) {
      const known = sessions.get(id) ?? createSession(id)
      sessions.set(id, known)
      return known
    },
    forget: (id) => void sessions.delete(id),
    closed,
  }
}
