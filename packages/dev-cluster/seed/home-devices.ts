import type { Cluster } from '../cluster'
import type { Device } from '../home-automation/readings'
import { homeDevicesOf } from '../resources/home-automation'
import { DAY, HOUR } from '../store'

/** adapter | name | room | type | manufacturer, model | capabilities | battery, "away", "new" for one not adopted yet */
const DEVICES = `
zigbee | Dock door | Warehouse | sensor | Nordlicht, Contact S1 | contact, battery | 87
zigbee | Packing table | Warehouse | sensor | Nordlicht, Motion S2 | occupancy, illuminance, battery | 15
zigbee | Cold store | Warehouse | sensor | Nordlicht, Climate S3 | temperature, humidity, battery | 8, away
zigbee | Label printer plug | Warehouse | switch | Ohmwerk, Plug 16 | power, power_watts, energy_kwh |
zigbee | Heat gun plug | Workshop | switch | Ohmwerk, Plug 16 | power, power_watts, energy_kwh |
zigbee | Workshop air | Workshop | sensor | Nordlicht, Air S5 | co2, temperature, humidity |
hue | Desk lamp | Office | light | Lumen, Arc | power, brightness, color_temp |
hue | Ceiling | Office | light | Lumen, Panel | power, brightness |
daikin_cloud | Office climate | Office | climate | Polar, Split 35 | temperature, target_temperature, hvac_mode |
zigbee | | | button | Nordlicht, Button B1 | battery | 64
zigbee | | | sensor | Nordlicht, Water S4 | water_leak, battery | 99, new
hue | Hall | Hall | light | Lumen, Arc | power, brightness | new
hue | | | light | Lumen, Spot | power, brightness | new
zigbee | | | cover | Ohmwerk, Shade 2 | position | away, new
`

export function seedHomeDevices({ store, profile }: Cluster): void {
  if (!profile.info.flags.has_homeassist) return
  const random = store.random('home devices')
  for (const line of DEVICES.trim().split('\n')) {
    const [adapter = '', name = '', room = '', type = '', maker = '', can = '', marks = ''] = line
      .split('|')
      .map((cell) => cell.trim())
    const [manufacturer = '', model = ''] = maker.split(', ')
    const number = random.hex(12)
    const battery = Number.parseInt(marks)
    const device: Device = {
      ...{ id: `${adapter}-${number}`, native_id: `0x${number}`, name, room, adapter, manufacturer, model, type },
      ...{ room_source: adapter === 'hue' ? 'hue' : room && 'operator', profile: model.toLowerCase() },
      ...{ capabilities: can.split(', '), adopted: !marks.includes('new'), available: !marks.includes('away') },
      ...(marks.includes('away') && { gone_since: store.ago(9 * HOUR) }),
      told: battery ? [{ capability: 'battery', value: battery, at: 0 }] : [],
    }
    homeDevicesOf(store).seed(device, { created: store.ago(120 * DAY) })
  }
}
