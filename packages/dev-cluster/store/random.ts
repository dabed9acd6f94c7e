import { createHash } from 'node:crypto'

/** A source of numbers from 0 up to 1, the same ones for the same seed, with the forms that the data is made of. */
export interface Random {
  (): number
  /** A whole number from `low` to `high`, both included. */
  int(low: number, high: number): number
  pick<T>(list: readonly T[]): T
  hex(length: number): string
  /** 64 hex digits, a letter and two digits: the only form that pages and the host accept. */
  guid(): string
}

const LETTERS = [...'abcdefghijklmnopqrstuvwxyz']

export function createRandom(seed: string): Random {
  const hash = createHash('sha256').update(seed).digest()
  let a = hash.readInt32LE(0)
  let b = hash.readInt32LE(4)
  let c = hash.readInt32LE(8)
  let count = 1

  // Small Fast Counter (sfc32): four words of state, so the streams of different seeds never meet.
  function word(): number {
    const sum = (a + b + count++) | 0
    a = b ^ (b >>> 9)
    b = (c + (c << 3)) | 0
    c = ((c << 21) | (c >>> 11)) + sum
    return sum >>> 0
  }

  const next = () => word() / 2 ** 32
  const int = (low: number, high: number) => low + Math.floor(next() * (high - low + 1))
  function pick<T>(list: readonly T[]): T {
    if (list.length === 0) throw new Error('Nothing to pick from')
    return list[int(0, list.length - 1)] as T
  }
  function hex(length: number): string {
    const bytes = Buffer.allocUnsafe(Math.ceil(length / 8) * 4)
    for (let at = 0; at < bytes.length; at += 4) bytes.writeUInt32BE(word(), at)
    return bytes.toString('hex').slice(0, length)
  }
  const guid = () => hex(64) + pick(LETTERS) + String(int(0, 99)).padStart(2, '0')
  return Object.assign(next, { int, pick, hex, guid })
}
