import { textOf } from '#libs/values'
import { getTypeFromName, type TypeColors } from '#core/blueprints/block-colors'
import { pinColor } from '../../model/colors'
import { capitalized } from '../../model/head-shape'
import type { PinDef } from '../../model/records'
import { namesOf, type OfferedType, type Origin } from './offered-type'

const LABELS = 6

export function typeColor(offered: OfferedType, colors: TypeColors): string | undefined {
  const { type } = namesOf(offered)
  const runs = type.startsWith('execute_function') || type === 'function_custom_execute_from_trigger'
  const kind = runs ? 'execute_function' : type.startsWith('function_') ? 'function' : getTypeFromName(type)
  return colors[`${kind}_main`] ?? colors.function_main
}

/** The text of some markup: nothing that a cluster says becomes part of the page. */
const plain = (markup: string): string =>
  markup.includes('<') ? new DOMParser().parseFromString(markup, 'text/html').body.textContent : markup

/** What the picker shows of a block type. */
export function describeType(offered: OfferedType, origin: Origin, colors: TypeColors) {
  const { _source: over, in_pins, out_pins } = offered
  const labelled = (pins: readonly PinDef[] = []) => pins.filter(({ state }) => state)
  const pins = labelled(in_pins).length ? labelled(in_pins) : labelled(out_pins)
  const meeting = origin?.method === 'out' ? pins.find(({ type }) => type === origin.pin.type) : undefined
  const { group, name, type } = namesOf(offered)
  return {
    group: capitalized(group),
    name: capitalized(name),
    type,
    value: textOf(over?.value),
    info: plain(textOf(offered.info)),
    labels: pins.slice(0, LABELS).map((pin) => ({
      text: capitalized(pin.state!),
      color: pinColor(pin.type, colors),
      isOptional: !pin.required,
      isMeeting: pin === meeting,
    })),
  }
}
