import { ApiError } from '../errors'
import { collection, recordIn, type Resource } from '../routes'

export interface LocalDevice {
  device_type: 'dobot' | 'zebra_printer'
  model: string
  serial: string
  ip: string
  status: string
  status_port: number
}

const PATH = '_system/local_devices'
const KINDS = ['dobot', 'zebra_printer'] as const
/** One address, a network as "10.0.4.0/24", or a span as "10.0.4.10-10.0.4.40". */
const ADDRESSES = /^[\da-f.:]+(?:\/\d{1,3}|-[\da-f.:]+)?$/i

/** Robot arms and label printers in the cluster's own network, and where it looks for them. */
export const localDevices: Resource = ({ store, now }) => {
  const devices = store.collection<LocalDevice>('local_devices')
  const ranges = collection({
    path: `${PATH}/ranges`,
    records: store.collection('local_device_ranges'),
    writes: 'manage_local_devices',
    calls: ['search', 'get', 'post', 'delete'],
    accept(fields) {
      const { data } = recordIn({ body: fields })
      const range = recordIn({ body: data })
      if (!ADDRESSES.test(String(range.ip_range))) throw new ApiError('INVALID_BODY', { fields: ['ip_range'] })
      return { ...range, type: range.device_type }
    },
  })
  const searches = KINDS.map((kind) => {
    const records = { ...devices, all: () => devices.all().filter(({ device_type }) => device_type === kind) }
    return collection({ path: `${PATH}/device/${kind}`, records, calls: ['search'] })
  })

  return {
    ...Object.assign({}, ranges, ...searches),
    [`GET ${PATH}/device/:kind/:guid/pose`]: ({ params }) => {
      const { serial } = devices.get(params.guid!)
      // A slow wave through six joints; every arm has its own place in it.
      const start = Number(serial.slice(-2))
      return [0, 45, 90, -30, 60, 0].map((rest, joint) => {
        const turn = Math.sin(now() / 9_000 + start + joint)
        return Math.round(100 * (rest + 15 * turn)) / 100
      })
    },
  }
}
