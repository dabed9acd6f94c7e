import { recordAddress } from '#core/text/record-address'
import type { ActionRecord, PinDef, Side } from '../model/records'

export interface PinHelp {
  readonly title: string
  readonly badges: readonly string[]
  /** Facts about the pin, each with its label. */
  readonly facts: readonly (readonly [label: string, text: string])[]
  readonly example: string
  /** Texts by the author of the type, which may hold markup. */
  readonly markup: readonly string[]
  readonly description: string
  readonly type: string
  readonly documentation: string
}

const CHANGEABLE =
  'It is possible to change the in pin types. This allows you to either use values, objects or arrays as values.'

/** A version number as text: 110300 becomes "v11.3.0". */
export const showVersion = (version: number): string =>
  `v${[Math.floor(version / 10_000), Math.floor(version / 100) % 100, Math.floor(version) % 100].join('.')}`

const filledText = (value: unknown): string => (value ? String(value) : '')

/** What the operator can learn about a pin; null if there is nothing to tell. */
export function pinHelp(pin: PinDef, method: Side, block: ActionRecord): PinHelp | null {
  if (pin.deprecated || !pin.state) return null
  const isRequired = pin.required || pin.optional === undefined
  const version = Number(pin.deprecated_from_version)
  const filled = [pin.hide_when_filled ?? []].flat().join(', or ')
  const facts = [
    ['Default', filledText(pin.default_value)],
    ['Min.', filledText(pin.min_value)],
    ['Max.', filledText(pin.max_value)],
    ['Deprecated at', version ? showVersion(version) : ''],
    ['Cannot be used when', filled && `${filled} is filled`],
  ] as const
  const contents = Array.isArray(block.content_pins) ? block.content_pins : []
  const typeInfo = contents.some((entry) => entry?.content === pin.id) ? CHANGEABLE : filledText(pin.typeinfo)
  return {
    title: pin.state,
    badges: [pin.optional ? 'optional' : '', isRequired ? (method === 'in' ? 'required' : 'primary') : ''].filter(
      Boolean,
    ),
    facts: facts.filter(([, text]) => text),
    example: filledText(pin.example),
    markup: [filledText(pin.info), typeInfo].filter(Boolean),
    description: filledText(pin.description),
    type: pin.type,
    documentation: recordAddress(pin.service_documentation),
  }
}
