import { BETWEEN_COLUMNS, BETWEEN_ROWS, snappedUp } from '../../layout/boxes'
import type { Size } from '../../layout/columns'

// Places blocks in columns by their distance from the starter: what runs in a lane above, what only gives a value
// below, so that the way of the flow stays free.

export interface Node extends Size {
  /** Takes part in the flow; the others stand close to the block that first uses them. */
  runs: boolean
  sources: readonly Node[]
}

export interface Placed<T> extends Size {
  places: Map<T, [top: number, left: number]>
}

/** Places nodes in columns. In `nodes` each stands behind the ones that it takes something from. */
export function inColumns(nodes: readonly Node[]): Placed<Node> {
  const column = new Map<Node, number>()
  for (const node of nodes) column.set(node, Math.max(-1, ...node.sources.map((one) => column.get(one) ?? -1)) + 1)
  for (const node of nodes.toReversed()) {
    const users = nodes.filter((other) => other.sources.includes(node)).map((other) => column.get(other)!)
    if (!node.runs && users.length > 0) column.set(node, Math.max(0, Math.min(...users) - 1))
  }

  const places: Placed<Node>['places'] = new Map()
  const columns = [...new Set(column.values())]
    .toSorted((a, b) => a - b)
    .map((index) => nodes.filter((node) => column.get(node) === index))
  const rowOf = (node: Node) => snappedUp(node.height + BETWEEN_ROWS)
  const lanes = columns.map((members) => members.reduce((sum, node) => sum + (node.runs ? rowOf(node) : 0), 0))
  const lane = Math.max(...lanes)
  const width = columns.reduce((left, members) => {
    for (const runs of [true, false]) {
      let top = runs ? 0 : lane
      for (const node of members.filter((one) => one.runs === runs)) {
        places.set(node, [top, left])
        top += rowOf(node)
      }
    }
    return left + snappedUp(Math.max(...members.map((node) => node.width)) + BETWEEN_COLUMNS)
  }, 0)
  const height = Math.max(...[...places].map(([node, [top]]) => top + node.height))
  return { places, width: width - BETWEEN_COLUMNS, height }
}

/** Places parts side by side, so many in a row, with the rows below each other. */
export function inRows<T>(parts: readonly Placed<T>[], across: number): Placed<T> {
  const places: Placed<T>['places'] = new Map()
  let [top, width] = [0, 0]
  for (let first = 0; first < parts.length; first += across) {
    const row = parts.slice(first, first + across)
    let left = 0
    for (const part of row) {
      for (const [member, place] of part.places) places.set(member, [top + place[0], left + place[1]])
      left += snappedUp(part.width + BETWEEN_COLUMNS)
    }
    width = Math.max(width, left - BETWEEN_COLUMNS)
    top += snappedUp(Math.max(...row.map((part) => part.height)) + BETWEEN_COLUMNS)
  }
  return { places, width, height: top - BETWEEN_COLUMNS }
}
