import type { Cluster } from '../cluster'
import { homeDevicesOf } from '../home-automation/devices'
import { BATTERY_PERCENT, type Device } from '../home-automation/readings'
import { DAY, HOUR } from '../store'

/**
 * One device a line: adapter | name | room | type | manufacturer, model | capabilities | marks. Marks are the battery's
 * charge, what happens around the device, "away", "asleep", "silent" for one that has said nothing yet, and "new" for
 * one not adopted yet.
 */
const DEVICES = `
zigbee | Dock door 1 | Loading dock | door | Nordlicht, Contact S1 | contact, battery | 87
zigbee | Forklift charger | Loading dock | switch | Ohmwerk, Plug 32 | power, power_watts, energy_kwh | charger
zigbee | Cold store door | Cold store | door | Nordlicht, Contact S1 | contact, battery | 71
zigbee | Cold store temperature | Cold store | sensor | Nordlicht, Climate S3 | temperature, humidity, battery | 15 cold
zigbee | Cold store compressor | Cold store | switch | Ohmwerk, Heavy Duty 40A | power, power_watts, energy_kwh | compressor
zigbee | Leak sensor, evaporator tray | Cold store | sensor | Nordlicht, Water S4 | water_leak, battery | 8 away
hue | Packing hall lamps | Packing hall | light | Lumen, Panel | power, brightness, color_temp |
hue | Label bench | Packing hall | light | Lumen, Arc | power, brightness, color_hex |
daikin_cloud | Packing hall climate | Packing hall | climate | Polar, Split 35 | power, temperature, target_temperature, hvac_mode |
zigbee | | | button | Nordlicht, Button B1 | press, battery, link_quality | 64 asleep
zigbee | | | sensor | Nordlicht, Motion S2 | occupancy, illuminance, battery | 99 new
zigbee | | | sensor | , Water S4 | water_leak, battery | new silent asleep
hue | Yard light | Yard | light | Lumen, Flood | power, brightness | new
hue | | | light | Lumen, Spot | power, brightness | new away
`

export function seedHomeDevices({ store, profile }: Cluster): void {
  if (!profile.info.flags.has_homeassist) return
  const random = store.random('home devices')
  for (const line of DEVICES.trim().split('\n')) {
    const [adapter = '', name = '', room = '', type = '', maker = '', can = '', marks = ''] = line
      .split('|')
      .map((cell) => cell.trim())
    const [manufacturer = '', model = ''] = maker.split(',').map((part) => part.trim())
    const is = (mark: string) => marks.includes(mark)
    const capabilities = can.split(', ')
    const number = random.hex(12)
    const battery = Number.parseInt(marks)
    const last = store.ago(is('away') ? 3 * DAY : is('asleep') ? 5 * HOUR : 0)
    const heard = is('silent') ? {} : Object.fromEntries(capabilities.map((capability) => [capability, last]))
    const device: Device = {
      // A hub may name its devices as it likes.
      id: type === 'button' ? `${adapter}/hall ${number}` : `${adapter}-${number}`,
      native_id: `0x${number}`,
      name,
      room,
      adapter,
      manufacturer,
      model,
      type,
      capabilities,
      room_source: room && (adapter === 'hue' ? 'hue' : 'operator'),
      profile: model.toLowerCase(),
      adopted: !is('new'),
      available: !is('away'),
      heard,
      since: store.ago(120 * DAY),
      habit: /cold|compressor|charger|asleep/.exec(marks)?.[0] ?? '',
      new_battery: store.ago((100 - (battery || 100)) * BATTERY_PERCENT),
      told: [],
    }
    homeDevicesOf(store).seed(device, { created: device.since })
  }
}
