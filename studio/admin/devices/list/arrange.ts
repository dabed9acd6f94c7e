// The filters and the order of the device list.

import { folded } from '#libs/letters'
import { batteryOf, byRoom, byText, countsOf, nameOf, roomGroups, typeLabel } from '../model/devices'
import type { Device } from '../model/records'

type Order = (a: Device, b: Device) => number

const SORTS = {
  name: { label: 'Name', order: () => 0 },
  room: { label: 'Room', order: (a, b) => byRoom(a.room, b.room) },
  type: { label: 'Type', order: (a, b) => byText(a.type, b.type) },
  adapter: { label: 'Integration', order: (a, b) => byText(a.adapter, b.adapter) },
  recent: { label: 'Last reported', order: (a, b) => b.last_seen - a.last_seen },
  battery: { label: 'Battery', order: (a, b) => (batteryOf(a) ?? 1e9) - (batteryOf(b) ?? 1e9) },
} satisfies Record<string, { label: string; order: Order }>

export type Sort = keyof typeof SORTS
export const SORT_CHOICES = Object.entries(SORTS).map(([value, { label }]) => ({ value: value as Sort, label }))

export interface Filter {
  search: string
  /** null is any. */
  type: string | null
  /** null is any, the empty text the devices without one. */
  room: string | null
  sort: Sort
}

/** The devices that fit the filter, in its order. Equal ones are ordered by name. */
export function arranged(devices: readonly Device[], { search, type, room, sort }: Filter): Device[] {
  const wanted = folded(search.trim())
  const fits = (device: Device) =>
    (type === null || device.type === type) &&
    (room === null || device.room === room) &&
    [device.name, device.room, device.id, device.model, device.manufacturer].some((text) =>
      folded(text).includes(wanted),
    )
  const { order } = SORTS[sort]
  return devices.filter(fits).toSorted((a, b) => order(a, b) || byText(nameOf(a), nameOf(b)))
}

/** The devices of `now` in the order that they had before. New ones come last. */
export function inOrderOf(before: readonly Device[], now: readonly Device[]): Device[] {
  const places = new Map(before.map(({ id }, place) => [id, place]))
  const placeOf = ({ id }: Device) => places.get(id) ?? before.length
  return now.toSorted((a, b) => placeOf(a) - placeOf(b))
}

export interface Choice {
  value: string | null
  label: string
}

/** The choices of one filter. The chosen one stays when its last device has gone. */
function choices(
  all: string,
  counts: readonly (readonly [string, number])[],
  chosen: string | null,
  write: (value: string) => string,
): Choice[] {
  const isMissing = chosen !== null && !counts.some(([value]) => value === chosen)
  const offered = isMissing ? [...counts, [chosen, 0] as const] : counts
  return [
    { value: null, label: all },
    ...offered.map(([value, count]) => ({ value, label: `${write(value)} (${count})` })),
  ]
}

export const typeChoices = (devices: readonly Device[], chosen: string | null): Choice[] =>
  choices(`All types (${devices.length})`, countsOf(devices.map(({ type }) => type)), chosen, typeLabel)

export const roomChoices = (devices: readonly Device[], chosen: string | null): Choice[] =>
  choices(
    'All rooms',
    roomGroups(devices).map((room) => [room.name, room.devices.length]),
    chosen,
    (name) => name || 'Unassigned',
  )
