// An agent's unsaved work on a blueprint is told by its author: the name of the user for whom it works, and a mark.

export const AGENT_SUFFIX = ' - AI'
/** How long a block that an agent has just made takes to appear. */
export const DRAFT_ENTER_MS = 240
/** How long a block flashes once its draft is saved. */
export const DRAFT_PUBLISH_MS = 400
const REVEAL_STEP_MAX_MS = 60
const REVEAL_WITHIN_MS = 1500

export const isAgentAuthor = (author: unknown): author is string =>
  typeof author === 'string' && author.length > AGENT_SUFFIX.length && author.endsWith(AGENT_SUFFIX)

export const isOwnAgentAuthor = (author: unknown, username: string): boolean =>
  isAgentAuthor(author) && author === username + AGENT_SUFFIX

/** Blocks that come together appear one after another, however many they are within the same time. */
export function draftRevealDelay(index: number, count: number): number {
  if (!Number.isInteger(index) || index <= 0) return 0
  const last = Math.max(Number.isInteger(count) ? count - 1 : 0, index)
  return Math.round(index * Math.min(REVEAL_STEP_MAX_MS, (REVEAL_WITHIN_MS - DRAFT_ENTER_MS) / last))
}

export const draftBarSentence = (count: number, own: boolean): string =>
  `${own ? 'Assistant' : 'Agent'} draft, ${count} ${count === 1 ? 'block' : 'blocks'} not published`
