import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { withWires } from '../../model/own-pins'
import type { PinEnd } from '../../model/records'
import type { EndAt } from './pin-press'

export type AddPinOptions = Pick<Foundation, 'blocks' | 'username'> & {
  types: Pick<Foundation['types'], 'types'>
  drafts: Pick<Drafts, 'updateActions'>
  endAt: EndAt
}

/** Adds a pin, with a wire in the same step if the pins take it. `end` is the new pin, on a copy of its block. */
export const createAddPin = ({ blocks, types, username, drafts, endAt }: AddPinOptions) =>
  function addPin(end: PinEnd, wire?: PinEnd): boolean {
    const scenery = { records: blocks.records, typeOf: (type: string) => types.types[type] }
    const changed = withWires(end, wire ? [wire] : [], { ...scenery, username: username(), endAt })
    const options = wire
      ? ({ kind: 'connect', description: 'Connected actions' } as const)
      : { description: 'Added pin' }
    return drafts.updateActions(changed, options)
  }
