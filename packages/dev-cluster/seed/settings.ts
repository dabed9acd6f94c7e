import type { Cluster } from '../cluster'
import type { Setting } from '../resources/settings'
import { DAY } from '../store'

/** What blocks fall back to when a pin is left open. "true" is on, the empty text off. */
const DEFAULTS = {
  datatable_infinite_scroll: '',
  datatable_reload_button: 'true',
  date_default_format: 'YYYY/MM/DD HH:mm:ss',
  decimal_seperator: ',',
  default_divide_by: '100',
  email_default_from: 'shop@haldenmoss.example',
  input_date_format: 'YYYY/MM/DD',
  input_datetime_format: 'YYYY/MM/DD HH:mm:ss',
  language_browser_enabled: 'true',
  language_default: 'en',
  language_default_fallback: 'true',
  language_query_enabled: '',
  language_user_enabled: 'true',
  messagebird_originator: 'HaldenMoss',
  thousand_seperator: '.',
  timezone: 'Europe/Amsterdam',
}

const SHOP = {
  'shop.currency': 'EUR',
  'shop.country': 'NL',
  'shop.opened': '14 March 1998',
  'shop.slogan': 'Good tools last a lifetime, and then some.',
  'shop.vat_number': 'NL0042.881.B01',
  'warehouse.email': 'packing@haldenmoss.example',
  'warehouse.street': 'Kade 12, Delft',
  'supplier.url': 'https://stock.supplier.example/list',
  'partner.url': 'https://partner.example/hook',
  'orders.smallest': '25',
}

export function seedSettings({ store }: Cluster): void {
  const records = store.collection<Setting>('system_key_value')
  const created = store.ago(280 * DAY)
  const seed = (label: string, value: string, more: Partial<Setting> = {}) =>
    records.seed({ label, value, description: '', is_secure: false, simulating: false, ...more }, { created })

  for (const [label, value] of Object.entries({ ...DEFAULTS, ...SHOP })) seed(label, value)
  seed('postmark_token', 'not-a-real-token', { is_secure: true })
  seed('carrier.secret', 'not-a-real-secret', { is_secure: true, description: 'For return labels' })
  seed('partner.url', 'http://localhost:9000/hook', { simulating: true, description: 'Test runs only' })
  const { _meta } = seed('orders.cutoff', '16:00', { description: 'Packed on the same day until then' })
  records.addRevision(_meta.guid, { executed: store.ago(200 * DAY) * 1000, patch: '-15:30\n+16:00' })
}
