import { isObject } from '#libs/values'

export interface MapSize {
  readonly w: number
  readonly h: number
}

type Stored = Pick<Storage, 'getItem'>

export const COLLAPSED = 'bp_minimap_collapsed'
export const SIZE = 'bp_minimap_size'
const START: MapSize = { w: 240, h: 180 }
/** Space around the map, in window pixels. */
export const MAP_MARGIN = 24

export const isCollapsed = (storage: Stored): boolean => storage.getItem(COLLAPSED) === '1'

/** The room that the map takes in the window's lower right corner, also before it is shown. */
export function mapCorner(storage: Stored): { width: number; height: number } {
  const { w, h } = readSize(storage.getItem(SIZE))
  return isCollapsed(storage) ? { width: 0, height: 0 } : { width: w + MAP_MARGIN, height: h + MAP_MARGIN }
}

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

/** The size of the map after a drag of its upper left corner; it stands in the window's lower right one. */
export const resized = ({ w, h }: MapSize, dx: number, dy: number): MapSize => ({
  w: within(w - dx, 160, 600),
  h: within(h - dy, 120, 480),
})
