import type { Device } from '../model/records'
import type { Command } from './use-commands'

/** A control for a capability, beside "On" and "Off". */
export interface Control {
  capability: string
  label(value: string | number): string
  /** A slider has a range, a choice its options; a colour neither. */
  range?: { min: number; max: number; step: number }
  options?: readonly string[]
  /** The value that shows before the device has reported one. */
  first: string | number
  commands(value: string | number): Command[]
}

const only = (capability: string) => (value: string | number) => [[capability, value]] satisfies Command[]

export const CONTROLS: readonly Control[] = [
  {
    capability: 'brightness',
    label: () => 'Brightness',
    first: 0,
    range: { min: 0, max: 100, step: 1 },
    commands: (value) => [
      ['power', Number(value) > 0],
      ['brightness', value],
    ],
  },
  {
    capability: 'color_temp',
    label: () => 'Warmth (kelvin)',
    first: 2700,
    range: { min: 2200, max: 6500, step: 100 },
    commands: only('color_temp'),
  },
  { capability: 'color_hex', label: () => 'Colour', first: '#ffffff', commands: only('color_hex') },
  {
    capability: 'hvac_mode',
    label: () => 'Mode',
    first: '',
    options: ['off', 'auto', 'cool', 'heat', 'dry', 'fan'],
    commands: only('hvac_mode'),
  },
  {
    capability: 'target_temperature',
    label: (value) => `Target ${value} °C`,
    first: 21,
    range: { min: 16, max: 30, step: 0.5 },
    commands: only('target_temperature'),
  },
]

export const isControllable = ({ adopted, capabilities }: Device): boolean =>
  adopted && capabilities.some((one) => one === 'power' || CONTROLS.some(({ capability }) => capability === one))

/** The device's value, as exactly as the slider can show it. */
export function standOf({ capability, first, range }: Control, { state }: Device): string | number {
  const value = state[capability]
  if (!range) return typeof value === 'string' && value ? value : first
  return typeof value === 'number' ? Math.round(value / range.step) * range.step : first
}
