import type { Notice } from '#core/notices/notify'
import { settingsOf } from '../../model/component-blocks'
import { diffFields, isSameValue, type FieldChange } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import type { Authors } from './authors'
import type { EditOptions } from './edits'
import { newsOfJoined, newsOfOwnReplaced, newsOfReplaced, type ColleagueNews, type News } from './colleague-news'
import type { Base, Own, Theirs } from './glossary'
import { fieldOf, joinEdits, replacedValues, setValues } from './join-edits'
import { standsOnlyIn } from './returned-work'
import type { ToldEdits } from './told-edits'

/** What somebody else did to a block that has a pending edit. */
export interface Meeting {
  readonly own: Own
  readonly theirs: Theirs
  /** What differs between this and theirs is what they did. */
  readonly base: Base
  /** Whose doing it was, where somebody has signed it. */
  readonly who?: string
  /** The operator did it in another window, and typed over it here without having seen it. */
  readonly isOwn?: boolean
}

interface PendingEdit {
  /** The block as it was when the operator began, with what they have edited since, and nothing of others. */
  readonly mine: ActionRecord
  /** The block as the operator has seen it: when they began, and after each edit. */
  readonly seen: readonly [begun: ActionRecord, ...edited: Own[]]
  readonly met: readonly Meeting[]
  /** It was put back for an earlier page, over what others may have done since. */
  readonly isPutBack: boolean
  /** The block before each undo and redo in it. */
  readonly left: readonly ActionRecord[]
  /** The fields in which the last edit was an undo. */
  readonly undone: readonly string[]
}

/** An undo leaves what somebody else has changed. */
export const CHANGED_SINCE: Notice = { text: 'Some of it was changed since, and stays as it is.', tone: 'yellow' }

/**
 * Tells what an edit has replaced, or kept from being removed, once the cluster has the edit. Should it be refused,
 * theirs still stands, and there is no news. Where a newer edit of theirs overtook it, the news is what that replaced.
 */
export function createAwaitedNews(
  { tellAll }: Pick<ColleagueNews, 'tellAll'>,
  { hasSet }: Pick<Authors, 'hasSet'>,
  toldEdits: Pick<ToldEdits, 'isToldAfter' | 'tellerOf'>,
  notify: (notice: Notice) => void,
) {
  const pending = new Map<string, PendingEdit>()
  /** The news of texts that were replaced, by block. An undo can give such a text back, and a redo take it away again. */
  const replaced = new Map<string, readonly News[]>()

  return {
    edit(
      before: ActionRecord,
      after: Own,
      { skipUndo, isUndo, isPutBack }: Pick<Required<EditOptions>, 'skipUndo' | 'isUndo' | 'isPutBack'>,
    ): void {
      const { guid } = after._meta
      const { mine, seen, met = [], left = [], undone = [], isPutBack: wasPutBack = false } = pending.get(guid) ?? {}
      const edited = diffFields(before, after).map(({ key }) => key)
      const earlier = undone.filter((key) => !edited.includes(key))
      pending.set(guid, {
        mine: mine ? joinEdits(before, after, mine) : after,
        seen: [...(seen ?? [before]), after],
        met,
        isPutBack: isPutBack || wasPutBack,
        left: skipUndo ? [...left, before] : left,
        undone: isUndo ? [...earlier, ...edited] : earlier,
      })
    },

    /** What the operator has seen of the block since they began with an edit that is pending. */
    seenOf(guid: string): readonly ActionRecord[] {
      const { seen = [], isPutBack = false } = pending.get(guid) ?? {}
      return isPutBack ? [] : seen
    },

    /** Whether the pending edit removes the block. */
    isRemoving: (guid: string): boolean => pending.get(guid)?.mine.is_removed === true,
    /** Whether the operator has only undone something in this field since they edited it last. */
    hasUndone: (guid: string, key: string): boolean => pending.get(guid)?.undone.includes(key) ?? false,
    /** What the operator has undone in these fields counts no longer, as if the others had been there before. */
    giveWay(guid: string, keys: readonly string[]): void {
      const edit = pending.get(guid)
      if (!edit || !keys.length) return
      const begun: Partial<ActionRecord> = edit.seen[0]
      const mine = { ...edit.mine, ...Object.fromEntries(keys.map((key) => [key, begun[key]])) }
      pending.set(guid, { ...edit, mine })
      notify(CHANGED_SINCE)
    },

    meet(meeting: Meeting): void {
      const { guid } = meeting.theirs._meta
      const edit = pending.get(guid)
      if (edit) pending.set(guid, { ...edit, met: [...edit.met, meeting] })
    },

    /** The last edit of the block is over, also where it was given up. */
    end: (guid: string): void => void pending.delete(guid),

    /** Only an edit that was given up had kept these blocks. */
    tellGone: (gone: readonly ActionRecord[]): void => tellAll(gone.map(({ _meta }) => [_meta.guid, { kind: 'gone' }])),

    /** The cluster has these edits. */
    tellAccepted(copies: readonly ActionRecord[]): void {
      const told = copies.flatMap((copy) => {
        const { guid } = copy._meta
        const edit = pending.get(guid)
        pending.delete(guid)
        if (!edit) return []
        // A colleague's copy may only bring back what the operator had set before.
        const isTheirs = (value: FieldChange) => !hasSet(guid, value)
        const found = edit.met.length ? newsOfMeetings(edit, copy, isTheirs, toldEdits) : []
        const earlier = (replaced.get(guid) ?? []).filter(({ was }) => !found.some((news) => news.was === was))
        const again = earlier.filter(({ was = '' }) => edit.left.some((before) => standsOnlyIn(before, copy, was)))
        replaced.set(guid, [...earlier, ...found.filter(({ kind }) => kind === 'replaced')])
        return [...found, ...again].map((news) => [guid, news] as const)
      })
      tellAll(told)
    },
  }
}

export type AwaitedNews = ReturnType<typeof createAwaitedNews>

function newsOfMeetings(
  { mine, seen, met }: PendingEdit,
  accepted: ActionRecord,
  isTheirs: (value: FieldChange) => boolean,
  { isToldAfter, tellerOf }: Pick<ToldEdits, 'isToldAfter' | 'tellerOf'>,
): readonly News[] {
  const newest = met.at(-1)!.theirs
  // A removal that was undone keeps nobody from working on the block.
  const isRemovalUndone = met[0]!.own.is_removed && !mine.is_removed
  const joined = isRemovalUndone ? null : newsOfJoined(met[0]!.own, accepted, newest)
  if (joined) return [joined]
  const replacedIn = (theirs: Theirs, base: Base, isMeant = isTheirs) =>
    replacedValues(base, joinEdits(seen[0], mine, theirs), theirs, isMeant)
  /** Without what the operator has seen, or set, and what others had changed again by then. */
  const unseen = seen.map((copy) => replacedIn(newest, copy))
  const isUnseen = (value: unknown) => unseen.every((values) => values.some((one) => isSameValue(one, value)))
  /** Their value was reset since, which nobody signs. */
  const isReset = (meeting: Meeting, key: string) =>
    met
      .slice(met.indexOf(meeting) + 1)
      .some(({ who, theirs }) => !who && !isSameValue(theirs[key], meeting.theirs[key]))
  /** A slow write from here came after a newer one of theirs. Their value soon stands there again. */
  function givesWay(meeting: Meeting, key: string): boolean {
    const { base, theirs } = meeting
    const isNewer = !isSameValue(base[key], theirs[key]) && isToldAfter(theirs._meta.guid, key, theirs[key], mine[key])
    return isNewer && !isReset(meeting, key)
  }
  /** Who has set the value. Their copy may also hold what somebody else did, and is signed by its last author alone. */
  function authorOf({ who, theirs, isOwn }: Meeting, { key }: FieldChange): string | undefined {
    const field = fieldOf(key)
    return (isOwn ? undefined : tellerOf(theirs._meta.guid, field, settingsOf(theirs)[field])) ?? who
  }
  function replacedBy(meeting: Meeting, author: string | undefined): unknown[] {
    const isReplaced = (value: FieldChange) =>
      authorOf(meeting, value) === author && isTheirs(value) && !givesWay(meeting, value.key)
    return replacedIn(meeting.theirs, meeting.base, isReplaced).filter(isUnseen)
  }
  const authors = new Set(met.flatMap((one) => setValues(one.base, one.theirs).map((value) => authorOf(one, value))))
  return [...authors].flatMap((author) => {
    const isOwn = met.some((one) => one.isOwn && one.who === author)
    const values = met.flatMap((one) => replacedBy(one, author))
    return (isOwn ? newsOfOwnReplaced : newsOfReplaced)(author, values) ?? []
  })
}
