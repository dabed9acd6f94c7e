import { inflateSync } from 'node:zlib'

export interface Pixels {
  width: number
  height: number
  /** Four bytes for each: alpha, red, green, blue. */
  argb: Buffer
}

const SIGNATURE_LENGTH = 8
const EIGHT_BIT_RGBA = '8,6,0,0,0'

/** Reads a PNG image of the one kind that the application's own icons are. */
export function readPng(file: Buffer): Pixels {
  const parts: Buffer[] = []
  let header: Buffer = Buffer.alloc(13)
  for (let at = SIGNATURE_LENGTH; at < file.length;) {
    const length = file.readUInt32BE(at)
    const type = file.toString('latin1', at + 4, at + 8)
    const data = file.subarray(at + 8, at + 8 + length)
    if (type === 'IHDR') header = data
    if (type === 'IDAT') parts.push(data)
    at += length + 12
  }
  if (header.subarray(8).join() !== EIGHT_BIT_RGBA) throw new Error('the icon is no PNG image with 8 bits a channel')
  const width = header.readUInt32BE(0)
  const height = header.readUInt32BE(4)
  const rgba = unfilter(inflateSync(Buffer.concat(parts)), width * 4, height)

  const argb = Buffer.alloc(rgba.length)
  for (let at = 0; at < rgba.length; at += 4) {
    argb[at] = rgba[at + 3]!
    rgba.copy(argb, at + 1, at, at + 3)
  }
  return { width, height, argb }
}

/** Each row is stored as its difference to what lies left of it and above it, in one of five ways. */
function unfilter(data: Buffer, row: number, height: number): Buffer {
  const pixels = Buffer.alloc(row * height)
  for (let y = 0; y < height; y++) {
    const filter = data[y * (row + 1)]!
    for (let x = 0; x < row; x++) {
      const at = y * row + x
      const left = x >= 4 ? pixels[at - 4]! : 0
      const up = y > 0 ? pixels[at - row]! : 0
      const corner = x >= 4 && y > 0 ? pixels[at - row - 4]! : 0
      const guess = [0, left, up, (left + up) >> 1, nearest(left, up, corner)][filter]!
      pixels[at] = data[y * (row + 1) + 1 + x]! + guess
    }
  }
  return pixels
}

function nearest(left: number, up: number, corner: number): number {
  const [a, b, c] = [up - corner, left - corner, left + up - 2 * corner].map(Math.abs) as [number, number, number]
  if (a <= b && a <= c) return left
  return b <= c ? up : corner
}
