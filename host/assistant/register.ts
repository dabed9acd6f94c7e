import type { ApprovalSlot, SlotAnswer } from '#libs/assistant/approvals'
import type { AttachAnswer, Outcome, PageContext, SendResult } from '#libs/assistant/conversations'
import { isGuid } from '#libs/blueprint-guid'
import { UNAVAILABLE } from '#libs/bridge'
import { isObject } from '#libs/values'
import type { Page } from '#runtime/types'
import type { HostBridge } from '../lib/types'
import type { Assistant } from './conversations/assistant'
import { MAX_FILES, type Attachments } from './conversations/attachments'
import { isConversationId } from './conversations/lane'
import { MAX_LIVE } from './conversations/runner'
import type { CanvasFlush } from './gate/canvas-flush'

const MAX_SELECTION = 50
/** No page is larger, in its own pixels. */
const MAX_PAGE = 20_000

const matches =
  (form: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && form.test(value)
const isMessageId = matches(/^[a-z0-9-]{8,40}$/)
const isFlushId = matches(/^flush-[a-z0-9]{8,40}$/)
const isEngineId = matches(/^[a-z]{2,16}$/)
const isApprovalId = matches(/^[a-f0-9]{24}$/)
const isTicket = matches(/^att-[a-f0-9]{16}$/)

/** What a page says of where the operator is, cut down to what a model may be told. */
export function cleanContext(value: unknown): PageContext {
  if (!isObject(value)) return {}
  const short = (text: unknown) => (typeof text === 'string' ? text.slice(0, 120) : undefined)
  const listed = (list: unknown, fits: (entry: unknown) => entry is string, most: number) =>
    Array.isArray(list) ? list.filter(fits).slice(0, most) : undefined
  const blueprint = isGuid(value.blueprint) ? value.blueprint : undefined
  const attachments = listed(value.attachments, isTicket, MAX_FILES)
  const context = {
    page: short(value.page),
    blueprint,
    blueprintTitle: blueprint && short(value.blueprintTitle),
    selection: listed(value.selection, isGuid, MAX_SELECTION),
    attachments: attachments?.length ? attachments : undefined,
  }
  return Object.fromEntries(Object.entries(context).filter(([, part]) => part !== undefined))
}

/** Null: the page has no place for the card any more. Undefined: that was no place. */
export function cleanSlot(value: unknown): ApprovalSlot | null | undefined {
  if (value === null) return null
  if (!isObject(value)) return undefined
  const isLength = (length: unknown): length is number =>
    Number.isFinite(length) && (length as number) >= 0 && (length as number) <= MAX_PAGE
  const { x, bottom, width, room, covered, mayNotPublish } = value
  if (!isLength(x) || !isLength(bottom) || !isLength(width) || (room !== undefined && !isLength(room))) return undefined
  return {
    x,
    bottom,
    width,
    ...(room !== undefined && { room }),
    ...(covered === true && { covered }),
    ...(mayNotPublish === true && { mayNotPublish }),
  }
}

export interface SlotRequest {
  cluster: string
  conversation: string
  id: string
  slot: ApprovalSlot | null
}

/**
 * What pages can ask of the Assistant, behind the bridge's gates: to talk, and nothing that grants something. Whatever
 * has another form than it should is answered as if nothing were there.
 */
export function registerAssistant(
  bridge: HostBridge,
  {
    assistant,
    canvases,
    setUp,
    offerSlot,
    prepareCard,
    attachments,
    pickFiles,
  }: {
    assistant: Assistant
    canvases: Pick<CanvasFlush<Page>, 'ready'>
    /** Asks in a box of the host's own, whose words and command no page chooses. */
    setUp(action: 'install' | 'sign-in', engine: string): Promise<boolean>
    offerSlot(page: Page, request: SlotRequest): SlotAnswer
    /** A question may soon be asked over the page. */
    prepareCard(page: Page): void
    attachments: Pick<Attachments, 'stagePicked' | 'stageBytes' | 'remove'>
    /** The paths that the operator chooses in the system's own dialog. No page gets them. */
    pickFiles(page: Page): Promise<string[]>
  },
): void {
  const knownId = (conversation: unknown): string | null => (isConversationId(conversation) ? conversation : null)

  bridge.handle('assistantStatus', (_, host) => assistant.status(host))
  bridge.handle('assistantList', (_, host) => assistant.list(host))
  bridge.handle('assistantSend', async ({ page }, host, conversation, text, context, id): Promise<SendResult> => {
    if (typeof text !== 'string') return { ok: false, reason: 'unavailable' }
    if (conversation && !isConversationId(conversation)) return { ok: false, reason: 'no-conversation' }
    const sent = await assistant.send(host, conversation || null, {
      text,
      context: cleanContext(context),
      id: isMessageId(id) ? id : null,
      page,
    })
    if (sent.ok) prepareCard(page)
    return sent
  })
  bridge.handle('assistantHistory', (_, host, conversation) =>
    isConversationId(conversation) ? assistant.history(host, conversation) : [],
  )
  bridge.handle(
    'assistantStopTurn',
    (_, host, conversation) => isConversationId(conversation) && assistant.stopTurn(host, conversation),
  )
  bridge.handle('assistantReviewFeatures', (_, host, conversation) =>
    isConversationId(conversation) ? assistant.reviewFeatures(host, conversation) : UNAVAILABLE,
  )
  bridge.handle(
    'assistantRemove',
    (_, host, conversation) => isConversationId(conversation) && assistant.remove(host, conversation),
  )
  bridge.handle('assistantPublishLanes', (_, host, lead, helpers) => {
    const wanted = [...new Set(helpers.filter(isConversationId))].slice(0, MAX_LIVE.helpers)
    return isConversationId(lead) && wanted.length ? assistant.publishLanes(host, lead, wanted) : UNAVAILABLE
  })
  bridge.handle('assistantCheckLanes', (_, host, lead) => isConversationId(lead) && assistant.checkLanes(host, lead))
  bridge.handle('assistantDraftTaker', (_, host, conversation, blueprint) =>
    isConversationId(conversation) && isGuid(blueprint) ? assistant.draftTaker(host, conversation, blueprint) : null,
  )
  bridge.handle('assistantAttachPick', async ({ page }, cluster) => {
    const paths = (await pickFiles(page)).slice(0, MAX_FILES)
    const answers: AttachAnswer[] = []
    for (const path of paths) answers.push(await attachments.stagePicked({ cluster, page }, path))
    return {
      added: answers.flatMap((answer) => (answer.ok ? answer.ticket : [])),
      refused: answers.flatMap((answer) => (answer.ok ? [] : { name: answer.name ?? '', reason: answer.reason })),
    }
  })
  bridge.handle('assistantAttachData', async ({ page }, cluster, name, bytes) =>
    typeof name === 'string' ? attachments.stageBytes({ cluster, page }, name, bytes) : UNAVAILABLE,
  )
  bridge.handle(
    'assistantAttachRemove',
    ({ page }, cluster, id) => isTicket(id) && attachments.remove({ cluster, page }, id),
  )
  bridge.handle('assistantSetEngine', (_, host, conversation, model, effort, engine) =>
    assistant.setEngine(host, knownId(conversation), {
      model: model || null,
      effort: effort || null,
      engine: isEngineId(engine) ? engine : null,
    }),
  )
  // A page can only take it back.
  bridge.handle('assistantAskAgain', (_, host): Outcome => {
    assistant.setAutoStart(host, false)
    return { ok: true }
  })
  bridge.handle('assistantSetup', async (_, _host, action, engine) =>
    (action === 'install' || action === 'sign-in') && isEngineId(engine) ? setUp(action, engine) : false,
  )
  bridge.handle('assistantCanvasReady', ({ page }, host, id) => isFlushId(id) && canvases.ready(host, id, page))
  bridge.handle('assistantApprovalSlot', ({ page }, cluster, conversation, id, value): SlotAnswer => {
    const slot = cleanSlot(value)
    if (!isConversationId(conversation) || !isApprovalId(id) || slot === undefined) return { ok: false }
    return offerSlot(page, { cluster, conversation, id, slot })
  })
}
