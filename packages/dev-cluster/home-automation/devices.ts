// The devices that the cluster's radios reach: their records, and what everybody hears of them.

import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import type { Fields, Store, Stored } from '../store'
import { stateOf, type Device, type Value } from './readings'

export const homeDevicesOf = (store: Store) => store.collection<Device>('home_devices')
export const deviceOf = (store: Store, id: string): Stored<Device> => {
  const device = homeDevicesOf(store)
    .all()
    .find((one) => one.id === id)
  if (!device) throw new ApiError('DOCUMENT_NOT_FOUND')
  return device
}

/** A device as pages see it. */
export function shownDevice(device: Stored<Device>) {
  const { _meta, told: _told, heard, habit: _habit, since: _since, ...record } = device
  return { ...record, state: stateOf(device), last_seen: Math.max(0, ...Object.values(heard)) }
}

const change = (store: Store, { _meta, ...device }: Stored<Device>, fields: Partial<Device>) =>
  void homeDevicesOf(store).replace(_meta.guid, { ...device, ...fields })

/**
 * Tells everybody who follows the device what it measures now. Without a capability only the record has changed. `last`
 * is what they know, where that can't be seen any more.
 */
export function reportDevice({ store, channels }: Cluster, id: string, capability = '', last?: Value): void {
  const at = store.seconds()
  const before = deviceOf(store, id)
  const known = last ?? stateOf(before)[capability]
  if (capability) change(store, before, { heard: { ...before.heard, [capability]: at } })
  const device = shownDevice(deviceOf(store, id))
  const value = device.state[capability]
  const changed = !capability || value !== known
  const message = { device, at, changed, ...(capability && { capability, value }) }
  for (const channel of ['all', id])
    channels.publish(`homeassistdevices:updates:${channel}`, 'homeassist_device', message)
}

/** Writes into a device's record, and tells everybody who follows the device. */
export function changeDevice(cluster: Cluster, id: string, fields: Partial<Device>): void {
  change(cluster.store, deviceOf(cluster.store, id), fields)
  reportDevice(cluster, id)
}

const METERED = new Set(['power_watts', 'energy_kwh'])

/** Has a device do as it was told, and report that. A plug that is switched also reads its meter. */
export function obey(cluster: Cluster, id: string, capability: string, value: Value): void {
  const { store } = cluster
  const device = deviceOf(store, id)
  const known = stateOf(device)
  change(store, device, { told: [...device.told, { capability, value, at: store.seconds() }] })
  const follows = capability === 'power' ? device.capabilities.filter((one) => METERED.has(one)) : []
  for (const reported of [capability, ...follows]) reportDevice(cluster, id, reported, known[reported])
}

/** Plays what happens at a device: somebody uses it, or it goes away and comes back. */
export function playDevice(cluster: Cluster, { id, capability, value, available }: Fields): void {
  const device = deviceOf(cluster.store, String(id))
  if (available !== undefined) change(cluster.store, device, { available: available === true })
  if (capability) obey(cluster, device.id, String(capability), value as Value)
  else reportDevice(cluster, device.id)
}
