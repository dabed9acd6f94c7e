import type { ApprovalSlot } from '#libs/assistant/approvals'

type Box = Pick<DOMRect, 'left' | 'top' | 'bottom' | 'width' | 'height'>

/** Above a card some of the conversation stays in sight. */
const ROOM_MARGIN = 72
/** A place of fewer pixels is still growing. */
const SMALLEST = 16
/** As fractions of the place's width and height. */
const PROBES = [
  [0.5, 0.5],
  [0.1, 0.85],
  [0.5, 0.85],
  [0.9, 0.85],
  [0.5, 0.15],
  // The menus of the foot reach up to here.
  [0.9, 0.99],
] as const

const toHalf = (pixels: number): number => Math.round(pixels * 2) / 2

/** What the host process is told of the place. `top` is the lower edge of the panel's header. */
export const slotReport = ({ left, bottom, width }: Box, top: number, isCovered: boolean): ApprovalSlot => ({
  x: toHalf(left),
  bottom: toHalf(bottom),
  width: toHalf(width),
  room: Math.max(0, Math.floor(bottom - top - ROOM_MARGIN)),
  ...(isCovered && { covered: true }),
})

/** Does anything of the page lie over the place, as a menu? `topAt` finds the topmost element at a point. */
export function isCovered(
  slot: Element,
  { left, top, width, height }: Box,
  topAt: (x: number, y: number) => Element | null,
): boolean {
  if (height < SMALLEST || width < SMALLEST) return false
  return PROBES.some(([x, y]) => {
    const found = topAt(left + x * width, top + y * height)
    return found !== null && found !== slot
  })
}
