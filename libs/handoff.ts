import type { SessionRecord } from './records'
import { isObject, textOf } from './values'

// Sessions that a browser holds cross into a newly installed desktop studio in one link.

export const HANDOFF_URL_PREFIX = 'kelm://auth/import?payload='
export const MAX_SESSIONS = 20
export const MAX_TOKEN_CHARS = 4096
export const MAX_USERNAME_CHARS = 256
const MAX_PAYLOAD_CHARS = 256 * 1024
const HOST = /^[a-z0-9][a-z0-9.-]{0,252}$/

/** The link that carries the usable sessions, or null without any. Of two spellings of one host the first stays. */
export function encodeHandoff(sessions: unknown): string | null {
  if (!Array.isArray(sessions)) return null
  const byHost = new Map<string, SessionRecord>()
  for (const entry of sessions) {
    const session = usableSession(entry)
    if (session && !byHost.has(session.host)) byHost.set(session.host, session)
  }
  if (byHost.size === 0) return null
  const carried = [...byHost.values()].slice(0, MAX_SESSIONS)
  return HANDOFF_URL_PREFIX + toBase64Url(JSON.stringify({ v: 1, sessions: carried }))
}

/** The sessions in a link's payload. One fault refuses the whole payload. */
export function decodeHandoffPayload(payload: unknown): { sessions: SessionRecord[] } | null {
  if (typeof payload !== 'string' || payload === '' || payload.length > MAX_PAYLOAD_CHARS) return null
  let document: unknown
  try {
    document = JSON.parse(fromBase64Url(payload))
  } catch {
    return null
  }
  if (!isObject(document) || document.v !== 1 || !Array.isArray(document.sessions)) return null
  const { sessions: entries } = document
  if (entries.length === 0 || entries.length > MAX_SESSIONS) return null
  const sessions = entries.map(usableSession).filter((session) => session !== null)
  const hosts = new Set(sessions.map((session) => session.host))
  return hosts.size === entries.length ? { sessions } : null
}

function usableSession(entry: unknown): SessionRecord | null {
  if (!isObject(entry)) return null
  const host = typeof entry.host === 'string' ? entry.host.toLowerCase() : ''
  const { token } = entry
  if (!HOST.test(host) || typeof token !== 'string' || token === '' || token.length > MAX_TOKEN_CHARS) return null
  return { host, username: textOf(entry.username).slice(0, MAX_USERNAME_CHARS), token }
}

function toBase64Url(text: string): string {
  const bytes = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte))
  return btoa(bytes.join('')).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

function fromBase64Url(text: string): string {
  if (!/^[\w-]+={0,2}$/.test(text)) throw new Error('not base64url')
  const bytes = atob(text.replace(/=+$/, '').replaceAll('-', '+').replaceAll('_', '/'))
  return new TextDecoder('utf-8', { fatal: true }).decode(Uint8Array.from(bytes, (char) => char.charCodeAt(0)))
}
