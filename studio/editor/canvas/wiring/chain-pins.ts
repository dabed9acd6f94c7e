import { Logger } from '#core/events/logger'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import type { Step } from '../../edits/journal/journal'
import { withReducedTypes } from '../../model/pin-type'
import type { PinEnd } from '../../model/records'
import { canAttachToPin, sourceAndSink, type Refusal } from '../../model/wire-rules'
import { joinPins } from '../../model/wires'

export type ChainOptions = Pick<Foundation, 'blocks' | 'username'> & {
  types: Pick<Foundation['types'], 'types'>
  drafts: Pick<Drafts, 'updateActions'>
  /** Tells the operator why a pin takes no wire. */
  refused(refusal: Refusal, target: PinEnd): void
}

const log = new Logger('BlueprintView')

/** Makes a wire, on both blocks in one step or on none. All wires are made here. Answers whether it was made. */
export function createChainPins({ blocks, types, username, drafts, refused }: ChainOptions) {
  /** The pin on its block as that is now: a gesture, a picker or the cluster's answer may have taken a while. */
  const current = (end: PinEnd): PinEnd | null => {
    const action = blocks.records.get(end.action._meta.guid)
    return action ? { ...end, action } : null
  }

  return function chainPins(draggedEnd: PinEnd, targetEnd: PinEnd, step?: Step): boolean {
    const [dragged, target] = [current(draggedEnd), current(targetEnd)]
    if (!dragged || !target) return false
    const refusal = canAttachToPin(target, dragged, username())
    if (refusal) {
      log.warn(`Cannot connect ${dragged.pin.type} and ${target.pin.type}: ${refusal}`)
      refused(refusal, target)
      return false
    }
    const [source, sink] = sourceAndSink(dragged, target)
    const joined = withReducedTypes(joinPins(source, sink, types.types[source.action.type]), blocks.records)
    return drafts.updateActions(joined, { kind: 'connect', description: 'Connected actions', step })
  }
}

export type ChainPins = ReturnType<typeof createChainPins>
