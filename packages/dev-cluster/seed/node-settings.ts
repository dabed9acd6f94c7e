import type { Cluster } from '../cluster'
import type { NodeSettings } from '../resources/node-settings'

// The empty text means the cluster's built-in default.
const KEYS = `
  auth_login_retry_in_minutes auth_access_token_expiry_days auth_refresh_token_expiry_days auth_token_grace_period_days
  storage_hdc_hours es_update_on_insert es_update_on_insert_storages storage_events_retrigger
  local_devices_check_interval_in_minutes audit_request_whitelist blocks_share_analytics
  auth_2fa_yubikey_client_id auth_2fa_yubikey_secret_key auth_2fa_sms_token auth_2fa_sms_originator
  api_history_log_type api_history_expiry threats_blocking_level threats_blocking_whitelist
  wellknown_apple_webcredentials_apps wellknown_apple_applinks_apps wellknown_apple_applinks_paths
  wellknown_apple_appclips_apps wellknown_android_package_name wellknown_android_sha256_fingerprints
  http_upload_max_file_size_bytes http_upload_max_files http_body_max_size_in_bytes http_response_max_size_in_bytes
  http_timeout_in_seconds http_max_param_length http_default_rate_limit_anonymous_per_minute
  http_default_rate_limit_authenticated_per_minute http_rate_limit_ip_allowlist http_rate_limit_ip_allowlist_multiplier
  http_outbound_allowlist email_service email_from_name email_default_from
  media_object_storage_provider media_mirror_trees media_no_cache_trees media_purge_urls media_mirror_timeout_seconds
  wellknown_security_contact wellknown_security_encryption wellknown_security_acknowledgments
  wellknown_security_preferred_languages wellknown_security_policy wellknown_security_hiring
  wellknown_security_signed_body maxmind_account_id maxmind_account_license_key
  relay_reporting_webhook_url_errors relay_reporting_webhook_url_panics relay_reporting_webhook_url_warnings
  relay_reporting_webhook_url_deploys`

export function seedNodeSettings({ profile, store }: Cluster): void {
  store.collection<NodeSettings>('node_settings').seed({
    cluster_name: profile.name,
    cluster_color: profile.color,
    cluster_logo_url: '',
    timezone: 'Europe/Amsterdam',
    ...Object.fromEntries(
      KEYS.trim()
        .split(/\s+/)
        .map((key) => [key, '']),
    ),
    email_from_name: 'Halden & Moss',
    email_default_from: 'orders@haldenmoss.example',
    http_outbound_allowlist: 'printer.haldenmoss.example,10.0.4.0/24',
    wellknown_security_contact: 'mailto:security@haldenmoss.example',
    wellknown_security_preferred_languages: 'en, nl',
  })
}
