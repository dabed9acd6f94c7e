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

/** `end` is the new pin, on a copy of its block that has it. The wire comes in the same step, if the pins take it. */
export const createAddPin = ({ blocks, types, username, drafts, endAt }: AddPinOptions) =>
  function addPin(end: PinEnd, wire?: PinEnd): boolean {
    const scenery = { records: blocks.records, typeOf: (type: string) => types.types[type] }
    const changed = withWires(end, wire ? [wire] : [], { ...scenery, username: username(), endAt })
    const options = wire
      ? ({ kind: 'connect', description: 'Connected actions' } as const)
      : { description: 'Added pin' }
    return drafts.updateActions(changed, options)
  }
