import { folded } from '#libs/letters'
import { textOf } from '#libs/values'
import type { ActionRecord, ActionTypeDefinition } from '../../model/records'
import { spellOperators } from './search-query'

export interface FoundBlock {
  readonly block: ActionRecord
  readonly definition: ActionTypeDefinition | undefined
  /** Words for the places where the text was found. */
  readonly locations: readonly string[]
}

/** The searched fields, in the order in which they are named. */
const FIELDS: readonly (readonly [field: string, location: string, points: number])[] = [
  ['text', 'text', 100],
  ['event', 'url', 90],
  ['name', 'name', 60],
  ['component_name', 'component', 55],
  ['storages', 'storage', 55],
  ['redis_key', 'key', 55],
  ['value', 'value', 50],
  ['group', 'group', 45],
]

const read = (value: unknown): string => (Array.isArray(value) ? value.map(textOf).join(' ') : textOf(value))

/** The blocks of the canvas that contain the text, the best matches first. */
export function searchBlocks(
  blocks: Iterable<ActionRecord>,
  typeOf: (type: string) => ActionTypeDefinition | undefined,
  text: string,
): FoundBlock[] {
  const wanted = folded(text)
  const spelled = spellOperators(wanted)
  const holds = (value: unknown) => folded(read(value)).includes(wanted)
  const found: (FoundBlock & { readonly score: number })[] = []
  for (const block of blocks) {
    const definition = typeOf(block.type)
    const locations: string[] = []
    let score = 0
    const test = (isMatch: boolean, location: string, points: number) => {
      if (!isMatch) return
      locations.push(location)
      score += points
    }
    for (const [field, location, points] of FIELDS) test(holds(block[field]), location, points)
    // Signs are searched by their words, since types are named so: ">" finds "condition_higher".
    test(block.type.toLowerCase().includes(spelled), 'type', 30)
    test(holds(definition?.group), 'block group', 40)
    test(holds(definition?.name), 'block name', 40)
    for (const { name, state } of block.custom_pins ?? [])
      test(holds(name) || holds(state), `pin: ${read(name ?? state)}`, 20)
    for (const { in_id } of block.in_pins) test(holds(in_id), `inpin: ${in_id}`, 10)
    for (const { out_id } of block.out_pins) test(holds(out_id), `outpin: ${out_id}`, 10)
    if (score) found.push({ block, definition, locations, score })
  }
  return found.sort((a, b) => b.score - a.score)
}
