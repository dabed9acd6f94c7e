import { diffFields, isIn, isSameValue, type FieldChange } from '../journal/fields'
import type { ActionRecord, PinEntry } from '../../model/records'
import { joinEdits } from './join-edits'

interface CoreCopy {
  readonly copy: ActionRecord
  /** With what others did that its author hadn't heard of yet: whoever has an edit of the block on its way puts it back. */
  readonly whole: ActionRecord
  /** The connection that it came from; nobody's where the cluster was asked, or spoke itself. */
  readonly sender?: unknown
  /** It was sent from here. */
  readonly isOwn: boolean
  readonly since: number
  /** A newer one came then. */
  replacedAt?: number
}

/** Whoever wrote what the cluster was found to have after a lost connection. */
export const UNHEARD = Symbol('unheard')

/** A colleague may have sent a write before hearing of another that the cluster carried out in this time. */
const ON_ITS_WAY_MS = 5000

/** How the cluster has the blocks, and how it had them a moment ago. */
export function createCoreCopies(clock = Date.now) {
  /** The newest last. Those of blocks that aren't ahead of the cluster here are soon forgotten. */
  const copies = new Map<string, CoreCopy[]>()
  /** What the edits were laid over that the cluster lacks. */
  const bases = new Map<string, ActionRecord>()
  /**
   * What was found changed after a lost connection. It may be a late write's doing and nobody's will: a colleague who
   * still has the value from before brings it back.
   */
  const found = new Map<string, readonly FieldChange[]>()
  let forgotten = clock()
  const isRecent = (time: number) => clock() < time + ON_ITS_WAY_MS
  const isOpen = ({ replacedAt }: CoreCopy) => replacedAt === undefined || isRecent(replacedAt)
  const newest = (guid: string): ActionRecord => copies.get(guid)!.at(-1)!.whole

  function add(copy: ActionRecord, whole = copy, sender?: unknown, isOwn = false): void {
    const { guid } = copy._meta
    const known = copies.get(guid)?.filter(isOpen) ?? []
    known.forEach((one) => (one.replacedAt ??= clock()))
    copies.set(guid, [...known, { copy, whole, sender, isOwn, since: clock() }])
  }

  function forgetOld(): void {
    if (isRecent(forgotten)) return
    forgotten = clock()
    for (const [guid, known] of copies)
      if (!bases.has(guid) && !isRecent(known.at(-1)!.since)) {
        copies.delete(guid)
        found.delete(guid)
      }
  }

  /**
   * From which copies a new one may have grown, the newest first. Whoever sent it knew their own last one, but may not
   * yet have heard what others did in the same moment: to them that is nothing they took back.
   */
  function originsOf(guid: string, sender: unknown): ActionRecord[] {
    const known = copies.get(guid)!
    const own = sender === undefined ? known.length - 1 : known.findLastIndex((one) => one.sender === sender)
    const open = known.slice(Math.max(own, 0)).filter(isOpen)
    return open.toReversed().flatMap(({ copy, whole }) => [whole, copy])
  }

  /** What the copy has grown from, and what it is with all that others did. `late` are further copies it may have grown from. */
  function complete(copy: ActionRecord, sender: unknown, late: readonly ActionRecord[] = []) {
    const { guid } = copy._meta
    const last = newest(guid)
    const isFound = (key: string) =>
      found.get(guid)?.some((change) => change.key === key && isSameValue(change.newValue, last[key])) ?? false
    const origin = originOf(copy, [last, ...originsOf(guid, sender), ...late], isFound)
    // What its author hadn't heard of yet still counts.
    return { origin, whole: origin === last ? copy : joinEdits(origin, copy, last) }
  }

  function take(copy: ActionRecord, sender: unknown, late: readonly ActionRecord[] = []) {
    const { guid } = copy._meta
    const taken = complete(copy, sender, late)
    // A late write from here is nobody else's change, and yet the cluster has it.
    const isLate = late.some((sent) => !diffFields(sent, copy).length)
    const whole = isLate ? complete(copy, sender).whole : taken.whole
    add(copy, whole, sender)
    if (bases.has(guid)) bases.set(guid, whole)
    return taken
  }

  /** Whether the field's newest value was sent from here, and not only carried along. */
  function isOwnValue(guid: string, key: string): boolean {
    const known = copies.get(guid)!
    const first = known.findLastIndex(({ whole }) => !isSameValue(whole[key], newest(guid)[key])) + 1
    return known[first]!.isOwn
  }

  function withOwn(copy: ActionRecord, whole: ActionRecord): ActionRecord {
    const own = diffFields(copy, whole).filter(({ key }) => isOwnValue(copy._meta.guid, key))
    return own.length ? { ...copy, ...Object.fromEntries(own.map(({ key }) => [key, whole[key]])) } : copy
  }

  return {
    baseOf: (guid: string): ActionRecord | undefined => bases.get(guid),
    isEmpty: (): boolean => !copies.size,
    bases: (): [guid: string, copy: ActionRecord][] => [...bases],
    take,

    begin(copy: ActionRecord): void {
      const { guid } = copy._meta
      const last = copies.get(guid)?.at(-1)
      if (!last || diffFields(last.copy, copy).length) add(copy)
      bases.set(guid, copy)
    },
    /** One that was sent from here. `joined` is what has become of it since. */
    accept(copy: ActionRecord, joined: ActionRecord): void {
      const { guid } = copy._meta
      const base = bases.get(guid)
      add(copy, !base || base === newest(guid) ? joined : joinEdits(base, joined, newest(guid)), undefined, true)
      bases.set(guid, joined)
    },
    end(guid: string): void {
      bases.delete(guid)
      forgetOld()
    },
    /**
     * The copy with what was written from here before its author had heard of it. As long as they are there they put it
     * back themselves.
     */
    withOwn: (copy: ActionRecord): ActionRecord =>
      copies.has(copy._meta.guid) ? withOwn(copy, complete(copy, UNHEARD).whole) : copy,
    /** The same of all that came last from a connection that is gone. */
    takenBy: (sender: unknown): ActionRecord[] =>
      [...copies.values()].flatMap((known) => {
        const last = known.at(-1)!
        const whole = last.sender === sender && isRecent(last.since) ? withOwn(last.copy, last.whole) : last.copy
        return whole === last.copy ? [] : whole
      }),
    /** After a lost connection the cluster has the block like this. */
    read(copy: ActionRecord): void {
      const { guid } = copy._meta
      if (!copies.has(guid)) return
      const isOlder = ({ key, newValue }: FieldChange) =>
        copies.get(guid)!.some(({ whole }) => isSameValue(whole[key], newValue))
      found.set(guid, diffFields(newest(guid), copy).filter(isOlder))
      if (!bases.has(guid)) add(copy)
    },
    /** Of a block that isn't ahead here, but may soon be. `shown` is what it takes the place of. */
    hear(copy: ActionRecord, shown: ActionRecord | undefined, sender: unknown): void {
      if (!copies.has(copy._meta.guid)) add(shown ?? copy)
      take(copy, sender)
      forgetOld()
    },
  }
}

/**
 * What the copy has grown from, field by field: its author may have heard of one colleague and not yet of another. Of
 * `candidates` the newest comes first, and counts where none is nearer.
 */
function originOf(
  copy: ActionRecord,
  [newest, ...older]: readonly ActionRecord[],
  isFound: (key: string) => boolean,
): ActionRecord {
  const fields = diffFields(newest!, copy).flatMap(({ key }) => {
    if (isFound(key)) return []
    const extent = (one: ActionRecord) => extentOf(one[key], copy[key])
    const nearest = older.reduce((best, one) => (extent(one) < extent(best) ? one : best), newest!)
    return nearest === newest ? [] : [[key, nearest[key]] as const]
  })
  return fields.length ? { ...newest!, ...Object.fromEntries(fields) } : newest!
}

/** What is missing was most often not heard of yet, so that counts more than what was added. */
function extentOf(before: unknown, after: unknown): number {
  if (isSameValue(before, after)) return 0
  if (!Array.isArray(before) || !Array.isArray(after)) return 1
  const [previous, next] = [before, after] as [PinEntry[], PinEntry[]]
  const missingIn = (list: PinEntry[]) => (entry: PinEntry) => !isIn(list, entry)
  return Math.max(1, 2 * previous.filter(missingIn(next)).length + next.filter(missingIn(previous)).length)
}
