// Where the nodes and bands of a flow stand, in pixels from the drawing's upper left corner.

import type { ChartNode, ChartPlots } from '#libs/assistant/chart-plots'
import { formatChartValue } from './formats'
import { figureWidth, fitText, OTHER_COLOR, seriesColor } from './scales'

/** The width of a node. */
export const NODE = 10
const NODE_GAP = 8
/** A node of this height has room for two lines. */
const TWO_LINES = 22
/** Both sides' names take no more than this share of the width. */
const NAMES = 0.66

const sumOf = (nodes: readonly ChartNode[]) => nodes.reduce((sum, { value }) => sum + value, 0)

export function layFlows(plot: ChartPlots['sankey'], width: number) {
  const { left, right, links, format, currency } = plot
  const valueText = (value: number) => formatChartValue(value, format, currency)

  const rooms = [left, right].map((nodes) => {
    const longest = Math.max(0, ...nodes.map(({ label, value }) => label.length + valueText(value).length + 1))
    return Math.max(48, Math.min(170, longest * 6.9 + 16))
  })
  const tooWide = Math.max(1, (rooms[0]! + rooms[1]!) / (width * NAMES))
  const [leftRoom, rightRoom] = rooms.map((room) => Math.round(room / tooWide)) as [number, number]

  const total = Math.max(sumOf(left), sumOf(right)) || 1
  const longer = Math.max(left.length, right.length)
  const height = Math.max(200, 30 * longer)

  function stackNodes(nodes: readonly ChartNode[], room: number) {
    const space = Math.max(10, height - NODE_GAP * (nodes.length - 1))
    let next = 0
    return nodes.map(({ label, value }, i) => {
      const top = next
      const size = Math.max(2, (value / total) * space)
      next += size + NODE_GAP
      const figure = valueText(value)
      const isOneLine = size < TWO_LINES
      // The figure is never cut: its name gives way.
      const beside = isOneLine ? figureWidth(figure) * 0.9 + 6 : 0
      const isOther = i === nodes.length - 1 && label === 'Other'
      return {
        top,
        size,
        middle: top + size / 2,
        value,
        name: label,
        label: fitText(label, room - 12 - beside),
        figure,
        isOneLine,
        color: nodes === right || isOther ? OTHER_COLOR : seriesColor(i),
      }
    })
  }
  const sides = { left: stackNodes(left, leftRoom), right: stackNodes(right, rightRoom) }

  const [from, to] = [leftRoom + NODE, width - rightRoom - NODE]
  const middle = (from + to) / 2
  const [taken, given] = [left.map(() => 0), right.map(() => 0)]
  /** Each node hands out its height from its top down. */
  function part(nodes: typeof sides.left, used: number[], i: number, value: number) {
    const { top, size, value: whole } = nodes[i]!
    const thickness = whole > 0 ? (value / whole) * size : 0
    used[i]! += thickness
    return { top: top + used[i]! - thickness, bottom: top + used[i]! }
  }
  const bands = links.map((link) => {
    const [a, b] = [part(sides.left, taken, link.from, link.value), part(sides.right, given, link.to, link.value)]
    const [upper, lower] = [
      `M${from} ${a.top}C${middle} ${a.top} ${middle} ${b.top} ${to} ${b.top}`,
      `V${b.bottom}C${middle} ${b.bottom} ${middle} ${a.bottom} ${from} ${a.bottom}Z`,
    ]
    return {
      ...link,
      path: upper + lower,
      color: sides.left[link.from]!.color,
      x: middle,
      y: (a.top + a.bottom + b.top + b.bottom) / 4,
    }
  })

  return { sides, bands, total, height, leftEdge: leftRoom, rightEdge: width - rightRoom }
}
