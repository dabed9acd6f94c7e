import type { Cluster } from '../cluster'
import type { LocalDevice } from '../resources/local-devices'
import { DAY } from '../store'

const DEVICES: readonly LocalDevice[] = [
  arm('Packing arm CR5', 'CR5-2207-14', '10.0.4.21', 'idle'),
  arm('Sorting arm CR3', 'CR3-2311-52', '10.0.4.22', 'running'),
  printer('ZD421', 'D2J2241-08', '10.0.5.11', 'ready'),
  printer('ZT230', 'T5K1907-31', '10.0.5.12', 'out of paper'),
]

function arm(model: string, serial: string, ip: string, status: string): LocalDevice {
  return { device_type: 'dobot', model, serial, ip, status, status_port: 22000 }
}

function printer(model: string, serial: string, ip: string, status: string): LocalDevice {
  return { device_type: 'zebra_printer', model, serial, ip, status, status_port: 80 }
}

const ARM_PORTS = { communication_port: 29999, dobot_high_feedback_port: 30004, dobot_low_feedback_port: 30005 }
const RANGES = [
  { type: 'dobot', device_type: 'dobot', ip_range: '10.0.4.0/24', status_port: 22000, ...ARM_PORTS },
  { type: 'zebra_printer', device_type: 'zebra_printer', ip_range: '10.0.5.0/24', status_port: 80, zebra_port: 9200 },
]

export function seedLocalDevices({ store }: Cluster): void {
  const created = store.ago(160 * DAY)
  for (const device of DEVICES) store.collection<LocalDevice>('local_devices').seed(device, { created })
  for (const range of RANGES) store.collection('local_device_ranges').seed(range, { created })
}
