// The texts about providers. The cluster may know more types, purposes and facts than these.

export type Tone = 'danger' | 'live' | 'warn' | 'info'

export const PROVIDER_PURPOSES: ReadonlyMap<string, { label: string; text: string }> = new Map(
  Object.entries({
    transactional_email: {
      label: 'Transactional email',
      text: 'The core sends its own mail through this: passwordless login codes, password resets, login notifications.',
    },
    payments: {
      label: 'Payments',
      text: 'The default Stripe account for blueprint payment blocks that do not name a provider themselves.',
    },
    chat_notifications: {
      label: 'Chat notifications',
      text: 'Where operational messages are posted when a blueprint does not name a provider itself.',
    },
    search: {
      label: 'Search',
      text: 'Elasticsearch, for verification. Nodes read their own cluster from config.toml.',
    },
    cache: { label: 'Cache', text: 'Redis, for verification. Nodes read their own from config.toml.' },
    node_reporting: {
      label: 'Node reporting',
      text: 'Where this cluster reports its OWN failures — crashes, errors, warnings, startups. Deliberately separate from chat notifications: pointing it at a channel a customer-facing flow writes to would put stack traces in front of customers.',
    },
    sms_delivery: {
      label: 'SMS delivery',
      text: 'The core sends its two-factor and passwordless codes through this. A wrong credential here does not degrade anything visible — it stops logins completing.',
    },
    voice_calls: {
      label: 'Voice calls',
      text: 'Outbound voice. Separate from SMS because an account can be provisioned for one and not the other.',
    },
    marketing_email: {
      label: 'Marketing email',
      text: 'Audience and campaign mail. Deliberately NOT transactional email — routing login codes through a marketing account would put them behind a consent list.',
    },
    ai_completion: {
      label: 'AI completion',
      text: 'The default account for blueprint AI blocks that do not name a provider themselves.',
    },
    source_control: {
      label: 'Source control',
      text: 'The default token for blueprint GitHub blocks that do not name a provider themselves.',
    },
    geoip_updates: {
      label: 'GeoIP updates',
      text: 'The licence that refreshes the GeoIP database. Its failure is the quietest here: nothing breaks, the data just stops being updated.',
    },
    map_tiles: {
      label: 'Map tiles',
      text: 'Static maps in the security and passwordless emails. When wrong, the map is simply missing from the mail.',
    },
    horticulture_trade: {
      label: 'Horticulture trade',
      text: 'Floriday, for the blueprint blocks that read supply and order data.',
    },
    payments_default: { label: 'Payments', text: 'The default payment account for blocks that name no provider.' },
  }),
)

type SignalRule = readonly [key: string, value: unknown, tone: Tone, label: string, detail: string]

/** The meaning of facts that a test finds out. Each holds only for exactly this value. */
export const PROVIDER_SIGNALS: readonly SignalRule[] = [
  ['mode', 'live', 'live', 'Live mode', 'Calls made with this connection move real money.'],
  ['mode', 'test', 'info', 'Test mode', 'Nothing charged here reaches a real card.'],
  [
    'key_mode_mismatch',
    true,
    'danger',
    'Keys are from different modes',
    'The secret key and the publishable key belong to different Stripe modes. The redirect works and the card form does not, so the customer is the one who finds out.',
  ],
  [
    'charges_enabled',
    false,
    'danger',
    'Cannot take payments',
    'The key is valid, but Stripe is not letting this account charge yet. Finish onboarding in the Stripe dashboard, or check whether the account is under review.',
  ],
  [
    'details_submitted',
    false,
    'warn',
    'Stripe onboarding unfinished',
    'Stripe still wants business details for this account.',
  ],
  [
    'delivery_type',
    'Sandbox',
    'warn',
    'Sandbox server',
    'This Postmark server only delivers to addresses you have verified. Mail to anyone else is accepted and never arrives.',
  ],
  [
    'checkout_readable',
    false,
    'danger',
    'No access to Checkout',
    'This restricted key cannot read Checkout Sessions, so the payment blocks will fail. Grant it Checkout Sessions (write) in the Stripe dashboard.',
  ],
  [
    'signed',
    false,
    'warn',
    'Unsigned',
    'No webhook secret is set, so anyone who has ever seen this URL can post to the channel. Set a secret on the webhook and fill it in here.',
  ],
  [
    'driver_supported',
    false,
    'danger',
    'Unsupported version',
    'This cluster runs a major version the core has no client for. A node pointed at it will not start.',
  ],
]

/** Facts that tell providers apart, and say nothing about their health. */
export const PROVIDER_IDENTITY_KEYS: ReadonlySet<string> = new Set([
  'account',
  'business',
  'server',
  'server_id',
  'version',
  'nodes',
  'health',
  'cluster_name',
])

/** The block whose provider pin takes a provider, by the provider's type. */
export const PROVIDER_USAGE_BLOCKS: ReadonlyMap<string, string> = new Map([
  ['stripe', 'stripe connect'],
  ['relay', 'relay send message'],
])

/** The core's own use of a provider, by the provider's type. */
export const PROVIDER_CORE_USES: ReadonlyMap<string, string> = new Map([
  ['relay_reporting', "this cluster's own crash, error and deploy reporting"],
  ['messagebird', 'the two-factor and passwordless login codes the core sends'],
  ['postmark', 'the login codes, password resets and security alerts the core sends'],
  ['lettermint', 'the login codes, password resets and security alerts the core sends'],
  ['maxmind', 'the scheduled GeoIP database refresh'],
  ['mapbox', 'the static maps in security and passwordless emails'],
])

export const REPORTING_GAPS: ReadonlyMap<string, string> = new Map([
  ['panics', 'crashes and startup fatals are reported nowhere'],
  ['errors', 'error-level failures are reported nowhere'],
  ['warnings', 'warnings are reported nowhere'],
  [
    'deploys',
    'startups, shutdowns, and the replay of a crash that happened while the node was down are reported nowhere',
  ],
])
