import { OPERATIONS, SYNC_IDLE } from '#libs/bridge'
import type {
  DesktopBridge,
  PushName,
  RequestAnswer,
  RequestArguments,
  RequestName,
  RequestRow,
  Unsubscribe,
} from '#libs/bridge'
import { normalizeClusterName } from '#libs/cluster-branding'
import type { AgentAccessStatus, SyncStatus, VaultStatus } from '#libs/records'
import { hostInSegment } from '#libs/safe-host'
import {
  listKnownClusters,
  setKnownClusterColor,
  setKnownClusterName,
  touchKnownCluster,
} from '../session/session-registry'

/*
 * The pages' way to the host process. Screens call these operations without asking where they run: in an ordinary
 * browser, and after a failed call, each one answers what a desktop with "nothing there" would.
 */

declare global {
  var kelmDesktop: DesktopBridge | undefined
}

const noUnsubscribe: Unsubscribe = () => {}

type Ask<K extends RequestName> = (...args: RequestArguments<K>) => Promise<RequestAnswer<K>>
type Answer<K extends RequestName> = (...args: RequestArguments<K>) => RequestAnswer<K>

/** Makes a call to the host process. Without fallbacks it answers what a refused call does. */
function ask<K extends RequestName>(name: K, inBrowser?: Answer<K>, onFailure?: Answer<K>): Ask<K> {
  const nothingThere = () => structuredClone((OPERATIONS[name] as RequestRow).refused) as RequestAnswer<K>
  return async (...args): Promise<RequestAnswer<K>> => {
    try {
      const bridge = globalThis.kelmDesktop
      if (!bridge) return (inBrowser ?? nothingThere)(...args)
      return await (bridge[name] as unknown as Ask<K>)(...args)
    } catch {
      return (onFailure ?? nothingThere)(...args)
    }
  }
}

function follow<K extends PushName>(name: K): DesktopBridge[K] {
  const subscribe = (listener: never) => {
    try {
      return globalThis.kelmDesktop?.[name](listener) ?? noUnsubscribe
    } catch {
      return noUnsubscribe
    }
  }
  return subscribe as DesktopBridge[K]
}

// What the pages can do here

export const isDesktop = (): boolean => Boolean(globalThis.kelmDesktop)

export function desktopCapabilities() {
  const desktop = isDesktop()
  return Object.freeze({
    vaultBacked: desktop,
    notifications: desktop,
    backgroundSync: desktop,
    agent: desktop,
    agentAccess: desktop,
    autoUpdate: desktop,
    multiWindow: desktop,
    deepLinks: desktop,
    offlineWrite: false,
  })
}

// Clusters

export const listClusters = ask('listClusters', listKnownClusters)
export const probeCluster = ask('probeCluster')

export const updateClusterColor = ask('updateClusterColor', (host, color) => void setKnownClusterColor(host, color))

const sendName = ask('updateClusterName', (host, name) => void setKnownClusterName(host, name))
const sendRemember = ask('rememberCluster', (host, lastSeen, color) => void touchKnownCluster(host, lastSeen, color))
const sendForget = ask('forgetCluster')
const namesSent = new Map<string, string>()

export async function updateClusterName(host: string, name: string): Promise<void> {
  if (!host) return
  const normalized = normalizeClusterName(name)
  namesSent.set(host, normalized)
  await sendName(host, normalized)
}

/** The registry takes a name only for a cluster that it knows, so one learnt earlier is sent again. */
export async function rememberCluster(host: string, lastSeen?: number, color?: string | null): Promise<void> {
  await sendRemember(host, lastSeen, color)
  const name = namesSent.get(host)
  if (name !== undefined) await updateClusterName(host, name)
}

export async function forgetCluster(host: string): Promise<void> {
  namesSent.delete(host)
  await sendForget(host)
}

// Windows

const routeKey = (host: string) => `kelm:last-route:${host}`

export const saveRoute = ask('saveRoute', (host, route) => {
  if (host && typeof route === 'string') localStorage.setItem(routeKey(host), route)
})
export const lastRoute = ask('lastRoute', (host) => (host ? localStorage.getItem(routeKey(host)) : null))
export const openCluster = ask('openCluster', (host, route = `/${host}/`) => {
  window.open(route, '_blank', 'noopener')
  return true
})
export const listOpenClusters = ask('listOpenClusters')
export const onOpenClustersChanged = follow('onOpenClustersChanged')
export const onWindowNavigate = follow('onWindowNavigate')
export const onDeepLinkPrompt = follow('onDeepLinkPrompt')
export const onMenuAction = follow('onMenuAction')

// Saved sessions

const noVault = (encrypted: boolean | null) => (): VaultStatus => ({ available: false, backend: null, encrypted })

export const vaultStatus = ask('vaultStatus', noVault(false), noVault(null))
export const vaultList = ask('vaultList')
export const vaultGet = ask('vaultGet')
export const vaultSave = ask('vaultSave')
export const vaultRemove = ask('vaultRemove')
export const holdToken = ask('holdToken')
export const heldToken = ask('heldToken')
export const tellSession = ask('tellSession')
export const onSessionNews = follow('onSessionNews')

// Blueprint cache and its background sync

export const cachePut = ask('cachePut')
export const cachePutPiece = ask('cachePutPiece')
export const cacheGet = ask('cacheGet')
export const cacheList = ask('cacheList')
export const cacheTouch = ask('cacheTouch')

const syncIdle = (host: string): SyncStatus => ({ ...SYNC_IDLE, host: host || null })

export const syncStart = ask('syncStart')
export const syncPause = ask('syncPause')
export const syncResume = ask('syncResume')
export const syncStatus = ask('syncStatus', syncIdle, syncIdle)
export const syncPromote = ask('syncPromote')
export const onSyncProgress = follow('onSyncProgress')

/** The cluster that this window's address names. */
export function windowHost(): string | null {
  const [first = ''] = location.pathname.split('/').filter(Boolean)
  return hostInSegment(first)
}

/** Whether the page stands in the Assistant's window, where each cluster has its own and none leads elsewhere. */
export const isInAssistantWindow = (): boolean => isDesktop() && /^\/[^/]+\/assistant\/?$/.test(location.pathname)

/** The sync of this window's own cluster. */
export const windowSync = {
  async status(): Promise<SyncStatus> {
    const host = windowHost()
    if (!isDesktop() || !host) return SYNC_IDLE
    const status = await syncStatus(host)
    return status && !status.host ? { ...status, host } : status
  },
  async pause(): Promise<boolean> {
    const host = windowHost()
    return host !== null && syncPause(host)
  },
  async resume(): Promise<boolean> {
    const host = windowHost()
    return host !== null && syncResume(host)
  },
  onProgress: onSyncProgress,
}

/** Lets the background sync of this window's cluster take the blueprint next. */
export async function syncPromoteCurrent(guid: string): Promise<boolean> {
  const host = windowHost()
  return Boolean(guid) && host !== null && syncPromote(host, guid)
}

// The application itself

export const getAppVersion = ask('getAppVersion')
export const aboutInfo = ask('aboutInfo')
export const checkForUpdates = ask('checkForUpdates')
export const updateStatus = ask('updateStatus')
export const installUpdate = ask('installUpdate')
export const dismissUpdate = ask('dismissUpdate')
export const onUpdateEvent = follow('onUpdateEvent')
export const debugLogPreview = ask('debugLogPreview')
export const debugLogSave = ask('debugLogSave')
export const notifyEvent = ask('notifyEvent')

// Agents and the canvas

export const onAgentDriving = follow('onAgentDriving')
export const onCanvasCommand = follow('onCanvasCommand')

export function replyCanvasCommand(reply: Parameters<DesktopBridge['replyCanvasCommand']>[0]): void {
  try {
    globalThis.kelmDesktop?.replyCanvasCommand(reply)
  } catch {
    // The host process stops waiting by itself.
  }
}

/** A call that failed answers null here: "off" would claim that no port is open. */
const failed = () => null as unknown as AgentAccessStatus
const sendEnabled = ask('agentsSetEnabled', undefined, failed)
const sendShared = ask('agentsSetShared', undefined, failed)

export const agentsStatus: () => Promise<AgentAccessStatus | null> = ask('agentsStatus', undefined, failed)
export const onAgentsChanged = follow('onAgentsChanged')
export const agentsSetEnabled = (enabled: boolean): Promise<AgentAccessStatus | null> => sendEnabled(enabled === true)
export const agentsSetShared = (host: string, shared: boolean): Promise<AgentAccessStatus | null> =>
  sendShared(host, shared === true)
export const agentsCopyConfig = ask('agentsCopyConfig')
export const agentsRotateToken = ask('agentsRotateToken')
export const agentsOpenWorkspace = ask('agentsOpenWorkspace')
export const agentsShowAudit = ask('agentsShowAudit')

// Assistant

export const assistantStatus = ask('assistantStatus')
export const assistantList = ask('assistantList')
export const assistantSend = ask('assistantSend')
export const assistantHistory = ask('assistantHistory')
export const assistantStopTurn = ask('assistantStopTurn')
export const assistantReviewFeatures = ask('assistantReviewFeatures')
export const assistantRemove = ask('assistantRemove')
export const assistantPublishLanes = ask('assistantPublishLanes')
export const assistantCheckLanes = ask('assistantCheckLanes')
export const assistantDraftTaker = ask('assistantDraftTaker')
export const assistantOpenWindow = ask('assistantOpenWindow')
export const assistantSetup = ask('assistantSetup')
export const assistantAttachPick = ask('assistantAttachPick')
export const assistantAttachData = ask('assistantAttachData')
export const assistantAttachRemove = ask('assistantAttachRemove')
export const assistantSetEngine = ask('assistantSetEngine')
export const assistantAskAgain = ask('assistantAskAgain')
export const assistantCanvasReady = ask('assistantCanvasReady')
export const assistantApprovalSlot = ask('assistantApprovalSlot')
export const assistantOverview = ask('assistantOverview')
export const assistantViewReady = ask('assistantViewReady')
export const assistantSwitch = ask('assistantSwitch')
export const onAssistantEvent = follow('onAssistantEvent')
export const onAssistantCanvasFlush = follow('onAssistantCanvasFlush')
export const onAssistantApprovalCard = follow('onAssistantApprovalCard')
export const onAssistantOverviewChanged = follow('onAssistantOverviewChanged')
export const onAssistantViewShown = follow('onAssistantViewShown')

// The keyboard of this window

const keyboardHolders = new Set<string>()

/** While anyone holds the keyboard the canvas leaves its shortcuts alone. Two holds of one owner are one. */
export function holdKeyboard(owner: string): Unsubscribe {
  if (!owner) return noUnsubscribe
  keyboardHolders.add(owner)
  return () => void keyboardHolders.delete(owner)
}

export const keyboardHeld = (): boolean => keyboardHolders.size > 0
