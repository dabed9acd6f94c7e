import type { DesktopBridge, PushName, PushPayload, RequestAnswer, RequestArguments, RequestName } from '#libs/bridge'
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
  onCanvasReply(listener: (reply: Parameters<DesktopBridge['replyCanvasCommand']>[0]) => void): void
  push<K extends PushName>(
    to: Page,
    name: K,
    ...payload: PushPayload<K> extends undefined ? [] : [PushPayload<K>]
  ): void
}
