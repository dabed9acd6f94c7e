import type { ApprovalSlot } from '#libs/assistant/approvals'
import type { Rect } from '#runtime/types'

/** How long a card has to stand still before a yes on it counts. */
export const ARM_MS = 500
/** In pixels of the page below. */
const MIN_WIDTH = 280

const isAmount = (value: number): boolean => Number.isFinite(value) && value > 0
const within = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most))

/**
 * Where a card stands in its window: its lower edge is that of the slot, and it never reaches out of the page that it
 * lies over. Null: there is no place for one.
 */
export function slotBounds({
  slot,
  zoom,
  host,
  height,
}: {
  /** In pixels of the page; the window has `zoom` points for each. */
  slot: Pick<ApprovalSlot, 'x' | 'bottom' | 'width'>
  zoom: number
  /** The page, in the window. */
  host: Rect
  /** In pixels of the page. */
  height: number
}): Rect | null {
  if (![slot.x, slot.bottom, host.x, host.y].every(Number.isFinite)) return null
  if (![slot.width, zoom, host.width, host.height, height].every(isAmount)) return null
  if (slot.width < MIN_WIDTH || host.width < MIN_WIDTH * zoom) return null
  const points = (pixels: number) => Math.round(pixels * zoom)
  const width = Math.min(points(slot.width), host.width)
  const x = within(host.x + points(slot.x), host.x, host.x + host.width - width)
  const bottom = within(host.y + points(slot.bottom), host.y, host.y + host.height)
  const y = Math.max(bottom - points(height), host.y)
  return bottom > y ? { x, y, width, height: bottom - y } : null
}

/** Whether a yes counts: nothing can be slid under a pointer that was on its way down. */
export const isArmed = ({ shownAt, movedAt }: { shownAt?: number; movedAt: number }, now: number): boolean =>
  shownAt !== undefined && now - Math.max(shownAt, movedAt) >= ARM_MS
