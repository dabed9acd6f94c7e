import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import { makeDashboard } from '../home-automation/dashboard'
import { CAPABILITIES } from '../home-automation/capabilities'
import { historyOf, readingOf, stateOf, type Device, type Value } from '../home-automation/readings'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Resource } from '../routes'
import { CATALOG, INTEGRATIONS } from '../seed/integrations'
import type { Fields, Store, Stored } from '../store'

const PATH = '_system/homeassist'
const ADAPTERS = { zigbee: true, hue: true, daikin_cloud: false }
const WRITES = 'manage_local_devices'
/** How long a device takes to say that it obeyed, and a new one to be found, in milliseconds. */
const OBEYS_AFTER = 300
const FOUND_AFTER = 5_000

export const homeDevicesOf = (store: Store) => store.collection<Device>('home_devices')
const deviceOf = (store: Store, id: string): Stored<Device> => {
  const device = homeDevicesOf(store)
    .all()
    .find((one) => one.id === id)
  if (!device) throw new ApiError('DOCUMENT_NOT_FOUND')
  return device
}

/** A device as pages see it. */
function shown(device: Stored<Device>) {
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
  const device = shown(deviceOf(store, id))
  const value = device.state[capability]
  const changed = !capability || value !== known
  const message = { device, at, changed, ...(capability && { capability, value }) }
  for (const channel of ['all', id])
    channels.publish(`homeassistdevices:updates:${channel}`, 'homeassist_device', message)
}

const METERED = new Set(['power_watts', 'energy_kwh'])

/** The device is now as it was told to be, and says so. A plug that is switched also reads its meter. */
function obey(cluster: Cluster, id: string, capability: string, value: Value): void {
  const { store } = cluster
  const device = deviceOf(store, id)
  const known = stateOf(device)
  change(store, device, { told: [...device.told, { capability, value, at: store.seconds() }] })
  const follows = capability === 'power' ? device.capabilities.filter((one) => METERED.has(one)) : []
  for (const reported of [capability, ...follows]) reportDevice(cluster, id, reported, known[reported])
}

/** A device does what somebody at it would have done. */
export function playDevice(cluster: Cluster, { id, capability, value, available }: Fields): void {
  const device = deviceOf(cluster.store, String(id))
  if (available !== undefined) change(cluster.store, device, { available: available === true })
  if (capability) obey(cluster, device.id, String(capability), value as Value)
  else reportDevice(cluster, device.id)
}

/** The house that the cluster's own radios reach. */
export const homeAutomation: Resource = (cluster) => {
  const { store, profile, origins, traffic, onEnd } = cluster
  const devices = homeDevicesOf(store)
  const timers = new Set<NodeJS.Timeout>()
  onEnd(() => timers.forEach(clearTimeout))
  const later = (ms: number, act: () => void) => void timers.add(setTimeout(act, ms))

  const there =
    (answer: Answer): Answer =>
    (call) => {
      if (!profile.info.flags.has_homeassist) throw new ApiError('HOMEASSIST_NOT_AVAILABLE')
      return answer(call)
    }
  const writing = (answer: Answer): Answer =>
    there((call) => {
      requirePermission(call.user, WRITES)
      return answer(call)
    })
  /** A room that nobody chose stays the one of the device's own hub. */
  const roomIn = (room: unknown): Partial<Device> => (room ? { room: String(room), room_source: 'operator' } : {})
  const reachable = (id: string) => {
    const device = deviceOf(store, id)
    if (!device.adopted) throw new ApiError('HOMEASSIST_DEVICE_NOT_ADOPTED')
    if (!device.available) throw new ApiError('HOMEASSIST_DEVICE_UNREACHABLE')
    return device
  }
  const numberIn = (text: string | undefined, otherwise: number) => Number(text) || otherwise

  const pick = <One>(list: readonly One[]) => list[Math.floor(Math.random() * list.length)]
  /** A door that opens is told before all that only goes on. */
  const isNews = (device: Device, capability: string) =>
    CAPABILITIES[capability]?.binary && readingOf(device, capability, store.seconds()) !== stateOf(device)[capability]
  traffic.every(
    () => 2_000 + Math.random() * 4_000,
    () => {
      const awake = devices.all().filter(({ available, habit }) => available && habit !== 'asleep')
      const all = awake.flatMap((device) => device.capabilities.map((capability) => ({ device, capability })))
      const next = all.find(({ device, capability }) => isNews(device, capability)) ?? pick(all)
      if (next) reportDevice(cluster, next.device.id, next.capability)
    },
  )

  let pairing = 0
  function find(adapter: string, turn: number): void {
    if (pairing !== turn) return
    const number = store.random(`paired ${devices.all().length}`).hex(12)
    const id = `${adapter}-${number}`
    const made = { id, native_id: `0x${number}`, name: '', room: '', room_source: '', adapter }
    const about = { manufacturer: 'Nordlicht', model: 'Motion S2', type: 'sensor', profile: 'motion' }
    const capabilities = ['occupancy', 'illuminance', 'battery']
    const now = store.seconds()
    const life = { available: true, adopted: false, since: now, new_battery: now, habit: '', heard: {}, told: [] }
    devices.create({ ...made, ...about, capabilities, ...life })
    reportDevice(cluster, id)
  }

  const calls: Record<string, Answer> = {
    'GET status': there(() => ({
      adapters: Object.entries(ADAPTERS).map(([name, connected]) => ({ name, connected })),
      devices_total: devices.all().length,
      devices_adopted: devices.all().filter(({ adopted }) => adopted).length,
    })),
    'GET devices': there(({ query }) => {
      const asked = devices.all().filter(({ adopted }) => adopted || query.include_unadopted === '1')
      return { devices: asked.map((device) => shown(device)) }
    }),
    'GET devices/:id': there(({ params }) => shown(deviceOf(store, params.id!))),
    'GET devices/:id/history': there(({ params, query }) => {
      const device = deviceOf(store, params.id!)
      const { capability = '' } = query
      if (!CAPABILITIES[capability]) throw new ApiError('INVALID_BODY', { fields: ['capability'] })
      const to = Math.min(numberIn(query.to, Infinity), store.seconds())
      const buckets = Math.min(numberIn(query.buckets, 96), 1_000)
      return historyOf(device, capability, { from: numberIn(query.from, to - 86_400), to, buckets })
    }),
    'GET capabilities': there(() => {
      const known = Object.entries(CAPABILITIES)
      return {
        capabilities: CAPABILITIES,
        recorded: known.flatMap(([name, { record }]) => (record ? [name] : [])),
        device_types: [...new Set(devices.all().map(({ type }) => type))],
        sensor_capabilities: known.flatMap(([name, { kind }]) => (kind === 'state' ? [] : [name])),
      }
    }),
    'GET rooms': there(() => ({
      rooms: [...new Set(devices.all().flatMap(({ room }) => room || []))].toSorted(),
    })),
    'GET integrations': there(() => ({ integrations: INTEGRATIONS })),
    'GET integrations/catalog': there(() => ({ catalog: CATALOG })),

    'POST devices/:id/identify': writing(({ params }) => void deviceOf(store, params.id!)),
    'POST devices/:id/command': writing((call) => {
      const device = reachable(call.params.id!)
      const { capability, value } = recordIn(call)
      if (
        !device.capabilities.includes(String(capability)) ||
        !['boolean', 'number', 'string'].includes(typeof value)
      ) {
        throw new ApiError('INVALID_BODY', { fields: ['capability', 'value'] })
      }
      later(OBEYS_AFTER, () => obey(cluster, device.id, String(capability), value as Value))
    }),
    'POST devices/:id/adopt': writing((call) => {
      change(store, deviceOf(store, call.params.id!), { adopted: true, ...roomIn(recordIn(call).room) })
      reportDevice(cluster, call.params.id!)
    }),
    'POST devices/adopt': writing((call) => {
      const { ids, assign_room } = recordIn(call)
      const asked = (Array.isArray(ids) ? ids : []).map(String)
      const known = new Map(devices.all().map((device) => [device.id, device]))
      for (const id of asked.filter((one) => known.has(one))) {
        change(store, known.get(id)!, { adopted: true, ...roomIn(assign_room) })
        reportDevice(cluster, id)
      }
      return { failed: asked.flatMap((id) => (known.has(id) ? [] : [`${id}: no such device`])) }
    }),
    'POST devices/:id/rename': writing((call) => {
      const device = deviceOf(store, call.params.id!)
      const [name, room] = [recordIn(call).name ?? '', recordIn(call).room ?? ''].map(String)
      const moved = room === device.room ? {} : { room, room_source: room && 'operator' }
      change(store, device, { name, ...moved })
      reportDevice(cluster, call.params.id!)
    }),
    'DELETE devices/:id': writing(({ params }) => {
      change(store, deviceOf(store, params.id!), { adopted: false, name: '', room: '', room_source: '' })
      reportDevice(cluster, params.id!)
    }),
    'POST dashboard': there((call) => {
      const { uri = '', title = 'Home' } = recordIn(call)
      const address = String(uri).replace(/^\/+/, '')
      if (!address) throw new ApiError('INVALID_BODY', { fields: ['uri'] })
      requirePermission(call.user, 'setting_edit_blueprints')
      const blueprint_guid = makeDashboard(cluster, call.user, address, String(title))
      return { uri: address, open: `${origins.cluster}/${address}`, blueprint_guid }
    }),
    'POST pair': writing((call) => {
      const { adapter = '', seconds = 0 } = recordIn(call)
      if (!Object.hasOwn(ADAPTERS, String(adapter))) throw new ApiError('HOMEASSIST_ADAPTER_NOT_FOUND')
      const turn = ++pairing
      if (Number(seconds) * 1000 >= FOUND_AFTER) later(FOUND_AFTER, () => find(String(adapter), turn))
    }),
  }
  return Object.fromEntries(Object.entries(calls).map(([name, answer]) => [name.replace(' ', ` ${PATH}/`), answer]))
}
