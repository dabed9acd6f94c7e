import type { Box } from './scene'

/** Between two names, in window pixels as all sizes here. */
export const GAP = 2
const LONGEST = 260
/** Lines that overlap by less than this don't touch each other's letters. */
const TOUCH = 1
/** Size of the squares by which boxes are looked up. */
const SIDE = { width: 64, height: 26 }

/** Boxes by their place in the window, so that a new box is compared only with those near it. */
export function createPlaces() {
  const squares = new Map<number, Box[]>()
  const isBeside = (box: Box, { top, bottom }: Pick<Box, 'top' | 'bottom'>) =>
    box.top < bottom - TOUCH && box.bottom > top + TOUCH

  /** Looks at each square that this box touches, column by column. */
  function visit({ left, right, top, bottom }: Box, look: (key: number, x: number) => void): void {
    for (let column = Math.floor(left / SIDE.width); column * SIDE.width <= right; column++)
      for (let row = Math.floor(top / SIDE.height); row * SIDE.height < bottom; row++)
        look(column * 65536 + row, column * SIDE.width)
  }
  return {
    add(box: Box): void {
      visit(box, (key) => {
        const same = squares.get(key)
        if (same) same.push(box)
        else squares.set(key, [box])
      })
    },
    /** The leftmost point within this box at which a name can begin. */
    free(place: Box): number {
      let free = place.left
      visit({ ...place, left: place.left - GAP }, (key, x) => {
        if (free >= place.right || x > free) return
        for (const box of squares.get(key) ?? [])
          if (box.left <= free && box.right + GAP > free && isBeside(box, place)) free = box.right + GAP
      })
      return free < place.right ? free : place.left
    },
    /** How wide a box can be before it touches another one on its right; 0 where it stands on one. */
    room(place: Omit<Box, 'right'>): number {
      const { left } = place
      let room = LONGEST
      visit({ ...place, right: left + LONGEST }, (key, x) => {
        if (x - left > room || !room) return
        for (const box of squares.get(key) ?? [])
          if (box.left - left < room && box.right > left && isBeside(box, place)) room = Math.max(0, box.left - left)
      })
      return room
    },
  }
}
