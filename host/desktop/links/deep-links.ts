import type { DeepLinkPrompt } from '#libs/records'
import { hostFromRoute } from '../../lib/request-host'
import { carriesToken } from '../../lib/token-address'
import type { Logger } from '../../lib/types'
import type { WindowManager } from '../windows/window-manager'

export const SCHEME = 'kelm'
const PREFIX = `${SCHEME}://`
// Hosts of links that carry something else than a route. They never name clusters.
const RESERVED_AUTH_HOST = 'auth'
const RESERVED_SHARE_HOST = 'share'

export interface DeepLink {
  /** In lower case. */
  host: string
  /** With the query; begins with "/". */
  path: string
  pathname: string
  query: ReadonlyMap<string, string>
}

export type DeepLinkAction =
  | { action: 'ignore' | 'share' }
  | { action: 'auth-import'; payload: string }
  | { action: 'prompt' | 'focus' | 'open'; host: string; path: string }

export function parseDeepLink(link: unknown): DeepLink | null {
  const url = typeof link === 'string' ? URL.parse(link) : null
  if (!url?.hostname || url.protocol !== `${SCHEME}:`) return null
  const pathname = url.pathname || '/'
  return { host: url.hostname.toLowerCase(), path: pathname + url.search, pathname, query: new Map(url.searchParams) }
}

export function resolveDeepLink(
  link: unknown,
  { isKnownHost, hasWindowFor }: { isKnownHost(host: string): boolean; hasWindowFor(host: string): boolean },
): DeepLinkAction {
  const parsed = parseDeepLink(link)
  if (!parsed) return { action: 'ignore' }
  const { host, path, pathname, query } = parsed
  if (host === RESERVED_SHARE_HOST) return { action: 'share' }
  if (host === RESERVED_AUTH_HOST) {
    const payload = pathname === '/import' && query.get('payload')
    return payload ? { action: 'auth-import', payload } : { action: 'ignore' }
  }
  // Anybody can write a link, so none may sign a window in, nor name one cluster and lead to another.
  const route = `/${host}${path}`
  if (carriesToken(route) || hostFromRoute(route) !== host) return { action: 'ignore' }
  const action = !isKnownHost(host) ? 'prompt' : hasWindowFor(host) ? 'focus' : 'open'
  return { action, host, path }
}

export const linkIn = (argv: readonly unknown[]): string | null =>
  argv.find((argument): argument is string => typeof argument === 'string' && argument.startsWith(PREFIX)) ?? null

export interface DeepLinks {
  handle(link: string): void
  /** For when the windows are there: takes the link that arrived before them, else the one of the command line. */
  start(argv: readonly string[]): void
}

/** Brings "kelm" links to a window. Only clusters that were signed in to before open without a question. */
export function createDeepLinks({
  isKnownHost,
  windows,
  onPrompt,
  onAuthImport,
  onShare,
  log,
}: {
  isKnownHost(host: string): boolean
  windows: Pick<WindowManager, 'hasWindowFor' | 'focusCluster' | 'openCluster'>
  onPrompt(prompt: DeepLinkPrompt): void
  /** The payload holds tokens. */
  onAuthImport(payload: string): void
  onShare(): void
  log: Logger
}): DeepLinks {
  let started = false
  let early: string | null = null

  const handle = (link: string): void => {
    if (!started) {
      early = link
      return
    }
    const decision = resolveDeepLink(link, { isKnownHost, hasWindowFor: windows.hasWindowFor })
    switch (decision.action) {
      case 'ignore':
        return log.warn('ignoring malformed deep link')
      case 'share':
        log.info('the share extension has something for us')
        return onShare()
      case 'auth-import':
        log.info('deep link carries a session handoff, asking the operator')
        return onAuthImport(decision.payload)
      case 'prompt':
        log.info('deep link names an unknown host, asking first:', decision.host)
        return onPrompt({ host: decision.host, path: decision.path })
      case 'focus':
        return void windows.focusCluster(decision.host)
      case 'open':
        return void windows.openCluster(decision.host, { route: `/${decision.host}${decision.path}` })
    }
  }

  return {
    handle,
    start(argv) {
      started = true
      const link = early ?? linkIn(argv)
      if (link) handle(link)
    },
  }
}
