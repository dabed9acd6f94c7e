import type { Fields } from '../store'

interface ProviderField {
  name: string
  label: string
  kind: 'text' | 'bool' | 'enum' | 'int'
  info?: string
  required?: boolean
  options?: readonly string[]
  /** Never leaves the cluster again. */
  secret?: boolean
  default?: unknown
}

export interface ProviderType {
  name: string
  label: string
  info?: string
  fields: readonly ProviderField[]
  purposes: readonly string[]
  /** Details that a successful test of the connection reports. */
  found?(config: Fields, secrets: Fields): Fields
}

const field = (name: string, label: string, more: Partial<ProviderField> = {}): ProviderField => ({
  name,
  label,
  kind: 'text',
  ...more,
})
const secret = (name: string, label: string, more: Partial<ProviderField> = {}) =>
  field(name, label, { secret: true, required: true, ...more })

const report = (kind: string, label: string) =>
  field(`relay_reporting_webhook_url_${kind}`, label, { info: 'The web hook that these are posted to.' })

const EMAIL = [
  secret('server_token', 'Server token'),
  field('from', 'From address', { info: 'Empty: as in the settings' }),
]

/** The systems that a cluster can connect to. */
export const PROVIDER_TYPES: readonly ProviderType[] = [
  {
    name: 'postmark',
    label: 'Postmark',
    info: 'Delivers mail. The token is on the API Tokens page of the server.',
    fields: [
      ...EMAIL,
      field('message_stream', 'Message stream', {
        kind: 'enum',
        options: ['outbound', 'broadcast'],
        default: 'outbound',
      }),
    ],
    purposes: ['transactional_email'],
    found: () => ({ server: 'haldenmoss', server_id: 88_412, delivery_type: 'Live' }),
  },
  { name: 'lettermint', label: 'Lettermint', fields: EMAIL, purposes: ['transactional_email'] },
  {
    name: 'stripe',
    label: 'Stripe',
    info: 'Takes payments. A restricted key needs Checkout Sessions (write).',
    fields: [
      secret('secret_key', 'Secret key'),
      field('publishable_key', 'Publishable key', { info: 'Begins with pk_live or pk_test.' }),
      secret('webhook_secret', 'Webhook secret', { required: false }),
    ],
    purposes: ['payments', 'payments_default'],
    found: ({ publishable_key = '' }) => ({
      mode: String(publishable_key).startsWith('pk_live') ? 'live' : 'test',
      business: 'Halden & Moss',
      charges_enabled: true,
      details_submitted: true,
    }),
  },
  {
    name: 'relay',
    label: 'Relay',
    info: 'Posts messages to a channel.',
    fields: [
      field('url', 'Web hook', { required: true }),
      secret('signing_secret', 'Signing secret', { required: false, info: 'Set the same one on the web hook.' }),
    ],
    purposes: ['chat_notifications'],
    found: (_, { signing_secret }) => ({ signed: Boolean(signing_secret) }),
  },
  {
    name: 'relay_reporting',
    label: 'Relay reporting',
    info: "Where this cluster's own failures are reported.",
    fields: [
      report('panics', 'Crashes'),
      report('errors', 'Errors'),
      report('warnings', 'Warnings'),
      report('deploys', 'Startups and shutdowns'),
    ],
    purposes: ['node_reporting'],
  },
  {
    name: 'redis',
    label: 'Redis',
    fields: [
      field('host', 'Host', { required: true, default: 'localhost' }),
      field('port', 'Port', { kind: 'int', required: true, default: 6379 }),
      secret('password', 'Password', { required: false }),
      field('tls', 'Encrypted connection', { kind: 'bool', default: false }),
    ],
    purposes: ['cache'],
  },
  {
    name: 'messagebird',
    label: 'MessageBird',
    fields: [secret('access_key', 'Access key'), field('originator', 'Originator', { default: 'HaldenMoss' })],
    purposes: ['sms_delivery', 'voice_calls'],
  },
  {
    name: 'maxmind',
    label: 'MaxMind',
    fields: [field('account_id', 'Account', { kind: 'int', required: true }), secret('license_key', 'Licence key')],
    purposes: ['geoip_updates'],
  },
  { name: 'mapbox', label: 'Mapbox', fields: [secret('token', 'Access token')], purposes: ['map_tiles'] },
]
