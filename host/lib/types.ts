import type { PushName, PushPayload, RequestAnswer, RequestArguments, RequestName } from '#libs/bridge'
import type { CanvasCommand } from '#libs/records'
import type { Page, Sender } from '#runtime/types'

export interface Logger {
  info(...parts: unknown[]): void
  warn(...parts: unknown[]): void
  error(...parts: unknown[]): void
}

/** The page bridge as host modules see it: every handler here runs behind its operation's sender gate. */
export interface HostBridge {
  handle<K extends RequestName>(
    name: K,
    answer: (from: Sender, ...args: RequestArguments<K>) => RequestAnswer<K> | Promise<RequestAnswer<K>>,
  ): void
  /** Has the page's canvas do something. Answers what it replies, or fails with its reason; waits half a minute at most. */
  askCanvas(page: Page, command: Omit<CanvasCommand, 'id'>): Promise<unknown>
  /** Reaches the studio's own pages only. */
  push<K extends PushName>(
    to: Page,
    name: K,
    ...payload: PushPayload<K> extends undefined ? [] : [PushPayload<K>]
  ): void
}
