import type { OpenClusterEntry } from '#libs/records'
import type { Page, PagePolicy, Rect, Win, Windows } from '#runtime/types'
import { parseSignInStart, resolveNavigation } from './navigation-policy'
import { hostFromUrl } from '../../lib/request-host'
import type { StudioTest } from '../../lib/request-host'
import { showsStatus } from './status-page'
import { createWaysOut, type WaysOutOptions } from './ways-out'
import { clampToDisplays } from './window-state'
import type { WindowState } from './window-state'

const BASE_OPTIONS = { minWidth: 1100, minHeight: 700, title: 'Kelm Studio', background: '#030303' } as const
const DEFAULT_BOUNDS: Partial<Rect> = { width: 1600, height: 1000 }

/** One window per cluster: whoever asks for a cluster gets the window that it already has. */
export interface WindowManager {
  /** Claims a window that came to the cluster on its own, as by its first sign-in. The first claim wins. */
  adopt(host: string, win: Win): boolean
  /**
   * The page signed out of the cluster: its window is on none. Another that shows the cluster takes its place; false:
   * there is none, and the cluster gets a new one when it is asked for.
   */
  release(host: string, page: Page): boolean
  /**
   * Focuses the cluster's window, or opens one on the route, else where the cluster was left. After a failure the
   * studio comes back into the window that it had.
   */
  openCluster(host: string, options?: { route?: string }): Win | null
  focusCluster(host: string): Win | null
  /** As `openCluster`, but a window that is open already goes to the route too. */
  showRoute(host: string, route: string): Win | null
  hasWindowFor(host: string): boolean
  windowFor(host: string): Win | null
  /** The cluster that a page's window was claimed for. */
  hostOf(page: Page): string | null
  listOpen(): OpenClusterEntry[]
  /** A window on no cluster yet. */
  createWindow(): Win
  /** The window built most recently of those that are open. */
  getMainWindow(): Win | null
  /** Runs once the studio stands in the window, or never will: no push reaches a page that is still loading. */
  whenLoaded(win: Win, action: () => void): void
  ownsContents(page: Page): boolean
  /** A cluster's own page did not load: back to the studio's sign-in page, which can try again. */
  signInFailed(win: Win, url: string, failure: string): void
}

export interface WindowManagerOptions extends WaysOutOptions {
  windows: Windows
  state: WindowState
  isStudioUrl: StudioTest
  load(win: Win, route: string): void
  /** Moves the studio that stands in the window, without a load. */
  navigate(win: Win, route: string): void
  /** Runs before anything is loaded. */
  decorate(win: Win): void
  /** A cluster got a window, or has none any more. */
  onClaimed(): void
  /** A window leaves for the cluster's own sign-in page. */
  onSignIn(host: string): void
  /** It goes back to the studio, or closes, without a sign-in. */
  onSignInLeft(host: string): void
  onClosed(win: Win): void
}

/** The one key of a cluster, however registries, routes and operators write its host. */
export const clusterKey = (host: unknown): string | null =>
  (typeof host === 'string' && host.trim().toLowerCase()) || null

const BACK = 'Alt+ArrowLeft'

export function createWindowManager(options: WindowManagerOptions): WindowManager {
  const { windows, dialogs, state, log, isStudioUrl } = options
  // The window of each cluster, in the order in which the clusters were claimed.
  const byHost = new Map<string, Win>()
  /** All windows by their page, in the order of building. */
  const built = new Map<Page, Win>()
  /** The clusters whose sign-in pages fill windows. */
  const signIns = new Map<Win, string>()
  /** What to do once the studio has loaded, by window. Without an entry it has loaded. */
  const loading = new Map<Win, (() => void)[]>()

  const keyOf = (win: Win): string | null => [...byHost].find(([, held]) => held === win)?.[0] ?? null
  /** A window is on one cluster at most. */
  const claim = (key: string, win: Win): void => {
    const before = keyOf(win)
    if (before) byHost.delete(before)
    byHost.set(key, win)
  }
  /** Another window that shows the cluster. */
  const otherOn = (key: string, page: Page): Win | undefined =>
    [...built.values()].find((win) => win.page !== page && hostFromUrl(win.page.url()) === key)
  const handOn = (key: string, other: Win | undefined): void => {
    byHost.delete(key)
    if (other) claim(key, other)
  }
  const windowFor = (host: string): Win | null => byHost.get(clusterKey(host) ?? '') ?? null
  const liveWindowFor = (host: string): Win | null => {
    const win = windowFor(host)
    return win && !win.destroyed ? win : null
  }

  const { openOutside, unload } = createWaysOut(options)

  const leaveSignIn = (win: Win): void => {
    const host = signIns.get(win)
    signIns.delete(win)
    // Another window may still be at it.
    if (host && ![...signIns.values()].includes(host)) options.onSignInLeft(host)
  }

  const policyFor = (win: Win): PagePolicy => {
    const withoutWayBack = { keys: {}, button: undefined }
    /** Returns to the studio: a login page fills the window, and may have no link that does. */
    const giveUpSignIn = (): void => {
      leaveSignIn(win)
      win.page.policy(withoutWayBack)
      options.load(win, '')
    }
    return {
      navigate(url, from) {
        const signingInto = isStudioUrl(from.url) ? parseSignInStart(url) : null
        if (signingInto) {
          signIns.set(win, signingInto)
          options.onSignIn(signingInto)
          win.page.policy({
            keys: { [BACK]: giveUpSignIn },
            button: { text: `Signing in to ${signingInto} · Back to Kelm Studio`, keys: BACK },
          })
          return 'allow'
        }
        const signInHost = signIns.get(win) ?? null
        const decision = resolveNavigation(url, { from: from.url, signInHost, isStudioUrl })
        if (decision.action === 'allow') return 'allow'
        if (decision.action === 'sign-in-return') {
          signIns.delete(win)
          win.page.policy(withoutWayBack)
          log.info('completing sign-in for', decision.host, 'inside the studio')
          options.load(win, decision.route)
        } else void openOutside(decision.url, from.page)
        return 'deny'
      },
      open(url, from) {
        // A sign-in ends in the window that began it.
        const decision = resolveNavigation(url, { from: from.url, signInHost: null, isStudioUrl })
        if (decision.action === 'allow') return 'child'
        if (decision.action === 'external') void openOutside(decision.url, from.page)
        return 'deny'
      },
      unload,
    }
  }

  const saveBounds = (win: Win): void => {
    const key = win.destroyed ? null : keyOf(win)
    if (key) state.save(key, { route: state.get(key)?.route ?? null, bounds: win.bounds() })
  }

  const build = (bounds: Partial<Rect>): Win => {
    const win = windows.create({ ...BASE_OPTIONS, bounds, bridge: 'studio' })
    built.set(win.page, win)
    win.page.policy(policyFor(win))
    options.decorate(win)
    loading.set(win, [])
    const settle = (): void => {
      const waiting = loading.get(win) ?? []
      loading.delete(win)
      for (const action of waiting) action()
    }
    win.page.on('replaced', () => loading.set(win, loading.get(win) ?? []))
    // A login page or a message about a failure hears nothing.
    win.page.on('loaded', () => isStudioUrl(win.page.url()) && settle())
    win.on('closing', () => saveBounds(win))
    win.on('closed', () => {
      const key = keyOf(win)
      if (key) handOn(key, otherOn(key, win.page))
      built.delete(win.page)
      leaveSignIn(win)
      settle()
      options.onClosed(win)
    })
    return win
  }

  const focusCluster = (host: string): Win | null => {
    const win = liveWindowFor(host)
    win?.focus()
    return win
  }

  const whenLoaded = (win: Win, action: () => void): void => {
    const waiting = loading.get(win)
    if (waiting) waiting.push(action)
    else action()
  }

  const openCluster: WindowManager['openCluster'] = (host, { route } = {}) => {
    const key = clusterKey(host)
    if (!key) return null
    const saved = state.get(key)
    // The address must name the cluster from the start: the page's requests are granted by it.
    const address = route ?? saved?.route ?? `/${key}/home`
    const open = focusCluster(key)
    if (open) {
      if (showsStatus(open)) options.load(open, address)
      return open
    }
    const win = build(clampToDisplays(saved?.bounds ?? null, windows.workAreas(), DEFAULT_BOUNDS))
    byHost.set(key, win)
    options.load(win, address)
    log.info('opened cluster window', key)
    options.onClaimed()
    return win
  }

  return {
    openCluster,
    focusCluster,
    whenLoaded,
    windowFor,
    hasWindowFor: (host) => liveWindowFor(host) !== null,
    hostOf: (page) => [...byHost].find(([, win]) => win.page === page)?.[0] ?? null,
    listOpen: () => [...byHost].filter(([, win]) => !win.destroyed).map(([host]) => ({ host, title: host })),
    getMainWindow: () => [...built.values()].findLast((win) => !win.destroyed) ?? null,
    ownsContents: (page) => built.has(page),

    createWindow() {
      const win = build(DEFAULT_BOUNDS)
      options.load(win, '')
      return win
    },

    signInFailed(win, url, failure) {
      const { hostname } = new URL(url)
      const message = `The sign-in page of ${hostname} did not load.`
      log.warn(message, failure)
      win.page.policy({ keys: {} })
      options.load(win, `/${hostname}/`)
      const off = win.page.on('loaded', () => {
        if (!isStudioUrl(win.page.url())) return
        off()
        void dialogs.message({ kind: 'warning', message, detail: failure, buttons: ['OK'] }, win)
      })
    },

    showRoute(host, route) {
      const open = focusCluster(host)
      if (!open || showsStatus(open)) return openCluster(host, { route })
      whenLoaded(open, () => options.navigate(open, route))
      return open
    },

    adopt(host, win) {
      const key = clusterKey(host)
      if (!key || win.destroyed || liveWindowFor(key)) return false
      claim(key, win)
      log.info('adopted window for cluster', key)
      options.onClaimed()
      return true
    },

    release(host, page) {
      const key = clusterKey(host)
      if (!key) return false
      const other = otherOn(key, page)
      if (byHost.get(key)?.page === page) {
        handOn(key, other)
        options.onClaimed()
      }
      return other !== undefined
    },
  }
}
