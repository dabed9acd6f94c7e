import type { Box } from '../scene'
import type { Position } from '../../model/records'
import type { Point } from '../../model/wire-path'

/** From a new block's corner to the point where it was asked for: its first pin comes level with the pointer. */
export const HEAD = { x: 20, y: 90 }
/** The room that most new blocks need. */
export const USUAL = { width: 260, height: 160 }
const GAP = 32

/** Blocks and their places: those of the scene, and perhaps others. */
export interface Ground {
  blocksIn(room: Box): readonly (Point & { readonly shape: { height: number }; readonly record: { type: string } })[]
}

/** The corner of a block that was asked for at a point, on the grid. */
export function cornerFor({ x, y }: Point, grid: number): Position {
  const snap = (value: number) => Math.round(value / grid) * grid
  return [snap(y - HEAD.y), snap(x - HEAD.x)]
}

/** The box that a block at this corner needs. */
export const roomAt = ([top, left]: Position): Box => ({
  left,
  top,
  right: left + USUAL.width,
  bottom: top + USUAL.height,
})

function coveredAt({ blocksIn }: Ground, corner: Position) {
  return blocksIn(roomAt(corner)).filter(({ record }) => record.type !== 'group')
}

/** Where to ask for a block so that it covers no other: at the point, or else as little below it as possible. */
export function freePlace(ground: Ground, at: Point, grid: number): Point {
  let [top, left] = cornerFor(at, grid)
  for (;;) {
    const covered = coveredAt(ground, [top, left])
    if (!covered.length) return { x: left + HEAD.x, y: top + HEAD.y }
    const bottom = Math.max(...covered.map(({ y, shape }) => y + shape.height))
    top = Math.ceil((bottom + GAP) / grid) * grid
  }
}

/** Where to ask for a block whose wire leads to the right: at the point, or left of what it would cover. */
export function placeBefore(ground: Ground, at: Point, grid: number): Point {
  const [top, left] = cornerFor(at, grid)
  const next = coveredAt(ground, [top, left]).flatMap(({ x }) => (x > left ? x : []))
  return next.length ? freePlace(ground, { ...at, x: Math.min(...next) - GAP - USUAL.width + HEAD.x }, grid) : at
}

/** The free corner nearest to a wanted one, on the grid. */
export const freeCorner = (ground: Ground, [top, left]: Position, grid: number): Position =>
  cornerFor(freePlace(ground, { x: left + HEAD.x, y: top + HEAD.y }, grid), grid)
