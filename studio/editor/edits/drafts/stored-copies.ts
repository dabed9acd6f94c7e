import { isObject } from '#libs/values'
import { diffFields, isIn, isSameValue, type FieldChange } from '../journal/fields'
import type { ActionRecord, PinEntry } from '../../model/records'
import type { Base, Complete, GivenUp, Own, Shown, Theirs } from './glossary'
import { joinEdits, valuesOf } from './join-edits'
import { UNHEARD, type ToldEdits } from './told-edits'

/** A copy that the cluster has, or had a moment ago. */
interface StoredCopy {
  readonly copy: ActionRecord
  readonly complete: Complete
  /** The connection that wrote it. None where the cluster was asked, or changed the block itself. */
  readonly sender?: unknown
  /** It was written from here. */
  readonly isOwn: boolean
  readonly since: number
  /** When a newer copy took its place. */
  replacedAt?: number
}

/** So long after a change a write of a colleague may still come that was sent without having heard of it. */
const ON_ITS_WAY_MS = 20_000

/**
 * The blocks as the cluster has them, and had them a moment ago. Colleagues send whole blocks, often without having
 * heard of each other's last edit; the earlier copies tell what in theirs is a change, and what is only old.
 */
export function createStoredCopies(
  toldEdits: Pick<ToldEdits, 'begin' | 'isNewer' | 'isSetIn' | 'isWorkOn' | 'note'>,
  clock = Date.now,
) {
  /** The copies of each block, the newest last. Blocks without a pending edit are soon forgotten. */
  const copies = new Map<string, StoredCopy[]>()
  /** The bases of the pending edits, by block. */
  const bases = new Map<string, Base>()
  let forgotten = clock()
  const isRecent = (time: number) => clock() < time + ON_ITS_WAY_MS
  /** A copy that is still on its way here may have been made on this one. */
  const mayBeBase = ({ replacedAt }: StoredCopy) => replacedAt === undefined || isRecent(replacedAt)
  const newestOf = (guid: string): Complete => copies.get(guid)!.at(-1)!.complete

  function add(copy: ActionRecord, complete = copy, sender?: unknown, isOwn = false): void {
    const { guid } = copy._meta
    const earlier = copies.get(guid)?.filter(mayBeBase) ?? []
    earlier.forEach((one) => (one.replacedAt ??= clock()))
    copies.set(guid, [...earlier, { copy, complete, sender, isOwn, since: clock() }])
  }

  function forgetOld(): void {
    if (isRecent(forgotten)) return
    forgotten = clock()
    for (const [guid, all] of copies) if (!bases.has(guid) && !isRecent(all.at(-1)!.since)) copies.delete(guid)
  }

  /** The copy that brought the newest value of the field, and didn't only carry it along. */
  function setterOf(guid: string, key: string): StoredCopy {
    const all = copies.get(guid)!
    return all[all.findLastIndex((one) => !isSameValue(one.complete[key], newestOf(guid)[key])) + 1]!
  }

  /**
   * The copies on which their value of a field may have been made, from the newest back. Where they have set the newest
   * value themselves, an older one is their own change: they take theirs back, or put right what an earlier connection
   * of theirs has brought late.
   */
  function possibleBases(theirs: Theirs, sender: unknown) {
    const { _meta, modified_user: author } = theirs
    const { guid } = _meta
    const all = copies.get(guid)!
    const isTheirs = (one: StoredCopy) =>
      !one.isOwn && (one.sender === sender || (author !== undefined && one.copy.modified_user === author))
    const since = (first: number) => all.slice(Math.max(first, 0)).filter(mayBeBase).toReversed()
    const both = ({ copy, complete }: StoredCopy) => [complete, copy]
    if (sender === undefined) return () => since(all.length - 1).flatMap(both)
    const every = since(0).flatMap(both)
    // A copy that had not heard of their value is no base here, or their undo would be taken for it.
    const sinceTheirs = since(all.findLastIndex(isTheirs)).map(({ complete }) => complete)
    return (key: string) => (isTheirs(setterOf(guid, key)) ? sinceTheirs : every)
  }

  /** Finds the base of their copy, and completes it. `givenUp` are writes from here on which it may have been made. */
  function trace(theirs: Theirs, sender: unknown, givenUp: readonly GivenUp[] = []) {
    const { guid } = theirs._meta
    const newest = newestOf(guid)
    // Without a draft the block is as it was saved or reset meanwhile, and that counts.
    const isSettled =
      sender === UNHEARD && !theirs.modified_user && diffFields(copies.get(guid)!.at(-1)!.copy, theirs).length > 0
    const basesOf = possibleBases(theirs, sender)
    function olderOf(key: string): readonly ActionRecord[] {
      const late = sender === UNHEARD ? givenUp.filter(({ copy }) => isSameValue(copy[key], theirs[key])) : []
      // A late write from here has brought back what it had set.
      if (late.some(({ base, copy }) => !base || !isSameValue(base[key], copy[key]))) return [theirs]
      // What is new in a list is found by the list that was there before.
      const isList = hasEntries(theirs[key] ?? newest[key])
      const isNewer = isList ? undefined : toldEdits.isNewer(theirs, sender, key, newest[key])
      if (isNewer !== undefined) return isNewer ? [] : [theirs]
      // It may also have carried along what was older than it knew.
      if (late.length) return [theirs]
      if (isSettled) return []
      // No window made a save or a reset on a copy of its own.
      const older = sender === undefined ? basesOf(key) : [...basesOf(key), ...givenUp.map(({ copy }) => copy)]
      // Whoever has set a list didn't begin with the same one.
      const isSet = isList && toldEdits.isSetIn(theirs, sender, key, newest[key])
      return isSet ? older.filter((one) => !isSameValue(one[key], theirs[key])) : older
    }
    const theirBase = findBase(theirs, newest, olderOf)
    return {
      theirBase,
      complete: theirBase === newest ? theirs : joinEdits(theirBase, theirs, newest, toldEdits.isWorkOn),
    }
  }

  /** The cluster has a copy of somebody else's, on which pending edits stand from now on. */
  function take(theirs: Theirs, sender: unknown, givenUp: readonly GivenUp[] = []) {
    const { guid } = theirs._meta
    const traced = trace(theirs, sender, givenUp)
    toldEdits.note(newestOf(guid), traced.complete, sender)
    // A late write from here is nobody else's change, and yet the cluster has it.
    const late = givenUp.findLast(({ copy }) => !diffFields(copy, theirs).length)
    const ofLate = () => (late?.base ? joinEdits(late.base, theirs, newestOf(guid)) : trace(theirs, sender).complete)
    const complete = late ? ofLate() : traced.complete
    add(theirs, complete, sender, !!late)
    if (bases.has(guid)) bases.set(guid, complete)
    return traced
  }

  /** Their copy with those fields of the complete one that were set from here. */
  function withOwnValues(
    theirs: Theirs,
    complete: Complete,
    isMeant: (change: FieldChange) => boolean = () => true,
  ): ActionRecord {
    const isOwn = ({ key }: FieldChange) => setterOf(theirs._meta.guid, key).isOwn
    const changes = diffFields(theirs, complete)
    const isAny = changes.some((change) => isOwn(change) && isMeant(change))
    // An edit keeps a block that its author had removed without having heard of it.
    const own = changes.filter((change) => (isOwn(change) && isMeant(change)) || (isAny && change.key === 'is_removed'))
    return own.length ? { ...theirs, ...Object.fromEntries(own.map(({ key, newValue }) => [key, newValue])) } : theirs
  }

  /**
   * What the canvas shows of a copy: edits from here stay where its window has told that it hadn't heard of them, since
   * it is about to write them back. Wires stand on other blocks too, and so are shown as they are.
   */
  const seenOf = ({ copy, complete, sender }: Pick<StoredCopy, 'copy' | 'complete' | 'sender'>): ActionRecord =>
    withOwnValues(copy, complete, ({ key, previousValue, newValue }) => {
      const isList = hasEntries(newValue ?? previousValue)
      return !isList && toldEdits.isNewer(copy, sender, key, newValue) === false
    })

  return {
    baseOf: (guid: string): Base | undefined => bases.get(guid),
    bases: (): [guid: string, base: Base][] => [...bases],
    isEmpty: (): boolean => !copies.size,
    /** The block as the cluster has it, where that was heard a moment ago. */
    copyOf: (guid: string): ActionRecord | undefined => copies.get(guid)?.at(-1)!.copy,
    /** The same with those edits from here that its sender hadn't heard of, and is about to write back. */
    seenCopyOf(guid: string): ActionRecord | undefined {
      const last = copies.get(guid)?.at(-1)
      return last && seenOf(last)
    },
    take,

    /** Whether the cluster took this value from here a moment ago. */
    hasTaken: (guid: string, { key, newValue }: FieldChange): boolean =>
      (copies.get(guid) ?? []).some(({ copy, isOwn }) => isOwn && isSameValue(valuesOf(copy)[key], newValue)),

    /** The operator edits a block that had no pending edit. */
    begin(base: Base): void {
      const { guid } = base._meta
      toldEdits.begin(base)
      const last = copies.get(guid)?.at(-1)
      const known = last ? [last.copy, seenOf(last)] : []
      if (known.every((copy) => diffFields(copy, base).length)) add(base)
      bases.set(guid, base)
    },

    /** A late write from here has taken the place of the newest copy, which is written again. */
    beginOver(late: Own, newest: Shown): void {
      add(newest)
      add(late, newest, undefined, true)
      bases.set(late._meta.guid, newest)
    },

    /** A late write from here has come, while a newer edit is pending. */
    noteLate(late: Own): void {
      if (copies.has(late._meta.guid)) add(late, newestOf(late._meta.guid), undefined, true)
    },

    /** The cluster took a write from here. `joined` is what it wrote with what others did since. */
    accept(sent: Own, joined: ActionRecord): void {
      const { guid } = sent._meta
      const base = bases.get(guid)
      const newest = base && newestOf(guid)
      add(sent, !base || base === newest ? joined : joinEdits(base, joined, newest!), undefined, true)
      bases.set(guid, joined)
    },

    /** An edit was undone, and nothing is left that the cluster lacks. */
    settle(guid: string): void {
      const last = copies.get(guid)?.at(-1)
      if (last) add(last.copy)
    },

    /** No edit of the block is pending any more. */
    end(guid: string): void {
      bases.delete(guid)
      forgetOld()
    },

    /** What the cluster was found to have, with the edits from here that its sender hadn't heard of. */
    withOwn: (theirs: Theirs): ActionRecord =>
      copies.has(theirs._meta.guid) ? withOwnValues(theirs, trace(theirs, UNHEARD).complete) : theirs,

    /**
     * Blocks in which the last write of a connection has replaced edits from here that it hadn't heard of, before and
     * after these are there again. As long as the connection is there, its own window puts them back.
     */
    lostTo: (sender: unknown): { before: Theirs; after: Complete }[] =>
      [...copies.values()].flatMap((all) => {
        const { copy, complete, since, sender: last } = all.at(-1)!
        const isLost = last === sender && isRecent(since) && withOwnValues(copy, complete) !== copy
        return isLost ? { before: copy, after: complete } : []
      }),

    /** After a lost connection the cluster was found to have the block like this. */
    read(copy: ActionRecord): void {
      const { guid } = copy._meta
      if (!copies.has(guid) || bases.has(guid)) return
      toldEdits.note(newestOf(guid), copy, UNHEARD)
      add(copy)
    },

    /**
     * Somebody has changed a block without a pending edit. It is remembered, since an edit may follow in a moment.
     * Answers what the canvas shows of it.
     */
    hear(theirs: Theirs, shown: Shown | undefined, sender: unknown): ActionRecord {
      if (!copies.has(theirs._meta.guid)) add(shown ?? theirs)
      const { complete } = take(theirs, sender)
      const seen = seenOf({ copy: theirs, complete, sender })
      forgetOld()
      return seen
    },
  }
}

/**
 * The base of somebody's copy, put together field by field: they may have heard of one colleague and not yet of
 * another. For each field the candidate counts from which the copy differs least, and the newest of those that are
 * equal.
 */
function findBase(theirs: Theirs, newest: Complete, olderOf: (key: string) => readonly ActionRecord[]): Base {
  const fields = diffFields(newest, theirs).flatMap(({ key }) => {
    const distance = (one: ActionRecord) => distanceOf(one[key], theirs[key])
    const nearest = olderOf(key).reduce((best, one) => (distance(one) < distance(best) ? one : best), newest)
    return nearest === newest ? [] : [[key, nearest[key]] as const]
  })
  return fields.length ? { ...newest, ...Object.fromEntries(fields) } : newest
}

export const hasEntries = (value: unknown): boolean => Array.isArray(value) && value.every(isObject)

/** Between two lists of pins, one that is missing counts twice: most often its author hadn't heard of it yet. */
function distanceOf(before: unknown, after: unknown): number {
  if (isSameValue(before, after)) return 0
  if (!Array.isArray(before) || !Array.isArray(after)) return 1
  const [previous, next] = [before, after] as [PinEntry[], PinEntry[]]
  const missingIn = (list: PinEntry[]) => (entry: PinEntry) => !isIn(list, entry)
  return Math.max(1, 2 * previous.filter(missingIn(next)).length + next.filter(missingIn(previous)).length)
}
