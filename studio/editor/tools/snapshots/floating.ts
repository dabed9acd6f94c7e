/** The place of a window that floats over the page, in page pixels. */
export interface Place {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

interface Size {
  readonly width: number
  readonly height: number
}

const LEAST = { w: 420, h: 300 }
const between = (least: number, value: number, most: number) => Math.max(least, Math.min(value, most))

/** The first place: in the middle and somewhat to the left, since the list of snapshots stands on the right. */
export function firstPlace({ width, height }: Size): Place {
  const w = Math.min(880, Math.max(LEAST.w, width - 520))
  const h = Math.min(620, Math.max(LEAST.h, height - 200))
  const [x, y] = [Math.round((width - w) / 2) - 200, Math.round((height - h) / 2)]
  return { x: Math.max(16, x), y: Math.max(76, y), w, h }
}

/** The place after a drag. Enough of the window's bar stays on the page to take hold of it again. */
export const movedBy = (place: Place, dx: number, dy: number, { width, height }: Size): Place => ({
  ...place,
  x: between(120 - place.w, place.x + dx, width - 80),
  y: between(0, place.y + dy, height - 60),
})

export const resizedBy = (place: Place, dx: number, dy: number): Place => ({
  ...place,
  w: Math.max(LEAST.w, place.w + dx),
  h: Math.max(LEAST.h, place.h + dy),
})
