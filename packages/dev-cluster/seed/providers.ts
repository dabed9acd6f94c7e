import type { Cluster } from '../cluster'
import type { Binding, Provider } from '../resources/providers'
import { DAY, HOUR } from '../store'

export function seedProviders({ store }: Cluster): void {
  const providers = store.collection<Provider>('service_providers')
  const bindings = store.collection<Binding>('service_bindings')
  const created = store.ago(90 * DAY)
  const seed = (name: string, type: string, more: Partial<Provider>) =>
    providers.seed({ name, type, enabled: true, config: {}, secrets: {}, ...more }, { created })

  const mail = seed('postmark-production', 'postmark', {
    state: 'ok',
    last_tested_at: store.ago(3 * HOUR),
    last_details: { server: 'haldenmoss', server_id: 88_412, delivery_type: 'Sandbox' },
    probe: { delivery_type: 'Live', note: 'Moved to a server of its own in October.' },
    config: { from: 'orders@haldenmoss.example', message_stream: 'outbound' },
    secrets: { server_token: 'good' },
  })
  const payments = seed('stripe-shop', 'stripe', {
    state: 'failing',
    last_error: 'The secret key was refused.',
    last_tested_at: store.ago(2 * DAY),
    last_details: { mode: 'live', business: 'Halden & Moss', charges_enabled: true, details_submitted: false },
    config: { publishable_key: 'pk_live_haldenmoss' },
    secrets: { secret_key: 'wrong' },
  })
  seed('shelf-cache', 'redis', { config: { host: 'localhost', port: 6379 } })
  seed('warehouse-channel', 'relay', {
    enabled: false,
    state: 'ok',
    last_tested_at: store.ago(40 * DAY),
    last_details: { server: 'localhost:9000', signed: false },
    config: { url: 'http://localhost:9000/hook' },
  })

  bindings.seed({ purpose: 'transactional_email', provider_guid: mail._meta.guid }, { created })
  bindings.seed({ purpose: 'payments', provider_guid: payments._meta.guid, provider_entity: 2 }, { created })
  bindings.seed({ purpose: 'map_tiles', provider_guid: 'removed' }, { created })
}
