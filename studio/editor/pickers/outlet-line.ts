import type { ActionRecord } from '../model/records'
import type { Fields } from './block-change'

/** Height of the line above a block's pins that shows its outlet. */
const OUTLET_LINE = 27

/** Moves a block up when it gets an outlet line, and down when it loses it, so that its pins stay in place. */
export function movedForOutlet({ position }: ActionRecord, outlet: string): Fields {
  if (!position) return {}
  const [top, left] = position
  return { position: [top + (outlet ? -OUTLET_LINE : OUTLET_LINE), left] }
}
