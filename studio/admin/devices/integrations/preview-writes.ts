// Answers the calls that change an integration, in place of a node, which doesn't take them yet. Nothing leaves the
// page: changes are kept until the window loads again.

import { HELD, type Config, type IntegrationRecord } from './integrations'

/** The kinds that can be connected, as far as it matters here. */
const KINDS: Readonly<Record<string, { label: string; signsIn?: true }>> = {
  unifi: { label: 'UniFi Protect & Access' },
  zigbee: { label: 'Zigbee (Zigbee2MQTT)' },
  hue: { label: 'Philips Hue bridge' },
  daikin_cloud: { label: 'Daikin (Onecta cloud)', signsIn: true },
}

const UNREACHABLE = 'connect: no route to host'
const SAMPLES: readonly IntegrationRecord[] = [
  {
    id: 'unifi-1',
    type: 'unifi',
    name: 'Office console',
    status: 'connected',
    detail: '',
    device_count: 20,
    managed_by: 'ui',
    config: { host: '192.168.1.2', protect_key: HELD, access_key: HELD },
  },
  {
    id: 'hue-1',
    type: 'hue',
    name: 'Hue bridge',
    status: 'error',
    device_count: 0,
    detail: `dial tcp 192.168.1.3:443: ${UNREACHABLE}`,
    managed_by: 'ui',
    config: { host: '192.168.1.3', app_key: HELD },
  },
  {
    id: 'zigbee-cfg',
    type: 'zigbee',
    name: 'Zigbee radio',
    status: 'connected',
    detail: '',
    device_count: 14,
    managed_by: 'config',
    config: { broker: 'localhost:1883', base_topic: 'zigbee2mqtt', password: HELD },
  },
]

/** The number of times that a new connection is asked about before its provider has agreed. */
const READS_UNTIL_SIGNED_IN = 4

const refuse = (code: string, detail = '') => new Error(`HOMEASSIST_INTEGRATION_${code}${detail && `: ${detail}`}`)
const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))

export function createPreviewWrites(wait = pause) {
  const records = new Map(SAMPLES.map((record) => [record.id, structuredClone(record)]))
  const reads = new Map<string, number>()
  let made = 0

  function find(id: string): IntegrationRecord {
    const record = records.get(id)
    if (!record) throw refuse('NOT_FOUND')
    return record
  }
  function findOwn(id: string): IntegrationRecord {
    const record = find(id)
    if (record.managed_by === 'config') throw refuse('READ_ONLY', 'this one comes from config.toml')
    return record
  }

  return {
    async get(id: string): Promise<IntegrationRecord> {
      await wait(140)
      const record = find(id)
      if (record.status === 'unauthorized') {
        reads.set(id, (reads.get(id) ?? 0) + 1)
        if (reads.get(id) === READS_UNTIL_SIGNED_IN)
          Object.assign(record, { status: 'connected', device_count: 1, detail: '' })
      }
      return structuredClone(record)
    },

    /** Makes an integration. If its kind needs a sign-in, the answer has the address for that. */
    async create(
      type: string,
      name: string,
      config: Config,
    ): Promise<IntegrationRecord | { id: string; authorize_url: string }> {
      await wait(900)
      const { protect_key, access_key, host } = config
      if (type === 'unifi' && access_key && access_key === protect_key) {
        throw refuse(
          'REJECTED',
          "the console refused the Access token (401). The Protect key and the Access token are different credentials from different apps, and each returns a plausible 401 to the other's API.",
        )
      }
      if (String(host ?? '').startsWith('10.')) {
        const reason = `dial tcp ${host}:443: ${UNREACHABLE}. The node has to be able to reach the console directly.`
        throw refuse('UNREACHABLE', reason)
      }
      const kind = Object.hasOwn(KINDS, type) ? KINDS[type] : undefined
      const record: IntegrationRecord = {
        id: `${type}-new-${++made}`,
        type,
        name: name || (kind?.label ?? type),
        detail: '',
        managed_by: 'ui',
        ...(kind?.signsIn ? { status: 'unauthorized', device_count: 0 } : { status: 'connected', device_count: 3 }),
        config: { ...config },
      }
      records.set(record.id, record)
      if (!kind?.signsIn) return structuredClone(record)
      return { id: record.id, authorize_url: `https://example.com/connect?provider=daikin&state=${record.id}` }
    },

    async update(id: string, { name, config }: { name: string; config: Config }): Promise<IntegrationRecord> {
      await wait(700)
      const record = findOwn(id)
      Object.assign(record, { name: name || record.name, status: 'connected', detail: '' })
      Object.assign(record.config, config)
      return structuredClone(record)
    },

    async remove(id: string): Promise<{ ok: true }> {
      await wait(400)
      records.delete(findOwn(id).id)
      return { ok: true }
    },

    async test(id: string): Promise<{ ok: true; device_count: number; status: string }> {
      await wait(800)
      const { status, detail, device_count } = find(id)
      if (status === 'error') throw refuse('UNREACHABLE', detail)
      return { ok: true, device_count, status }
    },
  }
}
