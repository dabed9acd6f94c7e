import type { Approval, ApprovalCardNotice, ApprovalSlot, SlotAnswer } from '#libs/assistant/approvals'
import type { CardAnswer, CardModel, CardTicks, ShownCard } from '#libs/assistant/card'
import { isObject, messageOf } from '#libs/values'
import type { Page, Rect } from '#runtime/types'
import type { Logger } from '../../lib/types'
import { ARM_MS, isArmed, slotBounds } from './place'
import { textsIn } from './sentences'

/** The longest that a new question goes without a card before a message box asks it. */
export const FALLBACK_MS = 1200
/** How long a card may take to draw itself. */
export const DRAW_MS = 2500
/** Heights of cards, in pixels of the page below. */
const LEAST = 60
const GREATEST = 900
/** The room for a card, whatever the page says: with less, the buttons would stand there without their question. */
const LEAST_ROOM = 220
const USUAL_ROOM = 480
/** In points: a card that shifts by less still stands. */
const SHIFT = 2
const MAX_FEATURES = 50
const LONGEST_FEATURE = 80

/** What draws one card. */
export interface CardView {
  /** Of the page in it. */
  id: number
  place(bounds: Rect, zoom: number): void
  setVisible(visible: boolean): void
  /** The operator can press it, and their keys in the page below lead to it. */
  setReachable(reachable: boolean): void
  load(): void
  /** Its page shows the wait anew. */
  arm(): void
  focus(): void
  /** It fades, then removes itself. */
  leave(): void
  destroy(): void
}

/** A page of the studio that can have a card over it, as it is now. */
export interface CardHost {
  id: number
  /** In its window, in points. */
  bounds: Rect
  zoom: number
  createCard(): CardView
  /** Makes the next card quick to come. */
  prepareCard(): void
  notify(notice: ApprovalCardNotice): void
  focus(): void
}

/** What happens to cards and to the pages below them, each by the page's id. */
export interface CardEvents {
  /** A card's page did not load, or is gone. */
  failed(view: number): void
  /** The page is gone, or shows another document. */
  pageGone(page: number): void
  /** Its window came to the front: the press that brought it there answers nothing. */
  pageWoke(page: number): void
  /** Gives the keyboard to the page's card. */
  focusFor(page: number): boolean
}

export interface SlotReport {
  cluster: string
  conversation: string
  /** Of the question. */
  id: string
  slot: ApprovalSlot | null
}

interface Question {
  approval: Approval
  cluster: string
  model: Promise<CardModel | null>
  /** A message box asks it, and no card will. */
  isNative: boolean
  /** No page has had room for it so far: a message box will ask it. */
  isWaiting: boolean
  timer?: NodeJS.Timeout
  /** By the page that each lies over. */
  cards: Map<number, Card>
}

interface Card {
  question: Question
  view: CardView
  host: CardHost
  slot: ApprovalSlot
  room: number
  /** The height that it asks for, once it has drawn itself. */
  natural?: number
  /** What the page is to leave free; 0 until it has drawn itself. */
  height: number
  /** Where it stood when its wait began. */
  stood?: Rect
  shownAt?: number
  movedAt: number
  drawTimer: NodeJS.Timeout
  covered: boolean
  /** Its page lies behind another one of the window. */
  behind: boolean
}

const heldBetween = (value: number, least: number, greatest: number): number =>
  Math.max(least, Math.min(Math.round(value), greatest))

const hasMoved = (from: Rect, to: Rect): boolean =>
  [from.x - to.x, from.y + from.height - to.y - to.height, from.width - to.width].some((by) => Math.abs(by) > SHIFT)

/**
 * Puts each open question on a card over every page that shows its conversation, or in a message box if none does. Pages
 * only say where there is room, and whether their user may publish: they can't read a card, press it, or slide it under a
 * press.
 */
export function createApprovalSurface({
  hostFor,
  modelFor,
  askNatively,
  answer,
  leadOf,
  log,
}: {
  /** Null: the operator can't see the page, or it may have no card. */
  hostFor(page: Page, events: CardEvents): CardHost | null
  modelFor(cluster: string, approval: Approval): Promise<CardModel>
  askNatively(cluster: string, approval: Approval): void
  answer(cluster: string, approval: Approval, approve: boolean, ticks: CardTicks): CardAnswer
  leadOf(cluster: string, conversation: string): string | null
  log: Logger
}) {
  const questions = new Map<string, Question>()
  /** By the page in their view. */
  const cards = new Map<number, Card>()
  const cardsOver = (page: number): Card[] => [...cards.values()].filter(({ host }) => host.id === page)

  const isHidden = ({ covered, behind }: Card): boolean => covered || behind
  const isReachable = (card: Card): boolean => card.natural !== undefined && !isHidden(card)

  function stopWaiting(question: Question): void {
    clearTimeout(question.timer)
    question.timer = undefined
    question.isWaiting = false
  }

  function takeNatively(question: Question): void {
    stopWaiting(question)
    question.isNative = true
    askNatively(question.cluster, question.approval)
  }

  function waitForPlace(question: Question): void {
    if (question.timer || question.isNative || question.cards.size > 0) return
    question.isWaiting = true
    question.timer = setTimeout(() => {
      question.timer = undefined
      // A box would cover the card that the operator is reading, so it comes after that.
      if ([...cards.values()].some((card) => !card.behind && card.question.cluster === question.cluster)) return
      log.info('no dock offered a place for the approval card; asking in the native dialog')
      takeNatively(question)
    }, FALLBACK_MS)
  }

  /** A question is over, or its card is gone: pages may offer a place for the next one now. */
  function waitAnew(cluster: string): void {
    for (const next of questions.values()) {
      if (!next.isWaiting || next.cluster !== cluster) continue
      stopWaiting(next)
      waitForPlace(next)
    }
  }

  function startWait(card: Card): void {
    card.movedAt = Date.now()
    if (isReachable(card)) card.view.arm()
  }

  const boundsOf = ({ host, slot }: Pick<Card, 'host' | 'slot'>, height: number): Rect | null =>
    slotBounds({ slot, zoom: host.zoom, host: host.bounds, height })

  /** A place so close to the page's top that only the buttons would show is none. */
  function hasPlace(host: CardHost, slot: ApprovalSlot): boolean {
    const bounds = boundsOf({ host, slot }, LEAST_ROOM)
    return bounds !== null && bounds.height >= Math.round(LEAST_ROOM * host.zoom)
  }

  /** Until it has drawn itself a card gets all the room: it is see-through, and stands at the lower edge. */
  function place(card: Card): void {
    const wanted = Math.min(card.natural ?? card.room, card.room)
    const bounds = boundsOf(card, wanted)!
    card.view.place(bounds, card.host.zoom)
    // Against the place where it stood, not the last one: many small steps are a move, too.
    if (!card.stood || hasMoved(card.stood, bounds)) {
      card.stood = bounds
      startWait(card)
    }
    if (card.natural !== undefined) card.height = Math.min(wanted, Math.ceil(bounds.height / card.host.zoom))
  }

  function show(card: Card, how: Partial<Pick<Card, 'covered' | 'behind'>>): void {
    const wasHidden = isHidden(card)
    Object.assign(card, how)
    if (isHidden(card) === wasHidden) return
    card.view.setVisible(wasHidden)
    card.view.setReachable(isReachable(card))
    if (wasHidden) startWait(card)
    else waitAnew(card.question.cluster)
  }

  function remove(card: Card, how: 'leave' | 'destroy'): void {
    clearTimeout(card.drawTimer)
    cards.delete(card.view.id)
    card.question.cards.delete(card.host.id)
    card.view.setReachable(false)
    card.view[how]()
    waitAnew(card.question.cluster)
  }

  function giveUp(card: Card): void {
    const { question, host } = card
    remove(card, 'destroy')
    if (question.cards.size === 0) takeNatively(question)
    host.notify({ id: question.approval.id, height: 0, native: question.isNative })
  }

  function addCard(question: Question, host: CardHost, slot: ApprovalSlot): Card {
    const view = host.createCard()
    const drawTimer = setTimeout(() => {
      log.warn('an approval card did not draw; asking in the native dialog')
      giveUp(card)
    }, DRAW_MS)
    const card: Card = {
      question,
      view,
      host,
      slot,
      room: USUAL_ROOM,
      height: 0,
      movedAt: Date.now(),
      drawTimer,
      covered: false,
      behind: false,
    }
    cards.set(view.id, card)
    question.cards.set(host.id, card)
    stopWaiting(question)
    view.load()
    return card
  }

  function end(question: Question, how: 'leave' | 'destroy'): void {
    stopWaiting(question)
    questions.delete(question.approval.id)
    for (const card of question.cards.values()) remove(card, how)
  }

  const events: CardEvents = {
    failed(view) {
      const card = cards.get(view)
      if (card) giveUp(card)
    },
    pageGone(page) {
      for (const card of cardsOver(page)) remove(card, 'destroy')
    },
    pageWoke: (page) => cardsOver(page).forEach(startWait),
    focusFor(page) {
      const card = cardsOver(page).find(isReachable)
      card?.view.focus()
      return card !== undefined
    },
  }

  return {
    ...events,

    /** The page's conversation goes to work, and may soon have a question. */
    prepare: (page: Page): void => hostFor(page, events)?.prepareCard(),

    /** A new question. */
    offer(cluster: string, approval: Approval): void {
      if (questions.has(approval.id)) return
      const model = modelFor(cluster, approval).catch((error: unknown) => {
        log.warn('could not build an approval card:', messageOf(error))
        return null
      })
      const question: Question = { approval, cluster, model, isNative: false, isWaiting: false, cards: new Map() }
      questions.set(approval.id, question)
      waitForPlace(question)
    },

    /** The question is over, however it ended. */
    settled(id: string): void {
      const question = questions.get(id)
      if (!question) return
      const hosts = [...question.cards.values()].map(({ host }) => host)
      end(question, 'leave')
      for (const host of hosts) host.notify({ id, height: 0, native: false })
      waitAnew(question.cluster)
    },

    /** A page says where there is room for the question's card, or that there is none any more. */
    slot(page: Page, { cluster, conversation, id, slot }: SlotReport): SlotAnswer {
      const question = questions.get(id)
      if (!question || question.cluster !== cluster) return { ok: false }
      const asking = question.approval.conversation
      if (conversation !== asking && conversation !== leadOf(cluster, asking)) return { ok: false }
      if (question.isNative) return { ok: false, native: true }
      const known = question.cards.get(page.id)
      if (!slot) {
        if (known) remove(known, 'destroy')
        return { ok: true, height: 0 }
      }
      const host = hostFor(page, events)
      if (!host) {
        log.info('no approval card for a page the operator cannot see')
        return { ok: false }
      }
      if (!hasPlace(host, slot)) {
        if (known) remove(known, 'destroy')
        waitForPlace(question)
        return { ok: false }
      }
      const card = known ?? addCard(question, host, slot)
      const room = heldBetween(slot.room ?? USUAL_ROOM, LEAST_ROOM, GREATEST)
      Object.assign(card, { host, slot, room })
      place(card)
      show(card, { covered: slot.covered === true })
      return { ok: true, height: card.height }
    },

    /** The question's card lies over the page. */
    isOver: (page: Page, id: string): boolean => questions.get(id)?.cards.has(page.id) ?? false,

    /** The page came to the front of its window, or went behind another one. */
    pageShown(page: number, visible: boolean): void {
      for (const card of cardsOver(page)) show(card, { behind: !visible })
    },

    // What a card's own page says, by the id of that page.

    async load(view: number): Promise<ShownCard | null> {
      const card = cards.get(view)
      const model = await card?.question.model
      if (!card || !model || !cards.has(view)) return null
      const grant = card.slot.mayNotPublish ? undefined : model.grant
      return { ...model, grant, armMs: ARM_MS, expiresAt: card.question.approval.expiresAt }
    },
    size(view: number, height: unknown): void {
      const card = cards.get(view)
      if (!card || typeof height !== 'number' || !Number.isFinite(height)) return
      const isFirst = card.natural === undefined
      card.natural = heldBetween(height, LEAST, GREATEST)
      if (isFirst) {
        clearTimeout(card.drawTimer)
        card.shownAt = Date.now()
        card.view.setReachable(isReachable(card))
        // The next question may come right after the answer to this one.
        card.host.prepareCard()
      }
      place(card)
      card.host.notify({ id: card.question.approval.id, height: card.height, native: false })
    },
    answer(view: number, approve: boolean, ticks: unknown): CardAnswer {
      const card = cards.get(view)
      if (!card) return { ok: false, reason: 'gone' }
      // A no is never held back.
      if (approve && (isHidden(card) || !isArmed(card, Date.now()))) return { ok: false, reason: 'not-armed' }
      const { approval, cluster } = card.question
      const { dontAsk, publishWhenReady, features } = approve && isObject(ticks) ? ticks : {}
      const hasTicks = approval.kind === 'plan' || approval.kind === 'helpers'
      const names = textsIn(features).filter(({ length }) => length <= LONGEST_FEATURE)
      return answer(cluster, approval, approve, {
        dontAsk: hasTicks && dontAsk === true,
        publishWhenReady: hasTicks && publishWhenReady === true,
        ...(approval.kind === 'engine-feature' && Array.isArray(features)
          ? { features: names.slice(0, MAX_FEATURES) }
          : {}),
      })
    },
    blur: (view: number): void => cards.get(view)?.host.focus(),

    stop(): void {
      for (const question of questions.values()) end(question, 'destroy')
    },
  }
}
