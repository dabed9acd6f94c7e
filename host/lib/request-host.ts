import { hostInSegment } from '#libs/safe-host'
import type { Sender } from '#runtime/types'
import { hideToken } from './token-address'
import type { PageRecord } from './types'

/** The origin of the studio's own pages, as the host sees it. */
export const APP_ORIGIN = 'kelm-studio://app'

export type StudioTest = (address: string) => boolean

const STUDIO_PROTOCOLS = ['http:', 'https:', 'kelm-studio:']

/** The cluster that an address names by its first path segment, in lower case. */
export function hostFromUrl(address: unknown): string | null {
  if (typeof address !== 'string' || !URL.canParse(address)) return null
  const { protocol, pathname } = new URL(address)
  const segment = pathname.split('/').find((part) => part !== '')
  return segment !== undefined && STUDIO_PROTOCOLS.includes(protocol) ? hostInSegment(segment) : null
}

/**
 * The cluster that a studio route leads to, as the browser will read the route: "/a/..\\b" leads to b. A route that
 * can't be decoded leads nowhere: its window would show a failure.
 */
export function hostFromRoute(route: string): string | null {
  const url = route.startsWith('/') ? URL.parse(`http://app${route}`) : null
  try {
    return url && decodeURIComponent(url.pathname) ? hostFromUrl(url.href) : null
  } catch {
    return null
  }
}

export const isAppSchemeUrl: StudioTest = (address) =>
  URL.canParse(address) && new URL(address).protocol === 'kelm-studio:'

/**
 * The sender's address when it is the studio itself. What counts is the frame that sent the request: a frame embedded
 * in a studio page is not the studio, and a frame that is gone is nobody.
 */
export function studioSenderUrl({ frame }: Sender, isStudioUrl: StudioTest = isAppSchemeUrl): string | null {
  return frame?.top && isStudioUrl(frame.url) ? frame.url : null
}

export const isStudioSender = (from: Sender, isStudioUrl?: StudioTest): boolean =>
  studioSenderUrl(from, isStudioUrl) !== null

export const senderHost = (from: Sender, isStudioUrl?: StudioTest): string | null =>
  hostFromUrl(studioSenderUrl(from, isStudioUrl))

/** May the sender act on that cluster? Only on its own. */
export function senderMayAccess(from: Sender, requested: unknown, isStudioUrl?: StudioTest): boolean {
  const own = senderHost(from, isStudioUrl)
  return own !== null && typeof requested === 'string' && requested.toLowerCase() === own
}

/** A page of the Assistant's window keeps to its cluster, whatever address it gives itself. */
export const isAstray = (record: PageRecord | null, host: unknown): boolean =>
  record?.kind === 'assistant' && record.cluster !== host

/** The sender in words for a log line, never for a decision. */
export function describeSender({ frame }: Sender): string {
  if (!frame?.url) return '(no frame)'
  return hideToken(frame.url) + (frame.top ? '' : ' (an embedded frame)')
}
