import type { ApprovalCardNotice, ApprovalSlot, SlotAnswer } from './assistant/approvals'
import type * as C from './assistant/conversations'
import type { AssistantStatus, EngineAnswer } from './assistant/engines'
import type { AssistantEvent, StoredEvent } from './assistant/events'
import type * as R from './records'

/**
 * Everything a studio page may ask of the host process. The table below is the one source of the bridge script in the
 * page, of the sender gates in the host process and of the pages' fallbacks without a desktop.
 */
export interface DesktopBridge {
  getAppVersion(): Promise<string | null>
  aboutInfo(): Promise<R.AboutFacts | null>
  checkForUpdates(): Promise<boolean>

  listClusters(): Promise<R.ClusterRecord[]>
  rememberCluster(host: string, lastSeen?: number, color?: string | null): Promise<void>
  updateClusterColor(host: string, color: string): Promise<void>
  updateClusterName(host: string, name: string): Promise<void>
  forgetCluster(host: string): Promise<void>
  probeCluster(host: string): Promise<R.ProbeResult | null>

  saveRoute(host: string, route: string): Promise<void>
  lastRoute(host: string): Promise<string | null>
  openCluster(host: string, route?: string): Promise<boolean>
  listOpenClusters(): Promise<R.OpenClusterEntry[]>
  onOpenClustersChanged(listener: (open: R.OpenClusterEntry[]) => void): Unsubscribe
  onWindowNavigate(listener: (to: { route: string; isUnasked?: boolean }) => void): Unsubscribe
  onDeepLinkPrompt(listener: (prompt: R.DeepLinkPrompt) => void): Unsubscribe

  vaultStatus(): Promise<R.VaultStatus>
  vaultList(): Promise<R.SavedSession[]>
  vaultGet(host: string): Promise<R.SessionRecord | null>
  vaultSave(session: R.SessionRecord): Promise<boolean>
  /** `forget`: a deliberate sign-out, which also deletes the cluster's Assistant conversations. */
  vaultRemove(host: string, forget?: boolean): Promise<boolean>
  /** Keeps a token for the window's next page, in memory alone. Answers the ticket that gives it back. */
  holdToken(token: string): Promise<string | null>
  heldToken(ticket: string): Promise<string | null>
  /** Tells the cluster's pages that the browser keeps apart from this one. */
  tellSession(host: string, news: R.SessionNews): Promise<void>
  onSessionNews(listener: (news: R.SessionNews) => void): Unsubscribe

  cachePut(host: string, flow: R.CacheRecord): Promise<boolean>
  /** Takes the record's JSON in pieces, counted from 0. The copy is replaced when the last one has come. */
  cachePutPiece(host: string, guid: string, index: number, text: string, isLast: boolean): Promise<boolean>
  cacheGet(host: string, guid: string): Promise<R.CacheRecord | null>
  cacheList(host: string): Promise<R.CacheSummary[]>
  cacheStats(host: string): Promise<R.CacheStats>
  cachePurge(host: string): Promise<boolean>
  cacheTouch(host: string, guid: string): Promise<boolean>

  syncStart(host: string): Promise<boolean>
  syncPause(host: string): Promise<boolean>
  syncResume(host: string): Promise<boolean>
  syncStatus(host: string): Promise<R.SyncStatus>
  syncPromote(host: string, guid: string): Promise<boolean>
  onSyncProgress(listener: (status: R.SyncStatus) => void): Unsubscribe

  agentList(host: string): Promise<unknown[]>
  agentCall(host: string, name: string, args: unknown): Promise<unknown>
  agentStatus(host: string): Promise<unknown>
  onAgentDriving(listener: (event: R.AgentDrivingEvent) => void): Unsubscribe
  onCanvasCommand(listener: (command: R.CanvasCommand) => void): Unsubscribe
  replyCanvasCommand(reply: R.CanvasReply): void

  agentsStatus(): Promise<R.AgentAccessStatus>
  onAgentsChanged(listener: (status: R.AgentAccessStatus) => void): Unsubscribe
  agentsSetEnabled(enabled: boolean): Promise<R.AgentAccessStatus>
  agentsSetShared(host: string, shared: boolean): Promise<R.AgentAccessStatus>
  agentsCopyConfig(host: string): Promise<boolean>
  agentsRotateToken(): Promise<boolean>
  agentsOpenWorkspace(host: string): Promise<R.AgentWorkspace | null>
  agentsShowAudit(): Promise<boolean>

  notifyEvent(event: R.NotificationEvent): Promise<R.NotificationResult | null>
  updateStatus(): Promise<R.UpdateStatusAnswer | null>
  installUpdate(): Promise<boolean>
  dismissUpdate(): Promise<boolean>
  onUpdateEvent(listener: (status: R.UpdateStatus) => void): Unsubscribe
  debugLogPreview(host: string): Promise<R.DebugLogReport | null>
  debugLogSave(host: string): Promise<boolean>
  onMenuAction(listener: (action: R.MenuAction) => void): Unsubscribe

  assistantStatus(host: string): Promise<AssistantStatus>
  assistantList(host: string): Promise<C.ConversationSummary[]>
  /** An empty conversation is a new one. */
  assistantSend(
    host: string,
    conversation: string,
    text: string,
    context: C.PageContext | null,
    id: string,
  ): Promise<C.SendResult>
  assistantHistory(host: string, conversation: string): Promise<StoredEvent[]>
  assistantStopTurn(host: string, conversation: string): Promise<boolean>
  assistantReviewFeatures(host: string, conversation: string): Promise<C.Outcome>
  assistantRemove(host: string, conversation: string): Promise<boolean>
  assistantPublishLanes(host: string, lead: string, helpers: string[]): Promise<C.PublishOutcome>
  /** Looks whether the drafts of its helpers are still there. Events tell of those that aren't. */
  assistantCheckLanes(host: string, lead: string): Promise<boolean>
  /** Null: the conversation may publish or discard its draft on the blueprint. */
  assistantDraftTaker(host: string, conversation: string, blueprint: string): Promise<C.DraftTaker | null>
  assistantOpenWindow(host: string, conversation?: string): Promise<boolean>
  /** `action`: "install" or "sign-in". */
  assistantSetup(host: string, action: string, engine?: string): Promise<boolean>
  assistantAttachPick(host: string): Promise<C.PickedFiles>
  assistantAttachData(host: string, name: string, bytes: Uint8Array): Promise<C.AttachAnswer>
  assistantAttachRemove(host: string, id: string): Promise<boolean>
  assistantSetEngine(
    host: string,
    conversation: string,
    model: string,
    effort: string,
    engine: string,
  ): Promise<EngineAnswer>
  assistantAskAgain(host: string): Promise<C.Outcome>
  onAssistantEvent(listener: (event: AssistantEvent) => void): Unsubscribe
  onAssistantCanvasFlush(listener: (request: { id: string; blueprint: string }) => void): Unsubscribe
  assistantCanvasReady(host: string, id: string): Promise<boolean>
  assistantApprovalSlot(host: string, conversation: string, id: string, slot: ApprovalSlot | null): Promise<SlotAnswer>
  onAssistantApprovalCard(listener: (card: ApprovalCardNotice) => void): Unsubscribe

  assistantOverview(): Promise<C.OverviewGroup[]>
  onAssistantOverviewChanged(listener: () => void): Unsubscribe
  onAssistantViewShown(listener: () => void): Unsubscribe
  assistantViewReady(): Promise<boolean>
  assistantSwitch(host: string, conversation?: string): Promise<boolean>
}

export type Unsubscribe = () => void
export type OperationName = keyof DesktopBridge
export type PushName = Extract<OperationName, `on${string}`>
export type RequestName = Exclude<OperationName, PushName | 'replyCanvasCommand'>
export type PushPayload<K extends PushName> = Parameters<Parameters<DesktopBridge[K]>[0]>[0]
export type RequestArguments<K extends RequestName> = Parameters<DesktopBridge[K]>
export type RequestAnswer<K extends RequestName> = Awaited<ReturnType<DesktopBridge[K]>>

/**
 * What an argument becomes before it leaves the page:
 * - text: converted to text; text?: an absent or empty value becomes the empty text
 * - text|null, text|none: sent only when it is text, else as null, or left out
 * - number: no number becomes 0; texts: each entry as text, an empty list for anything but a list
 * - true: true only when exactly true; same: a structured copy
 * - session, event, slot, ticks: a new record with just the known fields
 */
export type Conversion =
  | 'text'
  | 'text?'
  | 'text|null'
  | 'text|none'
  | 'number'
  | 'texts'
  | 'true'
  | 'same'
  | 'session'
  | 'event'
  | 'slot'
  | 'ticks'

/** The conversions that fit an argument of this type. `same` leaves the check to the host. */
type ConversionTo<T, Given = NonNullable<T>> = unknown extends T
  ? 'same'
  : Given extends string
    ? null extends T
      ? 'text|null'
      : 'text?' | (undefined extends T ? 'text|none' : 'text' | 'same')
    : Given extends boolean
      ? 'true' | 'same'
      : Given extends number
        ? 'number'
        : Given extends readonly string[]
          ? 'texts'
          : Given extends R.SessionRecord
            ? 'session'
            : Given extends R.NotificationEvent
              ? 'event'
              : Given extends ApprovalSlot
                ? 'slot'
                : 'same'
/** The conversions for an operation's arguments, one for each, in order. */
type ConversionsTo<Args extends unknown[]> = { readonly [I in keyof Args]-?: ConversionTo<Args[I]> }
type Words<Text extends string> = Text extends `${infer First} ${infer Rest}`
  ? readonly [First, ...Words<Rest>]
  : Text extends ''
    ? readonly []
    : readonly [Text]

/**
 * Who may call. studio: the studio's own top frame; session: the same, but pages of the Assistant window only for a
 * session of their own cluster; cluster: the studio's frame on the cluster named by the first argument;
 * user: the same, and the page is signed in as the user whose session is saved, which the host process works with;
 * record: the same, and the host process itself has the window on that cluster; assistant: a page of the Assistant
 * window; any: no gate.
 */
export type Gate = 'any' | 'studio' | 'session' | 'cluster' | 'user' | 'record' | 'assistant'

export interface RequestRow<Args extends readonly string[] = readonly Conversion[]> {
  kind: 'request'
  args: Args
  gate: Gate
  /** The answer to a refused call: the same as "nothing there". A function makes the error that it fails with. */
  refused: unknown
  /** Logger scope and words of the refusal's warning; absent: refused without a word. */
  refusal?: { scope: string; words: string; host?: true }
}
interface SendRow<Args extends readonly string[] = readonly Conversion[]> {
  kind: 'send'
  args: Args
}
export interface PushRow {
  kind: 'push'
  /** Only for pages that are signed in as the user whose session is saved. */
  gate?: 'user'
}
export type Row = RequestRow | SendRow | PushRow

/** A row's conversions are those of its operation's own arguments: a misspelt, missing or extra one doesn't compile. */
type Rows = {
  [K in OperationName]: K extends PushName
    ? PushRow
    : K extends RequestName
      ? RequestRow<ConversionsTo<RequestArguments<K>>>
      : SendRow<ConversionsTo<Parameters<DesktopBridge[K]>>>
}

const push: PushRow = { kind: 'push' }
const pushToUser: PushRow = { kind: 'push', gate: 'user' }
const request = <const Args extends string>(
  args: Args,
  gate: Gate,
  refused: unknown,
  refusal?: RequestRow['refusal'],
): RequestRow<Words<Args>> => ({
  kind: 'request',
  args: (args === '' ? [] : args.split(' ')) as unknown as Words<Args>,
  gate,
  refused,
  ...(refusal ? { refusal } : {}),
})

export const AGENT_ACCESS_OFF: R.AgentAccessStatus = Object.freeze({
  enabled: false,
  running: false,
  port: null,
  url: null,
  clusters: [],
  auditPath: null,
  lastError: null,
})
export const SYNC_IDLE: R.SyncStatus = Object.freeze({ state: 'idle', done: 0, total: 0, host: null, lastError: null })
export const ASSISTANT_UNAVAILABLE: AssistantStatus = Object.freeze({
  state: 'unavailable',
  off: false,
  autoStart: false,
})
export const UNAVAILABLE: R.Refusal = Object.freeze({ ok: false, reason: 'unavailable' })

const vault = (words: string) => ({ scope: 'vault', words })
const mcp = (words: string) => ({ scope: 'mcp', words })
const access = { scope: 'mcp', words: 'agent-access change for', host: true } as const
const cache = { scope: 'cache', words: 'cache access to', host: true } as const
const sync = { scope: 'sync', words: 'sync access to', host: true } as const
const agent = { scope: 'agent', words: 'agent access to', host: true } as const
const log = (words: string) => ({ scope: 'debug-log', words, host: true }) as const
const assistant = { scope: 'assistant', words: 'an assistant call for', host: true } as const
const assistantWindow = { scope: 'assistant', words: 'an assistant window call' }

const rows: Rows = {
  getAppVersion: request('', 'any', null),
  aboutInfo: request('', 'studio', null),
  checkForUpdates: request('', 'studio', false),

  listClusters: request('', 'studio', []),
  rememberCluster: request('text number text|null', 'studio', undefined),
  updateClusterColor: request('text text', 'studio', undefined),
  updateClusterName: request('text text', 'cluster', undefined),
  forgetCluster: request('text', 'studio', undefined),
  probeCluster: request('text', 'studio', null),

  saveRoute: request('text text', 'cluster', undefined),
  lastRoute: request('text', 'studio', null),
  openCluster: request('text text|none', 'studio', false),
  listOpenClusters: request('', 'studio', []),
  onOpenClustersChanged: push,
  onWindowNavigate: push,
  onDeepLinkPrompt: push,

  vaultStatus: request('', 'any', null),
  vaultList: request('', 'studio', [], vault('a saved-session listing')),
  vaultGet: request('text', 'session', null, vault('a saved-session read')),
  vaultSave: request('session', 'session', false, vault('a saved-session write')),
  vaultRemove: request('text true', 'session', false, vault('a saved-session removal')),
  holdToken: request('text', 'studio', null, vault('a token to hold')),
  heldToken: request('text', 'studio', null, vault('a held token')),
  tellSession: request('text same', 'cluster', undefined),
  onSessionNews: push,

  cachePut: request('text same', 'cluster', false, cache),
  cachePutPiece: request('text text number text true', 'cluster', false, cache),
  cacheGet: request('text text', 'cluster', null, cache),
  cacheList: request('text', 'cluster', [], cache),
  cacheStats: request('text', 'cluster', { count: 0, bytes: 0 }, cache),
  cachePurge: request('text', 'cluster', false, cache),
  cacheTouch: request('text text', 'cluster', false, cache),

  syncStart: request('text', 'cluster', false, sync),
  syncPause: request('text', 'cluster', false, sync),
  syncResume: request('text', 'cluster', false, sync),
  syncStatus: request('text', 'cluster', SYNC_IDLE, sync),
  syncPromote: request('text text', 'cluster', false, sync),
  onSyncProgress: push,

  agentList: request('text', 'user', [], agent),
  agentCall: request('text text same', 'user', () => new Error('agent is not available for this cluster'), agent),
  agentStatus: request('text', 'user', { running: false, ready: false, restarts: 0, lastError: null }, agent),
  onAgentDriving: push,
  onCanvasCommand: push,
  replyCanvasCommand: { kind: 'send', args: ['same'] },

  agentsStatus: request('', 'studio', AGENT_ACCESS_OFF, mcp('an agent-access status read')),
  onAgentsChanged: push,
  agentsSetEnabled: request('same', 'studio', AGENT_ACCESS_OFF, mcp('an agent-access switch')),
  agentsSetShared: request('same same', 'cluster', AGENT_ACCESS_OFF, access),
  agentsCopyConfig: request('same', 'user', false, access),
  agentsRotateToken: request('', 'studio', false, mcp('a token regeneration')),
  agentsOpenWorkspace: request('same', 'cluster', null, access),
  agentsShowAudit: request('', 'studio', false, mcp('an activity-log request')),

  notifyEvent: request('event', 'studio', null),
  updateStatus: request('', 'studio', null),
  installUpdate: request('', 'studio', false),
  dismissUpdate: request('', 'studio', false),
  onUpdateEvent: push,
  debugLogPreview: request('text', 'cluster', null, log('a debug log preview for')),
  debugLogSave: request('text', 'cluster', false, log('a debug log save for')),
  onMenuAction: push,

  assistantStatus: request('text', 'record', ASSISTANT_UNAVAILABLE, assistant),
  assistantList: request('text', 'record', [], assistant),
  assistantSend: request('text text? text same text?', 'record', UNAVAILABLE, assistant),
  assistantHistory: request('text text', 'record', [], assistant),
  assistantStopTurn: request('text text', 'record', false, assistant),
  assistantReviewFeatures: request('text text', 'record', UNAVAILABLE, assistant),
  assistantRemove: request('text text', 'record', false, assistant),
  assistantPublishLanes: request('text text texts', 'record', UNAVAILABLE, assistant),
  assistantCheckLanes: request('text text', 'record', false, assistant),
  assistantDraftTaker: request('text text text', 'record', null, assistant),
  assistantOpenWindow: request('text text?', 'record', false, assistant),
  assistantSetup: request('text text text?', 'record', false, assistant),
  assistantAttachPick: request('text', 'record', { added: [], refused: [] }, assistant),
  assistantAttachData: request('text text same', 'record', UNAVAILABLE, assistant),
  assistantAttachRemove: request('text text', 'record', false, assistant),
  assistantSetEngine: request('text text? text? text? text?', 'record', UNAVAILABLE, assistant),
  assistantAskAgain: request('text', 'record', UNAVAILABLE, assistant),
  onAssistantEvent: pushToUser,
  onAssistantCanvasFlush: pushToUser,
  assistantCanvasReady: request('text text', 'record', false, assistant),
  assistantApprovalSlot: request('text text text slot', 'record', { ok: false }, assistant),
  onAssistantApprovalCard: pushToUser,

  assistantOverview: request('', 'assistant', [], assistantWindow),
  onAssistantOverviewChanged: push,
  onAssistantViewShown: push,
  assistantViewReady: request('', 'assistant', false, assistantWindow),
  assistantSwitch: request('text text?', 'assistant', false, assistantWindow),
}

export const OPERATIONS: Readonly<Record<OperationName, Row>> = rows

/** The channel of an operation, as "kelm:vaultGet". */
export const channelOf = (name: OperationName): string => `kelm:${name}`
