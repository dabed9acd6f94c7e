import { isSafeHost } from '#libs/safe-host'
import { createHash, timingSafeEqual } from 'node:crypto'

/** By lower-case name, as `headersDistinct` of a request. */
export type Headers = NodeJS.Dict<string[]>

const MCP_PATH = /^\/mcp\/([^/]+)\/?$/

/** A repeated header becomes one text that passes no comparison. */
export const headerOf = (headers: Headers, name: string): string | null => headers[name]?.join(', ') ?? null

/** The cluster that a request's path names, in lower case. */
export function clusterFromPath(path: string | undefined): string | null {
  const segment = path?.split(/[?#]/)[0]?.match(MCP_PATH)?.[1]
  if (!segment) return null
  try {
    const host = decodeURIComponent(segment).toLowerCase()
    return isSafeHost(host) ? host : null
  } catch {
    return null
  }
}

/** A browser says with each request which page sends it, and can't be kept from it; agents say nothing. */
export const originRejected = (headers: Headers): boolean => headers.origin !== undefined

/** A name that a web page had led to this machine still stands in its requests. */
export function hostAllowed(headers: Headers, port: number | null): boolean {
  const host = headerOf(headers, 'host')?.toLowerCase()
  return port !== null && ['127.0.0.1', 'localhost', '[::1]'].some((name) => host === `${name}:${port}`)
}

export const bearerFrom = (headers: Headers): string | null =>
  /^bearer +(.+)$/i.exec(headerOf(headers, 'authorization')?.trim() ?? '')?.[1]?.trim() || null

/** Takes as long for a token that is nearly right as for any other. */
export function tokensMatch(provided: unknown, expected: unknown): boolean {
  if (typeof provided !== 'string' || typeof expected !== 'string' || !provided || !expected) return false
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(provided), digest(expected))
}

export const contentTypeIsJson = (headers: Headers): boolean =>
  headerOf(headers, 'content-type')?.toLowerCase().split(';')[0]!.trim() === 'application/json'
