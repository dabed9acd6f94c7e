import type { Block } from '../blueprints/records'
import type { Cluster } from '../cluster'
import { SERVING_NODE } from '../logs'
import { AUDIT_EVENTS, auditedRequests, auditLog, type AuditEvent } from '../resources/audit'
import { fullName } from '../rights'
import { DAY, HOUR, MINUTE, type Fields } from '../store'

const SAFARI = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.1'
const LIST = 'https://stock.supplier.example/list'
/** A host name with markup in it: pages must show what strangers had a block ask for, and never run it. */
const MARKUP = `"><img src=x onerror=alert('host')>.example`

/** Fields that name the first block of a type. */
function blockOf(blocks: readonly Block[], type: string) {
  const { _meta, blueprint_guid } = (blocks.find((block) => block.type === type) ?? {}) as Partial<Block & Named>
  return { action_type: type, ...(_meta && { action_guid: _meta.guid, blueprint_guid }) }
}
type Named = { _meta: { guid: string } }

/** Two months of the audit log, and a day of what blueprints asked of other hosts. */
export function seedAudit({ store, users }: Cluster): void {
  const blocks = store.collection<Block>('blueprintactions').all()
  const call = blockOf(blocks, 'function_http_request')
  const label = blockOf(blocks, 'carrierconnection_create_label')
  const userOf = (name: string) => users.all().find(({ username }) => username === name)!
  const about = (username: string) => ({ user_guid: userOf(username)._meta.guid, username })
  /** Accounts that are gone have no page. */
  const gone = { username: 'intern' }

  const entries: readonly [event: AuditEvent, ago: number, by: string | null, data: Fields][] = [
    ['created_ip_range', 61 * DAY, 'demo', { range: '10.0.4.0/24' }],
    ['created_cluster_admin', 58 * DAY, 'demo', about('support')],
    ['created_user', 58 * DAY, 'demo', { ...about('support'), is_admin: true }],
    ['removed_storage', 44 * DAY, 'demo', { storage: 'leads', documents: 1_204, index_dropped: true }],
    ['revoked_cluster_admin', 41 * DAY, 'demo', about('support')],
    ['modified_version', 33 * DAY, 'demo', { version: '20.4.1-9f3c1a7b' }],
    ['removed_ip_range', 30 * DAY, 'demo', { ip: '10.0.3.0/24' }],
    ['created', 21 * DAY, 'tomas', { label: 'carrier.secret' }],
    ['removed', 21 * DAY - HOUR, 'tomas', { label: 'carrier.key' }],
    ['created_user', 17 * DAY, 'demo', { ...gone, is_admin: false }],
    [
      ...(['removed_storage', 12 * DAY, 'demo'] as const),
      { storage: 'newsletter', documents: 0, index_dropped: false, index_drop_error: 'index_closed_exception' },
    ],
    ['removed_user', 6 * DAY, 'demo', gone],
    ['granted_cluster_admin', 5 * DAY, 'demo', about('yara')],
    ['revoked_cluster_admin', 5 * DAY - 3 * HOUR, 'demo', about('yara')],
    ['cleared_banned_ip', 3 * DAY, 'demo', { ip: '203.0.113.77' }],
    ['reset_user_login_attempts', 3 * DAY - MINUTE, 'demo', { username: 'mira' }],
    ['view_secure', 2 * DAY, 'tomas', { label: 'carrier.secret' }],
    [
      ...(['blocked_outbound_request', 30 * HOUR, null] as const),
      {
        ...call,
        host: MARKUP,
        url: `https://${MARKUP}/`,
        resolved_ip: '10.0.0.12',
        resolution: 'Ask the owner of this address for its public name.',
      },
    ],
    [
      ...(['blocked_outbound_request', 20 * HOUR, null] as const),
      {
        ...call,
        url: 'ftp://stock.supplier.example/list.csv',
        reason: 'blocked_scheme',
        message: 'Use https instead.',
      },
    ],
    [
      ...(['blocked_outbound_request', 7 * HOUR, null] as const),
      {
        ...call,
        host: 'scales.warehouse.internal',
        url: 'http://scales.warehouse.internal/weight',
        count: 214,
        allowlist_entries: ['scales.warehouse.internal', '10.0.0.0/24'],
      },
    ],
    ['cluster_admin_login', 4 * HOUR, 'demo', { method: 'password', verified: false, user_agent: SAFARI }],
    [
      ...(['cluster_admin_login', 3 * HOUR, 'demo'] as const),
      { method: 'passwordless_email', verified: true, ip: '192.0.2.14', user_agent: SAFARI, count: 3 },
    ],
  ]
  const log = auditLog(store)
  for (const [event, ago, by, data] of entries) {
    const created = store.ago(ago)
    const user = by === null ? {} : { name: fullName(userOf(by)), username: by }
    const { count = 1 } = data
    const details = { ...data, count, first_seen: created, last_seen: created + (Number(count) > 1 ? 38 * MINUTE : 0) }
    // The second node writes its details as text.
    const rest = event === 'modified_version' ? { payload: JSON.stringify(details) } : { data: details }
    const node = event === 'modified_version' ? 'node-2' : SERVING_NODE
    log.seed({ event, type: AUDIT_EVENTS[event], ...user, node, ...rest }, { created })
  }

  const asked: readonly [method: string, url: string, perHour: number, block: object][] = [
    ['GET', LIST, 12, call],
    ['POST', 'https://partner.example/hook', 1, call],
    ['POST', 'https://api.carrier.example/v3/labels', 41, label],
    ['PUT', `https://api.carrier.example/v3/pickups?${'reference=HM-2041&'.repeat(8)}window=08-12`, 3, label],
    ['DELETE', 'https://api.carrier.example/v3/labels/88120', 1, label],
    ['PATCH', 'https://crm.example/contacts/4711', 2, call],
    ['OPTIONS', 'https://partner.example/hook', 1, {}],
  ]
  const requests = auditedRequests(store)
  const random = store.random('audited requests')
  const thisHour = Math.floor(store.seconds() / HOUR) * HOUR
  for (let ago = 24; ago > 0; ago--) {
    const created = thisHour - ago * HOUR
    for (const [method, url, perHour, block] of asked) {
      if (perHour < 3 && random() < 0.8) continue
      const count = perHour < 3 ? perHour : random.int(1, 2 * perHour)
      const first_seen = created + random.int(0, 10) * MINUTE
      const last_seen = count > 1 ? first_seen + random.int(5, 45) * MINUTE : first_seen
      const { host } = new URL(url)
      requests.seed({ method, url, host, ...block, count, first_seen, last_seen, node: SERVING_NODE }, { created })
    }
  }
}
