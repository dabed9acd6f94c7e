/** How messages of the session bus (D-Bus) are written: see its documentation at dbus.freedesktop.org. */

/** A value that brings its own type along, in the bus's letters. */
export interface Variant<T = unknown> {
  type: string
  value: T
}
export const variant = <T>(type: string, value: T): Variant<T> => ({ type, value })

export const CALL = 1
export const REPLY = 2
export const ERROR = 3
export const SIGNAL = 4

export interface Message {
  kind: number
  serial: number
  /** 1: nobody waits for a reply. */
  flags?: number
  path?: string
  interface?: string
  member?: string
  error?: string
  replyTo?: number
  destination?: string
  sender?: string
  /** The types of the body. */
  signature?: string
  body?: readonly unknown[]
}

const FIELDS = [
  ['path', 'o'],
  ['interface', 's'],
  ['member', 's'],
  ['error', 's'],
  ['replyTo', 'u'],
  ['destination', 's'],
  ['sender', 's'],
  ['signature', 'g'],
] as const

/** Numbers: their length, and the end of the names of Buffer's methods for them. */
const NUMBERS: Record<string, [length: number, method: string]> = {
  y: [1, 'UInt8'],
  n: [2, 'Int16LE'],
  q: [2, 'UInt16LE'],
  b: [4, 'UInt32LE'],
  i: [4, 'Int32LE'],
  u: [4, 'UInt32LE'],
  h: [4, 'UInt32LE'],
  d: [8, 'DoubleLE'],
  x: [8, 'BigInt64LE'],
  t: [8, 'BigUInt64LE'],
}
type NumberMethods = Record<string, (...args: unknown[]) => unknown>
/** The alignment of a type: every value begins at a multiple of this. */
const alignmentOf = (type: string): number =>
  NUMBERS[type[0]!]?.[0] ?? { s: 4, o: 4, a: 4, '(': 8, '{': 8 }[type[0]!] ?? 1

/** The types in a signature: "a{sv}u" holds "a{sv}" and "u". */
function typesIn(signature: string): string[] {
  const types: string[] = []
  let start = 0
  let depth = 0
  for (const [at, letter] of [...signature].entries()) {
    if ('({'.includes(letter)) depth++
    if (')}'.includes(letter)) depth--
    if (depth > 0 || letter === 'a') continue
    types.push(signature.slice(start, at + 1))
    start = at + 1
  }
  return types
}

export function encode(signature: string, values: readonly unknown[]): Buffer {
  const parts: Uint8Array[] = []
  let length = 0
  const put = (part: Uint8Array) => {
    parts.push(part)
    length += part.length
  }
  const align = (to: number) => put(Buffer.alloc(-length & (to - 1)))
  const writeAll = (types: string, all: readonly unknown[]) =>
    typesIn(types).forEach((type, index) => write(type, all[index]))

  const write = (type: string, value: unknown): void => {
    align(alignmentOf(type))
    const number = NUMBERS[type]
    if (number) {
      const bytes = Buffer.alloc(number[0])
      ;(bytes as unknown as NumberMethods)[`write${number[1]}`]!(type === 'b' ? Number(value) : value)
      return put(bytes)
    }
    if (type === 'v')
      return writeAll(`g${(value as Variant).type}`, [(value as Variant).type, (value as Variant).value])
    if (type === 's' || type === 'o' || type === 'g') {
      // The bus throws out whoever sends a text with a zero in it.
      const text = Buffer.from(`${(value as string).replaceAll('\0', '')}\0`)
      write(type === 'g' ? 'y' : 'u', text.length - 1)
      return put(text)
    }
    if (type[0] !== 'a') return writeAll(type.slice(1, -1), value as unknown[])

    const item = type.slice(1)
    const size = Buffer.alloc(4)
    put(size)
    align(alignmentOf(item))
    const start = length
    if (value instanceof Uint8Array) put(value)
    else for (const one of item[0] === '{' ? Object.entries(value as object) : (value as unknown[])) write(item, one)
    size.writeUInt32LE(length - start)
  }
  writeAll(signature, values)
  return Buffer.concat(parts)
}

/** Reads the values that a signature describes. The order of a number's bytes is the sender's choice. */
export function decode(signature: string, bytes: Buffer, order: 'LE' | 'BE' = 'LE'): unknown[] {
  let at = 0
  const take = (length: number) => bytes.subarray(at, (at += length))
  const align = (to: number) => void (at += -at & (to - 1))
  const isBefore = (end: number) => at < end
  const readAll = (types: string) => typesIn(types).map(read)

  const read = (type: string): unknown => {
    align(alignmentOf(type))
    const number = NUMBERS[type]
    if (number) {
      const value = (take(number[0]) as unknown as NumberMethods)[`read${number[1].replace('LE', order)}`]!()
      return type === 'b' ? value === 1 : value
    }
    if (type === 'v') {
      const inner = read('g') as string
      return variant(inner, read(inner))
    }
    if (type === 's' || type === 'o' || type === 'g') {
      const text = take(read(type === 'g' ? 'y' : 'u') as number).toString()
      at++
      return text
    }
    if (type[0] !== 'a') return readAll(type.slice(1, -1))

    const item = type.slice(1)
    const length = read('u') as number
    align(alignmentOf(item))
    if (item === 'y') return take(length)
    const end = at + length
    const items: unknown[] = []
    while (isBefore(end)) items.push(read(item))
    return item[0] === '{' ? Object.fromEntries(items as [string, unknown][]) : items
  }
  return readAll(signature)
}

const HEADER = 'yyyyuua(yv)'
type Header = [
  ...[order: number, kind: number, flags: number, version: number, bodyLength: number, serial: number],
  fields: [code: number, value: Variant][],
]
const LITTLE_ENDIAN = 'l'.charCodeAt(0)
const VERSION = 1
const padded = (length: number) => (length + 7) & ~7

export function encodeMessage(message: Message): Buffer {
  const body = encode(message.signature ?? '', message.body ?? [])
  const fields = FIELDS.flatMap(([name, type], index) =>
    message[name] === undefined ? [] : [[index + 1, variant(type, message[name])]],
  )
  const { kind, flags = 0, serial } = message
  const header = encode(HEADER, [LITTLE_ENDIAN, kind, flags, VERSION, body.length, serial, fields])
  return Buffer.concat([header, Buffer.alloc(padded(header.length) - header.length), body])
}

/** The first message in what has arrived, and what follows it; null while it isn't whole. */
export function decodeMessage(bytes: Buffer): { message: Message; rest: Buffer } | null {
  if (bytes.length < 16) return null
  const order = bytes[0] === LITTLE_ENDIAN ? 'LE' : 'BE'
  const start = padded(16 + bytes[`readUInt32${order}`](12))
  const end = start + bytes[`readUInt32${order}`](4)
  if (bytes.length < end) return null
  const [, kind, flags, , , serial, fields] = decode(HEADER, bytes, order) as Header
  const named = fields.map(([code, { value }]) => [FIELDS[code - 1]?.[0], value])
  const message: Message = { kind, flags, serial, ...Object.fromEntries(named) }
  message.body = decode(message.signature ?? '', bytes.subarray(start, end), order)
  return { message, rest: bytes.subarray(end) }
}
