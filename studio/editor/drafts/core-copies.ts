import { diffFields, isIn, type FieldChange } from '../journal/fields'
import type { ActionRecord, PinEntry } from '../model/records'

interface CoreCopy {
  readonly copy: ActionRecord
  /** With what others did that its author hadn't heard of yet: whoever has an edit of the block on its way puts it back. */
  readonly whole: ActionRecord
  /** The connection that it came from; nobody's where the cluster was asked, or spoke itself. */
  readonly sender?: unknown
  /** A newer one came then. */
  replacedAt?: number
}

/** A colleague may have sent a write before hearing of another that the cluster carried out in this time. */
const ON_ITS_WAY_MS = 5000

/** How the cluster has the blocks that are ahead of it here, and how it had them a moment ago. */
export function createCoreCopies(clock = Date.now) {
  /** The newest last. */
  const copies = new Map<string, CoreCopy[]>()
  const isOpen = ({ replacedAt = Infinity }: CoreCopy) => clock() < replacedAt + ON_ITS_WAY_MS
  const newest = (guid: string): ActionRecord | undefined => copies.get(guid)?.at(-1)?.whole

  return {
    newest,
    isEmpty: (): boolean => !copies.size,
    all: (): [guid: string, copy: ActionRecord][] => [...copies.keys()].map((guid) => [guid, newest(guid)!]),
    begin: (copy: ActionRecord): void => void copies.set(copy._meta.guid, [{ copy, whole: copy }]),
    end: (guid: string): void => void copies.delete(guid),

    add(copy: ActionRecord, whole: ActionRecord, sender?: unknown): void {
      const { guid } = copy._meta
      const known = copies.get(guid)?.filter(isOpen) ?? []
      known.forEach((one) => (one.replacedAt ??= clock()))
      copies.set(guid, [...known, { copy, whole, sender }])
    },

    /**
     * From which copies a new one may have grown, the newest first. Whoever sent it knew their own last one, but may not
     * yet have heard what others did in the same moment: to them that is nothing they took back.
     */
    originsOf(guid: string, sender?: unknown): ActionRecord[] {
      const known = copies.get(guid)!
      const own = sender === undefined ? known.length - 1 : known.findLastIndex((one) => one.sender === sender)
      const open = known.slice(Math.max(own, 0)).filter(isOpen)
      return open.toReversed().flatMap(({ copy, whole }) => [whole, copy])
    },
  }
}

/** From which of them the copy has grown. */
export function nearest(copy: ActionRecord, candidates: readonly ActionRecord[]): ActionRecord {
  const distance = (one: ActionRecord) => diffFields(one, copy).reduce((sum, change) => sum + extentOf(change), 0)
  return candidates.toSorted((one, other) => distance(one) - distance(other))[0]!
}

/** A wire more is less than a wire more and another one less. */
function extentOf({ previousValue: before, newValue: after }: FieldChange): number {
  if (!Array.isArray(before) || !Array.isArray(after)) return 1
  const [previous, next] = [before, after] as [PinEntry[], PinEntry[]]
  const missingIn = (list: PinEntry[]) => (entry: PinEntry) => !isIn(list, entry)
  return Math.max(1, previous.filter(missingIn(next)).length + next.filter(missingIn(previous)).length)
}
