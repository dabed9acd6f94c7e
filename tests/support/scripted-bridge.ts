import type { Page } from 'playwright-core'
import {
  OPERATIONS,
  type DesktopBridge,
  type PushName,
  type PushPayload,
  type RequestAnswer,
  type RequestArguments,
  type RequestName,
} from '#libs/bridge'
import type { ConversationSummary } from '#libs/assistant/conversations'
import type { AttachmentKind } from '#libs/assistant/engines'
import type { AssistantEvent, StoredEvent } from '#libs/assistant/events'

/** A call's answer, or what works it out. */
export type Answer<K extends RequestName> =
  | RequestAnswer<K>
  | ((...args: RequestArguments<K>) => RequestAnswer<K> | Promise<RequestAnswer<K>>)
/** A call is answered so many milliseconds late, refused by the host process's gate, or never answered. */
export type Manner = number | 'refuse' | 'never'

export interface BridgeScript {
  /** Calls without an answer here get the neutral one of `OPERATIONS`, those of the Assistant that of a working one. */
  answers: { [K in RequestName]?: Answer<K> }
  /** How calls are answered; without a row at once. */
  manners: Partial<Record<RequestName, Manner>>
  /** The conversations there are. What is played is added to them. */
  conversations: (ConversationSummary & { history: StoredEvent[] })[]
  /** What follows each message: these events, so many milliseconds apart. */
  turn: StoredEvent[]
  pace: number
}

export type ScriptedBridge = ReturnType<typeof createScriptedBridge>

/**
 * The host process's end of the bridge, played by a script that can be changed at any time. It runs in unit tests and,
 * by its source text, in pages: so it uses nothing from outside.
 */
export function createScriptedBridge({
  refusals,
  script: given,
}: {
  /** By operation: the answer to a refused call. */
  refusals: Partial<Record<RequestName, unknown>>
  script?: Partial<BridgeScript>
}) {
  const listeners = new Map<PushName, Set<(payload: never) => void>>()
  const calls: { name: RequestName; args: unknown[] }[] = []
  const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  const claude = {
    id: 'claude',
    name: 'Claude',
    model: 'large',
    effort: 'high' as const,
    settled: true,
    models: [
      { value: 'large', name: 'Large', more: false },
      { value: 'medium', name: 'Medium', more: false },
      { value: 'small', name: 'Small', more: false },
      { value: 'large-1', name: 'Large 1', more: true },
    ],
    efforts: ['low' as const, 'medium' as const, 'high' as const, 'max' as const],
    recommended: 'medium' as const,
  }
  const engines = [
    { id: 'claude', name: 'Claude', state: 'ready' as const },
    { id: 'codex', name: 'ChatGPT', state: 'not-signed-in' as const },
  ]
  const stopped = new Set<string>()
  let made = 0
  const nextId = (length = 24) => (++made).toString(16).padStart(length, '0')
  const ticket = (name: string, size: number, kind: AttachmentKind) => ({ id: `att-${nextId(16)}`, name, size, kind })

  const script: BridgeScript = {
    manners: {},
    conversations: [],
    turn: [
      { type: 'text', text: 'Done.' },
      { type: 'turn-done', ok: true, stopped: false },
    ],
    pace: 100,
    ...given,
    answers: {
      // The window's next page gets its token back.
      holdToken(token) {
        sessionStorage.setItem('access_token_held', token)
        return 'ticket'
      },
      heldToken: () => sessionStorage.getItem('access_token_held'),
      assistantStatus: { state: 'ready', off: false, autoStart: false, engine: claude, engines },
      assistantSetEngine: (_host, _conversation, model, effort) => ({
        ok: true,
        engine: { ...claude, model: model || claude.model, effort: (effort || claude.effort) as 'high' },
        engines,
      }),
      assistantList: () => script.conversations.map(({ history: _history, ...summary }) => summary),
      assistantHistory: (_host, id) => script.conversations.find((one) => one.id === id)?.history ?? [],
      assistantRemove(_host, id) {
        script.conversations = script.conversations.filter((one) => one.id !== id)
        push('onAssistantEvent', { type: 'conversation-removed', conversation: id })
        return true
      },
      assistantSend(_host, conversation, text, _context, id) {
        const to = conversation || nextId()
        const times = { createdAt: Date.now(), updatedAt: Date.now() }
        if (!conversation)
          script.conversations.unshift({
            id: to,
            title: text,
            ...times,
            live: true,
            busy: true,
            waiting: false,
            history: [],
          })
        void play([{ type: 'user-message', id, text, queued: false }, ...script.turn], to)
        return { ok: true, queued: false, conversation: to }
      },
      assistantStopTurn(_host, conversation) {
        stopped.add(conversation)
        tell({ type: 'turn-done', ok: true, stopped: true }, conversation)
        return true
      },
      assistantAttachData: (_host, name, bytes) => ({
        ok: true,
        ticket: ticket(name, bytes.length, /\.(png|jpg)$/.test(name) ? 'image' : 'text'),
      }),
      assistantAttachPick: () => ({ added: [ticket('release-rules.pdf', 188_416, 'pdf')], refused: [] }),
      assistantAttachRemove: true,
      assistantAskAgain: { ok: true },
      assistantApprovalSlot: (_host, _conversation, _id, slot) => ({ ok: true, height: slot ? 200 : 0 }),
      ...given?.answers,
    },
  }

  function push<K extends PushName>(name: K, payload?: PushPayload<K>): void {
    for (const listener of listeners.get(name) ?? []) listener(structuredClone(payload) as never)
  }

  function tell(event: StoredEvent, conversation: string): void {
    const told = script.conversations.find(({ id }) => id === conversation)
    const stored = { at: Date.now(), n: (told?.history.at(-1)?.n ?? 0) + 1, ...event }
    told?.history.push(stored)
    if (told) told.busy = event.type !== 'turn-done'
    push('onAssistantEvent', { ...stored, conversation } as AssistantEvent)
  }

  /** Tells a conversation's events one by one, until it is stopped. Those that are due at the same moment come together. */
  async function play(events: readonly StoredEvent[], conversation: string, pace = script.pace): Promise<void> {
    stopped.delete(conversation)
    const began = performance.now()
    for (const [index, event] of events.entries()) {
      const wait = began + index * pace - performance.now()
      if (wait > 0) await after(wait)
      if (stopped.has(conversation)) return
      tell(event, conversation)
    }
  }

  async function answer(name: RequestName, args: unknown[]): Promise<unknown> {
    calls.push({ name, args })
    const manner = script.manners[name]
    const refused = structuredClone(refusals[name])
    if (manner === 'refuse') return refused
    if (manner === 'never') return new Promise(() => {})
    if (manner) await after(manner)
    const planned: unknown = script.answers[name]
    if (typeof planned === 'function') return planned(...args)
    return name in script.answers ? structuredClone(planned) : refused
  }

  const bridge = new Proxy({} as DesktopBridge, {
    get: (_, name: string) => {
      if (!name.startsWith('on')) return (...args: unknown[]) => answer(name as RequestName, args)
      return (listener: (payload: never) => void) => {
        const all = listeners.get(name as PushName) ?? new Set()
        listeners.set(name as PushName, all.add(listener))
        return () => void all.delete(listener)
      }
    },
  })
  return { bridge, script, calls, push, play }
}

declare global {
  /** In pages with a scripted bridge. */
  var scripted: ScriptedBridge
}

/** The answers of a host process that refuses every call. */
export const refusals: Partial<Record<RequestName, unknown>> = Object.fromEntries(
  Object.entries(OPERATIONS).flatMap(([name, row]) =>
    row.kind === 'request' && typeof row.refused !== 'function' ? [[name, row.refused]] : [],
  ),
)

/**
 * Makes a plain browser's page believe that it is on the desktop, from its next document on. A script for it has no
 * functions; `page.evaluate(() => (scripted.script.answers.assistantSend = ...))` sets one in the page itself.
 */
export async function scriptBridge(page: Page, script: Partial<BridgeScript> = {}): Promise<void> {
  const made = `(${createScriptedBridge})(${JSON.stringify({ refusals, script })})`
  await page.addInitScript(`globalThis.scripted = ${made}; globalThis.kelmDesktop = scripted.bridge`)
}
