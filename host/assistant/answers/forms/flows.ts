/*
 * Draws flows from the categories of a result to the series nested in them. A first pass over the
 * cells adds up both sides and fills the table; each side is then folded to at most eight nodes,
 * and a second pass adds up the links between the folded nodes. Both passes skip values that are
 * not positive, so nodes and links rest on the same flows.
 */
import { groupName } from '../facts'
import { axis, formatOf, textColumn, valueColumn } from '../reading'
import { each, mapped } from '../steps'
import type { Builder } from '../types'
import { refuse } from '../words'
import { nested } from './series'

/** On each side, Other included. */
const MAX_NODES = 8
/** Of the table: more than a chart has room for, so it still says that some are missing. */
const MAX_ROWS = 6000

type Totals = Map<string, number>
const add = (totals: Totals, label: string, value: number): void =>
  void totals.set(label, (totals.get(label) ?? 0) + value)

/** The largest nodes of a side, and where each label belongs. */
function foldNodes(totals: Totals, side: 'left' | 'right', notes: string[]) {
  const sorted = [...totals].toSorted(([, a], [, b]) => b - a)
  // Exactly eight nodes all stay. With more, seven stay and the eighth place goes to Other: ten
  // nodes become seven and an Other of three.
  const kept = sorted.length > MAX_NODES ? sorted.slice(0, MAX_NODES - 1) : sorted
  const rest = sorted.slice(kept.length)
  const nodes = kept.map(([label, value]) => ({ label, value }))
  if (rest.length) {
    notes.push(`Other on the ${side} adds up the ${rest.length} smaller ones.`)
    nodes.push({ label: 'Other', value: rest.reduce((sum, [, value]) => sum + value, 0) })
  }
  const places = new Map(kept.map(([label], i) => [label, i]))
  // A label that was folded away gets the index right after the kept ones, which is where Other
  // was pushed.
  return { nodes, placeOf: (label: string): number => places.get(label) ?? kept.length }
}

export const sankey: Builder = function* (args, sources) {
  if (sources.length > 1) refuse('A sankey shows one result: rows with a breakdown nested in each.')
  if (args.series === undefined)
    refuse(
      'A sankey needs `series`: the buckets nested in each row that say where it went, { "path": "<nested>.buckets" }.',
    )
  const x = axis(args.x ?? { field: 'key' }, 'x', 'sankey')
  const { categories, series, cells, value: field, label: rightLabel } = yield* nested(args.series, sources, x.field)
  if (field !== 'doc_count') refuse('A sankey shows counts: leave `series.value` at "doc_count".')

  const names = yield* mapped(categories, (name) => groupName(sources[0]!, x.field, name))
  const [lefts, rights]: [Totals, Totals] = [new Map(), new Map()]
  const bySeries = new Map<number, number>()
  const rows: [string, string, number][] = []
  yield* each(cells, (values, row) => {
    let sum = 0
    // Places are sorted as numbers, so the table lists a row's flows in the order of the series,
    // whatever order the map holds.
    for (const place of Uint32Array.from(values.keys()).sort()) {
      const value = values.get(place)
      if (!value || value < 0) continue
      sum += value
      bySeries.set(place, (bySeries.get(place) ?? 0) + value)
      // Only the table is capped. The sums above keep counting, so the nodes stay complete.
      if (rows.length < MAX_ROWS) rows.push([names[row]!, series[place]!.label, value])
    }
    // Totals go by name, so categories that share a name become one node. A row without a positive
    // value gets none.
    if (sum) add(lefts, names[row]!, sum)
  })
  for (const [place, value] of bySeries) add(rights, series[place]!.label, value)
  if (!rows.length) refuse('Nothing flows anywhere in that result, so there is no sankey to draw. Say so in words.')

  const notes: string[] = []
  const [left, right] = [foldNodes(lefts, 'left', notes), foldNodes(rights, 'right', notes)]
  const ends = series.map(({ label }) => right.placeOf(label))
  const links = new Map<number, number>()
  yield* each(cells, (values, row) => {
    // Packs both ends into one number, which works because each index is below 8: Other on the
    // left (7) to node 1 is 7 * 8 + 1 = 57, and 57 unpacks to 7 and 1. A row without flows may get
    // an index past the nodes, but then no link is made.
    const from = left.placeOf(names[row]!) * MAX_NODES
    values.forEach((value, place) => {
      const link = from + ends[place]!
      if (value && value > 0) links.set(link, (links.get(link) ?? 0) + value)
    })
  })
  const shown = formatOf(args)
  return {
    plot: {
      left: left.nodes,
      right: right.nodes,
      links: [...links]
        .toSorted(([a], [b]) => a - b)
        .map(([place, value]) => ({ from: Math.floor(place / MAX_NODES), to: place % MAX_NODES, value })),
      leftLabel: x.label,
      rightLabel,
      ...shown,
    },
    table: {
      columns: [textColumn(x.label || 'From'), textColumn(rightLabel || 'To'), valueColumn('Count', shown)],
      rows,
    },
    notes,
  }
}
