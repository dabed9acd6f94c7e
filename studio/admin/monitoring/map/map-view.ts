// The visible part of the map. A view is a piece of the drawing; the base is all of it.

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** The place of the drawing in the window. */
export type Screen = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>
type Place = Pick<MouseEvent, 'clientX' | 'clientY'>

const MOST = 20
const STEP = 1.2

const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most)

/** Pixels for each unit of the drawing: a view is shown whole, in the middle of the room that it has. */
const scaleOf = ({ width, height }: Box, screen: Screen) => Math.min(screen.width / width, screen.height / height)

/** Moves a view back to where the drawing is. */
const inside = (base: Box, view: Box): Box => ({
  ...view,
  x: within(view.x, base.x, base.x + base.width - view.width),
  y: within(view.y, base.y, base.y + base.height - view.height),
})

/** The view after one turn of the wheel, nearer or further. The place under the pointer stays there. */
export function zoomed(base: Box, view: Box, screen: Screen, pointer: Place, isNearer: boolean): Box {
  const zoom = within((base.width / view.width) * (isNearer ? STEP : 1 / STEP), 1, MOST)
  const next = { width: base.width / zoom, height: base.height / zoom }
  const right = pointer.clientX - screen.left - screen.width / 2
  const down = pointer.clientY - screen.top - screen.height / 2
  const shrunk = 1 / scaleOf(view, screen) - 1 / scaleOf({ ...view, ...next }, screen)
  return inside(base, {
    x: view.x + (view.width - next.width) / 2 + right * shrunk,
    y: view.y + (view.height - next.height) / 2 + down * shrunk,
    ...next,
  })
}

/** The view after dragging from one place in the window to another. `view` is the one at the first place. */
export function dragged(base: Box, view: Box, screen: Screen, from: Place, to: Place): Box {
  const scale = scaleOf(view, screen)
  const x = view.x - (to.clientX - from.clientX) / scale
  return inside(base, { ...view, x, y: view.y - (to.clientY - from.clientY) / scale })
}
