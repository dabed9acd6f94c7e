import type { Cluster } from '../cluster'
import type { BannedIp } from '../resources/banned-ips'
import { DAY, HOUR } from '../store'

const BANS: readonly [seconds: number, ban: Omit<BannedIp, 'ip_hash'>][] = [
  [5 * HOUR, { ip: '198.51.100.66', ban_type: 'login', reason: '20 wrong passwords in 5 minutes', ip_country: 'US' }],
  [DAY, { ip: '203.0.113.77', ban_type: 'rate_limit', reason: '4,000 requests in a minute', ip_country: 'SG' }],
  [6 * DAY, { ip: '192.0.2.200', ban_type: 'login', reason: '20 wrong passwords in 5 minutes' }],
  [19 * DAY, { ip: '2001:db8::8a2e:370:7334', ban_type: 'manual', reason: 'Ordered and never paid', ip_country: 'BE' }],
]

export function seedBannedIps({ store }: Cluster): void {
  const bans = store.collection<BannedIp>('ip_bans')
  const random = store.random('banned addresses')
  for (const [seconds, ban] of BANS) {
    bans.seed({ ...ban, ip_hash: random.hex(64) }, { created: store.ago(seconds) })
  }
}
