// Frames hold what stands in them, other frames included; outside all of them lies the canvas.

import type { Box } from './boxes'

export interface Item extends Box {
  guid: string
  kind: 'block' | 'frame' | 'note'
}

export interface Wire {
  from: string
  to: string
  fromY: number
  toY: number
  flow: boolean
}

export interface Node extends Item {
  /** Its place and size before the layout. */
  readonly before: Box
  /** Takes part in the layout; the others stay, unless a frame around them has to move. */
  asked: boolean
  /** May not move, whatever happens. */
  held: boolean
  parent: Node | null
  children: Node[]
  /** Wires between two of its children, or what stands in them. */
  wires: { from: Node; to: Node; wire: Wire }[]
}

const CANVAS: Item = { guid: '', kind: 'frame', top: 0, left: 0, width: Infinity, height: Infinity }

export const nodeOf = (item: Item, marks: Partial<Pick<Node, 'asked' | 'held'>> = {}): Node => {
  const { top, left, width, height } = item
  const before = { top, left, width, height }
  return { ...item, before, asked: false, held: false, ...marks, parent: null, children: [], wires: [] }
}

/** The canvas, with the nodes sorted into their frames. */
export function treeOf(nodes: readonly Node[]): Node {
  const canvas = nodeOf(CANVAS)
  const frames = nodes
    .filter(({ kind }) => kind === 'frame')
    .toSorted((a, b) => a.width * a.height - b.width * b.height)
  for (const node of nodes) {
    const rank = frames.indexOf(node)
    const parent = frames.find((frame, i) => i > rank && holds(frame, node)) ?? canvas
    adopt(parent, node)
  }
  return canvas
}

export function adopt(parent: Node, node: Node): void {
  node.parent = parent
  parent.children.push(node)
}

/** A frame holds whatever has its corner in it. */
const holds = (frame: Node, { top, left }: Node): boolean =>
  top >= frame.top && top <= frame.top + frame.height && left >= frame.left && left <= frame.left + frame.width

/** Gives each wire to the smallest frame around both its ends. */
export function hangWires(nodes: ReadonlyMap<string, Node>, wires: readonly Wire[]): void {
  for (const wire of wires) {
    const [from, to] = [nodes.get(wire.from), nodes.get(wire.to)]
    if (!from || !to) continue
    const ways = new Map(upwards(from).map((node) => [node.parent, node]))
    const end = upwards(to).find(({ parent }) => ways.has(parent))
    const start = end && ways.get(end.parent)
    if (end?.parent && start && start !== end) end.parent.wires.push({ from: start, to: end, wire })
  }
}

function upwards(node: Node): Node[] {
  const way: Node[] = []
  for (let at: Node | null = node; at?.parent; at = at.parent) way.push(at)
  return way
}

/** Moves a node with all that stands in it. */
export function move(node: Node, { top, left }: { top: number; left: number }): void {
  const [down, right] = [top - node.top, left - node.left]
  if (down === 0 && right === 0) return
  const shift = (one: Node): void => {
    one.top += down
    one.left += right
    one.children.forEach(shift)
  }
  shift(node)
}

export function putBack(node: Node): void {
  Object.assign(node, node.before)
  node.children.forEach(putBack)
}

export const isPinned = (node: Node): boolean => node.held || node.children.some(isPinned)
