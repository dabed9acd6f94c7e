import { ClusterRest } from '#core/cluster/cluster-rest'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { isOwnAgentAuthor } from '#libs/agent-drafts'
import { watch } from 'vue'
import type { Foundation } from '../../ground/foundation'
import { isMoreThanSize, isSameValue, type FieldChange } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import type { Theirs } from './glossary'
import { setValues } from './join-edits'

type Names = readonly string[]

/** So many copies are remembered of each draft that others went on with. */
const HANDED_ON = 10
/** So many of the operator's edits are remembered of each draft. */
const OWN_EDITS = 100

const withName = (names: Names = [], name: string): Names => (names.includes(name) ? names : [...names, name])

interface OwnEdit {
  /** None where the block came to this page as their draft, or is new. */
  readonly before?: ActionRecord
  readonly after: ActionRecord
}

/**
 * Knows who has worked on each block since it was saved, whatever became of that work. A draft names only its last
 * author: this device remembers the others, and asks who is there for those it hasn't seen (`told-authors.ts`).
 */
export function createAuthors(
  { blocks, state, username }: Pick<Foundation, 'blocks' | 'state' | 'username'>,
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

  const withoutOwnAgents = (names: Names = []): Names => names.filter((name) => !isOwnAgentAuthor(name, username()))

  /** Who has worked on which drafts, except where the draft itself says it: one of a single author names them. */
  function unnamed(): Readonly<Record<string, Names>> {
    const isOfOne = (guid: string, names: Names) => names.join() === blocks.records.get(guid)?.modified_user
    return Object.fromEntries([...authors].filter((one) => !isOfOne(...one)))
  }

  function remember(): void {
    // This device's old copy knows nothing of drafts that are newer.
    if (state.servingFromCache || !state.blueprint) return
    const shared = unnamed()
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
        if (ownEdits.has(guid)) earlierEdits.set(guid, ownEdits.get(guid)!)
        ownEdits.delete(guid)
        continue
      }
      // Drafts of this device's old copy may have been saved since.
      const names = (!state.servingFromCache && authors.get(guid)) || recall(guid)
      const isNew = !names.includes(user) && (!before || state.servingFromCache || isMoreThanSize(before, after))
      const known = isNew ? [...names, user] : names
      authors.set(guid, known)
      // Where others have worked on it too, nobody knows who has set what.
      if (!before && known.join() === username()) noteEdit({ after })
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
      const values = edits.flatMap(({ before, after }) => setValues(before, after))
      return values.some((value) => value.key === key && isSameValue(value.newValue, newValue))
    },
    /** A pending edit takes in their copy. After a save or a reset only the operator has unsaved work in the block. */
    noteJoined({ _meta: { guid }, modified_user: author }: Theirs): void {
      authors.set(guid, author ? withName(authors.get(guid), author) : [username()])
      remember()
    },
    noteReset: ({ _meta }: ActionRecord, isOwn: boolean): void =>
      void savedOf.set(_meta.guid, isOwn ? username() : null),
    /** The operator's agents have ended their draft, and the operator's own is there again. */
    noteGivenBack({ _meta }: ActionRecord): void {
      authors.set(_meta.guid, withoutOwnAgents(authors.get(_meta.guid)))
      remember()
    },
    unnamed,
    /** Another window says who has worked on drafts. It can't know which of them the operator's agents gave back. */
    noteTold(told: Iterable<readonly [guid: string, names: Names]>): void {
      for (const [guid, names] of told) {
        const known = authors.get(guid)
        if (known) authors.set(guid, [...new Set([...withoutOwnAgents(names), ...known])])
      }
      remember()
    },
    rename(earlier: string, name: string): void {
      for (const [guid, names] of authors)
        authors.set(guid, [...new Set(names.map((one) => (one === earlier ? name : one)))])
      remember()
    },
    hasRemoved: (guid: string): boolean => removed.has(guid),
    hasOwnWork: (guid: string): boolean => authors.get(guid)?.includes(username()) ?? false,
    /** Who else has worked on these blocks, and on how many of them. */
    othersIn(guids: Iterable<string>): ReadonlyMap<string, number> {
      const counts = new Map<string, number>()
      for (const name of [...guids].flatMap((guid) => authors.get(guid) ?? []))
        if (name !== username()) counts.set(name, (counts.get(name) ?? 0) + 1)
      return counts
    },
    dispose(): void {
      stopWatching()
      stopFollowing()
    },
  }
}

export type Authors = ReturnType<typeof createAuthors>
