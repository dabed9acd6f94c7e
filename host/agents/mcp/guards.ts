import { hostInSegment } from '#libs/safe-host'
import { createHash, timingSafeEqual } from 'node:crypto'

/** Headers by lower-case name, as in `headersDistinct` of a request. */
export type Headers = NodeJS.Dict<string[]>

const MCP_PATH = /^\/mcp\/([^/]+)\/?$/

/** The header's value. A repeated header becomes one joined text, which passes no comparison. */
export const headerOf = (headers: Headers, name: string): string | null => headers[name]?.join(', ') ?? null

/** The cluster that a request's path names, in lower case. */
export function clusterFromPath(path: string | undefined): string | null {
  const segment = path?.split(/[?#]/)[0]?.match(MCP_PATH)?.[1]
  return segment ? hostInSegment(segment) : null
}

/** Whether a web page sent the request: browsers always name the page's origin, agents never send one. */
export const originRejected = (headers: Headers): boolean => headers.origin !== undefined

/** Whether the request names this machine itself, and no name that a web page has led here. */
export function hostAllowed(headers: Headers, port: number | null): boolean {
  const host = headerOf(headers, 'host')?.toLowerCase()
  return port !== null && ['127.0.0.1', 'localhost', '[::1]'].some((name) => host === `${name}:${port}`)
}

export const bearerFrom = (headers: Headers): string | null =>
  /^bearer +(.+)$/i.exec(headerOf(headers, 'authorization')?.trim() ?? '')?.[1]?.trim() || null

/** Takes the same time for every wrong token, so that timing tells nothing about the right one. */
export function tokensMatch(provided: unknown, expected: unknown): boolean {
  if (typeof provided !== 'string' || typeof expected !== 'string' || !provided || !expected) return false
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(provided), digest(expected))
}

export const contentTypeIsJson = (headers: Headers): boolean =>
  headerOf(headers, 'content-type')?.toLowerCase().split(';')[0]!.trim() === 'application/json'
