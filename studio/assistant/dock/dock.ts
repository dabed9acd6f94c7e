import type { ClusterColor } from '#libs/cluster-color'
import type { Lifetime } from '#core/events/lifetime'
import { inject, type ComputedRef, type InjectionKey, type Ref } from 'vue'
import type { Conversations } from './conversations'
import type { Composer } from './composer'
import type { HelperLanes } from './lanes'
import type { Messages } from './messages'
import type { PageBehind } from './page-behind'
import type { Question } from './question'
import type { Setup } from './setup'
import type { Thread } from './thread'

/**
 * The Assistant's panel on one cluster. Another cluster gets another one, so that a late answer finds nobody. Each
 * subject has a module of its own; they reach each other through this record.
 */
export interface Dock {
  readonly cluster: string
  /** The panel fills a window of its own. */
  readonly isWindowed: boolean
  readonly accent: ComputedRef<ClusterColor | null>
  /** The blueprint on the page behind the panel. */
  readonly blueprint: ComputedRef<string | null>
  /** Always true in a window of its own. */
  readonly isOpen: Ref<boolean>
  /** The time for texts that count seconds: it stands still while nothing is under way. */
  readonly now: Ref<number>
  readonly lifetime: Lifetime

  /** Asks the host process how things stand: as the panel opens, and whenever that may have changed. */
  refresh(): Promise<void>
  /** Shows a blueprint's canvas, at one of its blocks if that is named. */
  openBlueprint(guid: string, block?: string): void
  /** Shows a blueprint's canvas where agents have drafted something. */
  openDraft(guid: string): void

  readonly thread: Thread
  readonly conversations: Conversations
  readonly messages: Messages
  readonly lanes: HelperLanes
  readonly setup: Setup
  readonly composer: Composer
  readonly page: PageBehind
  readonly question: Question
}

export const DOCK: InjectionKey<Dock> = Symbol('dock')
export const useDock = (): Dock => inject(DOCK)!
