import type { Rect } from '../types'

type Size = Pick<Rect, 'width' | 'height'>

/** The part of the window below that can still be seen, in pixels. */
const STEP = 32

/** Linux desktops draw a title bar and borders around the bounds that the browser gives a window. */
const FRAME = process.platform === 'linux' ? { top: 32, side: 5 } : { top: 0, side: 0 }

/** What the frame of a window leaves of a screen. */
export const insideFrame = ({ x, y, width, height }: Rect): Rect => ({
  x: x + FRAME.side,
  y: y + FRAME.top,
  width: width - 2 * FRAME.side,
  height: height - FRAME.top - FRAME.side,
})

/**
 * Where a window goes that asks for no place: a step beside the last one, and to the corner again where the screen
 * ends. The browser would put each exactly on the other.
 */
export function freePlace(wanted: Size, least: Size, areas: readonly Rect[], last?: Rect): Rect {
  const holds = ({ x, y, width, height }: Rect, at: Rect) =>
    at.x >= x && at.y >= y && at.x + STEP + least.width <= x + width && at.y + STEP + least.height <= y + height
  const beside = last && areas.find((area) => holds(area, last))
  const area = beside ?? areas[0]!
  const [x, y] = beside ? [last.x + STEP, last.y + STEP] : [area.x, area.y]
  const { width, height } = wanted
  return { x, y, width: Math.min(width, area.x + area.width - x), height: Math.min(height, area.y + area.height - y) }
}

/** As much of a size as the screen has on which a window stands: what goes beyond it can't be used. */
export function sizeOnScreen({ x, y, width, height }: Rect, wanted: Size, areas: readonly Rect[]): Size {
  const middle = { x: x + width / 2, y: y + height / 2 }
  const holds = (area: Rect) =>
    middle.x >= area.x && middle.x < area.x + area.width && middle.y >= area.y && middle.y < area.y + area.height
  const area = areas.find(holds) ?? wanted
  return { width: Math.min(wanted.width, area.width), height: Math.min(wanted.height, area.height) }
}
