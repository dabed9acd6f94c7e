// Every setting of the page, in the order in which it stands there: this table is what the page draws and searches.
// To add a setting, write its row. The page shows it on clusters that know its key.
//
// A help text may hold `code`, **stress** and links, [as here](audit): see `../rich-text.ts`.

import { textOf } from '#libs/values'
import { providerName, senderFromPreview, senderNamePlaceholder, senderNamePreview } from './email/sender'
import {
  isOriginatorInvalid,
  outboundAllowlistEntries,
  outboundAllowlistInvalidCount,
  rateLimitAllowlistEntries,
  rateLimitAllowlistInvalidCount,
  splitSettingList,
  type AllowlistEntry,
} from './rules'

/** The settings by key. Most values are texts, as the cluster keeps them; an empty one means the built-in default. */
export type NodeSettingsMap = Record<string, unknown>

type Options = readonly (readonly [value: string, label: string])[]
type Said = string | ((settings: NodeSettingsMap) => string)

export type Control =
  | {
      kind: 'text'
      placeholder: Said
      maxlength?: number
      numeric?: true
      trim?: true
      /** Why the value is wrong; it is saved all the same. */
      fault?: (value: unknown) => string
      /** The sender as an inbox will show it. */
      preview?: (settings: NodeSettingsMap) => string
    }
  | { kind: 'secret'; placeholder: string; trim?: true }
  | { kind: 'select'; options: Options }
  | { kind: 'number'; min: number; placeholder: string }
  | { kind: 'area'; rows: number; placeholder: string }
  | {
      kind: 'allowlist'
      placeholder: string
      entries(value: unknown): AllowlistEntry[]
      invalid(value: unknown): number
      /** Says what becomes of the invalid entries. Their number stands before the sentence. */
      doubt(entries: string): string
    }
  /** Entries that are typed one by one. */
  | { kind: 'entries'; placeholder: string }
  | { kind: 'storages' }
  | { kind: 'color' }
  | { kind: 'timezone' }
  | { kind: 'system-keys' }

export interface Setting {
  key: string
  label: string
  help: Said
  control: Control
  /** The setting is shown even if the cluster has no such key: choosing a value adds it. */
  always?: true
  when?: (settings: NodeSettingsMap) => boolean
  /** Drawn under the control. */
  below?: 'test-login-email'
}

export interface Section {
  title: string
  settings: readonly Setting[]
  /** The section is left out on a cluster that doesn't know this key. */
  needs?: string
  intro?: string
  /** A text beside the title. */
  aside?: string
}

const text = (placeholder: Said, more: Partial<Control> = {}) => ({ kind: 'text', placeholder, ...more }) as Control
const secret = (placeholder: string): Control => ({ kind: 'secret', placeholder })
const number = (placeholder: string, min = 0): Control => ({ kind: 'number', min, placeholder })
const select = (...options: Options): Control => ({ kind: 'select', options })
const area = (rows: number, placeholder: string): Control => ({ kind: 'area', rows, placeholder })

const FILE_SIZES = select(
  ['', '10MB (default)'],
  ['20971520', '20MB'],
  ['52428800', '50MB'],
  ['104857600', '100MB'],
  ['262144000', '250MB'],
  ['524288000', '500MB'],
  ['1073741824', '1GB'],
)

const hook = (name: string) => text(`https://hooks.example.com/kelm/${name}`)

export const SECTIONS: readonly Section[] = [
  {
    title: 'Cluster Identity',
    settings: [
      {
        key: 'cluster_name',
        label: 'Cluster Name',
        help: 'A human-readable name to identify this cluster',
        control: text('e.g. Kelm Production'),
      },
      {
        key: 'cluster_color',
        label: 'Cluster Color',
        help: 'A muted version marks the top of Kelm Studio, while dots and cluster selectors use the full color.',
        control: { kind: 'color' },
      },
      {
        key: 'cluster_logo_url',
        label: 'Cluster Logo URL',
        help: 'Public URL of a logo image shown at the top of platform-sent emails (login codes, new-sign-in alerts). Leave empty for a text-only header.',
        control: text('https://example.com/logo.png'),
        below: 'test-login-email',
      },
      {
        key: 'timezone',
        label: 'Timezone',
        help: 'IANA timezone for date formatting (UTC fallback)',
        control: { kind: 'timezone' },
      },
      {
        key: 'auth_login_retry_in_minutes',
        label: 'Login Too Many Attempts',
        help: 'Minutes to wait before login can retry',
        control: select(
          ['10', '10 minutes'],
          ['20', '20 minutes'],
          ['', '30 minutes (default)'],
          ['60', '1 hour'],
          ['120', '2 hours'],
        ),
        always: true,
      },
    ],
  },
  {
    title: 'Authentication Tokens',
    settings: [
      {
        key: 'auth_access_token_expiry_days',
        label: 'Access Token Expiry',
        help: 'Days the access token stays valid and auto-renews in',
        control: select(['7', '7 days'], ['', '14 days (default)'], ['30', '30 days'], ['60', '60 days']),
      },
      {
        key: 'auth_refresh_token_expiry_days',
        label: 'Refresh Token Expiry',
        help: 'Days the refresh token stays valid',
        control: select(['30', '30 days'], ['', '90 days (default)'], ['180', '180 days'], ['365', '365 days']),
      },
      {
        key: 'auth_token_grace_period_days',
        label: 'Token Grace Period',
        help: 'Days the token should stay in the database although expired',
        control: select(['3', '3 days'], ['', '7 days (default)'], ['14', '14 days'], ['30', '30 days']),
      },
    ],
  },
  {
    title: 'Storage',
    settings: [
      {
        key: 'storage_hdc_hours',
        label: 'Hot Document Cache Expiry',
        help: 'Amount of hours the document will expire from the HDC',
        control: select(
          ['', '1 hour (default)'],
          ['2', '2 hours'],
          ['3', '3 hours'],
          ['4', '4 hours'],
          ['6', '6 hours'],
          ['12', '12 hours'],
        ),
        always: true,
      },
      {
        key: 'es_update_on_insert',
        label: 'Refresh Index',
        help: 'At what time the index should trigger a refresh',
        control: select(
          ['', 'Auto'],
          ['at_insert_all', 'At every insert (heavy)'],
          ['at_insert_all_except_system_heavy', 'At every insert except system (medium)'],
          ['at_specific_insert', 'At all specific inserts (heavy)'],
        ),
        always: true,
      },
      {
        key: 'es_update_on_insert_storages',
        label: 'Specific Storages',
        help: 'Select the storage to update at insert',
        control: { kind: 'storages' },
        when: (settings) => settings.es_update_on_insert === 'at_specific_insert',
      },
    ],
  },
  {
    title: 'Storage Events',
    settings: [
      {
        key: 'storage_events_retrigger',
        label: 'Trigger',
        help: 'High values can cause nodes to hang',
        control: select(
          ['1000', '1s (slow)'],
          ['750', '750ms (slower)'],
          ['', '500ms (default)'],
          ['200', '200ms (fast)'],
          ['100', '100ms (very fast)'],
        ),
        always: true,
      },
    ],
  },
  {
    title: 'Local Devices',
    settings: [
      {
        key: 'local_devices_check_interval_in_minutes',
        label: 'Search Interval',
        help: 'Local devices will be rechecked at given interval',
        control: select(
          ['1', '1 minute'],
          ['2', '2 minutes'],
          ['', '5 minutes (default)'],
          ['10', '10 minutes'],
          ['60', '60 minutes'],
        ),
        always: true,
      },
    ],
  },
  {
    title: 'Request Audits',
    settings: [
      {
        key: 'audit_request_whitelist',
        label: 'Whitelist',
        help: 'Domains or IP CIDR to whitelist from audits',
        control: { kind: 'entries', placeholder: 'api.example.com | 192.168.1.1/32' },
      },
    ],
  },
  {
    title: 'Block(s) Usage',
    settings: [
      {
        key: 'blocks_share_analytics',
        label: 'Analytics',
        help: 'Share Block Analytics with the Kelm Team for improvements',
        control: select(['', 'Yes (default)'], ['off', 'No']),
      },
    ],
  },
  {
    title: 'Two-factor Auth YubiKey',
    needs: 'auth_2fa_yubikey_client_id',
    settings: [
      {
        key: 'auth_2fa_yubikey_client_id',
        label: 'YubiCloud Client ID',
        help: 'Client ID for verifying YubiKey one-time passwords. Enter it together with the secret key.',
        control: text('Enter YubiCloud client ID', { numeric: true, trim: true }),
      },
      {
        key: 'auth_2fa_yubikey_secret_key',
        label: 'YubiCloud Secret Key',
        help: 'Matching secret key from YubiCloud. Changes apply after saving. Leave both fields empty to use the server configuration, if available.',
        control: { kind: 'secret', placeholder: 'Enter YubiCloud secret key', trim: true },
        always: true,
      },
    ],
  },
  {
    title: 'Two-factor Auth SMS',
    needs: 'auth_2fa_sms_token',
    settings: [
      {
        key: 'auth_2fa_sms_token',
        label: 'Messagebird API Token',
        help: 'API token for sending SMS via Messagebird',
        control: secret('Enter Messagebird API token'),
      },
      {
        key: 'auth_2fa_sms_originator',
        label: 'SMS Originator',
        help: 'Sender name (max 11 characters, no special chars)',
        control: text('e.g., YourApp', {
          maxlength: 11,
          fault: (value) => (isOriginatorInvalid(value) ? 'Only letters and numbers are allowed' : ''),
        }),
        always: true,
      },
    ],
  },
  {
    title: 'Traffic Logs',
    needs: 'api_history_log_type',
    settings: [
      {
        key: 'api_history_log_type',
        label: 'Log Level',
        help: 'The level of detail traffic requests are logged',
        control: select(
          ['meta', 'Meta-data only'],
          ['', 'Meta-data & headers (default)'],
          ['meta_body', 'Meta, headers & request body'],
          ['full', 'All data (+response)'],
        ),
      },
      {
        key: 'api_history_expiry',
        label: 'Expiry',
        help: 'Number of weeks after the request-data will expire',
        control: select(
          ['1', '1 week'],
          ['', '2 weeks (default)'],
          ['4', '4 weeks'],
          ['8', '8 weeks'],
          ['16', '16 weeks'],
        ),
        always: true,
      },
    ],
  },
  {
    title: 'Threat Handling',
    needs: 'threats_blocking_level',
    settings: [
      {
        key: 'threats_blocking_level',
        label: 'Threat Blocking Level',
        help: 'The level of threats that will be blocked',
        control: select(
          ['', 'High - block any uncommon behavior (default)'],
          ['medium', 'Medium - skip routing checks'],
          ['low', 'Low - only block repeated form submissions'],
        ),
      },
      {
        key: 'threats_blocking_whitelist',
        label: 'Threat Whitelist',
        help: 'IP CIDRs that will never be blocked',
        control: { kind: 'entries', placeholder: '192.168.1.1/32' },
      },
    ],
  },
  {
    title: 'Native apps verification',
    needs: 'wellknown_apple_webcredentials_apps',
    settings: [
      {
        key: 'wellknown_apple_webcredentials_apps',
        label: 'Apple Webcredentials Apps',
        help: "Comma-separated Apple App IDs for password autofill. Format is `TEAMID.bundleID`, where bundleID is the app's `PRODUCT_BUNDLE_IDENTIFIER` — not the Info.plist `CFBundleURLName`, which often differs. A wrong ID here breaks autofill silently, with no error on device.",
        control: text('TEAMID.your.bundle.id'),
      },
      {
        key: 'wellknown_apple_applinks_apps',
        label: 'Apple Universal Links Apps',
        help: 'Comma-separated Apple App IDs for Universal Links, same `TEAMID.PRODUCT_BUNDLE_IDENTIFIER` format as above. The app must also ship an `applinks:` entitlement for this domain.',
        control: text('TEAMID.your.bundle.id'),
      },
      {
        key: 'wellknown_apple_applinks_paths',
        label: 'Apple Universal Links Paths',
        help: 'Which paths open the app, comma-separated, order significant. A leading `NOT\u00A0` excludes. Leave empty for `*` (the whole domain) — but if this domain also serves marketing pages or a browser-based client, scope it, or the installed app swallows every link to the host.',
        control: text('NOT /app/*, /invite/*, /i/*'),
      },
      {
        key: 'wellknown_apple_appclips_apps',
        label: 'Apple App Clips Apps',
        help: "Comma-separated Apple App IDs for App Clips. A clip has its **own** bundle ID (e.g. `TEAMID.your.bundle.id.Clip`), never the main app's. Leave empty unless an App Clip target actually exists.",
        control: text('TEAMID.your.bundle.id.Clip'),
      },
      {
        key: 'wellknown_android_package_name',
        label: 'Android Package Name',
        help: 'Android package name (e.g., "com.example.app")',
        control: text('com.example.app'),
      },
      {
        key: 'wellknown_android_sha256_fingerprints',
        label: 'Android SHA256 Fingerprints',
        help: 'Comma-separated SHA256 certificate fingerprints for Android',
        control: text('14:6D:E9:83:C5:73...'),
      },
    ],
  },
  {
    title: 'HTTP',
    needs: 'http_upload_max_file_size_bytes',
    settings: [
      {
        key: 'http_upload_max_file_size_bytes',
        label: 'Max. File Upload Size',
        help: 'Maximum size allowed for individual file uploads',
        control: FILE_SIZES,
      },
      {
        key: 'http_upload_max_files',
        label: 'Max. Files per Upload',
        help: 'Maximum number of files allowed in a single multipart request',
        control: select(
          ['', '1 (default)'],
          ...['2', '3', '4', '5', '6', '7', '8', '9', '10'].map((count) => [count, count] as const),
        ),
      },
      {
        key: 'http_body_max_size_in_bytes',
        label: 'Max. Body Size (POST/PUT/DELETE)',
        help: 'Maximum size allowed for request bodies containing JSON, XML, or other data',
        control: select(
          ['', '1MB (default)'],
          ['2097152', '2MB'],
          ['5242880', '5MB'],
          ['10485760', '10MB'],
          ['20971520', '20MB'],
          ['52428800', '50MB'],
        ),
      },
      {
        key: 'http_response_max_size_in_bytes',
        label: 'Max. External Response Size',
        help: 'Maximum size allowed for responses received from outgoing HTTP requests (e.g. blueprint actions)',
        control: FILE_SIZES,
      },
      {
        key: 'http_timeout_in_seconds',
        label: 'Default HTTP Timeout',
        help: 'Maximum time to wait for HTTP requests to complete',
        control: select(
          ['', '2 minutes (default)'],
          ['30', '30 seconds'],
          ['60', '1 minute'],
          ['300', '5 minutes'],
          ['600', '10 minutes'],
          ['1800', '30 minutes'],
        ),
      },
      {
        key: 'http_max_param_length',
        label: 'Max. Query Parameter Length',
        help: 'Maximum length of a single URL query parameter value (leave empty for default)',
        control: number('Default'),
      },
      {
        key: 'http_default_rate_limit_anonymous_per_minute',
        label: 'Default Rate Limit — Anonymous',
        help: 'Baseline max requests per minute per client IP for unauthenticated callers (built-in default: 120). Leave empty for built-in default. Set to 0 to disable. Per-block rate limits override this baseline. On overflow the server returns 429 with Retry-After and RateLimit-* headers.',
        control: number('Default (120)'),
      },
      {
        key: 'http_default_rate_limit_authenticated_per_minute',
        label: 'Default Rate Limit — Authenticated',
        help: 'Baseline max requests per minute per user GUID for authenticated callers (built-in default: 600). Leave empty for built-in default. Set to 0 to disable. Per-block rate limits override this baseline. On overflow the server returns 429 with Retry-After and RateLimit-* headers.',
        control: number('Default (600)'),
      },
      {
        key: 'http_rate_limit_ip_allowlist',
        label: 'Rate Limit IP Allowlist',
        help: 'IPs that bypass the normal rate-limit ceiling (internal gateways, schedulers, etc.). One entry per line or comma-separated, whichever you prefer: an IP or a CIDR range. Stored comma-separated, the single form the server reads, so both ways of typing it work. Only addresses and ranges are matched, never a hostname. Empty or no matching entry means no boost. Applies to both per-route rate limits and the cluster baseline (anonymous + authenticated).',
        control: {
          kind: 'allowlist',
          placeholder: '1.2.3.4\n10.0.0.0/16\n192.168.1.10',
          entries: rateLimitAllowlistEntries,
          invalid: rateLimitAllowlistInvalidCount,
          doubt: (entries) =>
            `${entries} the server can never match, so those callers stay on the normal rate limit. Only an exact IP or a CIDR range counts.`,
        },
      },
      {
        key: 'http_rate_limit_ip_allowlist_multiplier',
        label: 'Rate Limit Allowlist Multiplier',
        help: 'Multiplier applied to the configured rate-limit ceiling when the caller IP matches the allowlist. Defaults to 100 when unset, invalid, or ≤ 0. Example: a 30/sec route limit with multiplier 100 allows 3000/sec for listed IPs.',
        control: number('100', 1),
      },
    ],
  },
  {
    title: 'Outbound Requests',
    settings: [
      {
        key: 'http_outbound_allowlist',
        label: 'Outbound Allowlist',
        help: 'Private or internal destinations blueprints may reach anyway — including a public-looking hostname your internal DNS answers with a private address (the usual cause of **outbound request blocked**). One entry per line: hostname, `*.wildcard`, IP or CIDR. Effective immediately; `file://` and other non-http(s) schemes stay blocked regardless. Blocked attempts appear in [Audit Logs](audit) with the entry to add.',
        control: {
          kind: 'allowlist',
          placeholder: 'gateway.example.com\n*.internal.example.com\n192.168.1.0/24',
          entries: outboundAllowlistEntries,
          invalid: outboundAllowlistInvalidCount,
          doubt: (entries) => `unparseable ${entries} — ignored by the server, so those destinations stay blocked.`,
        },
      },
    ],
  },
  {
    title: 'Email',
    needs: 'email_service',
    settings: [
      {
        key: 'email_service',
        label: 'Email Service',
        help: 'Provider used to send transactional email (API tokens are stored separately as system key/values)',
        control: select(['', 'Postmark (default)'], ['postmark', 'Postmark'], ['lettermint', 'Lettermint']),
      },
      {
        key: 'email_from_name',
        label: 'Sender Name',
        help: 'Display name shown as the sender of platform-sent emails (login codes, password resets, sign-in alerts). Empty falls back to the cluster name.',
        control: text(senderNamePlaceholder, { preview: senderNamePreview }),
      },
      {
        key: 'email_default_from',
        label: 'Sender Address',
        help: 'Address platform-sent emails go out from, cluster-wide. An entity with its own `email_default_from` system key overrides it; entities without one used to fall back to a built-in sender address on a domain their provider has not verified.',
        control: text('support@example.com', { preview: senderFromPreview }),
      },
      {
        key: 'required_system_keys',
        label: 'Required System Keys',
        help: (settings) =>
          `These keys must exist for ${providerName(settings)} to send email, per entity. Manage them in [System Settings](settings)`,
        control: { kind: 'system-keys' },
        always: true,
      },
    ],
  },
  {
    title: 'Media object storage',
    intro:
      'Public media trees (uploads, image variants) are mirrored to an S3-compatible bucket as they are published, so a load balancer can serve them from the object gateway instead of the shared filesystem. Leave the provider empty to keep everything on disk. Changes apply live, no restart.',
    settings: [
      {
        key: 'media_object_storage_provider',
        label: 'Object storage provider',
        help: 'Name of an **object storage** service provider (type S3) whose bucket field is the media bucket. Empty disables the mirror.',
        control: text('media-bucket'),
      },
      {
        key: 'media_mirror_trees',
        label: 'Mirrored trees',
        help: 'First path segments under public/ to mirror, comma-separated. Only trees whose file names make a different file a different URL belong here. Empty uses the built-in list (media, stories, clips, banners, profile-uploads, message-uploads, emojis, stickers, profile-stickers, user-uploads, avatars).',
        control: text('media, stories, clips'),
      },
      {
        key: 'media_no_cache_trees',
        label: 'Never-cached trees',
        help: "Trees under public/ whose objects must never be cached (one-time photos): stored with no-store, so an edge that honours the object's Cache-Control keeps no copy and the browser keeps none either. Comma-separated; these trees are mirrored too.",
        control: text('private-once'),
      },
      {
        key: 'media_purge_urls',
        label: 'Edge caches to purge',
        help: 'Called after every object delete so the edge caches drop their copy immediately. Comma-separated edge hostnames; each expands to `http://<host>:8087/_purge/static/{key}`. A full URL with `{key}` can be given instead for an edge that purges differently. Best effort: a failed purge is logged, the delete still succeeds.',
        control: text('edge-1.example.com, edge-2.example.com, edge-3.example.com'),
      },
      {
        key: 'media_mirror_timeout_seconds',
        label: 'Mirror timeout',
        help: 'Seconds one PUT or DELETE may take. A publish waits for its PUT, so this is also the most a slow gateway can add to an upload.',
        control: select(
          ['', '15 seconds (default)'],
          ['5', '5 seconds'],
          ['10', '10 seconds'],
          ['30', '30 seconds'],
          ['60', '60 seconds'],
        ),
      },
    ],
  },
  {
    title: 'Security.txt',
    settings: [
      {
        key: 'wellknown_security_contact',
        label: 'Contact',
        help: 'Comma-separated contact URLs or mailto links for security reports',
        control: text('mailto:security@example.com'),
      },
      {
        key: 'wellknown_security_encryption',
        label: 'Encryption',
        help: 'URL to a public key for encrypted security reports',
        control: text('https://example.com/pgp-key.txt'),
      },
      {
        key: 'wellknown_security_acknowledgments',
        label: 'Acknowledgments',
        help: 'URL to a page that recognizes security researchers',
        control: text('https://example.com/hall-of-fame'),
      },
      {
        key: 'wellknown_security_preferred_languages',
        label: 'Preferred Languages',
        help: 'Comma-separated language codes (e.g. "en, nl")',
        control: text('en, nl'),
      },
      {
        key: 'wellknown_security_policy',
        label: 'Policy',
        help: 'URL to your security/disclosure policy',
        control: text('https://example.com/security-policy'),
      },
      {
        key: 'wellknown_security_hiring',
        label: 'Hiring',
        help: 'URL to security-related job openings',
        control: text('https://example.com/jobs'),
      },
      {
        key: 'wellknown_security_signed_body',
        label: 'Signed Body',
        help: 'Optional PGP-signed security.txt body (overrides the generated one)',
        control: area(6, '-----BEGIN PGP SIGNED MESSAGE-----'),
      },
    ],
  },
  {
    title: 'MaxMind GeoIP',
    settings: [
      {
        key: 'maxmind_account_id',
        label: 'Account ID',
        help: 'MaxMind account ID used to download GeoIP databases',
        control: text('Enter MaxMind account ID'),
      },
      {
        key: 'maxmind_account_license_key',
        label: 'License Key',
        help: 'MaxMind license key paired with the account ID',
        control: secret('Enter MaxMind license key'),
      },
    ],
  },
  {
    title: 'Reporting Webhooks',
    aside:
      'Events are delivered as HTTP **POST** requests ([relay webhook protocol](https://docs.kelm.example/relay-webhooks))',
    settings: [
      {
        key: 'relay_reporting_webhook_url_errors',
        label: 'Errors Webhook',
        help: 'URL that receives error-level reporting events',
        control: hook('errors'),
      },
      {
        key: 'relay_reporting_webhook_url_panics',
        label: 'Panics Webhook',
        help: 'URL that receives panic-level reporting events',
        control: hook('panics'),
      },
      {
        key: 'relay_reporting_webhook_url_warnings',
        label: 'Warnings Webhook',
        help: 'URL that receives warning-level reporting events',
        control: hook('warnings'),
      },
      {
        key: 'relay_reporting_webhook_url_deploys',
        label: 'Deploys Webhook',
        help: 'URL that receives deploy reporting events',
        control: hook('deploys'),
      },
    ],
  },
]

/** The keys of all settings that hold a key or a token. */
export const SECRETS: readonly string[] = SECTIONS.flatMap(({ settings }) =>
  settings.flatMap(({ key, control }) => (control.kind === 'secret' ? key : [])),
)

export const saidOf = (said: Said, settings: NodeSettingsMap): string =>
  typeof said === 'string' ? said : said(settings)

/** The settings of a section that a cluster has. */
export function settingsOf({ needs, settings: rows }: Section, settings: NodeSettingsMap): readonly Setting[] {
  if (needs && !(needs in settings)) return []
  return rows.filter(({ key, always, when }) => (always || key in settings) && when?.(settings) !== false)
}

/** The entries of a setting that is a list, or null: colleagues add and remove them one by one. */
export function entriesOf({ control }: Setting, value: unknown): string[] | null {
  if (control.kind === 'allowlist') return splitSettingList(value)
  const isList = control.kind === 'entries' || control.kind === 'storages'
  return isList ? textOf(value).split(',').filter(Boolean) : null
}
