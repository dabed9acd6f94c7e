import type { Question } from '#core/dialogs/question'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { removePinLiteral } from '../../model/literals'
import type { ActionRecord, PinEnd, Side, WireEntry } from '../../model/records'
import { entriesOf, idOf, isWire, partBlocks } from '../../model/wires'

export type DisconnectOptions = Pick<Foundation, 'blocks' | 'canEdit'> & {
  drafts: Pick<Drafts, 'updateActions'>
  ask(question: Question): Promise<boolean>
}

/** The operator is asked before this many wires are removed at once. */
const MANY = 3

export function createDisconnect({ blocks, canEdit, drafts, ask }: DisconnectOptions) {
  /** Removes a wire from both of its blocks in one step. */
  function disconnectPin({ _meta }: ActionRecord, wire: WireEntry, side: Side = 'in'): boolean {
    const [own, other] = [blocks.records.get(_meta.guid), blocks.records.get(wire.action_guid)]
    if (!own) return false
    const [parted, ...others] = partBlocks(own, other, wire, side)
    // A constant that lay under the wire goes too: the pin should be empty now.
    const emptied = side === 'in' ? { ...parted!, in_pins: removePinLiteral(parted!.in_pins, wire.in_id) } : parted!
    return drafts.updateActions([emptied, ...others], { kind: 'connect', description: 'Disconnected actions' })
  }

  async function disconnectPins(block: ActionRecord, wires: readonly WireEntry[], side: Side = 'in'): Promise<void> {
    const text = `Are you sure you want to disconnect ${wires.length} lines?`
    const question = { title: 'Confirm Line Remove', text, yes: 'Confirm', no: 'Close' }
    if (wires.length >= MANY && canEdit() && !(await ask(question))) return
    for (const wire of wires) if (!disconnectPin(block, wire, side)) return
  }

  /** Empties a pin at a right click: removes its wires, or else its constant. */
  function clearPin({ action, pin, method }: PinEnd): void {
    const wires = entriesOf(action, method)
      .filter((entry) => idOf(entry, method) === String(pin.id))
      .filter(isWire)
    if (wires.length) return void disconnectPins(action, wires, method)
    const in_pins = removePinLiteral(action.in_pins, String(pin.id))
    if (method === 'in' && in_pins.length < action.in_pins.length) drafts.updateActions([{ ...action, in_pins }])
  }

  return { disconnectPin, disconnectPins, clearPin }
}
