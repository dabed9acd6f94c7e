import { collection, type Resource } from '../routes'
import { audit } from './audit'

export interface BannedIp {
  ip: string
  ip_hash: string
  ban_type: string
  reason: string
  ip_country?: string
}

/** Addresses that the cluster doesn't answer. It bans them itself; operators lift a ban by removing it. */
export const bannedIps: Resource = ({ store }) =>
  collection<BannedIp>({
    path: '_system/ip_bans',
    records: store.collection('ip_bans'),
    calls: ['search', 'get', 'delete'],
    wrote({ user }, after, before) {
      if (before && !after) audit(store, user, 'cleared_banned_ip', { ip: before.ip })
    },
  })
