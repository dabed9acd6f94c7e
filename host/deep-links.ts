import type { DeepLinkPrompt } from '#libs/records'
import { carriesToken } from './token-address'
import type { Logger } from './types'
import type { WindowManager } from './window-manager'

const PREFIX = 'kelm://'
/** Never clusters: links to them carry something else than a route. */
const RESERVED = ['auth', 'share']

export type DeepLinkAction =
  | { action: 'ignore' }
  | { action: 'prompt' | 'focus' | 'open'; host: string; path: string }

export function resolveDeepLink(
  link: string,
  { isKnownHost, hasWindowFor }: { isKnownHost(host: string): boolean; hasWindowFor(host: string): boolean },
): DeepLinkAction {
  const url = URL.parse(link)
  const host = url?.hostname.toLowerCase()
  if (!url || !host || url.protocol !== 'kelm:' || RESERVED.includes(host)) return { action: 'ignore' }
  const path = (url.pathname || '/') + url.search
  // Anybody can write a link, so none may sign a window in.
  if (carriesToken(`/${host}${path}`)) return { action: 'ignore' }
  const action = !isKnownHost(host) ? 'prompt' : hasWindowFor(host) ? 'focus' : 'open'
  return { action, host, path }
}

export const linkIn = (argv: readonly string[]): string | null =>
  argv.find((argument) => argument.startsWith(PREFIX)) ?? null

export interface DeepLinks {
  handle(link: string): void
  /** The windows are there: takes the link that arrived before them, else the one of the command line. */
  start(argv: readonly string[]): void
}

/** Brings "kelm" links to a window. Only clusters that were signed in to before open without a question. */
export function createDeepLinks({ isKnownHost, windows, onPrompt, log }: {
  isKnownHost(host: string): boolean
  windows: Pick<WindowManager, 'hasWindowFor' | 'focusCluster' | 'openCluster'>
  onPrompt(prompt: DeepLinkPrompt): void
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
    if (decision.action === 'ignore') return log.warn('ignoring malformed deep link')
    const { action, host, path } = decision
    if (action === 'focus') windows.focusCluster(host)
    else if (action === 'open') windows.openCluster(host, { route: `/${host}${path}` })
    else {
      log.info('deep link names an unknown host, asking first:', host)
      onPrompt({ host, path })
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
