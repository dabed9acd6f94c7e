// The card on which the operator answers a question, and all that it can say to the host process.
import type { Conversion } from '../bridge'

/** A sentence of the studio. A `name` comes from elsewhere: it stands in a tag, whatever it says. */
export type CardText = readonly (string | { name: string } | { strong: string })[]

export const plainText = (text: CardText): string =>
  text.map((part) => (typeof part === 'string' ? part : 'name' in part ? part.name : part.strong)).join('')

export type CardIcon =
  | 'blueprint'
  | 'change'
  | 'create'
  | 'storage'
  | 'warning'
  | 'safe'
  | 'publish'
  | 'draft'
  | 'why'
  | 'others'

export interface CardFact {
  icon: CardIcon
  text: CardText
  /** Stands in its place while the operator lets the work go live by itself. */
  whenGranted?: { icon: CardIcon; text: CardText }
}

/** A helper to start, in the assistant's words. */
export interface CardLane {
  badge: string
  title: string
  /** It carries several of the operator's jobs. */
  shared: boolean
  /** What it may change. */
  changes: CardText
  brief: string
  /** Says that invisible characters were taken out, or is empty. */
  hidden: string
  files: string[]
}

export interface CardModel {
  /** danger: the answer changes what a company works with right now. */
  tone: 'default' | 'danger'
  title: string
  cluster: string
  facts: CardFact[]
  /** A plan in the assistant's own words. */
  words?: { summary: string; steps: string[] }
  lanes?: CardLane[]
  /** New features of an engine, each with a tick. */
  choices?: { name: string; text: string }[]
  note?: string
  /** The tick that lets the work go live by itself. */
  grant?: string
  /** The tick that starts such work without a question from now on. */
  checkbox?: string
  decline: string
  approve: string
}

export interface ShownCard extends CardModel {
  /** How long the card has to stand still before a yes counts, in milliseconds. */
  armMs: number
  /** In milliseconds since 1970. */
  expiresAt: number
}

/** What the operator ticked beside a yes. */
export interface CardTicks {
  dontAsk: boolean
  publishWhenReady: boolean
  /** The names of the engine's features to use. */
  features?: string[]
}

/** not-armed: the card has only just come or moved, and the question is still open. */
export type CardAnswer = { ok: true } | { ok: false; reason: 'not-armed' | 'gone' | 'changed' | 'expired' }

/** The one bridge that a card's page has; no other page has it. */
export interface CardBridge {
  load(): Promise<ShownCard | null>
  answer(approve: boolean, ticks: CardTicks): Promise<CardAnswer>
  /** The height that the card needs, in pixels of its page. */
  size(height: number): void
  /** The keyboard goes back to the page below. */
  done(): void
  /** The keyboard came to the card by the operator's keys. */
  onFocus(listener: () => void): void
  /** From now on the card has to stand still again. */
  onArm(listener: () => void): void
  /** The question is over. */
  onLeave(listener: () => void): void
}
export type CardPush = Extract<keyof CardBridge, `on${string}`>

export const CARD_OPERATIONS: Readonly<
  Record<keyof CardBridge, { kind: 'request' | 'send' | 'push'; args: readonly Conversion[] }>
> = {
  load: { kind: 'request', args: [] },
  answer: { kind: 'request', args: ['true', 'ticks'] },
  size: { kind: 'send', args: ['number'] },
  done: { kind: 'send', args: [] },
  onFocus: { kind: 'push', args: [] },
  onArm: { kind: 'push', args: [] },
  onLeave: { kind: 'push', args: [] },
}

export const cardChannel = (name: keyof CardBridge): string => `kelm:approval:${name}`
