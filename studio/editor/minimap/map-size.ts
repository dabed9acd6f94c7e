import { isObject } from '#libs/values'

export interface MapSize {
  readonly w: number
  readonly h: number
}

const START: MapSize = { w: 240, h: 180 }

export function readSize(stored: string | null): MapSize {
  try {
    const size: unknown = JSON.parse(stored ?? 'null')
    const [w, h] = isObject(size) ? [Number(size.w), Number(size.h)] : []
    return w && h ? { w, h } : START
  } catch {
    return START
  }
}

const within = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/** The map stands in the bottom right corner: its other corner is dragged. */
export const resized = ({ w, h }: MapSize, dx: number, dy: number): MapSize => ({
  w: within(w - dx, 160, 600),
  h: within(h - dy, 120, 480),
})
