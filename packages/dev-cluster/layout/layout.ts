// Lays out a blueprint, or some of its blocks. "tidy" puts every flow in order where it stands; "arrange" also gives
// the flows new places and gathers the blocks that are wired to nothing in a frame of their own.
//
// From the innermost frame outwards, each is laid out as if it were alone and then is one block of what surrounds it.
// So frames stay together, and whatever moves goes to a place that is free at its level: nothing ever overlaps.

import { around, BETWEEN_COLUMNS, freePlace, snapped, snappedUp, touch, type Box } from './boxes'
import { inColumns, type Places } from './columns'
import { adopt, hangWires, isPinned, move, nodeOf, putBack, treeOf, type Item, type Node, type Wire } from './tree'

export type { Box, Item, Wire }
export type Mode = 'tidy' | 'arrange'

export interface LayoutOrder {
  items: readonly Item[]
  wires: readonly Wire[]
  mode: Mode
  /** The items to lay out; all when left out. */
  scope?: ReadonlySet<string>
  /** Items that stay where they are. The layout goes around them. */
  held?: ReadonlySet<string>
  /** Items that others use without a wire. */
  used?: ReadonlySet<string>
}

export interface Layout {
  /** Every item's new place by its guid, also of those that stayed. */
  boxes: Map<string, Box>
  /** The blocks that are wired to nothing, and that nothing uses otherwise. */
  unwired: string[]
  /** A new frame around those unwired blocks that stood in none. */
  newFrame: Box | null
}

/** The room between a frame and what stands in it; the title takes more. */
const INSET = { top: 128, side: 64 }
const NEW_FRAME: Item = { guid: 'new frame', kind: 'frame', top: 0, left: 0, width: 0, height: 0 }

export function layOut({ items, wires, mode, scope, held = new Set(), used = new Set() }: LayoutOrder): Layout {
  const list = items.map((item) => nodeOf(item, { asked: scope?.has(item.guid) ?? true, held: held.has(item.guid) }))
  const nodes = new Map(list.map((node) => [node.guid, node]))
  const canvas = treeOf(list)
  hangWires(nodes, wires)

  const needed = new Set([...used, ...wires.flatMap(({ from, to }) => [from, to])])
  const unwired = list.filter(({ guid, kind, asked }) => asked && kind === 'block' && !needed.has(guid))
  const loose = unwired.filter((node) => node.parent === canvas && !node.held)
  const newFrame = mode === 'arrange' && loose.length > 0 ? gather(loose, canvas) : null

  settle(canvas, mode)
  const boxOf = ({ top, left, width, height }: Box) => ({ top, left, width, height })
  return {
    boxes: new Map(list.map((node) => [node.guid, boxOf(node)])),
    unwired: unwired.map(({ guid }) => guid),
    newFrame: newFrame && boxOf(newFrame),
  }
}

function gather(nodes: readonly Node[], canvas: Node): Node {
  const frame = nodeOf({ ...NEW_FRAME, ...around(nodes) }, { asked: true })
  canvas.children = canvas.children.filter((node) => !nodes.includes(node))
  for (const node of nodes) adopt(frame, node)
  adopt(canvas, frame)
  return frame
}

function settle(frame: Node, mode: Mode): void {
  const { children } = frame
  for (const child of children) if (child.kind === 'frame') settle(child, mode)
  const pinned = new Set(children.filter(isPinned))
  undoCollisions(children, pinned)

  const asked = children.filter((node) => node.asked && node.kind !== 'note')
  const stays = (node: Node) => pinned.has(node) || !(node.asked || hasChanged(node))
  const taken: Node[] = children.filter(stays)
  const put = (members: readonly Node[]) => {
    const box = around(members)
    const place = freePlace(box, taken)
    for (const node of members) {
      move(node, { top: node.top + place.top - box.top, left: node.left + place.left - box.left })
    }
    taken.push(...members)
  }

  // Frames outside the layout whose content grew.
  for (const node of children) if (!node.asked && !stays(node)) put([node])
  const flows = flowsOf(asked, frame).map((members) => ({ members, places: placesIn(members, frame) }))
  const corners = mode === 'arrange' && asked.length > 0 ? inShelves(flows, snappedCorner(asked)) : null
  for (const [i, { members, places }] of flows.entries()) {
    const anchor = members.find((node) => pinned.has(node))
    const corner = anchor ? cornerFrom(anchor, places) : (corners?.[i] ?? snappedCorner(members))
    const free = members.filter((node) => !pinned.has(node))
    for (const node of free) {
      const { top, left } = places.get(node)!
      move(node, { top: corner.top + top, left: corner.left + left })
    }
    if (anchor) for (const node of free) put([node])
    else put(free)
  }
  for (const note of children) if (note.kind === 'note' && !stays(note)) follow(note, children, taken)
  if (frame.parent) fit(frame)
}

const hasChanged = ({ before, ...node }: Node): boolean =>
  (['top', 'left', 'width', 'height'] as const).some((key) => node[key] !== before[key])

/** A frame that cannot give way, and whose new size is in the way of others that cannot, stays as it was. */
function undoCollisions(children: readonly Node[], pinned: ReadonlySet<Node>): void {
  const still = children.filter((node) => pinned.has(node) || !node.asked)
  for (;;) {
    const grown = still.find(
      (node) => pinned.has(node) && hasChanged(node) && still.some((other) => other !== node && touch(node, other, 1)),
    )
    if (!grown) return
    putBack(grown)
  }
}

/** The groups of nodes that wires join, in reading order. */
function flowsOf(nodes: readonly Node[], { wires }: Node): Node[][] {
  const flows = new Map(nodes.map((node) => [node, [node]]))
  for (const { from, to } of wires) {
    const [a, b] = [flows.get(from), flows.get(to)]
    if (!a || !b || a === b) continue
    const [large, small] = a.length < b.length ? [b, a] : [a, b]
    large.push(...small)
    for (const node of small) flows.set(node, large)
  }
  const place = new Map(nodes.map((node, i) => [node, i]))
  const inOrder = (flow: Node[]) => flow.toSorted((a, b) => place.get(a)! - place.get(b)!)
  return [...new Set(flows.values())].map(inOrder).toSorted((a, b) => place.get(a[0]!)! - place.get(b[0]!)!)
}

function placesIn(members: readonly Node[], { wires }: Node): Places<Node> {
  const own = new Set(members)
  const links = wires
    .filter(({ from }) => own.has(from))
    .filter(({ to }) => own.has(to))
    .map(({ from, to, wire }) => ({ from, to, fromY: wire.fromY, toY: wire.toY, flow: wire.flow }))
  return inColumns(members, links)
}

const snappedCorner = (nodes: readonly Node[]) => {
  const { top, left } = around(nodes)
  return { top: snapped(top), left: snapped(left) }
}

function cornerFrom(anchor: Node, places: Places<Node>) {
  const place = places.get(anchor)!
  return { top: snapped(anchor.top - place.top), left: snapped(anchor.left - place.left) }
}

/** The places of flows side by side, row below row, in about the shape of a screen. */
function inShelves(flows: readonly { members: Node[]; places: Places<Node> }[], corner: { top: number; left: number }) {
  const sizes = flows.map(({ members, places }) =>
    around(members.map((node) => ({ width: node.width, height: node.height, ...places.get(node)! }))),
  )
  const area = sizes.reduce((sum, { width, height }) => sum + (width + BETWEEN_COLUMNS) * (height + BETWEEN_COLUMNS), 0)
  const across = Math.max(...sizes.map(({ width }) => width), Math.sqrt(area * 1.6))
  let [top, left, height] = [0, 0, 0]
  return sizes.map((size) => {
    if (left > 0 && left + size.width > across) [top, left, height] = [top + height, 0, 0]
    const place = { top: corner.top + top, left: corner.left + left }
    left += snappedUp(size.width + BETWEEN_COLUMNS)
    height = Math.max(height, snappedUp(size.height + BETWEEN_COLUMNS))
    return place
  })
}

/** A note goes with the block that it stands next to. */
function follow(note: Node, children: readonly Node[], taken: Node[]): void {
  const distance = ({ before }: Node) =>
    Math.max(before.left - note.left - note.width, note.left - before.left - before.width, 0) +
    Math.max(before.top - note.top - note.height, note.top - before.top - before.height, 0)
  const others = children.filter(({ kind }) => kind !== 'note')
  const [next] = others.toSorted((a, b) => distance(a) - distance(b))
  const [down, right] = next ? [next.top - next.before.top, next.left - next.before.left] : [0, 0]
  move(note, freePlace({ ...note, top: note.top + down, left: note.left + right }, taken))
  taken.push(note)
}

/** A frame of the layout fits its content; any other one only grows. */
function fit(frame: Node): void {
  const { children, asked, held } = frame
  if (children.length === 0 || !(children.some(hasChanged) || (asked && children.some((node) => node.asked)))) return
  const { top, left, width, height } = around(children)
  const inner = {
    top: top - INSET.top,
    left: left - INSET.side,
    width: snappedUp(width + 2 * INSET.side),
    height: snappedUp(height + INSET.top + INSET.side),
  }
  const box = asked ? inner : around([frame, inner])
  if (held) putBack(frame)
  else Object.assign(frame, box)
}
