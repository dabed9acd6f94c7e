import { clusterColor } from '#libs/cluster-color'
import type { ClusterRecord } from '#libs/records'
import { deflateSync } from 'node:zlib'

// Native menus take images only, and a cluster's colour is known at run time only: each dot is drawn here.

/** Twice the size at which menus show it. */
const SIZE = 32
const RADIUS = 11
const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const RGBA = 6

const drawn = new Map<string, string>()

/** A filled circle in the colour "#rrggbb", as the data address of a PNG image. */
export function dotDataUrl(color: string): string {
  const known = drawn.get(color)
  if (known) return known
  const header = Buffer.alloc(13)
  header.writeUInt32BE(SIZE, 0)
  header.writeUInt32BE(SIZE, 4)
  header.set([8, RGBA, 0, 0, 0], 8)
  const image = [SIGNATURE, chunk('IHDR', header), chunk('IDAT', deflateSync(pixels(color))), chunk('IEND')]
  const address = `data:image/png;base64,${Buffer.concat(image).toString('base64')}`
  drawn.set(color, address)
  return address
}

/** The dot of a cluster in menus: the colour of its state where one is given, else its own. */
export function clusterDot(host: string, clusters: readonly ClusterRecord[], stateColor?: string): string {
  const configuredColor = clusters.find((cluster) => cluster.host === host)?.color
  return dotDataUrl(stateColor ?? clusterColor(host, { configuredColor }).color)
}

function pixels(color: string): Buffer {
  const rgb = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
  const row = 1 + SIZE * 4
  const bytes = Buffer.alloc(row * SIZE)
  const center = SIZE / 2
  for (let y = 0; y < SIZE; y++) {
    for (let x = 0; x < SIZE; x++) {
      // The edge fades over one pixel, or the dot would look cut out.
      const alpha = RADIUS + 0.5 - Math.hypot(x + 0.5 - center, y + 0.5 - center)
      bytes.set([...rgb, Math.round(Math.min(1, Math.max(0, alpha)) * 255)], y * row + 1 + x * 4)
    }
  }
  return bytes
}

function chunk(type: string, data = Buffer.alloc(0)): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const bytes = Buffer.alloc(body.length + 8)
  bytes.writeUInt32BE(data.length, 0)
  bytes.set(body, 4)
  bytes.writeUInt32BE(crc32(body), body.length + 4)
  return bytes
}

function crc32(bytes: Buffer): number {
  let crc = -1
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0)
  }
  return ~crc >>> 0
}
