import type { Scenery } from '../../model/function-pins'
import type { ActionRecord } from '../../model/records'

/** Whether two values are the same. A missing list counts as an empty one. */
export const isSame = (one: unknown, other: unknown): boolean =>
  one === other || JSON.stringify(one ?? []) === JSON.stringify(other ?? [])

/** The blocks before and after an edit, while it is worked out what else follows from it. */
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
    /** Only real changes count, since every block that is written becomes somebody's unsaved work. */
    set(guid: string, fields: Partial<ActionRecord>): void {
      const block = records.get(guid)!
      if (Object.entries(fields).some(([key, value]) => !isSame(block[key], value))) put({ ...block, ...fields })
    },
    blocks: (): ActionRecord[] => [...changed].map((guid) => records.get(guid)!),
  }
}

export type Plan = ReturnType<typeof createPlan>
