import { Logger } from '#core/events/logger'
import { isObject } from '#libs/values'
import type { Scenery } from '../../model/function-pins'
import type { ActionRecord, PinDef, PinEnd } from '../../model/records'
import { canAttachToPin } from '../../model/wire-rules'
import { joinPins } from '../../model/wires'

const log = new Logger('BlueprintView')

interface Pending {
  readonly action: string
  readonly pin: PinDef
}

const isPending = (value: unknown): value is Pending =>
  isObject(value) && typeof value.action === 'string' && isObject(value.pin)

/**
 * Wires a block that was added for a pin before its function was chosen. That happens as soon as the function returns a
 * value that fits. Answers the changed blocks.
 */
export function matchExecuteFunctionFromTrigger(
  block: ActionRecord,
  { records, typeOf }: Scenery,
  username: string,
): readonly ActionRecord[] {
  const { tmp_pin_out: pending, ...rest } = block
  const { function: called, type, out_pins } = block
  if (type !== 'function_custom_execute_from_trigger' || !called?.event) return []
  if (out_pins.length || !isPending(pending)) return []
  const fitting = (called.function_return_pins ?? []).filter((pin) => pin?.type === pending.pin.type)
  if (!fitting.length) {
    log.warn('Found no matching pins. Keep tmp_pin_out in action for:', type, block._meta.guid)
    return []
  }
  const settled = rest as unknown as ActionRecord
  const action = records.get(pending.action)
  // Of several values that fit, only the operator knows which one is meant.
  if (!action || fitting.length > 1) return [settled]
  const source: PinEnd = { action: settled, pin: fitting[0]!, method: 'out' }
  const sink: PinEnd = { action, pin: pending.pin, method: 'in' }
  return canAttachToPin(source, sink, username) ? [settled] : joinPins(source, sink, typeOf(type))
}
