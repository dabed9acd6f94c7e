import type { ClusterBranding } from '#libs/cluster-branding'
import type { SessionRecord } from '#libs/records'
import type { AccentSize } from '../window/accent-size'
import type { UserRecord } from '../session/auth'
import type { BroadcastMessage } from '../cluster/cluster-socket'
import type { JsonModalRequest } from '../dialogs/JsonModal.vue'
import type { ConfirmDeleteRequest } from '../dialogs/ModalsConfirmDelete.vue'
import type { NotificationRequest } from '../notices/toasts'
import type { CanvasContext } from './canvas-context'

/** Every event of the window's bus, with what it carries. Those of the editor stand in `editor/events.ts`. */
export interface StudioEvents {
  'connection:state': [state: 'open' | 'closed']
  'connection:socket:changed': [previous: string | undefined, id: string]
  'site:online': []
  'site:offline': []
  /** The operator is back at the window after a while, and the records that it shows may be old. */
  'window:back': []
  'site:suppress-offline': []
  'site:unsuppress-offline': []
  /** Use `followChannel` instead. */
  broadcast: [message: BroadcastMessage]

  /** The cluster is being asked who holds the window's token. */
  'signing-in': []
  user: [user: UserRecord]
  'show-login': []
  /** The user signed in to the cluster. */
  'session:saved': [session: SessionRecord]
  /** The user signed out of the cluster. */
  'session:ended': [session: { host: string; username: string }]
  /** Somebody signed in to a cluster in another window. */
  'session:saved-elsewhere': [session: SessionRecord]
  'show-login-keep': [host: string]

  /** Use `notify` instead. */
  'notifications:open': [request: NotificationRequest]
  'notifications:close': [request: { id?: string | number }]
  'confirm-delete:active': [request: ConfirmDeleteRequest]
  'confirm-delete:confirm': [request: ConfirmDeleteRequest]
  'confirm-delete:cancel': [request: ConfirmDeleteRequest]
  'json-modal:open': [request: JsonModalRequest]
  'feedback-modal:open': [about?: { blueprint_guid?: string; blueprint_title?: string }]
  'user-settings:open': []
  'whatsnew:open': []
  'cluster-switcher:open': []

  'theme:change': [theme: string]
  'cluster-accent-size:change': [size: AccentSize]
  'cluster:color-changed': [color: string]
  'cluster:branding-changed': [branding: ClusterBranding]

  'advanced-table:refresh': []
  'usergroups:view-users': [group: { guid: string; name: unknown }]

  /** Blocks to be drawn in place of a stored blueprint's. */
  'kelm-preview-blocks': [blocks: unknown[]]
  'blueprint:preview-blocks-complete': [done: { rendered: number }]
  /** Requests of other programs to the canvas. The editor checks what they carry. */
  'blueprint:fit': [target: object]
  'blueprint:fit-complete': [done: { scale: number; guids: readonly string[] }]
  'blueprint:select': [target: object]
  'blueprint:select-complete': [done: { guids: readonly string[] }]
  'blueprint:set-zoom': [zoom: unknown]
  'blueprint:pan': [point: unknown]
  'blueprint:focus-action': [guid: string]

  'assistant:toggle': []
  'assistant:request-context': []
  /** Null once no blueprint is shown any more. */
  'assistant:canvas-context': [context: CanvasContext | null]
  /** Collects the edits that the Assistant has to wait for before it writes: each is handed to `wait`. */
  'assistant:canvas-flush': [request: { blueprint: string; wait(writes: Promise<unknown>): void }]
  'assistant:dock': [isOpen: boolean]
  'assistant:light-draft': [isLit: boolean]
  'assistant:show-draft': []
}
