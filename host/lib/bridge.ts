import { channelOf, OPERATIONS } from '#libs/bridge'
import type { Gate, OperationName, PushRow, RequestName, RequestRow } from '#libs/bridge'
import type { CanvasReply } from '#libs/records'
import { isObject } from '#libs/values'
import type { Bridge, Page, Sender } from '#runtime/types'
import { describeSender, isAstray, isStudioSender, senderMayAccess } from './request-host'
import type { StudioTest } from './request-host'
import type { HostBridge, Logger, PageRecord } from './types'

/** How long a canvas may take. The page gives up a little earlier, so that the caller hears its reason. */
const CANVAS_WAIT_MS = { blocks: 30_000, other: 15_000 }

/** Whether the page may use the studio's bridge. A card has the studio's address too, but only shows a question. */
const hasStudioBridge = (record: PageRecord | null): record is PageRecord => record !== null && record.kind !== 'card'

type Answer = (from: Sender, ...args: unknown[]) => unknown

/**
 * Answers the pages' bridge. Every operation has its answer from the start: until a service handles it, and to a sender
 * that its gate refuses, that is the neutral one, so that nobody can tell a refusal from "nothing there".
 */
export function createHostBridge({
  bridge,
  isStudioUrl,
  recordOf,
  logger,
}: {
  bridge: Bridge
  isStudioUrl: StudioTest
  recordOf(page: Page): PageRecord | null
  logger(scope: string): Logger
}): HostBridge {
  const answers = new Map<OperationName, Answer>()
  /** Canvas commands that wait for their reply, by id. */
  const commands = new Map<unknown, { page: Page; settle(reply: CanvasReply): void }>()
  let lastCommand = 0
  let isOfSavedUser = (_page: Page, _host: string): boolean => false

  /** The origin of a refused call, in the words of the log line. Null: the call may pass. */
  const objectionTo = (gate: Gate, from: Sender, host: unknown): string | null => {
    const sender = `from ${describeSender(from)}`
    const record = recordOf(from.page)
    if (!hasStudioBridge(record)) return sender
    if (gate === 'any') return null
    if (gate === 'studio') return isStudioSender(from, isStudioUrl) ? null : sender
    if (gate === 'session') {
      const named = isObject(host) ? host.host : host
      return isStudioSender(from, isStudioUrl) && !isAstray(record, String(named).toLowerCase()) ? null : sender
    }
    if (gate === 'assistant') return isStudioSender(from, isStudioUrl) && record.kind === 'assistant' ? null : sender
    if (!senderMayAccess(from, host, isStudioUrl) || isAstray(record, host)) return sender
    if (gate === 'cluster') return null
    if (gate === 'record' && record.cluster !== host)
      return `from a window main has on ${record.cluster ?? 'no cluster'}`
    return isOfSavedUser(from.page, String(host)) ? null : `${sender}, where somebody else is signed in`
  }

  const answerTo = (name: OperationName, { gate, refused, refusal }: RequestRow): Answer => {
    const refuse = () => {
      if (typeof refused === 'function') throw refused()
      return refused
    }
    const namesCluster = gate === 'cluster' || gate === 'user' || gate === 'record'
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
  bridge.on(channelOf('replyCanvasCommand'), (from, reply) => {
    const id = isObject(reply) ? reply.id : undefined
    const command = commands.get(id)
    // Agents act on what a canvas says, so only the page that was asked may say it.
    if (command?.page === from.page && isStudioSender(from, isStudioUrl)) command.settle(reply as CanvasReply)
    else logger('canvas').warn('a reply arrived for a command nothing is waiting on:', id, 'from', describeSender(from))
  })

  const push: HostBridge['push'] = (to, name, ...payload) => {
    // What the studio is told is not for the login page that may stand in its window.
    const record = recordOf(to)
    if (!isStudioUrl(to.url()) || !hasStudioBridge(record)) return false
    const { gate } = OPERATIONS[name] as PushRow
    if (gate === 'user' && !(record.cluster && isOfSavedUser(to, record.cluster))) return false
    to.send(channelOf(name), ...payload)
    return true
  }

  return {
    handle: (name: RequestName, answer: unknown) => void answers.set(name, answer as Answer),
    identifyBy: (test) => void (isOfSavedUser = test),
    isOfSavedUser: (page, host) => isOfSavedUser(page, host),
    push,
    askCanvas: (page, command) =>
      new Promise((resolve, reject) => {
        if (page.destroyed) throw new Error('that cluster has no window open')
        const id = ++lastCommand
        const wait = command.kind === 'blocks' ? CANVAS_WAIT_MS.blocks : CANVAS_WAIT_MS.other
        const settle = (reply: CanvasReply): void => {
          clearTimeout(timer)
          offs.forEach((off) => off())
          commands.delete(id)
          if (reply.ok) resolve(reply.result ?? null)
          else reject(new Error(reply.error || 'the canvas could not run that command'))
        }
        const late = `the canvas did not answer within ${wait / 1000} seconds`
        const timer = setTimeout(settle, wait, { id, ok: false, error: late })
        // The next document may be of another cluster.
        const offs = (['replaced', 'destroyed'] as const).map((event) =>
          page.on(event, () => settle({ id, ok: false, error: 'that canvas was left' })),
        )
        commands.set(id, { page, settle })
        push(page, 'onCanvasCommand', { ...command, id })
      }),
  }
}
