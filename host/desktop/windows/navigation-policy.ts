import { isSafeHost } from '#libs/safe-host'
import type { StudioTest } from '../../lib/request-host'
import { carriesToken } from '../../lib/token-address'

export type Decision =
  | { action: 'allow' }
  | { action: 'sign-in-return'; host: string; route: string }
  /** The address is for the operating system's browser; null: it is opened nowhere. */
  | { action: 'external'; url: string | null }

const NOWHERE: Decision = { action: 'external', url: null }
const TOKEN_PATH = /^\/([^/]+)\/access_token\/([^/?#]+)/

const isWeb = ({ protocol }: URL): boolean => protocol === 'https:' || protocol === 'http:'

/** The cluster to whose login page the studio itself sends the window by this address. */
export function parseSignInStart(address: string): string | null {
  if (!URL.canParse(address)) return null
  const url = new URL(address)
  if (!isWeb(url) || !/^\/login\/?$/.test(url.pathname)) return null
  const { searchParams } = url
  const byStudio = searchParams.get('redirect')?.startsWith('studio') || searchParams.get('studio')?.endsWith('login')
  const host = url.hostname.toLowerCase()
  return byStudio && isSafeHost(host) ? host : null
}

/**
 * Decides where a page may send its window. Only the studio's own pages move in the studio, and to no address with a
 * token: that would come out of a record that somebody else wrote. A token is taken only from the cluster that this
 * window was sent to sign in to, for that cluster.
 */
export function resolveNavigation(
  address: string,
  { from, signInHost, isStudioUrl }: { from: string; signInHost: string | null; isStudioUrl: StudioTest },
): Decision {
  if (isStudioUrl(address) && isStudioUrl(from)) return carriesToken(address) ? NOWHERE : { action: 'allow' }
  if (!URL.canParse(address)) return NOWHERE
  const url = new URL(address)

  const returning = TOKEN_PATH.exec(url.pathname)
  if (returning) {
    const [host, token] = returning.slice(1).map(decoded)
    if (!host || !token || host.toLowerCase() !== signInHost || !isSafeHost(host)) return NOWHERE
    return {
      action: 'sign-in-return',
      host: signInHost,
      route: `/${signInHost}/access_token/${encodeURIComponent(token)}`,
    }
  }

  if (isStudioUrl(address)) return NOWHERE
  if (isWeb(url) && url.hostname.toLowerCase() === signInHost) return { action: 'allow' }
  return { action: 'external', url: url.href }
}

function decoded(segment: string): string | null {
  try {
    return decodeURIComponent(segment)
  } catch {
    return null
  }
}

const OUTSIDE: Record<string, 'browser' | 'deep-link'> = {
  'http:': 'browser',
  'https:': 'browser',
  'mailto:': 'browser',
  'kelm:': 'deep-link',
}

/** Who opens an address that leaves the window; null: nobody, since it could start any program of the machine. */
export const openerOf = (address: string): 'browser' | 'deep-link' | null =>
  (URL.canParse(address) && OUTSIDE[new URL(address).protocol]) || null
