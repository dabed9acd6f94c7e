export interface Box {
  top: number
  left: number
  width: number
  height: number
}

export const GRID = 32
export const BETWEEN_COLUMNS = 96
export const BETWEEN_ROWS = 64
/** Closer than this, two boxes are in each other's way; one that gives way goes further. */
const TOO_CLOSE = 48

export const snapped = (place: number): number => Math.round(place / GRID) * GRID
export const snappedUp = (length: number): number => Math.ceil(length / GRID) * GRID

export function around(boxes: readonly Box[]): Box {
  let [top, left, bottom, right] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const box of boxes) {
    top = Math.min(top, box.top)
    left = Math.min(left, box.left)
    bottom = Math.max(bottom, box.top + box.height)
    right = Math.max(right, box.left + box.width)
  }
  return { top, left, width: right - left, height: bottom - top }
}

const sharesColumn = (a: Box, b: Box, distance: number): boolean =>
  a.left < b.left + b.width + distance && b.left < a.left + a.width + distance
const sharesRow = (a: Box, b: Box, distance: number): boolean =>
  a.top < b.top + b.height + distance && b.top < a.top + a.height + distance
export const touch = (a: Box, b: Box, distance = TOO_CLOSE): boolean =>
  sharesColumn(a, b, distance) && sharesRow(a, b, distance)

const bottom = ({ top, height }: Box): number => top + height
const right = ({ left, width }: Box): number => left + width
const snappedDown = (place: number): number => -snappedUp(-place)

/** The directions in which a box gives way: in which order it meets others, and the place just behind one of them. */
const WAYS: readonly { sort(a: Box, b: Box): number; behind(box: Box, other: Box): Partial<Box> }[] = [
  { sort: (a, b) => a.top - b.top, behind: (_, other) => ({ top: snappedUp(bottom(other) + BETWEEN_ROWS) }) },
  { sort: (a, b) => a.left - b.left, behind: (_, other) => ({ left: snappedUp(right(other) + BETWEEN_COLUMNS) }) },
  {
    sort: (a, b) => bottom(b) - bottom(a),
    behind: ({ height }, { top }) => ({ top: snappedDown(top - height - BETWEEN_ROWS) }),
  },
  {
    sort: (a, b) => right(b) - right(a),
    behind: ({ width }, { left }) => ({ left: snappedDown(left - width - BETWEEN_COLUMNS) }),
  },
]

/** The box where it is or, where others are in its way, at the nearest free place straight below, above or beside. */
export function freePlace(box: Box, others: readonly Box[]): Box {
  if (!others.some((other) => touch(box, other))) return box
  const lanes = [sharesColumn, sharesRow].map((isOnWay) => others.filter((other) => isOnWay(box, other, TOO_CLOSE)))
  const places = WAYS.map(({ sort, behind }, i) =>
    lanes[i % 2]!.toSorted(sort).reduce(
      (place, other) => (touch(place, other) ? { ...place, ...behind(place, other) } : place),
      box,
    ),
  )
  const distance = ({ top, left }: Box) => Math.abs(top - box.top) + Math.abs(left - box.left)
  return places.reduce((best, place) => (distance(place) < distance(best) ? place : best))
}
