import { hasWords } from '#components/format/words'
import { textOf } from '#libs/values'
import type { PinDef } from '../../model/records'
import { opposite } from '../../model/wires'
import { namesOf, textsIn, type OfferedType, type Origin } from './offered-type'

/** How often each block type followed the pin that the wire comes from: type -> share. */
export type Knowledge = ReadonlyMap<string, number>

const BOOST = 2500

/** How well a type fits the typed text. */
export function calculateMatchScore(offered: OfferedType, search: string): number {
  const wanted = search.trim().toLowerCase()
  if (!wanted) return 0
  const { name, group, type } = lowered(offered)
  const combined = `${group} ${name}`
  const isCalled = textsIn(offered.aliases).some((alias) => alias.toLowerCase() === wanted)

  const phrase = [
    { score: 10_000, fits: name === wanted || isCalled },
    { score: 5000, fits: name.includes(wanted) },
    { score: 8000, fits: combined === wanted },
    { score: 3000, fits: combined.includes(wanted) },
  ].find(({ fits }) => fits)
  const start = name.startsWith(wanted) ? 2000 : combined.startsWith(wanted) ? 1000 : 0

  const words = wanted.split(/\s+/)
  const found = words.map((word) => [name.includes(word) && 100, group.includes(word) && 80, type.includes(word) && 50])
  const each = found.flat().reduce<number>((sum, score) => sum + Number(score), 0)
  const coverage = found.filter((places) => places.some(Boolean)).length / words.length
  return (phrase?.score ?? 0) + each + 500 * coverage + start + 100 / combined.split(/\s+/).length
}

export const knowledgeBoost = ({ type = '' }: OfferedType, knowledge: Knowledge | null): number =>
  (knowledge?.get(type) ?? 0) * BOOST

/** Sorts types by how well they fit the typed text, then by `weight`, then by name and group. */
export function sortResultsByMatchQuality(
  types: readonly OfferedType[],
  search: string,
  knowledge: Knowledge | null,
  weight: (type: OfferedType) => number = () => 0,
): OfferedType[] {
  return types
    .map((type) => ({
      ...lowered(type),
      offered: type,
      weight: weight(type),
      score: calculateMatchScore(type, search) + knowledgeBoost(type, knowledge),
    }))
    .sort(
      (a, b) =>
        b.score - a.score || b.weight - a.weight || a.name.localeCompare(b.name) || a.group.localeCompare(b.group),
    )
    .map(({ offered }) => offered)
}

/** The index of the fixed value that fits the typed text best; -1 if none does. */
export function valueTyped(rows: readonly OfferedType[], search: string): number {
  const wanted = search.trim().toLowerCase()
  const values = rows.map(({ _source }) => textOf(_source?.value).toLowerCase())
  const isNamed = (row: OfferedType) => hasWords(Object.values(namesOf(row)).join(' '), wanted)
  const found = [
    values.indexOf(wanted),
    values.findIndex((value) => value.startsWith(wanted)),
    values.findIndex((value) => value.includes(wanted)),
    rows.findIndex(isNamed),
  ]
  return found.find((at) => at >= 0) ?? -1
}

const isFlow = ({ type }: PinDef) => type === 'flow'

/**
 * Whether a type is rarely meant for this pin. A block that gives only its error as a value is unlikely where a value
 * is wanted, and one that starts another flow where a value is passed on.
 */
function isUnlikely({ in_pins = [], out_pins = [] }: OfferedType, { method, pin }: NonNullable<Origin>): boolean {
  if (method === 'out') return !isFlow(pin) && out_pins.some(isFlow) && !in_pins.some(isFlow)
  const given = out_pins.filter(({ type }) => type === pin.type)
  return given.length > 0 && given.every(({ id }) => id === 'error')
}

/** Puts types last that are unlikely, or that have no pin for the wire until fields are chosen in them. */
export function takenFirst(types: readonly OfferedType[], origin: Origin): readonly OfferedType[] {
  if (!origin) return types
  const side = opposite(origin.method)
  const pinsOf = (type: OfferedType) =>
    textsIn(type[`${side}_pin_types`] ?? type[`${side}_pins`]?.map((pin) => pin.type))
  const takes = (type: OfferedType) => pinsOf(type).includes(origin.pin.type) && !isUnlikely(type, origin)
  return [...types.filter(takes), ...types.filter((type) => !takes(type))]
}

function lowered(offered: OfferedType) {
  const { name, group, type } = namesOf(offered)
  return { name: name.toLowerCase(), group: group.toLowerCase(), type: type.toLowerCase() }
}
