import type { Foundation } from '../../ground/foundation'
import { diffFields, isSameValue, isSameWork, type FieldChange } from '../journal/fields'
import type { ActionRecord } from '../../model/records'
import type { Contributors } from './contributors'
import { setValues, valuesOf } from './join-edits'

/** So many copies are remembered of each draft that others went on with. */
const HANDED_ON = 10
/** So many of the operator's edits are remembered of each draft. */
const OWN_EDITS = 100

interface OwnEdit {
  /** None where the block came to this page as their draft, or is new. */
  readonly before?: ActionRecord
  readonly after: ActionRecord
}

type AuthorsOptions = Pick<Foundation, 'blocks' | 'state' | 'username'> & {
  contributors: Pick<Contributors, 'namesOf'>
}

/** Knows whose a block and its values are. A draft names only its last author, a saved block none. */
export function createAuthors({ blocks, state, username, contributors }: AuthorsOptions) {
  /** Whose draft was saved last, by block. Null after somebody else's reset. */
  const savedOf = new Map<string, string | null | undefined>()
  /** The copies of each draft at which somebody else went on with it. */
  const handedOn = new Map<string, readonly ActionRecord[]>()
  /** Copies that bear the operator's name although they have undone all of theirs. They hand nothing on. */
  const undone = new WeakSet<ActionRecord>()
  /**
   * The operator's edits of each draft. Their name on it doesn't say that they have set its values: a block is written
   * whole, with what others did to it.
   */
  const ownEdits = new Map<string, readonly OwnEdit[]>()
  /** What they had set in drafts that were saved or reset: of each field as in the last draft in which they set it. */
  const earlierValues = new Map<string, readonly FieldChange[]>()
  /** Removed blocks as they stood before: a removal takes the wires off, too. */
  const standing = new Map<string, ActionRecord>()
  /** Blocks that the operator has removed, and that left the canvas when this was saved. */
  const removed = new Set<string>()
  /** All that the operator has removed, also those that stand again. */
  const everRemoved = new Set<string>()

  function noteEdit(edit: OwnEdit): void {
    const { guid } = edit.after._meta
    ownEdits.set(guid, [...(ownEdits.get(guid) ?? []), edit].slice(-OWN_EDITS))
  }
  const valuesSetIn = (guid: string): FieldChange[] =>
    (ownEdits.get(guid) ?? []).flatMap(({ before, after }) => setValues(before, after))

  function endDraft(guid: string, saved: ActionRecord | undefined): void {
    const values = valuesSetIn(guid)
    const stands = saved ? valuesOf(saved) : {}
    // A value also stays that was set again, where that was undone.
    const isLeft = ({ key, newValue }: FieldChange) =>
      !values.some((value) => value.key === key) || isSameValue(stands[key], newValue)
    if (values.length) earlierValues.set(guid, [...(earlierValues.get(guid) ?? []).filter(isLeft), ...values])
    ownEdits.delete(guid)
  }

  const dispose = blocks.onChange((changes) => {
    // The timeline shows the blocks of another day.
    if (state.timelineMode || !state.blueprint) return
    for (const { guid, before, after } of changes) {
      if (!after?.is_removed) standing.delete(guid)
      else if (before && !before.is_removed) standing.set(guid, before)
      if (after?.is_removed && after.modified_user === username()) everRemoved.add(guid)
      if (after) removed.delete(guid)
      else if (before?.is_removed && before.modified_user === username()) removed.add(guid)
      const user = after?.modified_user
      if (before?.modified_user && before.modified_user !== user && !undone.has(before))
        handedOn.set(guid, [...(handedOn.get(guid) ?? []), before].slice(-HANDED_ON))
      if (!user) {
        savedOf.set(guid, before?.modified_user)
        endDraft(guid, after)
      } else if (!before && contributors.namesOf(guid).join() === username()) {
        // Where others have worked on it too, nobody knows who has set what.
        noteEdit({ after })
      }
    }
  })

  function hasSet(guid: string, { key, newValue }: FieldChange): boolean {
    const values = [...(earlierValues.get(guid) ?? []), ...valuesSetIn(guid)]
    return values.some((value) => value.key === key && isSameValue(value.newValue, newValue))
  }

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
    /** All that they did in these is undone. */
    noteUndone: (copies: readonly ActionRecord[]): void => copies.forEach((copy) => undone.add(copy)),
    /** Whether the operator has set this value of the block, and not only written it along. */
    hasSet,
    /** What the operator has set of that in which the block differs from the `saved` one, or of all. */
    setSince: (saved: ActionRecord | undefined, block: ActionRecord): FieldChange[] =>
      setValues(saved, block).filter((value) => hasSet(block._meta.guid, value)),
    /** Whether all in which a draft differs from the `saved` block was done by the operator, whoever has signed it. */
    hasDoneAll(saved: ActionRecord, draft: ActionRecord): boolean {
      const own = (ownEdits.get(draft._meta.guid) ?? []).flatMap(({ before, after }) => diffFields(before ?? {}, after))
      const isOwn = ({ key, newValue }: FieldChange) =>
        own.some((change) => change.key === key && isSameValue(change.newValue, newValue))
      const changes = diffFields(saved, draft)
      return changes.length > 0 && changes.every(isOwn)
    },
    /** Whether the operator has changed the draft's wires, and nothing else of it. */
    hasOnlyWired(guid: string): boolean {
      const edits = ownEdits.get(guid) ?? []
      const isWiring = ({ before, after }: OwnEdit) =>
        before && isSameWork({ ...before, in_pins: after.in_pins, out_pins: after.out_pins }, after)
      return edits.length > 0 && edits.every(isWiring)
    },
    /** Whether all that the operator did in the draft was to remove the block, and that has given way: it stands again. */
    hasOnlyRemoved(guid: string): boolean {
      const edits = ownEdits.get(guid) ?? []
      return edits.length > 0 && edits.every(({ after }) => after.is_removed) && !blocks.records.get(guid)?.is_removed
    },
    /** Whether the operator has removed the block, also if it stands again. */
    hadRemoved: (guid: string): boolean => everRemoved.has(guid),
    noteReset: ({ _meta }: ActionRecord, isOwn: boolean): void =>
      void savedOf.set(_meta.guid, isOwn ? username() : null),
    beforeRemoval: (guid: string): ActionRecord | undefined => standing.get(guid),
    hasRemoved: (guid: string): boolean => removed.has(guid),
    dispose,
  }
}

export type Authors = ReturnType<typeof createAuthors>
