import type { BlockChange } from '../../ground/blocks'
import type { Foundation } from '../../ground/foundation'
import { diffWork, isSameWork } from '../journal/fields'
import type { Changed } from '../journal/take-back'
import { storedBlock } from '../../model/read-block'
import type { ActionRecord } from '../../model/records'
import type { KeptEdits } from './kept-edits'

type LateWritesOptions = Pick<Foundation, 'state'> & { kept: Pick<KeptEdits, 'keepLate'> }

/** So long after it was given up a write may still be carried out. */
export const LATE_MS = 600_000

/** What a write does to the newest state of a block, should the cluster carry it out after all. */
export interface LateWrite extends Changed {
  /** It was given up then. */
  readonly since: number
}

interface GivenUp {
  readonly newest: ActionRecord
  /** Copies as they were sent. */
  readonly writes: readonly { readonly copy: ActionRecord; readonly since: number }[]
}

export const isSameBlock = (one: ActionRecord, other: ActionRecord): boolean =>
  isSameWork(storedBlock(one), storedBlock(other))

/**
 * Writes that got no answer and were given up: the cluster may still carry out each of them, later than newer ones.
 * This device keeps what they would take away, for the page that comes after this one.
 */
export function createLateWrites({ state, kept }: LateWritesOptions) {
  const givenUp = new Map<string, GivenUp>()

  function set(guid: string, { newest, writes }: GivenUp): void {
    if (writes.length) givenUp.set(guid, { newest, writes })
    else givenUp.delete(guid)
    const open = writes.filter(({ since }) => Date.now() < since + LATE_MS)
    const late = open.map(({ copy, since }) => ({ actionGuid: guid, changes: diffWork(newest, copy), since }))
    kept.keepLate(
      guid,
      late.filter(({ changes }) => changes.length),
    )
  }
  const copiesOf = (guid: string): ActionRecord[] => (givenUp.get(guid)?.writes ?? []).map(({ copy }) => copy)

  return {
    isEmpty: (): boolean => !givenUp.size,
    copiesOf,

    note(copy: ActionRecord, newest: ActionRecord, since = Date.now()): void {
      const { guid } = copy._meta
      set(guid, { newest, writes: [...(givenUp.get(guid)?.writes ?? []), { copy, since }] })
    },

    /** Whether the cluster has the block as such a write sent it. Each of them can come once. */
    cameAs(copy: ActionRecord): boolean {
      const { guid } = copy._meta
      const late = copiesOf(guid).findIndex((sent) => isSameBlock(sent, copy))
      if (late < 0) return false
      const { newest, writes } = givenUp.get(guid)!
      set(guid, { newest, writes: writes.toSpliced(late, 1) })
      return true
    },

    /** Answers whether there was one. */
    forget(guid: string): boolean {
      const known = givenUp.get(guid)
      if (known) set(guid, { ...known, writes: [] })
      return known !== undefined
    },

    /** Whoever changed a block, that is its newest state. */
    follow(changes: readonly BlockChange[]): void {
      if (!givenUp.size || state.timelineMode) return
      for (const { guid, after } of changes) {
        const known = givenUp.get(guid)
        if (known && after) set(guid, { ...known, newest: after })
      }
    },
  }
}

export type LateWrites = ReturnType<typeof createLateWrites>
