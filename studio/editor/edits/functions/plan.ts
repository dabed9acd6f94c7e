import type { Scenery } from '../../model/function-pins'
import type { ActionRecord } from '../../model/records'

/** A list that is missing is an empty one. */
export const isSame = (one: unknown, other: unknown): boolean =>
  one === other || JSON.stringify(one ?? []) === JSON.stringify(other ?? [])

/** The blocks while it is worked out what follows from an edit: as they were, and as they will be. */
export function createPlan(before: Scenery, edited: readonly ActionRecord[]) {
  const records = new Map(before.records)
  const changed = new Set<string>()
  const put = (block: ActionRecord): void => {
    records.set(block._meta.guid, block)
    changed.add(block._meta.guid)
  }
  edited.forEach(put)
  return {
    before,
    now: { ...before, records } satisfies Scenery,
    put,
    /** Only what differs counts: a block that is written becomes somebody's change. */
    set(guid: string, fields: Partial<ActionRecord>): void {
      const block = records.get(guid)!
      if (Object.entries(fields).some(([key, value]) => !isSame(block[key], value))) put({ ...block, ...fields })
    },
    blocks: (): ActionRecord[] => [...changed].map((guid) => records.get(guid)!),
  }
}

export type Plan = ReturnType<typeof createPlan>
