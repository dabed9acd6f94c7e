// Questions that the studio puts to the operator for the Assistant.

export type ApprovalKind =
  | 'plan'
  | 'publish'
  | 'call'
  | 'helpers'
  | 'publish-lanes'
  | 'engine-feature'
  | 'engine-request'
  | 'engine-item'

export type ApprovalDecision = 'approved' | 'declined' | 'expired' | 'cancelled'

/** An open question. */
export interface Approval {
  id: string
  conversation: string
  /** A digest of exactly what the question is about: an answer has to quote it. */
  digest: string
  kind: ApprovalKind
  /** The facts that the studio has worked out for the question's words. */
  facts: Readonly<Record<string, unknown>>
  /** In milliseconds since 1970. */
  expiresAt: number
}

/** The room that a page leaves for the question's card, in pixels of the page. */
export interface ApprovalSlot {
  x: number
  bottom: number
  width: number
  /** The height that the card may take, where the page knows it. */
  room?: number
  /** Something of the page lies over the place. */
  covered?: true
  /** The page's user has no right to publish, so the card doesn't offer it. */
  mayNotPublish?: true
}

/** `native`: the question is asked in a message box of the system, and needs no room. */
export type SlotAnswer = { ok: true; height: number } | { ok: false; native?: true }

/** A card on the page has another height, or is gone. */
export interface ApprovalCardNotice {
  id: string
  height: number
  native: boolean
}
