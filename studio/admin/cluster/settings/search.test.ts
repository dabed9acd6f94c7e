import { expect, test } from 'vitest'
import { SECTIONS, settingsOf, type NodeSettingsMap } from './catalogue'
import { findable } from './search'

const EVERYTHING = Object.fromEntries(SECTIONS.flatMap(({ settings }) => settings).map(({ key }) => [key, '']))

function find(query: string, settings: NodeSettingsMap = EVERYTHING): string[] {
  return SECTIONS.flatMap((section) =>
    settingsOf(section, settings)
      .filter((setting) => findable(section, setting, settings, ['orders']).includes(query))
      .map(({ key }) => key),
  )
}

test.each([
  ['identity', ['cluster_name', 'cluster_color', 'cluster_logo_url', 'timezone', 'auth_login_retry_in_minutes']],
  ['retrigger', ['storage_events_retrigger']],
  ['http_time', ['http_timeout_in_seconds']],
  ['365 days', ['auth_refresh_token_expiry_days']],
  ['test email', ['cluster_logo_url']],
  ['inbox', ['email_from_name', 'email_default_from']],
  ['asia/tokyo', ['timezone']],
  ['addresses and ranges', ['http_rate_limit_ip_allowlist']],
  ['blueprints may reach', ['http_outbound_allowlist']],
  ['for postmark to send', ['required_system_keys']],
  ['nothing of the kind', []],
])('"%s" finds what the operator reads there', (query, keys) => {
  expect(find(query)).toEqual(keys)
})

test('entries of an allowlist are found, and typed texts are not', () => {
  const settings = { ...EVERYTHING, http_outbound_allowlist: '10.9.8.0/24', maxmind_account_license_key: '10.9.8' }
  expect(find('10.9.8', settings)).toEqual(['http_outbound_allowlist'])
})

test('a cluster shows what it knows: a few settings always, the others with their key, or their section', () => {
  const always = `auth_login_retry_in_minutes storage_hdc_hours es_update_on_insert storage_events_retrigger
    local_devices_check_interval_in_minutes`.split(/\s+/)
  expect(find('', {})).toEqual(always)
  expect(find('', { http_timeout_in_seconds: '', auth_2fa_sms_originator: '' })).toEqual(always)
  expect(find('', { auth_2fa_sms_token: '' })).toEqual([...always, 'auth_2fa_sms_token', 'auth_2fa_sms_originator'])
  const specific = { es_update_on_insert: 'at_specific_insert', es_update_on_insert_storages: '' }
  expect([find('specific storages', specific).length, find('specific storages').length]).toEqual([1, 0])
})
