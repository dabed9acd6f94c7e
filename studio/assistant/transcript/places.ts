import type { Item, NewItem, Transcript } from './items'

// Where a transcript's items stand: messages that wait are last, and a turn's helpers are last in their turn.

const isQueued = (item?: Item): boolean => item?.kind === 'user' && item.queued
/** Messages that no turn has begun with, and the refusal of one too many: they come while a turn goes on. */
const isAside = (item?: Item): boolean =>
  item?.kind === 'user' ? item.queued || item.cancelled === true : item?.kind === 'error' && item.code === 'queue-full'

function endWithout(items: readonly Item[], leftOut: (item?: Item) => boolean): number {
  let end = items.length
  while (end && leftOut(items[end - 1])) end--
  return end
}

/** Where the current turn begins. */
export const turnStart = (items: readonly Item[]): number =>
  items.findLastIndex((item) => item.kind === 'user' && !isAside(item)) + 1

const nextKey = (transcript: Transcript): string => String(transcript.nextKey++)

export function insertAt<New extends NewItem>(
  transcript: Transcript,
  at: number,
  item: New,
  key = nextKey(transcript),
): Item<New['kind']> {
  const placed = Object.assign(item, { key, revision: 0 }) as unknown as Item<New['kind']>
  transcript.items.splice(at, 0, placed as Item)
  return placed
}

/** The place above all messages that wait. */
export const endOfShown = (items: readonly Item[]): number => endWithout(items, isQueued)

export const insertItem = <New extends NewItem>(transcript: Transcript, item: New, key?: string): Item<New['kind']> =>
  insertAt(transcript, item.kind === 'user' ? transcript.items.length : endOfShown(transcript.items), item, key)

/** The current turn's helpers where they are its last item, and the answer that is being written above them. */
export function endOfTurn(items: readonly Item[]): { lanesAt: number | null; answer: Item<'assistant'> | null } {
  const start = turnStart(items)
  const last = endWithout(items, isAside) - 1
  const lanesAt = last >= start && items[last]!.kind === 'lanes' ? last : null
  const above = lanesAt === null ? last : lanesAt - 1
  const item = above >= start ? items[above]! : null
  return { lanesAt, answer: item?.kind === 'assistant' ? item : null }
}

/** A message that begins its turn goes above those that still wait. */
export function sendQueued({ items }: Transcript, message: Item<'user'>): void {
  items.splice(items.lastIndexOf(message), 1)
  items.splice(endOfShown(items), 0, message)
}
