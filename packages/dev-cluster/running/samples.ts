import type { BlockView, Outputs } from './block'
import { listOf } from './convert'
import type { Unit } from './program'
import type { World } from './world'

const newest = ({ documents }: World, storage: unknown = 'orders') =>
  documents.all(String(storage)).at(-1) ?? { number: 'HM-1' }

/** Believable values by pin type, for events that nobody gave a value, and for blocks whose work a run only plays. */
const SAMPLES: Record<string, (world: World, storages: readonly unknown[]) => unknown> = {
  value: () => 'Spade',
  number: () => 42,
  float: () => 12.5,
  condition: () => true,
  date: ({ now }) => now(),
  object: (world, [storage]) => newest(world, storage),
  array: ({ documents }, [storage = 'orders']) => documents.all(String(storage)).slice(-3),
  storage: (_, [storage = 'orders']) => storage,
  httpconnection: ({ connection }) => connection,
  user: ({ user }) => user._meta.guid,
  file: () => ({ name: 'document.pdf', type: 'application/pdf', size: 48_211 }),
}

/** Samples for the out-pins of a block that nobody works out. Pins of the pages' own types only name their type. */
export function samplesOf({ type, fields }: Unit, world: World): Outputs {
  const pins = type.out_pins.filter((pin) => pin.type !== 'flow' && pin.id !== 'error')
  const storages = listOf(fields.storages)
  return Object.fromEntries(pins.map((pin) => [pin.id, SAMPLES[pin.type]?.(world, storages) ?? { type: pin.type }]))
}

/** Plays a block: asks for all that comes in, as the real one would, and gives samples. */
export function played({ unit, world, inputs }: BlockView): Outputs {
  inputs()
  return samplesOf(unit, world)
}
