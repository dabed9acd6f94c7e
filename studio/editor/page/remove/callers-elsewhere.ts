import { having } from '../../pickers/callers/find-blocks'
import type { ActionRecord, FunctionRef } from '../../model/records'

/** Fields in which a block names what it calls. */
const SLOTS = ['function', 'selected_functions', 'modal'] as const

/** The search for blocks of other blueprints that call something of this one. */
export const callersElsewhere = (blueprint: string): object => ({
  minimum_should_match: 1,
  should: SLOTS.map((slot) => having(`${slot}.blueprint_guid`, [blueprint])),
  must_not: [{ term: { 'blueprint_guid.keyword': { value: blueprint } } }],
})
export const CALLED_FIELDS = [...SLOTS, 'is_removed']

/** What such a block calls. In production it does so until its own blueprint is saved, whatever its draft says. */
export function calledOf(blueprint: string, block: ActionRecord): string {
  const refs = SLOTS.flatMap((slot) => block[slot] as FunctionRef | readonly (FunctionRef | null)[] | undefined)
  const called = refs.filter((ref) => ref?.blueprint_guid === blueprint)
  if (block.is_removed || !called.length) return 'Changed there, but not saved yet'
  return called.map((ref) => ref!.event || 'Unnamed function').join(', ')
}
