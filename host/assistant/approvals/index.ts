import type { Approval, ApprovalCardNotice } from '#libs/assistant/approvals'
import { cardChannel, type CardAnswer, type CardTicks } from '#libs/assistant/card'
import { isLocalClusterHost } from '#libs/local-host'
import { messageOf } from '#libs/values'
import type { DesktopRuntime, Page, Sender, Win } from '#runtime/types'
import type { Logger } from '../../lib/types'
import { createCardViews, type CardViewOptions } from './card-views'
import { cardFor } from './cards'
import { contextFor, type ContextSources } from './context'
import { APPROVE_BUTTON, dialogFor } from './dialogs'
import type { Settlement } from './ledger'
import { createApprovalSurface } from './surface'

export interface ApprovalCardsOptions
  extends Omit<ContextSources, 'isLive'>, Pick<CardViewOptions, 'createView' | 'isShown' | 'addressOf'> {
  runtime: Pick<DesktopRuntime, 'bridge' | 'dialogs' | 'windows'>
  /** The window that the operator has on the cluster. */
  windowFor(cluster: string): Win | null
  notify(page: Page, notice: ApprovalCardNotice): void
  /** Settles the question, if it is still the one that was shown. */
  answer(id: string, digest: string, approve: boolean, edits: object | null): Settlement
  /** From now on plans and helpers start without a question on this cluster. */
  startWithoutAsking(cluster: string): void
  /** Whether people work with the cluster right now. */
  isLive?: ContextSources['isLive']
  log: Logger
}

/** No page has this id. */
const NOBODY = 0

/** Puts the Assistant's questions to the operator, on cards or in message boxes, and takes their answers. */
export function createApprovalCards(options: ApprovalCardsOptions) {
  const { runtime, windowFor, startWithoutAsking, isLive = (host) => !isLocalClusterHost(host), log } = options
  const contextOf = (cluster: string, approval: Approval) => contextFor(cluster, approval, { ...options, isLive })
  /** The message boxes that are open, by the question's id. */
  const boxes = new Map<string, AbortController>()

  function answer(
    cluster: string,
    { id, digest, kind }: Approval,
    approve: boolean,
    { dontAsk, publishWhenReady, features }: CardTicks,
  ): CardAnswer {
    const edits = features ? { features } : publishWhenReady ? { publishWhenReady } : null
    const settlement = options.answer(id, digest, approve, edits)
    // A tick beside an answer that came too late changes nothing either.
    if (!settlement.ok) log.info('an approval was answered after it was', settlement.reason)
    else if (approve && dontAsk && (kind === 'plan' || kind === 'helpers')) startWithoutAsking(cluster)
    return settlement
  }

  async function askInBox(cluster: string, approval: Approval): Promise<void> {
    const closing = new AbortController()
    const { signal } = closing
    boxes.set(approval.id, closing)
    const question = { ...dialogFor(approval, await contextOf(cluster, approval)), signal }
    while (!signal.aborted) {
      const win = windowFor(cluster)
      const { button, checked, unanswered } = await runtime.dialogs.message(question, win ?? undefined)
      // The window went and took the box along: that is no answer of the operator.
      if (signal.aborted || unanswered) continue
      boxes.delete(approval.id)
      answer(cluster, approval, button === APPROVE_BUTTON, { dontAsk: checked, publishWhenReady: false })
      return
    }
  }

  const surface = createApprovalSurface({
    ...options,
    hostFor: createCardViews({ ...options, windows: runtime.windows }),
    modelFor: async (cluster, approval) => cardFor(approval, await contextOf(cluster, approval)),
    askNatively: (cluster, approval) =>
      void askInBox(cluster, approval).catch((error: unknown) =>
        log.warn('could not ask in a message box:', messageOf(error)),
      ),
    answer,
  })

  /** For any page but a card's own the surface knows no card. */
  const ofCard =
    <Answer>(act: (card: number, ...args: unknown[]) => Answer) =>
    ({ page, frame }: Sender, ...args: unknown[]): Answer =>
      act(frame?.top ? page.id : NOBODY, ...args)
  runtime.bridge.handle(cardChannel('load'), ofCard(surface.load))
  runtime.bridge.handle(
    cardChannel('answer'),
    ofCard((card, approve, ticks) => surface.answer(card, approve === true, ticks)),
  )
  runtime.bridge.on(cardChannel('size'), ofCard(surface.size))
  runtime.bridge.on(cardChannel('done'), ofCard(surface.blur))

  return {
    /** The page's conversation goes to work: its first question will find a card that is loaded. */
    prepare: surface.prepare,
    /** A question was asked on the cluster. */
    offer: surface.offer,
    /** The question is over; its pages have been told. */
    settled(id: string): void {
      boxes.get(id)?.abort()
      boxes.delete(id)
      surface.settled(id)
    },
    /** A page that shows the conversation says where there is room for the card. */
    slot: surface.slot,
    isOver: surface.isOver,
    /** A page of the Assistant's window came to the front, or went behind another. */
    pageShown: ({ id }: Page, visible: boolean): void => surface.pageShown(id, visible),
    stop(): void {
      surface.stop()
      for (const closing of boxes.values()) closing.abort()
      boxes.clear()
    },
  }
}

export type ApprovalCards = ReturnType<typeof createApprovalCards>
