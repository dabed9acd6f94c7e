/*
 * Runs the Assistant's calls inside a page, where `kelmDesktop` exists, and hands their answers
 * back to the test.
 */
import type { Frame } from 'playwright-core'
import type { StoredEvent } from '../../libs/assistant/events'
import { until } from './studio'

// The Assistant as a page of the cluster reaches it.

export const untilReady = (page: Frame, host: string) =>
  until(() => page.evaluate(async (host) => (await kelmDesktop!.assistantStatus(host)).state === 'ready', host))

/**
 * Host and conversation travel as one array, because `evaluate` passes a single argument and the
 * page can't see the test's variables.
 */
export const historyOf = (page: Frame, host: string, conversation: string): Promise<StoredEvent[]> =>
  page.evaluate(([host, id]) => kelmDesktop!.assistantHistory(host!, id!), [host, conversation])

export const stopTurn = (page: Frame, host: string, conversation: string): Promise<boolean> =>
  page.evaluate(([host, id]) => kelmDesktop!.assistantStopTurn(host!, id!), [host, conversation])
