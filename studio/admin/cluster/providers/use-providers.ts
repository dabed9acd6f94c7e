import { contestedFields, shownValue } from '#components/form/ask-to-replace'
import { isAnyUndone, saveBesideOthers } from '#components/form/save-beside-others'
import { address } from '#components/format/address'
import { recordsIn, valueAt, type Row } from '#components/format/row'
import { deleting, Refused, refusalOf, type Refusal } from '#components/form/refusal'
import { useReading } from '#components/reading/use-reading'
import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { messageOf, textOf } from '#libs/values'
import { shallowReactive } from 'vue'
import {
  isEntered,
  valuesOf,
  type Entered,
  type ProviderType,
  type ReportingHealth,
  type ServiceBinding,
  type ServiceProviderRecord,
} from './providers'

const PROVIDERS = '_system/service-providers'
const BINDINGS = '_system/service-bindings'

interface Lists {
  types: readonly ProviderType[]
  providers: readonly ServiceProviderRecord[]
  bindings: readonly ServiceBinding[]
}

interface Unsaved {
  entered?: Entered
  /** The stored values of the entered fields, from when the operator began. */
  before?: Row
}

/** The state of a provider on the page, beside its record. */
export interface ProviderRow extends Unsaved {
  busy?: 'test' | 'save'
  /** The outcome of the last action. */
  message?: string
  refusal?: Refusal
}

/** The entries that are not saved yet, by provider. */
export type UnsavedRows = Readonly<Record<string, Unsaved>>

const log = new Logger('Service Providers')

type Request = (method: string, path: string, options?: { body?: unknown }) => Promise<unknown>

/** The cluster's providers, and their purposes. After every change they are read again. */
export function useProviders(request: Request) {
  const rows = shallowReactive(new Map<string, ProviderRow>())
  const read = async <T>(path: string, name: string) => recordsIn(valueAt(await request('GET', path), name)) as T[]
  const readProviders = () => read<ServiceProviderRecord>(PROVIDERS, 'providers')

  const lists = useReading<Lists | null>(async () => {
    const [types, providers, bindings] = await Promise.all([
      read<ProviderType>(`${PROVIDERS}/types`, 'types'),
      readProviders(),
      read<ServiceBinding>(BINDINGS, 'bindings'),
    ])
    return { types, providers, bindings }
  }, null)

  const health = useReading<ReportingHealth | null>(async () => {
    try {
      return (await request('GET', `${PROVIDERS}/reporting-health`)) as ReportingHealth
    } catch (error) {
      log.debug('reporting health unavailable', messageOf(error))
      return null
    }
  }, null)

  async function readAgain(): Promise<void> {
    // Drops readings that are still on their way, as they are older than the change.
    lists.take(lists.value)
    health.take(health.value)
    await Promise.all([lists.load(), health.load()])
  }

  async function send(method: string, path: string, body?: object): Promise<Refusal | undefined> {
    try {
      await request(method, path, { body })
    } catch (error) {
      // The page may be old, so everything is read again.
      void readAgain()
      return refusalOf(error)
    }
    await readAgain()
  }

  const sending = new Map<string, Promise<Refusal | undefined>>()
  /** Sends a change, and answers why it was refused. A double click sends it only once. */
  function change(method: string, path: string, body?: object): Promise<Refusal | undefined> {
    const key = JSON.stringify([method, path, body])
    const answer = sending.get(key) ?? send(method, path, body).finally(() => sending.delete(key))
    sending.set(key, answer)
    return answer
  }

  const typeOf = (name: string) => lists.value?.types.find((type) => type.name === name)
  const row = (guid: string): ProviderRow => rows.get(guid) ?? {}
  const note = (guid: string, news: ProviderRow) => void rows.set(guid, { ...row(guid), ...news })

  function enter(guid: string, entered: Entered): void {
    const earlier = row(guid)
    const config = lists.value?.providers.find(({ _meta }) => _meta.guid === guid)?.config ?? {}
    const before = Object.keys(entered).map((name) => {
      const isKnown = Object.hasOwn(earlier.entered ?? {}, name)
      return [name, (isKnown ? earlier.before : config)?.[name]]
    })
    note(guid, { entered, before: Object.fromEntries(before) })
  }

  /** Does something to a provider, and shows the answer there. True when the cluster took it. */
  async function act(guid: string, busy: ProviderRow['busy'], action: () => Promise<ProviderRow>): Promise<boolean> {
    note(guid, { ...(busy && { busy }), message: '', refusal: undefined })
    try {
      const news = await action()
      await readAgain()
      note(guid, news)
      return true
    } catch (error) {
      note(guid, { refusal: refusalOf(error, busy === 'save') })
      return false
    } finally {
      if (busy) note(guid, { busy: undefined })
    }
  }

  return {
    lists,
    health,
    row,
    load: () => Promise.all([lists.load(), health.load()]),
    typeOf,
    enter,
    isSecret: (name: string): boolean =>
      (lists.value?.types ?? []).some(({ fields = [] }) => fields.some((field) => field.secret && field.name === name)),
    unsaved(): UnsavedRows | undefined {
      const changed = (lists.value?.providers ?? []).flatMap(({ _meta: { guid } }) => {
        const { entered, before } = row(guid)
        return isEntered(entered ?? {}) ? [[guid, { entered, before }]] : []
      })
      return changed.length ? (Object.fromEntries(changed) as UnsavedRows) : undefined
    },
    enterAgain: (unsaved: UnsavedRows): void => Object.entries(unsaved).forEach(([guid, was]) => note(guid, was)),
    clear: (): void => [...rows.keys()].forEach((guid) => note(guid, { entered: undefined, before: undefined })),

    test: ({ _meta: { guid } }: ServiceProviderRecord) =>
      act(guid, 'test', async () => {
        // The cluster tests the stored values, not the entered ones.
        const part = isEntered(row(guid).entered ?? {}) ? 'Without your unsaved changes: ' : ''
        const answer = await request('POST', address`_system/service-providers/${guid}/test`).catch(
          (error: unknown) => {
            throw isNoAnswer(error) ? error : new Refused('The connection could not be tested.', messageOf(error))
          },
        )
        if (valueAt(answer, 'ok') === true) return { message: `${part}Connection verified.` }
        return { refusal: { sentence: part + (textOf(valueAt(answer, 'error')) || 'The connection failed.') } }
      }),

    async save(provider: ServiceProviderRecord): Promise<void> {
      const { guid } = provider._meta
      const { entered = {}, before = {} } = row(guid)
      const isSaved = await act(guid, 'save', async () => {
        const fields = typeOf(provider.type)?.fields ?? []
        // Only readable fields are compared. Secrets never come back, and no other save takes them along.
        const readable = fields.filter(({ name, secret }) => !secret && Object.hasOwn(entered, name))
        const sent = Object.fromEntries(readable.map(({ name }) => [name, entered[name]]))
        await saveBesideOthers<Row>({
          async read() {
            const found = (await readProviders()).find(({ _meta }) => _meta.guid === guid)
            return (found ?? provider).config ?? {}
          },
          newerIn(config, seen = before) {
            const contested = contestedFields(config, seen, sent)
            const newer = readable.filter(({ name }) => contested.includes(name))
            return newer.map(({ name, label = name }) => ({ label, value: shownValue(config[name]) }))
          },
          write: (config) =>
            request('PATCH', address`_system/service-providers/${guid}`, {
              body: { fields: valuesOf(fields, config, entered) },
            }),
          isUndone: (config, previous) => isAnyUndone(config, previous, sent),
        })
        return { message: 'Saved. Test it to confirm the new credentials.' }
      })
      if (!isSaved) return
      const typedOn = Object.entries(row(guid).entered ?? {}).filter(([name, value]) => value !== entered[name])
      note(guid, { entered: Object.fromEntries(typedOn), before: { ...before, ...entered } })
    },

    turn: ({ _meta: { guid }, enabled }: ServiceProviderRecord) =>
      act(guid, undefined, async () => {
        await request('PATCH', address`_system/service-providers/${guid}`, { body: { enabled: enabled === false } })
        return {}
      }),

    remove: ({ _meta: { guid } }: ServiceProviderRecord) =>
      act(guid, undefined, async () => {
        await deleting(() => request('DELETE', address`_system/service-providers/${guid}`))
        return {}
      }),

    create: (type: string, name: string, fields: Entered) => change('POST', PROVIDERS, { name, type, fields }),
    importEmail: () => change('POST', `${PROVIDERS}/seed-email`, { bind: false }),
    bind: (purpose: string, provider_guid: string) => change('POST', BINDINGS, { purpose, provider_guid }),
    unbind: ({ _meta }: ServiceBinding) => change('DELETE', address`_system/service-bindings/${_meta.guid}`),
  }
}

export type ProvidersPage = ReturnType<typeof useProviders>
