import type { ActionRecord } from '../model/records'
import type { Fields } from './block-change'

/** A block's outlet has a line of its own above the pins, about this high. */
const OUTLET_LINE = 27

/** The block gives way to that line upwards, or comes down again, so that its pins stay where they are. */
export function movedForOutlet({ position }: ActionRecord, outlet: string): Fields {
  if (!position) return {}
  const [top, left] = position
  return { position: [top + (outlet ? -OUTLET_LINE : OUTLET_LINE), left] }
}
