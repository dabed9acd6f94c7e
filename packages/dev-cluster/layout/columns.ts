// One flow in columns: every block stands right of what it takes something from, values close to the block that first
// uses them, and as many wires as possible run straight.

import { BETWEEN_COLUMNS, BETWEEN_ROWS, GRID, snappedUp } from './boxes'

export interface Size {
  width: number
  height: number
}

/** A wire from an out-pin to an in-pin, each by its distance from the top of its block. */
export interface Link<T> {
  from: T
  to: T
  fromY: number
  toY: number
  flow: boolean
}

interface Cell {
  column: number
  /** In steps of the grid. */
  row: number
  /** The rows that it takes in its column, the distance to the next one included. */
  rows: number
  weight: number
  ins: Edge[]
  outs: Edge[]
}

interface Edge {
  from: Cell
  to: Cell
  /** Where the wire leaves and where it arrives, from the rows of its cells. */
  exit: number
  entry: number
  weight: number
}

/** The weight of a flow. It runs straight before a value does. */
const FLOW = 16
const SWEEPS = 12
/** After so many sweeps the order in each column stays, and only the distances are still evened out. */
const SORTING = 8

export type Places<T> = Map<T, { top: number; left: number }>

export function inColumns<T extends Size>(members: readonly T[], links: readonly Link<T>[]): Places<T> {
  const cells = new Map<T, Cell>()
  for (const member of members) {
    const rows = snappedUp(member.height + BETWEEN_ROWS) / GRID
    cells.set(member, { column: 0, row: 0, rows, weight: 1, ins: [], outs: [] })
  }
  for (const { from, to, fromY, toY, flow } of links) {
    if (from === to) continue
    connect(cells.get(from)!, cells.get(to)!, [fromY / GRID, toY / GRID], flow ? FLOW : 1)
  }

  const order = inOrder([...cells.values()])
  intoColumns(order)
  const columns: Cell[][] = []
  for (const cell of [...order, ...waysOfLongFlows(order)]) (columns[cell.column] ??= []).push(cell)
  intoRows(columns)

  const lefts: number[] = [0]
  const widths: number[] = columns.map(() => 0)
  for (const [member, { column }] of cells) widths[column] = Math.max(widths[column]!, member.width)
  for (const [column, width] of widths.entries()) {
    lefts.push(lefts[column]! + snappedUp(width + BETWEEN_COLUMNS))
  }
  const top = Math.min(...[...cells.values()].map(({ row }) => row))
  const placeOf = ({ row, column }: Cell) => ({ top: (row - top) * GRID, left: lefts[column]! })
  return new Map([...cells].map(([member, cell]) => [member, placeOf(cell)]))
}

function connect(from: Cell, to: Cell, [exit, entry]: [number, number], weight: number): void {
  const edge = { from, to, exit, entry, weight }
  from.outs.push(edge)
  to.ins.push(edge)
  from.weight = Math.max(from.weight, weight)
  to.weight = Math.max(to.weight, weight)
}

/** The cells, sources before what they feed. Wires that close a circle are left out: it has to begin somewhere. */
function inOrder(cells: readonly Cell[]): Cell[] {
  const state = new Map<Cell, 'open' | 'done'>()
  const order: Cell[] = []
  const starts = cells.toSorted((a, b) => Number(a.ins.length > 0) - Number(b.ins.length > 0))
  for (const start of starts) {
    const path: { cell: Cell; next: number }[] = state.has(start) ? [] : [{ cell: start, next: 0 }]
    state.set(start, state.get(start) ?? 'open')
    while (path.length > 0) {
      const last = path.at(-1)!
      const edge = last.cell.outs[last.next++]
      if (!edge) {
        state.set(last.cell, 'done')
        order.push(last.cell)
        path.pop()
      } else if (state.get(edge.to) === 'open') {
        last.cell.outs.splice(--last.next, 1)
        edge.to.ins.splice(edge.to.ins.indexOf(edge), 1)
      } else if (!state.has(edge.to)) {
        state.set(edge.to, 'open')
        path.push({ cell: edge.to, next: 0 })
      }
    }
  }
  return order.toReversed()
}

function intoColumns(order: readonly Cell[]): void {
  for (const cell of order) cell.column = Math.max(-1, ...cell.ins.map(({ from }) => from.column)) + 1
  for (const cell of order.toReversed()) {
    if (cell.weight < FLOW && cell.outs.length > 0) {
      cell.column = Math.min(...cell.outs.map(({ to }) => to.column)) - 1
    }
  }
}

/** A flow that passes other columns gets a free way through them. */
function waysOfLongFlows(order: readonly Cell[]): Cell[] {
  const ways: Cell[] = []
  for (const { outs } of order) {
    for (const edge of outs.filter(({ from, to, weight }) => weight === FLOW && to.column - from.column > 1)) {
      let { from } = edge
      const { to } = edge
      from.outs.splice(from.outs.indexOf(edge), 1)
      to.ins.splice(to.ins.indexOf(edge), 1)
      let { exit } = edge
      for (let column = from.column + 1; column < to.column; column++) {
        const way: Cell = { column, row: 0, rows: BETWEEN_ROWS / GRID, weight: FLOW, ins: [], outs: [] }
        connect(from, way, [exit, 0], FLOW)
        ways.push(way)
        exit = 0
        from = way
      }
      connect(from, to, [exit, edge.entry], FLOW)
    }
  }
  return ways
}

/** Goes through the columns to and fro, each time moving blocks to the height of those that they are wired to. */
function intoRows(columns: Cell[][]): void {
  for (const column of columns)
    stack(
      column,
      column.map(() => 0),
    )
  for (let sweep = 0; sweep < SWEEPS; sweep++) {
    const forth = sweep % 2 === 1
    for (const column of forth ? columns : columns.toReversed()) {
      const wanted = new Map(column.map((cell) => [cell, wantedRow(cell, forth)]))
      if (sweep < SORTING) column.sort((a, b) => lane(a) - lane(b) || wanted.get(a)! - wanted.get(b)!)
      stack(
        column,
        column.map((cell) => wanted.get(cell)!),
      )
      // Column by column, so that each lines up with where the last one really is.
      if (sweep === SWEEPS - 1) for (const cell of column) cell.row = Math.round(cell.row)
    }
  }
}

/** Cells that run stand above those that only give a value, so that the way of the flow stays free. */
const lane = ({ weight }: Cell): number => (weight === FLOW ? 0 : 1)

function wantedRow({ row, ins, outs }: Cell, forth: boolean): number {
  const edges = forth ? ins : outs
  const heaviest = Math.max(...edges.map(({ weight }) => weight))
  const rows = edges
    .filter(({ weight }) => weight === heaviest)
    .map(({ from, to, exit, entry }) => (forth ? from.row + exit - entry : to.row + entry - exit))
  return rows.length > 0 ? rows.reduce((sum, one) => sum + one, 0) / rows.length : row
}

/**
 * Puts cells below each other, each as close as possible to the row that it wants. Those that would overlap form a pile
 * whose members share the distance by their weight.
 */
function stack(column: readonly Cell[], wanted: readonly number[]): void {
  const piles: { from: number; sum: number; weight: number }[] = []
  let above = 0
  const before = column.map(({ rows }) => (above += rows) - rows)
  for (const [i, { weight }] of column.entries()) {
    let pile = { from: i, sum: weight * (wanted[i]! - before[i]!), weight }
    for (let last = piles.at(-1); last && last.sum / last.weight >= pile.sum / pile.weight; last = piles.at(-1)) {
      pile = { from: last.from, sum: last.sum + pile.sum, weight: last.weight + pile.weight }
      piles.pop()
    }
    piles.push(pile)
  }
  for (const [i, { from, sum, weight }] of piles.entries()) {
    for (let at = from; at < (piles[i + 1]?.from ?? column.length); at++) column[at]!.row = before[at]! + sum / weight
  }
}
