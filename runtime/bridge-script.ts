import { CARD_OPERATIONS, cardChannel } from '#libs/assistant/card'
import { channelOf, OPERATIONS } from '#libs/bridge'
import type { Conversion, OperationName } from '#libs/bridge'

export interface BridgeGlobals {
  /** Global through which the browser carries one text to the host process. The script takes it away from the page. */
  binding: string
  /** Global through which the host process hands one text to the page. */
  receiver: string
}

export type BridgeKind = 'studio' | 'card'

interface Operation {
  name: string
  channel: string
  kind: 'request' | 'send' | 'push'
  args: readonly Conversion[]
}

const BRIDGES: Record<BridgeKind, { global: string; operations: Operation[] }> = {
  studio: {
    global: 'kelmDesktop',
    operations: (Object.keys(OPERATIONS) as OperationName[]).map((name) => {
      const row = OPERATIONS[name]
      return { name, channel: channelOf(name), kind: row.kind, args: row.kind === 'push' ? [] : row.args }
    }),
  },
  card: {
    global: 'kelmApproval',
    operations: (Object.keys(CARD_OPERATIONS) as (keyof typeof CARD_OPERATIONS)[]).map((name) => ({
      name,
      channel: cardChannel(name),
      ...CARD_OPERATIONS[name],
    })),
  },
}

/**
 * The script that publishes a page's bridge; it must run before any script of the page. What it exchanges with the host
 * process is JSON text:
 * - from the page: `{id, ch, args}` asks, `{ch, args}` only tells
 * - to the page: `{id, ok}` or `{id, err}` answers, `{ch, data}` or `{ch}` is a push
 *
 * An argument that is raw bytes travels as `{"$bytes": "<base64>"}`; bytes deeper inside an argument do not travel.
 */
export function bridgeScript({ binding, receiver }: BridgeGlobals, kind: BridgeKind = 'studio'): string {
  const { global, operations } = BRIDGES[kind]
  const parameters = [binding, receiver, global, operations].map((value) => JSON.stringify(value)).join(', ')
  return `'use strict';(${publishBridge.toString()})(${parameters})`
}

/**
 * Runs in the page as text, so it may use nothing of this module. The page can replace every global and every method
 * later on: what is needed then is copied here first, and neither prototypes nor iterators are relied on.
 */
function publishBridge(binding: string, receiver: string, global: string, operations: Operation[]): void {
  const page = globalThis as unknown as Record<string, unknown>
  const toHost = page[binding] as (message: string) => void
  delete page[binding]
  // A frame's first blank document can hand its globals on to the next one: the bridge is there already.
  if (typeof toHost !== 'function' || receiver in page) return

  const { ArrayBuffer, Error, Number, Promise, String, Uint8Array, reportError } = globalThis
  const { parse, stringify } = JSON
  const { create, defineProperty, freeze, hasOwn } = Object
  const { from, isArray } = Array
  const { isView } = ArrayBuffer
  // A hundred times faster than `btoa`, this is newer than the language version that the project is checked against.
  const { toBase64 } = Uint8Array.prototype as unknown as { toBase64(): string }
  const { apply } = Reflect

  type Fields = Record<string, unknown>
  const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null
  const textOrEmpty = (value: unknown) => (value === undefined || value === null ? '' : String(value))

  const bytesToText = (value: ArrayBuffer | ArrayBufferView) => {
    const bytes = isView(value)
      ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      : new Uint8Array(value)
    return apply(toBase64, bytes, []) as string
  }

  const convert: Record<Conversion, (value: unknown) => unknown> = {
    text: (value) => String(value),
    'text?': textOrEmpty,
    'text|null': (value) => (typeof value === 'string' ? value : null),
    'text|none': (value) => (typeof value === 'string' ? value : undefined),
    number: (value) => Number(value) || 0,
    texts: (value) => (isArray(value) ? from(value, (entry) => String(entry)) : []),
    true: (value) => value === true,
    same: (value) => (isView(value) || value instanceof ArrayBuffer ? { $bytes: bytesToText(value) } : value),
    session: (value) => {
      const { host, username, user, token } = isRecord(value) ? value : ({} as Fields)
      const known = { host: textOrEmpty(host), username: textOrEmpty(username), token: textOrEmpty(token) }
      return user ? { ...known, user: String(user) } : known
    },
    event: (value) => {
      const { type, host, title, body, count, critical } = value as Fields
      return {
        type: textOrEmpty(type),
        host: textOrEmpty(host),
        title: textOrEmpty(title),
        body: textOrEmpty(body),
        count: Number(count) || 0,
        critical: critical === true,
      }
    },
    slot: (value) => {
      if (!isRecord(value)) return null
      const { x, bottom, width, room, covered, mayNotPublish } = value
      return {
        x: Number(x),
        bottom: Number(bottom),
        width: Number(width),
        ...(typeof room === 'number' ? { room } : {}),
        ...(covered === true ? { covered } : {}),
        ...(mayNotPublish === true ? { mayNotPublish } : {}),
      }
    },
    ticks: (value) => {
      const { dontAsk, publishWhenReady, features } = isRecord(value) ? value : ({} as Fields)
      return {
        dontAsk: dontAsk === true,
        publishWhenReady: publishWhenReady === true,
        ...(isArray(features) ? { features: convert.texts(features) } : {}),
      }
    },
  }

  // Put together by hand, as the envelopes below are: a `toJSON` of the page can change what an argument says, but
  // neither the channel nor the form of a message.
  const argumentsText = (conversions: readonly Conversion[], given: unknown[]) => {
    let text = ''
    let absent = ''
    for (let i = 0; i < conversions.length; i++) {
      const argument = stringify(convert[conversions[i]!](given[i])) as string | undefined
      const separator = i === 0 ? '' : ','
      // JSON knows no undefined: at the end it is left out, so that the host process sees an absent argument.
      if (argument === undefined) absent += `${separator}null`
      else {
        text += `${absent}${separator}${argument}`
        absent = ''
      }
    }
    return `[${text}]`
  }

  interface Waiting {
    resolve(answer: unknown): void
    reject(error: Error): void
  }
  type Listener = (...payload: unknown[]) => void
  const waiting: Record<number, Waiting> = create(null)
  const listeners: Record<string, Record<number, Listener>> = create(null)
  let lastId = 0

  const request =
    ({ channel, args }: Operation) =>
    (...given: unknown[]) =>
      new Promise<unknown>((resolve, reject) => {
        if (args[0] === 'event' && !isRecord(given[0])) return resolve(null)
        const text = argumentsText(args, given)
        const id = ++lastId
        waiting[id] = { resolve, reject }
        toHost(`{"id":${id},"ch":"${channel}","args":${text}}`)
      })

  const send =
    ({ channel, args }: Operation) =>
    (...given: unknown[]) =>
      toHost(`{"ch":"${channel}","args":${argumentsText(args, given)}}`)

  const subscribe = ({ channel }: Operation) => {
    const own: Record<number, Listener> = (listeners[channel] = create(null))
    return (listener: Listener) => {
      const id = ++lastId
      own[id] = listener
      return () => {
        delete own[id]
      }
    }
  }

  const receive = (text: string) => {
    const message = parse(text) as { id?: number; ok?: unknown; err?: string; ch?: string; data?: unknown }
    if (hasOwn(message, 'id')) {
      const asked = waiting[message.id!]
      delete waiting[message.id!]
      if (hasOwn(message, 'err')) asked?.reject(new Error(message.err))
      else asked?.resolve(message.ok)
      return
    }
    const own = listeners[message.ch!]
    for (const id in own) {
      try {
        if (hasOwn(message, 'data')) own[id as unknown as number]!(message.data)
        else own[id as unknown as number]!()
      } catch (error) {
        reportError(error)
      }
    }
  }

  const publish = { request, send, push: subscribe }
  const bridge: Record<string, unknown> = {}
  for (const operation of operations) bridge[operation.name] = publish[operation.kind](operation)
  defineProperty(page, receiver, { value: receive })
  defineProperty(page, global, { value: freeze(bridge), enumerable: true })
}
