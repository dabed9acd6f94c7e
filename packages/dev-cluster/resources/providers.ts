import { once } from 'node:events'
import { connect } from 'node:net'
import { ApiError } from '../errors'
import { requirePermission } from '../rights'
import { recordIn, type Answer, type Resource, type Routes } from '../routes'
import type { Fields, Stored } from '../store'
import { nodeSettingsOf } from './node-settings'
import { PROVIDER_TYPES, type ProviderType } from './provider-types'
import type { Setting } from './settings'

/** A connection to a system outside the cluster. */
export interface Provider {
  name: string
  type: string
  enabled: boolean
  state?: 'ok' | 'failing'
  last_error?: string
  /** Unix seconds */
  last_tested_at?: number
  /** What the last test found out. */
  last_details?: Fields
  probe?: Fields
  config: Fields
  /**
   * Whether a test would take each stored secret: those with "wrong" in them are refused. Playing a provider takes no
   * more, and what isn't kept can't get out.
   */
  secrets: Record<string, 'good' | 'wrong'>
}

export interface Binding {
  purpose: string
  provider_guid: string
  provider_entity?: number
}

const PATH = '_system/service-providers'
const ANSWERS_WITHIN_MS = 3000
const REPORTS = ['panics', 'errors', 'warnings', 'deploys'] as const

const typeOf = (name: unknown): ProviderType => {
  const type = PROVIDER_TYPES.find((one) => one.name === name)
  if (!type) throw new ApiError('INVALID_BODY', { fields: ['type'] })
  return type
}

/** Puts the values that were sent over those that are stored. An empty text takes a value away. */
function withFields<T extends Pick<Provider, 'type' | 'config' | 'secrets'>>(provider: T, sent: unknown): T {
  const config = new Map(Object.entries(provider.config))
  const secrets = new Map(Object.entries(provider.secrets))
  const { fields } = typeOf(provider.type)
  for (const [name, value] of Object.entries(recordIn({ body: sent ?? {} }))) {
    const field = fields.find((one) => one.name === name)
    if (!field) throw new ApiError('INVALID_BODY', { fields: [name] })
    if (value === '' || value === null) (field.secret ? secrets : config).delete(name)
    else if (field.secret) secrets.set(name, String(value).includes('wrong') ? 'wrong' : 'good')
    else config.set(name, value)
  }
  const missing = fields.filter(({ name, required }) => required && !config.has(name) && !secrets.has(name))
  if (missing.length > 0) throw new ApiError('INVALID_BODY', { fields: missing.map(({ name }) => name) })
  return { ...provider, config: Object.fromEntries(config), secrets: Object.fromEntries(secrets) }
}

/** Refuses other machines: tests connect to this one only. */
function requireOwnMachine(host: string): void {
  if (!/^(?:localhost|\[?::1\]?|127(?:\.\d{1,3}){3})$/i.test(host)) throw new Error('ADDRESS_NOT_ON_THIS_MACHINE')
}

/** The types that are really connected to; each answers what it found out. */
const CONNECTS: Record<string, (config: Fields) => Promise<Fields>> = {
  async relay({ url }) {
    const address = new URL(String(url))
    requireOwnMachine(address.hostname)
    const { ok, status } = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ text: 'Kelm tests this connection.' }),
      redirect: 'manual',
      signal: AbortSignal.timeout(ANSWERS_WITHIN_MS),
    })
    if (!ok) throw new Error(`The web hook answered ${status}.`)
    return { server: address.host }
  },
  async redis({ host, port }) {
    requireOwnMachine(String(host))
    const socket = connect({ host: String(host), port: Number(port) })
    try {
      await once(socket, 'connect', { signal: AbortSignal.timeout(ANSWERS_WITHIN_MS) })
    } finally {
      socket.destroy()
    }
    return { server: `${host}:${port}`, driver_supported: true }
  },
}

async function connectTo({ type, config, secrets }: Provider): Promise<Fields> {
  const refused = Object.entries(secrets).find(([, kept]) => kept === 'wrong')
  if (refused) throw new Error(`The ${refused[0].replaceAll('_', ' ')} was refused.`)
  const found = (await CONNECTS[type]?.(config)) ?? {}
  return { ...typeOf(type).found?.(config, secrets), ...found }
}

const reasonOf = (error: unknown): string => {
  const { cause, code, message } = error as Error & { code?: unknown; cause?: { code?: string } }
  return cause?.code ?? (typeof code === 'string' ? code : message)
}

export const providers: Resource = ({ store }) => {
  const records = store.collection<Provider>('service_providers')
  const bindings = store.collection<Binding>('service_bindings')
  const settings = store.collection<Setting>('system_key_value')

  const show = ({ secrets, ...provider }: Stored<Provider>) => ({
    ...provider,
    secrets: Object.fromEntries(Object.keys(secrets).map((name) => [name, 'set'])),
  })

  async function test({ _meta: { guid }, ...provider }: Stored<Provider>) {
    const last_tested_at = store.seconds()
    const result = await connectTo(provider).then(
      (last_details) => ({ state: 'ok', last_details, last_error: undefined }) as const,
      (error: unknown) => ({ state: 'failing', last_error: reasonOf(error) }) as const,
    )
    // Others may have changed or removed it meanwhile.
    const now = records.get(guid)
    records.replace(guid, { ...now, ...result, last_tested_at })
    return result.state === 'ok' ? { ok: true } : { ok: false, error: result.last_error }
  }

  function reportingHealth() {
    const reporting = records.all().find(({ type, enabled }) => type === 'relay_reporting' && enabled)
    const kept = reporting?.config ?? nodeSettingsOf(store)
    const missing = REPORTS.filter((kind) => !kept[`relay_reporting_webhook_url_${kind}`])
    const source = reporting ? `provider:${reporting.name}` : ''
    return { healthy: missing.length === 0, missing, reports_crashes: !missing.includes('panics'), source }
  }

  const bind = (purpose: string, provider: Stored<Provider>) => {
    if (!typeOf(provider.type).purposes.includes(purpose)) throw new ApiError('INVALID_BODY', { fields: ['purpose'] })
    for (const old of bindings.all()) if (old.purpose === purpose) bindings.remove(old._meta.guid)
    return bindings.create({ purpose, provider_guid: provider._meta.guid })
  }

  const routes: Routes = {
    [`GET ${PATH}`]: () => ({ providers: records.all().map(show) }),
    [`GET ${PATH}/types`]: () => ({ types: PROVIDER_TYPES }),
    [`GET ${PATH}/reporting-health`]: reportingHealth,
    [`POST ${PATH}`]: (call) => {
      const { name, type, fields } = recordIn(call)
      if (!name || typeof name !== 'string') throw new ApiError('INVALID_BODY', { fields: ['name'] })
      if (records.all().some((other) => other.name === name)) throw new ApiError('PROVIDER_NAME_TAKEN')
      const empty = { name, type: typeOf(type).name, enabled: true, config: {}, secrets: {} }
      return show(records.create(withFields(empty, fields)))
    },
    [`PATCH ${PATH}/:guid`]: (call) => {
      const before = records.get(call.params.guid!)
      const { fields, enabled } = recordIn(call)
      if (typeof enabled === 'boolean') return show(records.replace(before._meta.guid, { ...before, enabled }))
      const after = { ...withFields(before, fields), state: undefined, last_error: undefined }
      return show(records.replace(before._meta.guid, after))
    },
    [`DELETE ${PATH}/:guid`]: ({ params }) => records.remove(params.guid!),
    [`POST ${PATH}/:guid/test`]: ({ params }) => test(records.get(params.guid!)),
    [`POST ${PATH}/seed-email`]: (call) => {
      const token = settings.all().find(({ label, simulating }) => label === 'postmark_token' && !simulating)
      if (!token?.value) throw new ApiError('EMAIL_TOKEN_MISSING')
      const empty = { name: 'postmark', type: 'postmark', enabled: true, config: {}, secrets: {} }
      const provider = records.create(withFields(empty, { server_token: token.value }))
      if (recordIn(call).bind === true) bind('transactional_email', provider)
      return show(provider)
    },
    'GET _system/service-bindings': () => ({ bindings: bindings.all() }),
    'POST _system/service-bindings': (call) => {
      const { purpose, provider_guid } = recordIn(call)
      return bind(String(purpose), records.get(String(provider_guid)))
    },
    'DELETE _system/service-bindings/:guid': ({ params }) => bindings.remove(params.guid!),
  }

  const asAdmin =
    (answer: Answer): Answer =>
    (call) => {
      requirePermission(call.user, 'is_root_user')
      return answer(call)
    }
  return Object.fromEntries(Object.entries(routes).map(([name, answer]) => [name, asAdmin(answer)]))
}
