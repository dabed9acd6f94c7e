import { address } from '#components/format/address'
import { listOf, recordsIn } from '#components/format/row'
import { ClusterInfo } from '#core/cluster/cluster-info'
import { ClusterRest, isNoAnswer, NoAnswerError } from '#core/cluster/cluster-rest'
import { isObject, messageOf } from '#libs/values'
import { deviceFrom, type Adapter, type Device, type History, type Value } from './records'

/** Asks the home automation of the window's cluster. A refusal carries the cluster's code as its message. */
export const askHome = async (method: string, path: string, body?: object): Promise<Record<string, unknown>> => {
  const answer = await ClusterRest.request(method, `_system/homeassist/${path}`, { body })
  return isObject(answer) ? answer : {}
}

/** The reason of a failure: the cluster's own code, if there was an answer. */
export const reasonOf = (error: unknown): string =>
  isNoAnswer(error) ? 'The cluster did not answer.' : messageOf(error)

const devicePath = (id: string) => address`devices/${id}`

/** Makes a call whose answer says no more than that it was done. */
const tellHome = async (method: string, path: string, body?: object): Promise<void> =>
  void (await askHome(method, path, body))

/** Every call about devices. */
export const ClusterHome = {
  /** Does the cluster run home automation? This fails when the cluster does not say. */
  async isThere(): Promise<boolean> {
    const isThere = await ClusterInfo.hasHomeAutomation()
    if (!isThere && !ClusterInfo.info) throw new NoAnswerError()
    return isThere
  },
  adapters: async (): Promise<Adapter[]> =>
    recordsIn((await askHome('GET', 'status')).adapters).map(({ name, connected }) => ({
      name: String(name),
      connected: connected === true,
    })),
  /** All devices, adopted or not. */
  devices: async (): Promise<Device[]> =>
    recordsIn((await askHome('GET', 'devices?include_unadopted=1')).devices).map(deviceFrom),
  device: async (id: string): Promise<Device> => deviceFrom(await askHome('GET', devicePath(id))),
  rooms: async (): Promise<string[]> => listOf((await askHome('GET', 'rooms')).rooms).map(String),
  capabilities: () => askHome('GET', 'capabilities'),

  /** `from` and `to` in seconds. */
  async history(id: string, capability: string, window: { from: number; to: number; buckets: number }) {
    const { from, to, buckets } = window
    const query = address`capability=${capability}&from=${from}&to=${to}&buckets=${buckets}`
    const answer = await askHome('GET', `${devicePath(id)}/history?${query}`)
    return { buckets: recordsIn(answer.buckets), truncated: answer.truncated === true } as unknown as History
  },

  identify: (id: string) => tellHome('POST', `${devicePath(id)}/identify`),
  command: (id: string, capability: string, value: Value) =>
    tellHome('POST', `${devicePath(id)}/command`, { capability, value }),
  /** Without a room the device keeps the one that its hub gave it. */
  adopt: (id: string, room?: string) => tellHome('POST', `${devicePath(id)}/adopt`, room === undefined ? {} : { room }),
  /** Answers a text for each device that could not be adopted. */
  adoptAll: async (ids: readonly string[], room: string): Promise<string[]> =>
    listOf((await askHome('POST', 'devices/adopt', { ids, assign_room: room })).failed).map(String),
  rename: (id: string, name: string, room: string) => tellHome('POST', `${devicePath(id)}/rename`, { name, room }),
  forget: (id: string) => tellHome('DELETE', devicePath(id)),
  /** Lets new devices join for so many seconds; 0 ends that. */
  pair: (adapter: string, seconds: number) => tellHome('POST', 'pair', { adapter, seconds }),
}
