import type { ActionRecord } from './records'

/** The blocks with which the flow of a block begins: those upstream to which no flow leads. */
export function startFlowActions(block: ActionRecord, records: ReadonlyMap<string, ActionRecord>): ActionRecord[] {
  const seen = new Set<string>()
  const startsOf = (reached: ActionRecord | undefined): ActionRecord[] => {
    if (!reached || seen.has(reached._meta.guid)) return []
    seen.add(reached._meta.guid)
    const before = reached.in_pins.filter(({ type, action_guid }) => type === 'flow' && action_guid)
    return before.length ? before.flatMap(({ action_guid }) => startsOf(records.get(action_guid!))) : [reached]
  }
  return startsOf(block)
}
