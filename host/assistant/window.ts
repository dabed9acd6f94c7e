import type { ConversationSummary } from '#libs/assistant/conversations'
import type { AssistantEvent } from '#libs/assistant/events'
import type { DesktopRuntime, Page, Win } from '#runtime/types'
import type { Clusters } from '../clusters'
import type { HostBridge, Logger, PageRecord } from '../lib/types'
import { createApprovalNudge } from './approvals/nudge'
import { isConversationId } from './conversations/lane'

/** The Assistant's window, as far as its conversations need it. */
export interface WindowForAll {
  current(): Win | null
  open(cluster: string, conversation?: string | null): void
  switchTo(cluster: string, conversation: string | null): boolean
  ready(page: Page): boolean
}

export interface KnownPages {
  all(): Page[]
  recordOf(page: Page): PageRecord | null
}

/** After these the list of all conversations reads otherwise. */
const IN_LIST: readonly AssistantEvent['type'][] = [
  'user-message',
  'message-started',
  'turn-done',
  'approval-needed',
  'approval-settled',
  'conversation-ended',
  'conversation-removed',
]

/** Answers what pages ask of the Assistant's window, and what its own pages ask of all clusters. */
export function registerAssistantWindow(
  bridge: HostBridge,
  {
    window,
    registry,
    vault,
    list,
  }: Pick<Clusters, 'registry' | 'vault'> & {
    window: WindowForAll
    list(cluster: string): ConversationSummary[]
  },
): void {
  bridge.handle('assistantOpenWindow', (_, host, conversation) => {
    window.open(host, isConversationId(conversation) ? conversation : null)
    return true
  })
  // The order that the open window began with: in another one, a button would come under the pointer with each switch.
  let order: string[] = []
  let ordered: Win | null = null
  bridge.handle('assistantOverview', () => {
    if (ordered !== window.current()) order = []
    ordered = window.current()
    const clusters = registry.list()
    order = [...new Set([...order, ...clusters.map(({ host }) => host)])]
    const signedIn = new Set(vault.list().map(({ host }) => host.toLowerCase()))
    return clusters
      .toSorted((a, b) => order.indexOf(a.host) - order.indexOf(b.host))
      .map(({ host, name = '', color = '' }) => {
        // What somebody said who has signed out since is for nobody else.
        const conversations = signedIn.has(host.toLowerCase()) ? list(host) : []
        return { host, name, color, conversations }
      })
  })
  bridge.handle('assistantViewReady', ({ page }) => window.ready(page))
  bridge.handle('assistantSwitch', (_, named, conversation) => {
    const host = String(named).toLowerCase()
    if (!registry.knows(host) || (conversation && !isConversationId(conversation))) return false
    return window.switchTo(host, conversation || null)
  })
}

/** Tells the window's pages that the list changed. What happened is for the pages of its cluster alone. */
export const tellOfList =
  (bridge: HostBridge, pages: KnownPages) =>
  (event?: AssistantEvent): void => {
    if (event && !IN_LIST.includes(event.type)) return
    for (const page of pages.all())
      if (pages.recordOf(page)?.kind === 'assistant') bridge.push(page, 'onAssistantOverviewChanged')
  }

/**
 * Calls the operator to the window in which a question waits: that for all clusters if its card is there, else the
 * cluster's own.
 */
export function nudgeFor({
  notifications,
  windows,
  window,
  manager,
  registry,
  pages,
  isOver,
  log,
}: Pick<DesktopRuntime, 'notifications' | 'windows'> & {
  window: WindowForAll
  pages: KnownPages
  /** The question's card lies over the page. */
  isOver(page: Page, question: string): boolean
  manager: { focusCluster(host: string): Win | null; windowFor(host: string): Win | null }
  registry: Clusters['registry']
  log: Logger
}) {
  return createApprovalNudge({
    notifications,
    hasFocus: () => windows.focused() !== null,
    nameOf: (cluster) => registry.list().find(({ host }) => host === cluster)?.name,
    show(cluster, question) {
      const isThere = pages.all().some((page) => pages.recordOf(page)?.kind === 'assistant' && isOver(page, question))
      if (isThere || (!manager.focusCluster(cluster) && window.current())) window.open(cluster)
    },
    askForAttention: (cluster) => (manager.windowFor(cluster) ?? window.current())?.askForAttention(),
    log,
  })
}
