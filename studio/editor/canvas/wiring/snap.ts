import type { DrawnBlock } from '../scene'
import { pinPlace } from '../../model/block-shape'
import type { PinEnd } from '../../model/records'
import { far, type Point } from '../../model/wire-path'
import { opposite } from '../../model/wires'

/** How near the pointer has to come to a block's corner, and to a pin. In canvas pixels. */
const BLOCK_REACH = 300
const PIN_REACH = 40

export const placeOf = (block: DrawnBlock, { method, pin }: Pick<PinEnd, 'method' | 'pin'>): Point => {
  const inset = pinPlace(block.shape, method, String(pin.id))
  return { x: block.x + inset.x, y: block.y + inset.y }
}

/** The free pin beside the pointer, on which a wire snaps. */
export function getSnapablePin(dragged: PinEnd, at: Point, blocks: Iterable<DrawnBlock>): PinEnd | null {
  const method = opposite(dragged.method)
  for (const block of blocks) {
    if (far(block, at) > BLOCK_REACH) continue
    const isMeant = (pin: PinEnd['pin']) => far(placeOf(block, { method, pin }), at) < PIN_REACH
    const pin = block.shape[method].find((own) => !own.connected && own.type === dragged.pin.type && isMeant(own))
    if (pin) return { action: block.record, pin, method, type: pin.type }
  }
  return null
}

/** The block nearest to the pointer, which may offer a new pin for the wire. */
export function nearestBlock(dragged: PinEnd, at: Point, blocks: Iterable<DrawnBlock>): string | null {
  let nearest: string | null = null
  let shortest = Infinity
  for (const block of blocks) {
    if (far(block, at) > BLOCK_REACH || block.guid === dragged.action._meta.guid) continue
    const distance = (block.x - at.x) ** 2 + (block.y - at.y) ** 2
    if (distance < shortest) [nearest, shortest] = [block.guid, distance]
  }
  return nearest
}
