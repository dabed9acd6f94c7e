const MARGIN = 4

interface Size {
  width: number
  height: number
}

/** The place for a menu in the window. It moves left at the edge, and opens upwards without room below the pointer. */
export function placeMenu(x: number, y: number, menu: Size, view: Size): { left: number; top: number } {
  const lastLeft = Math.max(MARGIN, view.width - menu.width - MARGIN)
  const lastTop = Math.max(MARGIN, view.height - menu.height - MARGIN)
  const fitsBelow = y + menu.height <= view.height - MARGIN
  const above = y - menu.height
  return {
    left: x + menu.width > view.width - MARGIN ? lastLeft : x,
    top: fitsBelow ? y : above < MARGIN ? lastTop : above,
  }
}
