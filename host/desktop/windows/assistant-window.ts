import type { Page, PagePolicy, View, Win, Windows } from '#runtime/types'
import { hostFromUrl } from '../../lib/request-host'
import type { StudioTest } from '../../lib/request-host'
import type { PageRecord } from '../../lib/types'
import { parseSignInStart, resolveNavigation } from './navigation-policy'
import { showsStatus } from './status-page'
import { createWaysOut, type WaysOutOptions } from './ways-out'

/** How long a page may take to draw itself. Then it comes forward as it is: it may wait for a sign-in. */
const DRAW_MS = 8000
const BACKGROUND = '#141414'

/** What the window shows of one cluster. */
interface ClusterView {
  view: View
  /** Its page has said that it stands, and hears where it is sent. */
  hasDrawn: boolean
  waiting?: NodeJS.Timeout
}

export interface AssistantWindowOptions extends WaysOutOptions {
  windows: Pick<Windows, 'create'>
  createView(record: PageRecord & { background?: string }): View
  isStudioUrl: StudioTest
  load(view: View, route: string): void
  /** Moves the studio that stands in the view, without a load. */
  navigate(view: View, route: string): void
  /** Runs before anything is loaded. */
  decorate(view: View): void
  /** Opens the cluster's own window, where the operator can sign in. */
  openCluster(host: string): void
  /** The page came to the front, or lies behind another one. */
  onShown(page: Page, isShown: boolean): void
}

function routeTo(cluster: string, conversation: string | null, isNew: boolean): string {
  const query = new URLSearchParams({ hidesidebar: 'true' })
  if (conversation) query.set('c', conversation)
  // The time makes it another route than the one before, on which a conversation was begun, too.
  if (isNew) query.set('new', String(Date.now()))
  return `/${cluster}/assistant?${query}`
}

/**
 * The one window for the conversations of all clusters. Each cluster has a page of its own in it, which never comes to
 * another cluster, so that nothing which one cluster wrote can act on the next. Pages stay as they were left.
 */
export function createAssistantWindow(options: AssistantWindowOptions) {
  const { isStudioUrl, load, onShown } = options
  const { openOutside, unload } = createWaysOut(options)
  const views = new Map<string, ClusterView>()
  let win: Win | null = null
  let onScreen = ''
  /** The cluster that was asked for last: no other comes forward when its page is ready. */
  let wanted = ''

  const entryOf = (page: Page) => [...views].find(([, { view }]) => view.page === page)

  const policyFor = (cluster: string): PagePolicy => ({
    navigate(url, from) {
      // A login page needs a window of its own. Once the operator is signed in there, the page here goes on.
      if (isStudioUrl(from.url) && parseSignInStart(url) === cluster) {
        options.openCluster(cluster)
        return 'deny'
      }
      const decision = resolveNavigation(url, { from: from.url, signInHost: null, isStudioUrl })
      if (decision.action === 'allow' && hostFromUrl(url) === cluster) return 'allow'
      if (decision.action === 'external') void openOutside(decision.url, from.page)
      return 'deny'
    },
    open(url, from) {
      if (!isStudioUrl(url)) void openOutside(url, from.page)
      return 'deny'
    },
    unload,
  })

  function bringForward(cluster: string): void {
    onScreen = cluster
    const { view } = views.get(cluster)!
    view.setVisible(true)
    for (const { view: other } of views.values()) onShown(other.page, other === view)
    view.page.focus()
    // The others go when this one stands there: between two pages the empty window would flash.
    void view.drawn().then(() => {
      if (onScreen !== cluster) return
      for (const { view: other } of views.values()) if (other !== view) other.setVisible(false)
    })
  }

  function endWait(cluster: string): void {
    const entry = views.get(cluster)!
    clearTimeout(entry.waiting)
    entry.waiting = undefined
    if (wanted === cluster) bringForward(cluster)
  }

  function addView(cluster: string, route: string, to: Win): void {
    const isFirst = views.size === 0
    // Through the others the page before them is seen until they have drawn themselves.
    const background = isFirst ? BACKGROUND : undefined
    const view = options.createView({ kind: 'assistant', cluster, background })
    const entry: ClusterView = { view, hasDrawn: false }
    views.set(cluster, entry)
    view.page.policy(policyFor(cluster))
    view.page.on('loaded', () => onScreen === cluster && view.page.focus())
    options.decorate(view)
    view.setVisible(isFirst)
    view.attach(to)
    load(view, route)
    if (isFirst) bringForward(cluster)
    else entry.waiting = setTimeout(endWait, DRAW_MS, cluster)
  }

  function show(cluster: string, conversation: string | null, isNew: boolean, to: Win): void {
    wanted = cluster
    const known = views.get(cluster)
    if (!known) return addView(cluster, routeTo(cluster, conversation, false), to)
    const route = routeTo(cluster, conversation, isNew)
    const { view, hasDrawn } = known
    if (showsStatus(view)) load(view, route)
    // A page that is still loading would not hear where it is to go.
    else if (conversation || isNew) (hasDrawn ? options.navigate : load)(view, route)
    endWait(cluster)
  }

  function build(): Win {
    const built = options.windows.create({
      bounds: { width: 1180, height: 820 },
      minWidth: 420,
      minHeight: 480,
      background: BACKGROUND,
      title: 'Assistant',
      bridge: 'none',
    })
    built.on('closed', () => {
      for (const { waiting } of views.values()) clearTimeout(waiting)
      views.clear()
      win = null
    })
    return built
  }

  return {
    /** Opens the window on the cluster, or brings it forward with that cluster in it. */
    open(cluster: string, conversation: string | null = null): void {
      win ??= build()
      show(cluster, conversation, false, win)
      win.focus()
    },

    /** Leads the open window to a cluster: to the conversation, else to a new one. False: there is no window. */
    switchTo(cluster: string, conversation: string | null): boolean {
      if (win) show(cluster, conversation, !conversation, win)
      return win !== null
    },

    /** The window, whatever it shows. */
    current: (): Win | null => win,
    /** The cluster whose page is on screen. */
    cluster: (): string => onScreen,

    /** The page has drawn itself. False: it is none of this window. */
    ready(page: Page): boolean {
      const [cluster, entry] = entryOf(page) ?? []
      if (!cluster || !entry) return false
      entry.hasDrawn = true
      if (entry.waiting) endWait(cluster)
      return true
    },

    /** Whether the operator sees the page when looking at the window. */
    isShown: (page: Page): boolean => entryOf(page)?.[0] === onScreen,
  }
}

export type AssistantWindow = ReturnType<typeof createAssistantWindow>
