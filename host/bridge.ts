import { channelOf, OPERATIONS } from '#libs/bridge'
import type { Gate, OperationName, RequestName, RequestRow } from '#libs/bridge'
import type { CanvasReply } from '#libs/records'
import type { Bridge, Page, Sender } from '#runtime/types'
import { describeSender, isStudioSender, senderMayAccess } from './request-host'
import type { StudioTest } from './request-host'
import type { HostBridge, Logger } from './types'

type Answer = (from: Sender, ...args: unknown[]) => unknown

/**
 * Answers the pages' bridge. Every operation has its answer from the start: until a service handles it, and to a sender
 * that its gate refuses, that is the neutral one, so that nobody can tell a refusal from "nothing there".
 */
export function createHostBridge({
  bridge,
  isStudioUrl,
  recordOf,
  isAssistantPage = () => false,
  logger,
}: {
  bridge: Bridge
  isStudioUrl: StudioTest
  /** The cluster that the host itself has a page's window on; unlike its address, a page can't change that. */
  recordOf(page: Page): string | null
  isAssistantPage?(page: Page): boolean
  logger(scope: string): Logger
}): HostBridge {
  const answers = new Map<OperationName, Answer>()
  const canvasListeners: ((reply: CanvasReply) => void)[] = []

  /** Null: the call may pass. Else where it came from, in the words of the log line. */
  const objectionTo = (gate: Gate, from: Sender, host: unknown): string | null => {
    const sender = `from ${describeSender(from)}`
    if (gate === 'any') return null
    if (gate === 'studio') return isStudioSender(from, isStudioUrl) ? null : sender
    if (gate === 'assistant') return isStudioSender(from, isStudioUrl) && isAssistantPage(from.page) ? null : sender
    if (!senderMayAccess(from, host, isStudioUrl)) return sender
    const record = gate === 'record' ? recordOf(from.page) : host
    return record === host ? null : `from a window main has on ${record ?? 'no cluster'}`
  }

  const answerTo = (name: OperationName, { gate, refused, refusal }: RequestRow): Answer => {
    const refuse = () => {
      if (refused instanceof Error) throw refused
      return refused
    }
    const namesCluster = gate === 'cluster' || gate === 'record'
    return (from, ...args) => {
      const answer = answers.get(name)
      if (!answer || (namesCluster && typeof args[0] !== 'string')) return refuse()
      if (namesCluster) args[0] = String(args[0]).toLowerCase()
      const objection = objectionTo(gate, from, args[0])
      if (objection === null) return answer(from, ...args)
      if (refusal) logger(refusal.scope).warn('refused', refusal.words, ...(refusal.host ? [args[0]] : []), objection)
      return refuse()
    }
  }

  for (const name of Object.keys(OPERATIONS) as OperationName[]) {
    const row = OPERATIONS[name]
    if (row.kind === 'request') bridge.handle(channelOf(name), answerTo(name, row))
  }
  bridge.on(channelOf('replyCanvasCommand'), (_, reply) => {
    for (const listener of canvasListeners) listener(reply as CanvasReply)
  })

  return {
    handle: (name: RequestName, answer: unknown) => void answers.set(name, answer as Answer),
    onCanvasReply: (listener) => void canvasListeners.push(listener),
    push: (to, name, ...payload) => to.send(channelOf(name), ...payload),
  }
}
