// The consumption of the metering devices, and their ranking.

import { Logger } from '#core/events/logger'
import { ClusterHome } from '../model/cluster-home'
import { nameOf } from '../model/devices'
import type { Device } from '../model/records'

/** "Today" means the last 24 hours. */
export const ENERGY_RANGES = [
  { value: '24h', label: 'Today', seconds: 86_400, buckets: 24 },
  { value: '7d', label: '7 days', seconds: 7 * 86_400, buckets: 7 },
  { value: '30d', label: '30 days', seconds: 30 * 86_400, buckets: 30 },
] as const

export interface Consumption {
  /** The consumption of each meter, by its id. */
  kwh: ReadonlyMap<string, number>
  /** The meters whose consumption isn't known. */
  missing: readonly string[]
  /** The meters whose history the cluster could not look through as far back as was asked. */
  cut: readonly string[]
}

const METER = 'energy_kwh'
const log = new Logger('HomeAssist - Energy')

export const isMeter = ({ capabilities }: Device): boolean => capabilities.includes(METER)

/** Reads the consumption. It fails when no meter's history can be read. */
export async function readConsumption(
  ids: readonly string[],
  { seconds, buckets }: { seconds: number; buckets: number },
): Promise<Consumption> {
  const to = Math.floor(Date.now() / 1000)
  const window = { from: to - seconds, to, buckets }
  const answers = await Promise.allSettled(ids.map((id) => ClusterHome.history(id, METER, window)))
  const kwh = new Map<string, number>()
  const missing: string[] = []
  const cut: string[] = []
  for (const [i, answer] of answers.entries()) {
    const id = ids[i]!
    if (answer.status === 'rejected') {
      log.debug('energy history failed for', id, answer.reason)
      missing.push(id)
      continue
    }
    if (answer.value.truncated) cut.push(id)
    kwh.set(
      id,
      answer.value.buckets.reduce((sum, { delta }) => sum + (Number(delta) || 0), 0),
    )
  }
  const [first] = answers
  if (first?.status === 'rejected' && missing.length === ids.length) throw first.reason
  return { kwh, missing, cut }
}

/** The power that a device draws now, or null if it doesn't tell. */
const wattsOf = ({ state }: Device): number | null => (typeof state.power_watts === 'number' ? state.power_watts : null)

/** The power that all devices draw together; null when none of them tells. */
export function drawnBy(devices: readonly Device[]): number | null {
  const watts = devices.map(wattsOf).filter((one) => one !== null)
  return watts.length > 0 ? watts.reduce((sum, one) => sum + one) : null
}

/** The meters that have used anything, the largest first; `share` is in percent of that one. */
export function rankMeters(meters: readonly Device[], kwh: ReadonlyMap<string, number>) {
  const used = meters
    .map((device) => ({ device, name: nameOf(device), kwh: kwh.get(device.id) ?? 0, watts: wattsOf(device) }))
    .filter((one) => one.kwh > 0)
    .toSorted((a, b) => b.kwh - a.kwh)
  const most = used[0]?.kwh ?? 0
  return used.map((one) => ({ ...one, share: Math.max(2, Math.round((one.kwh / most) * 100)) }))
}
