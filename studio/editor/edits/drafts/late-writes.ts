import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { diffFields, diffWork, isSameValue, isSameWork, type FieldChange } from '../journal/fields'
import type { Changed } from '../journal/take-back'
import { storedBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { Base, GivenUp, Own, Shown, Theirs } from './glossary'
import type { KeptEdits } from './kept-edits'

type LateWritesOptions = Pick<Foundation, 'state'> & { kept: Pick<KeptEdits, 'keepLate'> }

/** So long after it was given up a write may still be carried out. */
export const LATE_MS = 600_000

/** What a given-up write would change in the newest copy of its block. */
export interface LateWrite extends Changed {
  /** When it was given up. */
  readonly since: number
}

/** The given-up writes of one block. */
interface Expected {
  /** What stands there again after a late write. */
  readonly newest: Shown
  readonly givenUp: readonly GivenUp[]
}

export const isSameBlock = (one: ActionRecord, other: ActionRecord): boolean =>
  isSameWork(storedBlock(one), storedBlock(other))

/**
 * Knows the writes that were given up, and so tells a late one from a colleague's change. This device keeps what they
 * would take away, for the page that comes after this one.
 */
export function createLateWrites({ state, kept }: LateWritesOptions) {
  const expected = new Map<string, Expected>()

  function set(guid: string, { newest, givenUp }: Expected): void {
    if (givenUp.length) expected.set(guid, { newest, givenUp })
    else expected.delete(guid)
    const possible = givenUp.filter(({ since }) => Date.now() < since + LATE_MS)
    const writes = possible.map(({ copy, since }) => ({ actionGuid: guid, changes: diffWork(newest, copy), since }))
    kept.keepLate(
      guid,
      writes.filter(({ changes }) => changes.length),
    )
  }
  const copiesOf = (guid: string): Own[] => (expected.get(guid)?.givenUp ?? []).map(({ copy }) => copy)
  const indexOf = (copy: ActionRecord) => copiesOf(copy._meta.guid).findIndex((sent) => isSameBlock(sent, copy))

  /** Whether the cluster has the block as a given-up write sent it. That write is expected no longer. */
  function cameAs(copy: ActionRecord): boolean {
    const index = indexOf(copy)
    if (index < 0) return false
    const { guid } = copy._meta
    const { newest, givenUp } = expected.get(guid)!
    set(guid, { newest, givenUp: givenUp.toSpliced(index, 1) })
    return true
  }

  return {
    isEmpty: (): boolean => !expected.size,
    /** The copies of the block that given-up writes sent. */
    copiesOf,
    /** Whether a given-up write sent this very copy. */
    hasSent: (copy: ActionRecord): boolean => indexOf(copy) >= 0,
    cameAs,

    /**
     * The given-up writes whose edit their copy holds, and so may have been made on. One of an undone edit has none, and
     * is known by the whole block.
     */
    under: (theirs: Theirs): GivenUp[] =>
      (expected.get(theirs._meta.guid)?.givenUp ?? []).filter(({ base, copy }) => {
        const edited = base && diffFields(base, copy)
        if (edited?.length === 0) return isSameBlock(copy, theirs)
        return !edited || edited.some(({ key, newValue }) => isSameValue(theirs[key], newValue))
      }),

    /** Whether one may still come that sets something else than this copy has. */
    mayReplace: (own: Own): boolean =>
      (expected.get(own._meta.guid)?.givenUp ?? []).some(({ base, copy }) => {
        const isOther = ({ key, newValue }: FieldChange) => !isSameValue((own as Partial<ActionRecord>)[key], newValue)
        return base ? diffFields(base, copy).some(isOther) : !isSameBlock(copy, own)
      }),

    giveUp(copy: Own, newest: Shown, since = Date.now(), base?: Base): void {
      const { guid } = copy._meta
      set(guid, { newest, givenUp: [...(expected.get(guid)?.givenUp ?? []), { copy, since, base }] })
    },

    /** A late write has come. The cluster may have altered its copy; then none of the block is expected any longer. */
    noteCome(copy: ActionRecord): void {
      const { guid } = copy._meta
      const writes = expected.get(guid)
      if (!cameAs(copy) && writes) set(guid, { ...writes, givenUp: [] })
    },

    /** Whoever changed a block on the canvas, that is its newest copy. */
    follow(changes: readonly BlockChange[]): void {
      if (!expected.size || state.timelineMode) return
      for (const { guid, after } of changes) {
        const writes = expected.get(guid)
        if (writes && after) set(guid, { ...writes, newest: after })
      }
    },
  }
}

export type LateWrites = ReturnType<typeof createLateWrites>
