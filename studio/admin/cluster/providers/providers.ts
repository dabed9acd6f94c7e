import type { Row } from '#components/format/row'
import { shortAgo } from '#components/format/times'
import { textOf } from '#libs/values'
import {
  PROVIDER_IDENTITY_KEYS,
  PROVIDER_PURPOSES,
  PROVIDER_SIGNALS,
  REPORTING_GAPS,
  type Tone,
} from './provider-texts'

export interface ProviderField {
  name: string
  label?: string
  info?: string
  required?: boolean
  /** "bool", "enum", "int"; anything else is a text. */
  kind?: string
  options?: readonly string[]
  /** The field is a credential. The cluster never shows its value, only that there is one. */
  secret?: boolean
  default?: unknown
}

export interface ProviderType {
  name: string
  label?: string
  info?: string
  fields?: readonly ProviderField[]
  purposes?: readonly string[]
}

/** A connection to a system outside the cluster. It has a name and a type, and can be tested. */
export interface ServiceProviderRecord {
  _meta: { guid: string }
  name: string
  type: string
  /** A provider without this field is on. */
  enabled?: boolean
  state?: string
  last_error?: string
  last_tested_at?: number
  last_details?: Row
  probe?: Row
  config?: Row
  secrets?: Row
}

/** The provider that serves a purpose of the cluster. */
export interface ServiceBinding {
  _meta: { guid: string }
  purpose: string
  provider_guid: string
  provider_entity?: number
}

/** The state of the cluster's reports about its own failures. */
export interface ReportingHealth {
  healthy?: boolean
  missing?: readonly string[]
  reports_crashes?: boolean
  source?: string
}

export interface ProviderSignal {
  label: string
  tone: Tone
  detail: string
}

const SEPARATOR = ' · '
const TONES: readonly Tone[] = ['danger', 'live', 'warn', 'info']

const spaced = (key: string) => textOf(key).replaceAll('_', ' ')

/** The facts that the tests found out about a provider, by key. */
const detailsOf = ({ last_details, probe }: ServiceProviderRecord): Row => ({ ...last_details, ...probe })

const signalsOf = (details: Row, key: string): ProviderSignal[] =>
  PROVIDER_SIGNALS.filter(([of, value]) => of === key && details[key] === value).map(([, , tone, label, detail]) => ({
    label,
    tone,
    detail,
  }))

/** The things that the operator should know about a provider, the worst first. */
export function signalsFor(provider: ServiceProviderRecord): ProviderSignal[] {
  const details = detailsOf(provider)
  const { state, last_error } = provider
  const signals = Object.keys(details).flatMap((key) => signalsOf(details, key))
  if (state === 'failing' && last_error) signals.unshift({ label: 'Test failed', tone: 'danger', detail: last_error })
  if (typeof details.note === 'string' && details.note) {
    signals.push({ label: 'Note', tone: 'info', detail: details.note })
  }
  return signals.toSorted((a, b) => TONES.indexOf(a.tone) - TONES.indexOf(b.tone))
}

export const worstTone = (provider: ServiceProviderRecord): Tone | undefined => signalsFor(provider)[0]?.tone
export const modeOf = (provider: ServiceProviderRecord): string => textOf(detailsOf(provider).mode)

/** The facts that no signal covers. */
export function detailPairs(provider: ServiceProviderRecord): { text: string; isIdentity: boolean }[] {
  const details = detailsOf(provider)
  return Object.keys(details)
    .filter((key) => key !== 'note' && signalsOf(details, key).length === 0)
    .toSorted()
    .map((key) => ({ text: `${spaced(key)}: ${valueText(details[key])}`, isIdentity: PROVIDER_IDENTITY_KEYS.has(key) }))
}

const valueText = (value: unknown) => (typeof value === 'object' ? JSON.stringify(value) : String(value))

/** The time since the last test. `now` is in unix seconds. */
export const testedAgo = ({ last_tested_at }: ServiceProviderRecord, now: number): string =>
  last_tested_at ? `tested ${shortAgo(last_tested_at, now)}` : 'never tested'

export function summaryFor(provider: ServiceProviderRecord, now: number): string {
  const { version, nodes, server, business, account } = detailsOf(provider)
  const error = provider.state === 'failing' && provider.last_error
  const facts = [version, textOf(nodes) && `${textOf(nodes)} nodes`, server, business || account, error]
  return [...facts.filter(Boolean).map(textOf), testedAgo(provider, now)].join(SEPARATOR)
}

export interface ReportingWarning {
  tone: 'danger' | 'notice'
  title: string
  text: string
  source: string
}

const NO_CRASHES =
  'No panics webhook is configured, so a crash or a startup fatal is delivered nowhere. Nothing will fail or retry — the node simply goes quiet, which looks exactly like a healthy one. '

export function reportingWarning(health: ReportingHealth | null): ReportingWarning | null {
  const { healthy, missing, reports_crashes, source = '' } = health ?? {}
  if (!missing?.length || healthy === true) return null
  const gaps = missing.map((kind) => REPORTING_GAPS.get(kind) ?? `${kind} is not configured`)
  const last = gaps.pop()
  const rest = `Right now, ${gaps.length > 0 ? `${gaps.join(', ')}, and ` : ''}${last}.`
  const [, provider] = /^provider:(.*)$/s.exec(source) ?? []
  const from = provider === undefined ? source || 'cluster settings' : `the ${provider} provider`
  return reports_crashes === false
    ? { tone: 'danger', title: 'This cluster cannot report its own crashes', text: NO_CRASHES + rest, source: from }
    : { tone: 'notice', title: 'Some failures on this cluster are reported nowhere', text: rest, source: from }
}

export const purposeName = (key: string): string => PROVIDER_PURPOSES.get(key)?.label ?? spaced(key)
export const purposeText = (key: string): string => PROVIDER_PURPOSES.get(key)?.text ?? ''

export const availablePurposes = (types: readonly ProviderType[]): string[] =>
  [...new Set(types.flatMap(({ purposes = [] }) => purposes))].toSorted()

export const providersForPurpose = (
  purpose: string,
  types: readonly ProviderType[],
  providers: readonly ServiceProviderRecord[],
): ServiceProviderRecord[] =>
  providers.filter(({ type }) => types.some(({ name, purposes }) => name === type && purposes?.includes(purpose)))

/** The values that the operator has entered, by field. A field that isn't there keeps its stored value. */
export type Entered = Readonly<Record<string, unknown>>

const isGiven = (value: unknown) => value !== undefined && value !== null

/** The value of a field while nothing is entered. Of a stored secret nothing is known. */
export function storedValue({ name, secret, default: usual }: ProviderField, config: Row): unknown {
  if (secret) return undefined
  return [config[name], usual].find(isGiven)
}

/** The values to send: all fields but the secrets that nobody touched. */
export function valuesOf(fields: readonly ProviderField[], config: Row, entered: Entered): Row {
  const values = fields.map((field) => {
    const { name } = field
    return [name, Object.hasOwn(entered, name) ? entered[name] : storedValue(field, config)] as const
  })
  return Object.fromEntries(values.filter(([, value]) => value !== undefined))
}

export const isEntered = (entered: Entered): boolean => Object.values(entered).some(isGiven)
