/** How the cluster describes to pages what a device can report. */
export interface Capability {
  kind: 'measure' | 'meter' | 'alarm' | 'state' | 'event' | 'diagnostic'
  label: string
  unit?: string
  decimals?: number
  min?: number
  max?: number
  chart?: 'line' | 'step'
  binary?: boolean
  /** The cluster keeps a history of the values. */
  record?: boolean
}

const recorded = { record: true }
const alarm = (label: string): Capability => ({
  kind: 'alarm',
  label,
  binary: true,
  chart: 'step',
  ...recorded,
})
const measure = (label: string, unit: string, decimals: number, more: Partial<Capability> = {}): Capability => ({
  kind: 'measure',
  label,
  unit,
  decimals,
  ...recorded,
  ...more,
})
const state = (label: string, more: Partial<Capability> = {}): Capability => ({
  kind: 'state',
  label,
  chart: 'step',
  ...more,
})
const PERCENT = { unit: '%', decimals: 0, min: 0, max: 100 }

export const CAPABILITIES: Readonly<Record<string, Capability>> = {
  occupancy: alarm('occupancy'),
  contact: alarm('contact'),
  water_leak: alarm('water leak'),
  power: state('power', { binary: true, ...recorded }),
  brightness: state('brightness', { ...PERCENT, ...recorded }),
  color_temp: state('colour temperature', { unit: 'K', decimals: 0 }),
  color_hex: state('colour'),
  target_temperature: state('target', { unit: '°C', decimals: 1, ...recorded }),
  hvac_mode: state('mode'),
  temperature: measure('temperature', '°C', 1),
  humidity: measure('humidity', '%', 0, { min: 0, max: 100 }),
  illuminance: measure('illuminance', 'lx', 0),
  power_watts: measure('power draw', 'W', 0, { min: 0 }),
  energy_kwh: { kind: 'meter', label: 'energy', unit: 'kWh', decimals: 1, ...recorded },
  press: { kind: 'event', label: 'press', decimals: 0, ...recorded },
  battery: { kind: 'diagnostic', label: 'battery', ...PERCENT, ...recorded },
  link_quality: { kind: 'diagnostic', label: 'link quality', decimals: 0 },
}
