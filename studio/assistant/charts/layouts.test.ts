/*
 * Small plots are laid out at fixed widths, and the resulting positions and SVG paths are checked
 * for bars, donuts, lines and flows. Helpers fill in the fields that a case does not care about.
 * Shapes are judged by their path commands: each M begins an outline, Z closes one and L draws a
 * straight line.
 */
import type { ChartPlots, LinePlot } from '#libs/assistant/chart-plots'
import { expect, test } from 'vitest'
import { layBars } from './bars'
import { layDonut } from './donut'
import { layFlows } from './flows'
import { layLines } from './lines'

const figures = { format: 'number', currency: null } as const
const unnamed = { xLabel: '', yLabel: '' }

function bars(categories: string[], values: (number | null)[][], layout: ChartPlots['bars']['layout'] = 'ranked') {
  const series = values.map((one) => ({ label: '', values: one }))
  return layBars({ ...figures, ...unnamed, layout, categories, series, other: false }, 400)
}

test('one name too long for its column puts all names above their bars', () => {
  // Sixteen letters still fit beside the bars and seventeen do not; the short name 'b' moves along
  // with the long one.
  const [short, long] = ['a'.repeat(16), 'a'.repeat(17)]
  expect([bars([short, 'b'], [[2, 1]]), bars([long, 'b'], [[2, 1]])]).toMatchObject([
    { areNamesAbove: false, zero: 120, rowHeight: 18 },
    { areNamesAbove: true, zero: 0, rowHeight: 32 },
  ])
})

test('a bar below zero runs to the left, with its figure before it', () => {
  const { rows, zero, end, x } = bars(['gain', 'loss'], [[10, -5]])
  // The values run from -5 to 10, so zero lies 5 / 15 of the way along.
  expect((zero - x(-5)) / (end - x(-5))).toBeCloseTo(1 / 3)
  expect(rows[1]!.figure).toMatchObject({ text: '-5', x: x(-5) - 6, anchor: 'end' })
  expect(x(-5) - 6).toBeGreaterThan(120)
})

test('a stack leaves out what is missing or below zero', () => {
  // Only 3 and 2 are drawn and add up to 5. The second bar has the third series' colour, so a
  // skipped series still uses up its own.
  const { rows, x } = bars(['a'], [[3], [null], [2], [-4]], 'stacked')
  const [first, second, ...more] = rows[0]!.bars
  expect([first!.path.startsWith(`M${x(0)} `), second!.color, more]).toEqual([true, '#199e70', []])
  expect(rows[0]!.figure).toMatchObject({ text: '5', x: x(5) + 6 })
})

test('a ring closes when one part is all, and keeps its gaps otherwise', () => {
  const lay = (values: number[], isPie: boolean) => {
    const parts = values.map((value) => ({ label: '', value, share: 0 }))
    return layDonut({ ...figures, parts, total: 1, other: false }, isPie, 400).arcs.map(({ path }) => path)
  }
  const arcs = (...values: number[]) => lay(values, false)
  const [whole, none] = arcs(5, 0)
  // A closed ring has two outlines, the outer circle and its hole; a part of zero gets an empty
  // path.
  expect([whole!.match(/M/g)!.length, none]).toEqual([2, ''])
  // What stands beside it is too small to be drawn.
  expect(arcs(1e7, 1)[0]!.match(/M/g)).toHaveLength(2)
  // At this width the inner radius is 60, so the gap is 1 / 60 on each side. One part in 2,001
  // turns about 0.003 radians, less than both gaps together, and is left out.
  expect(arcs(1000, 1, 1000).map(Boolean)).toEqual([true, false, true])
  // A line from the middle of a disc to its edge would part it in two.
  expect([[5], [5, 0], [1e7, 1], [3, 2]].map((values) => lay(values, true)[0]!.includes('L'))).toEqual([
    false,
    false,
    false,
    true,
  ])
})

test('a line breaks at a gap, and a single point stands in the middle', () => {
  const lay = (points: [number, number | null][]) => {
    const plot: LinePlot = { ...figures, ...unnamed, xType: 'number', interval: null, series: [{ label: '', points }] }
    const laid = layLines(plot, 400)
    return { ...laid, ...laid.lines[0]! }
  }
  // The missing value splits the line into two pieces, and each fills an area of its own.
  const gapped = lay([
    [1, 5],
    [2, null],
    [3, -5],
    [4, 1],
  ])
  expect([gapped.line.match(/M/g)!.length, gapped.area.match(/Z/g)!.length]).toEqual([2, 2])
  // With a single x there is no span to divide by.
  const { left, right, end } = lay([[7, 5]])
  expect(end!.x).toBe((left + right) / 2)
})

test('the bands of a flow fill their nodes, and the names leave them room', () => {
  const label = 'a'.repeat(40)
  const nodes = [
    { label, value: 30 },
    { label: 'b', value: 10 },
  ]
  const links = [
    { from: 0, to: 0, value: 20 },
    { from: 0, to: 1, value: 10 },
    { from: 1, to: 0, value: 10 },
  ]
  const laid = layFlows({ ...figures, left: nodes, right: nodes, links, leftLabel: '', rightLabel: '' }, 300)
  // Each side asks for the most, 170, but both may take only 0.66 of 300, which is 198: 99 each.
  expect([laid.leftEdge, 300 - laid.rightEdge]).toEqual([99, 99])
  const { top, size } = laid.sides.left[0]!
  // The first two bands leave the first left node with 20 and 10 of its 30, so the second must end
  // exactly at the node's bottom.
  const [, second] = laid.bands
  // The lower edge of a band ends at its left node.
  expect(Number(/([\d.]+)Z$/.exec(second!.path)![1])).toBeCloseTo(top + size)
})
