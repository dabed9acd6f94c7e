import { ApiError } from '../errors'
import { CAPABILITIES } from '../home-automation/capabilities'
import { makeDashboard } from '../home-automation/dashboard'
import { changeDevice, deviceOf, homeDevicesOf, obey, reportDevice, shownDevice } from '../home-automation/devices'
import { historyOf, readingOf, stateOf, type Device, type Value } from '../home-automation/readings'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Resource } from '../routes'
import { CATALOG, INTEGRATIONS } from '../seed/integrations'

const PATH = '_system/homeassist'
const ADAPTERS = { zigbee: true, hue: true, daikin_cloud: false }
const WRITES = 'manage_local_devices'
/** How long a device takes to say that it obeyed, and a new one to be found, in milliseconds. */
const OBEYS_AFTER = 300
const FOUND_AFTER = 5_000
/** The devices that the radios find, in turn: something to switch, and something that senses. */
const NEW_DEVICES = [
  { manufacturer: 'Ohmwerk', model: 'Plug 10', type: 'switch', profile: 'plug', capabilities: ['power'] },
  {
    manufacturer: 'Nordlicht',
    model: 'Motion S2',
    type: 'sensor',
    profile: 'motion',
    capabilities: ['occupancy', 'illuminance', 'battery'],
  },
]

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
  const writing =
    (answer: Answer): Answer =>
    (call) => {
      requirePermission(call.user, WRITES)
      return answer(call)
    }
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
  /** Whether something like a door has changed since its last report. That is told before readings that only go on. */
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
  let found = 0
  function find(adapter: string, turn: number): void {
    if (pairing !== turn) return
    const number = store.random(`paired ${devices.all().length}`).hex(12)
    const id = `${adapter}-${number}`
    const made = { id, native_id: `0x${number}`, name: '', room: '', room_source: '', adapter }
    const about = NEW_DEVICES[found++ % NEW_DEVICES.length]!
    const now = store.seconds()
    const life = { available: true, adopted: false, since: now, new_battery: now, habit: '', heard: {}, told: [] }
    devices.create({ ...made, ...about, ...life })
    reportDevice(cluster, id)
  }

  const calls: Record<string, Answer> = {
    'GET status': () => ({
      adapters: Object.entries(ADAPTERS).map(([name, connected]) => ({ name, connected })),
      devices_total: devices.all().length,
      devices_adopted: devices.all().filter(({ adopted }) => adopted).length,
    }),
    'GET devices': ({ query }) => {
      const asked = devices.all().filter(({ adopted }) => adopted || query.include_unadopted === '1')
      return { devices: asked.map(shownDevice) }
    },
    'GET devices/:id': ({ params }) => shownDevice(deviceOf(store, params.id!)),
    'GET devices/:id/history': ({ params, query }) => {
      const device = deviceOf(store, params.id!)
      const { capability = '' } = query
      if (!CAPABILITIES[capability]) throw new ApiError('INVALID_BODY', { fields: ['capability'] })
      const to = Math.min(numberIn(query.to, Infinity), store.seconds())
      const buckets = Math.min(numberIn(query.buckets, 96), 1_000)
      return historyOf(device, capability, { from: numberIn(query.from, to - 86_400), to, buckets })
    },
    'GET capabilities': () => {
      const known = Object.entries(CAPABILITIES)
      return {
        capabilities: CAPABILITIES,
        recorded: known.flatMap(([name, { record }]) => (record ? [name] : [])),
        device_types: [...new Set(devices.all().map(({ type }) => type))],
        sensor_capabilities: known.flatMap(([name, { kind }]) => (kind === 'state' ? [] : [name])),
      }
    },
    'GET rooms': () => ({
      rooms: [...new Set(devices.all().flatMap(({ room }) => room || []))].toSorted(),
    }),
    'GET integrations': () => ({ integrations: INTEGRATIONS }),
    'GET integrations/catalog': () => ({ catalog: CATALOG }),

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
    'POST devices/:id/adopt': writing((call) =>
      changeDevice(cluster, call.params.id!, { adopted: true, ...roomIn(recordIn(call).room) }),
    ),
    'POST devices/adopt': writing((call) => {
      const { ids, assign_room } = recordIn(call)
      const asked = (Array.isArray(ids) ? ids : []).map(String)
      const known = new Set(devices.all().map(({ id }) => id))
      for (const id of asked) if (known.has(id)) changeDevice(cluster, id, { adopted: true, ...roomIn(assign_room) })
      return { failed: asked.filter((id) => !known.has(id)).map((id) => `${id}: no such device`) }
    }),
    'POST devices/:id/rename': writing((call) => {
      const device = deviceOf(store, call.params.id!)
      const [name, room] = [recordIn(call).name ?? '', recordIn(call).room ?? ''].map(String)
      const moved = room === device.room ? {} : { room, room_source: room && 'operator' }
      changeDevice(cluster, device.id, { name, ...moved })
    }),
    'DELETE devices/:id': writing(({ params }) =>
      changeDevice(cluster, params.id!, { adopted: false, name: '', room: '', room_source: '' }),
    ),
    'POST dashboard': (call) => {
      const { uri = '', title = 'Home' } = recordIn(call)
      const address = String(uri).replace(/^\/+/, '')
      if (!address) throw new ApiError('INVALID_BODY', { fields: ['uri'] })
      requirePermission(call.user, 'setting_edit_blueprints')
      const blueprint_guid = makeDashboard(cluster, call.user, address, String(title))
      return { uri: address, open: `${origins.cluster}/${address}`, blueprint_guid }
    },
    'POST pair': writing((call) => {
      const { adapter = '', seconds = 0 } = recordIn(call)
      if (!Object.hasOwn(ADAPTERS, String(adapter))) throw new ApiError('HOMEASSIST_ADAPTER_NOT_FOUND')
      const turn = ++pairing
      if (Number(seconds) * 1000 >= FOUND_AFTER) later(FOUND_AFTER, () => find(String(adapter), turn))
    }),
  }
  return Object.fromEntries(
    Object.entries(calls).map(([name, answer]) => [name.replace(' ', ` ${PATH}/`), there(answer)]),
  )
}
