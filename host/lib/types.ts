import type { PushName, PushPayload, RequestAnswer, RequestArguments, RequestName } from '#libs/bridge'
import type { CanvasCommand } from '#libs/records'
import type { Page, Sender } from '#runtime/types'

export interface Logger {
  info(...parts: unknown[]): void
  warn(...parts: unknown[]): void
  error(...parts: unknown[]): void
}

/** What the host made a page for. Unlike its address, a page can't change that. */
export interface PageRecord {
  /** card: a question of the host itself, in which nobody else may press or read. */
  kind: 'studio' | 'assistant' | 'card'
  /** The cluster that the host has it on, in lower case. */
  cluster: string | null
}

/** The page bridge as host modules see it: every handler here runs behind its operation's sender gate. */
export interface HostBridge {
  handle<K extends RequestName>(
    name: K,
    answer: (from: Sender, ...args: RequestArguments<K>) => RequestAnswer<K> | Promise<RequestAnswer<K>>,
  ): void
  /** Has the page's canvas do something. Answers its reply or fails with its reason; waits half a minute at most. */
  askCanvas(page: Page, command: Omit<CanvasCommand, 'id'>): Promise<unknown>
  /** Tells whether a page is signed in to a cluster as the user whose session is saved. Until then none is. */
  identifyBy(isOfSavedUser: (page: Page, host: string) => boolean): void
  isOfSavedUser(page: Page, host: string): boolean
  /** Reaches the studio's own pages only. False: this one wasn't told. */
  push<K extends PushName>(
    to: Page,
    name: K,
    ...payload: PushPayload<K> extends undefined ? [] : [PushPayload<K>]
  ): boolean
}
