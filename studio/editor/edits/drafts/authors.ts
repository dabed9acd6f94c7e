import { ClusterRest } from '#core/cluster/cluster-rest'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { watch } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isSameValue, isSameWork, type FieldChange } from '../journal/fields'
import type { Journal } from '../journal/journal'
import type { ActionRecord } from '../../model/records'
import type { Theirs } from './glossary'
import { setValues } from './join-edits'
import { isStanding, type SomeEdit } from './standing-edits'

type Names = readonly string[]

/** So many copies are remembered of each draft that others went on with. */
const HANDED_ON = 10
/** So many of the operator's edits are remembered of each draft. */
const OWN_EDITS = 100
/** So many edits of others are told apart in each draft. After that all of it may be anybody's. */
const THEIR_EDITS = 100

const withName = (names: Names = [], name: string): Names => (names.includes(name) ? names : [...names, name])

interface OwnEdit extends SomeEdit {
  /** Others have worked in it too, and nobody knows who has set what. */
  readonly isShared?: boolean
}

interface TheirEdit extends SomeEdit {
  readonly by: string
}

export type AuthorsOptions = Pick<Foundation, 'blocks' | 'state' | 'username'> & { journal: Pick<Journal, 'savePoint'> }

/** Knows who has unsaved work in each block. A draft names only its last author: this device remembers the others. */
export function createAuthors(
  { blocks, journal, state, username }: AuthorsOptions,
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  const authors = new Map<string, Names>()
  /** Whose draft was saved last, by block: the saved block itself doesn't say. Null after somebody else's reset. */
  const savedOf = new Map<string, string | null | undefined>()
  /** The copies of each draft at which somebody else went on with it. */
  const handedOn = new Map<string, readonly ActionRecord[]>()
  /**
   * The operator's edits of each draft. Their name on it doesn't say that they have set its values: a block is written
   * whole, with what others did to it.
   */
  const ownEdits = new Map<string, readonly OwnEdit[]>()
  /** Those of the draft before, which was saved or reset. */
  const earlierEdits = new Map<string, readonly OwnEdit[]>()
  /** What others did in each draft. */
  const theirEdits = new Map<string, readonly TheirEdit[]>()
  /** Blocks that the operator has removed, and that left the canvas when this was saved. */
  const removed = new Set<string>()
  const host = ClusterRest.customHost
  const keyOf = (blueprint: string) => scopedStorageKey(host, `bp_authors_${blueprint}`)
  let remembered: Readonly<Record<string, Names>> | undefined

  function recallAll(): Readonly<Record<string, Names>> {
    try {
      remembered ??= JSON.parse(storage.getItem(keyOf(state.blueprint!._meta.guid)) ?? '{}') as Record<string, Names>
    } catch {
      remembered = {}
    }
    return remembered
  }

  function recall(guid: string): Names {
    const names: unknown = recallAll()[guid]
    return Array.isArray(names) ? names.map(String) : []
  }

  function remember(): void {
    // This device's old copy knows nothing of drafts that are newer.
    if (state.servingFromCache || !state.blueprint) return
    const shared = Object.fromEntries([...authors].filter(([, names]) => names.length > 1))
    if (JSON.stringify(shared) === JSON.stringify(recallAll())) return
    remembered = shared
    try {
      storage.setItem(keyOf(state.blueprint!._meta.guid), JSON.stringify(shared))
    } catch {
      // Without room on this device the authors are known until the page ends.
    }
  }

  function noteEdit(edit: OwnEdit): void {
    const { guid } = edit.after._meta
    ownEdits.set(guid, [...(ownEdits.get(guid) ?? []), edit].slice(-OWN_EDITS))
  }

  const othersOf = (guid: string): Names => (authors.get(guid) ?? []).filter((name) => name !== username())

  function noteTheirs(edit: TheirEdit): void {
    const { guid } = edit.after._meta
    const known = theirEdits.get(guid) ?? []
    const edits: readonly TheirEdit[] =
      known.length < THEIR_EDITS ? known : othersOf(guid).map((by) => ({ by, after: edit.after }))
    const last = edits.at(-1)
    // What they do one after the other begins where the first did: of a value that they take back nothing is left.
    const isNext = last?.by === edit.by && last.after === edit.before
    theirEdits.set(guid, [...edits, isNext ? { ...edit, before: last.before } : edit])
  }

  /** Others have worked in the draft, and nobody knows who has set what. */
  const noteShared = (after: ActionRecord): void =>
    othersOf(after._meta.guid).forEach((by) => noteTheirs({ by, after }))

  /** Whether something that they set would be saved with the block. */
  function hasWorkOf(name: string, guid: string): boolean {
    const block = blocks.records.get(guid)
    const edits = theirEdits.get(guid) ?? []
    const saved = journal.savePoint.savedCopy(guid) ?? edits[0]?.before
    const theirs = edits.filter(({ by }) => by === name)
    return !block || !theirs.length || theirs.some((edit) => isStanding(edit, block, saved))
  }

  const stopWatching = watch(() => state.servingFromCache, remember)
  const stopFollowing = blocks.onChange((changes) => {
    // The timeline shows the blocks of another day.
    if (state.timelineMode || !state.blueprint) return
    for (const { guid, before, after } of changes) {
      if (after) removed.delete(guid)
      else if (before?.is_removed && before.modified_user === username()) removed.add(guid)
      const user = after?.modified_user
      if (before?.modified_user && before.modified_user !== user)
        handedOn.set(guid, [...(handedOn.get(guid) ?? []), before].slice(-HANDED_ON))
      if (!user) {
        savedOf.set(guid, before?.modified_user)
        authors.delete(guid)
        theirEdits.delete(guid)
        if (ownEdits.has(guid)) earlierEdits.set(guid, ownEdits.get(guid)!)
        ownEdits.delete(guid)
        continue
      }
      // Drafts of this device's old copy may have been saved since.
      const names = (!state.servingFromCache && authors.get(guid)) || recall(guid)
      const known = withName(names, user)
      authors.set(guid, known)
      if (!before && known.includes(username())) noteEdit({ after, isShared: known.length > 1 })
      if (!before || state.servingFromCache) noteShared(after)
      else if (user !== username()) noteTheirs({ by: user, before, after })
    }
    remember()
  })

  return {
    /** Who wrote the block as it is, saved or not. Null where somebody else's reset brought that back. */
    authorOf: ({ _meta, modified_user }: ActionRecord): string | null | undefined =>
      modified_user ?? savedOf.get(_meta.guid),
    /**
     * Who gave the block what `find` finds in it: the author of the first copy in which that was the same. Others may have
     * changed the rest since.
     */
    giverOf(block: ActionRecord, find: (copy: ActionRecord) => unknown): string | undefined {
      const first = handedOn.get(block._meta.guid)?.find((copy) => isSameValue(find(copy), find(block)))
      return (first ?? block).modified_user ?? savedOf.get(block._meta.guid) ?? undefined
    },
    /** The operator has edited a block. */
    noteEdit,
    /** Whether the operator has set this value of the block, and not only written it along. */
    hasSet(guid: string, { key, newValue }: FieldChange): boolean {
      const edits = [...(earlierEdits.get(guid) ?? []), ...(ownEdits.get(guid) ?? [])]
      const values = edits.flatMap(({ before, after, isShared }) => (isShared ? [] : setValues(before, after)))
      return values.some((value) => value.key === key && isSameValue(value.newValue, newValue))
    },
    /** A pending edit takes in their copy. After a save or a reset only the operator has unsaved work in the block. */
    noteJoined(theirs: Theirs): void {
      const { _meta, modified_user: author } = theirs
      authors.set(_meta.guid, author ? withName(authors.get(_meta.guid), author) : [username()])
      if (!author) theirEdits.delete(_meta.guid)
      else if (author !== username()) noteTheirs({ by: author, before: blocks.records.get(_meta.guid), after: theirs })
      remember()
    },
    /** The blocks were read again: whoever has worked in a draft may have done more to it unheard. */
    noteRead(copies: readonly ActionRecord[]): void {
      for (const copy of copies) {
        const shown = blocks.records.get(copy._meta.guid)
        if (shown && copy.modified_user && !isSameWork(shown, copy)) noteShared(copy)
      }
    },
    noteReset: ({ _meta }: ActionRecord, isOwn: boolean): void =>
      void savedOf.set(_meta.guid, isOwn ? username() : null),
    /** The operator's agents have ended their draft, and the operator's own is there again. */
    noteGivenBack({ _meta }: ActionRecord): void {
      const names = authors.get(_meta.guid) ?? []
      authors.set(
        _meta.guid,
        names.filter((name) => !isOwnAgentAuthor(name, username())),
      )
      remember()
    },
    rename(earlier: string, name: string): void {
      for (const [guid, names] of authors)
        authors.set(guid, [...new Set(names.map((one) => (one === earlier ? name : one)))])
      remember()
    },
    hasRemoved: (guid: string): boolean => removed.has(guid),
    hasOwnWork(guid: string): boolean {
      if (!authors.get(guid)?.includes(username())) return false
      const block = blocks.records.get(guid)
      const edits = (ownEdits.get(guid) ?? []).filter(({ before, after }) => !before || !isSameWork(before, after))
      // Where none is known, the draft was put back after a crash, or is put right.
      return !block || !edits.length || edits.some((edit) => isStanding(edit, block, journal.savePoint.savedCopy(guid)))
    },
    /**
     * Who else has work in these blocks, and in how many of them. Where it can't be known they are named, as in a block
     * with a pending edit: the cluster still has what that replaces.
     */
    othersIn(guids: Iterable<string>, isPending: (guid: string) => boolean = () => false): ReadonlyMap<string, number> {
      const counts = new Map<string, number>()
      for (const name of [...guids].flatMap((guid) =>
        othersOf(guid).filter((one) => isPending(guid) || hasWorkOf(one, guid)),
      ))
        counts.set(name, (counts.get(name) ?? 0) + 1)
      return counts
    },
    dispose(): void {
      stopWatching()
      stopFollowing()
    },
  }
}

export type Authors = ReturnType<typeof createAuthors>
