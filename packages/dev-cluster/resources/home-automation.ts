import type { Cluster } from '../cluster'
import { ApiError } from '../errors'
import { makeDashboard } from '../home-automation/dashboard'
import { CAPABILITIES, historyOf, readingOf, type Device } from '../home-automation/readings'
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
function shown(device: Stored<Device>, now: number) {
  const { _meta, told: _told, gone_since, ...record } = device
  const last_seen = device.available ? now : (gone_since ?? now)
  const values = device.capabilities.map((capability) => [capability, readingOf(device, capability, last_seen)])
  return { ...record, last_seen, state: Object.fromEntries(values) as Record<string, unknown> }
}

/** Tells everybody who follows the device. Without a capability only the record has changed. */
export function reportDevice({ store, channels }: Cluster, id: string, capability?: string, changed = true): void {
  const at = store.seconds()
  const device = shown(deviceOf(store, id), at)
  const message = { device, at, changed, ...(capability && { capability, value: device.state[capability] }) }
  for (const channel of ['all', id])
    channels.publish(`homeassistdevices:updates:${channel}`, 'homeassist_device', message)
}

/** A device does what somebody at it would have done. */
export function playDevice(cluster: Cluster, { id, capability, value, available }: Fields): void {
  const { store } = cluster
  const { _meta, ...device } = deviceOf(store, String(id))
  const told = capability ? [{ capability: String(capability), value: value as string, at: store.seconds() }] : []
  const there = available === undefined ? device.available : available === true
  const gone_since = there ? undefined : store.seconds()
  homeDevicesOf(store).replace(_meta.guid, { ...device, told: [...device.told, ...told], available: there, gone_since })
  reportDevice(cluster, device.id, told[0]?.capability)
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
  const change = ({ _meta, ...device }: Stored<Device>, fields: Partial<Device>) =>
    void devices.replace(_meta.guid, { ...device, ...fields })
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
  traffic.every(
    () => 2_000 + Math.random() * 4_000,
    () => {
      const device = pick(devices.all().filter(({ available }) => available))
      if (device) reportDevice(cluster, device.id, pick(device.capabilities), Math.random() > 1 / 3)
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
    devices.create({ ...made, ...about, capabilities, available: true, adopted: false, told: [] })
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
      return { devices: asked.map((device) => shown(device, store.seconds())) }
    }),
    'GET devices/:id': there(({ params }) => shown(deviceOf(store, params.id!), store.seconds())),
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
        capabilities: Object.fromEntries(known.map(([name, { value: _value, ...about }]) => [name, about])),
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
      later(OBEYS_AFTER, () => {
        const told = { capability: String(capability), value: value as string, at: store.seconds() }
        change(deviceOf(store, device.id), { told: [...device.told, told] })
        reportDevice(cluster, device.id, told.capability)
      })
    }),
    'POST devices/:id/adopt': writing((call) => {
      change(deviceOf(store, call.params.id!), { adopted: true, ...roomIn(recordIn(call).room) })
      reportDevice(cluster, call.params.id!)
    }),
    'POST devices/adopt': writing((call) => {
      const { ids, assign_room } = recordIn(call)
      const asked = (Array.isArray(ids) ? ids : []).map(String)
      const known = new Map(devices.all().map((device) => [device.id, device]))
      for (const id of asked) if (known.has(id)) change(known.get(id)!, { adopted: true, ...roomIn(assign_room) })
      return { failed: asked.flatMap((id) => (known.has(id) ? [] : [`${id}: no such device`])) }
    }),
    'POST devices/:id/rename': writing((call) => {
      const { name = '', room = '' } = recordIn(call)
      const own = { name: String(name), room: String(room), room_source: room ? 'operator' : '' }
      change(deviceOf(store, call.params.id!), own)
      reportDevice(cluster, call.params.id!)
    }),
    'DELETE devices/:id': writing(({ params }) => {
      change(deviceOf(store, params.id!), { adopted: false })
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
