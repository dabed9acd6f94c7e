import { useReading } from '#components/reading/use-reading'
import { openRecordAddress } from '#core/text/record-address'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { integrationErrorText } from './error-text'
import { isComplete, payloadOf, typedFrom, type Typed } from './integration-form'
import type { Config, IntegrationDefinition, IntegrationRecord } from './integrations'
import { integrationsService } from './integrations-service'

const POLL_MS = 2_000
const NOTHING: Typed = { values: {}, held: new Set() }

/** The integration to change. If it was removed meanwhile, only its id is known. */
export type EditedIntegration = Pick<IntegrationRecord, 'id'> & Partial<IntegrationRecord>

interface DialogOptions {
  /** The one to change; without it a new one is connected. */
  integration?: EditedIntegration | null
  /** Called when something was written to the cluster. */
  saved(): void
  service?: Pick<typeof integrationsService, 'catalog' | 'create' | 'update' | 'get'>
}

/** The place under which the text for a new integration is kept. */
export const NEW_INTEGRATION = 'new integration'

/** Text that was typed for an integration and not sent. */
export interface LeftIntegration {
  readonly type: string
  readonly name: string
  readonly values: Config
}

/** The steps to a connection: "pick" a kind, fill the "form", "oauth" if the provider wants a sign-in, and "done". */
export function useIntegrationDialog({ integration, saved, service = integrationsService }: DialogOptions) {
  const stage = ref<'pick' | 'form' | 'oauth' | 'done'>('pick')
  const catalog = useReading<readonly IntegrationDefinition[]>(service.catalog, [])
  const definition = shallowRef<IntegrationDefinition | null>(null)
  const name = ref('')
  const typed = ref<Typed>(NOTHING)
  /** The form as it began, to tell whether it was changed. */
  const begun = shallowRef('')
  const written = () => JSON.stringify([name.value, typed.value.values])
  const busy = ref(false)
  const error = ref('')
  const authorizeUrl = ref('')
  const polls = ref(0)
  let timer: ReturnType<typeof setInterval> | undefined
  let isGone = false

  function choose(kind: IntegrationDefinition, stored?: EditedIntegration): void {
    definition.value = kind
    name.value = stored?.name || kind.label
    typed.value = typedFrom(kind, stored?.config)
    begun.value = written()
    error.value = ''
    stage.value = 'form'
  }

  watch(
    () => catalog.value,
    (kinds) => {
      const own = integration && kinds.find(({ type }) => type === integration.type)
      if (own && !definition.value) choose(own, integration)
    },
  )
  const known = catalog.load()

  async function submit(): Promise<void> {
    const kind = definition.value
    if (!kind || busy.value || !isComplete(kind, typed.value)) return
    busy.value = true
    error.value = ''
    const config = payloadOf(kind, typed.value)
    try {
      const answer = integration
        ? await service.update(integration.id, { name: name.value, config })
        : await service.create(kind.type, name.value, config)
      if (isGone) return
      if ('authorize_url' in answer) waitForProvider(answer)
      else stage.value = 'done'
      saved()
    } catch (reason) {
      error.value = integrationErrorText(reason)
    } finally {
      busy.value = false
    }
  }

  function waitForProvider({ id, authorize_url }: { id: string; authorize_url: string }): void {
    authorizeUrl.value = authorize_url
    stage.value = 'oauth'
    openRecordAddress(authorize_url)
    clearInterval(timer)
    timer = setInterval(() => void poll(id), POLL_MS)
  }

  async function poll(id: string): Promise<void> {
    polls.value++
    const own = timer
    // Without an answer the next turn asks again.
    const record = await service.get(id).catch(() => null)
    if (!record || record.status === 'unauthorized' || own !== timer) return
    stop()
    saved()
    if (record.status === 'connected') return void (stage.value = 'done')
    error.value = record.detail || 'The provider did not complete the sign in.'
    stage.value = 'form'
  }

  function stop(): void {
    clearInterval(timer)
    timer = undefined
  }

  /** Ends the dialog, and forgets typed secrets. */
  function end(): void {
    stop()
    typed.value = NOTHING
    begun.value = written()
  }
  onScopeDispose(() => {
    isGone = true
    end()
  })

  return {
    stage,
    catalog,
    definition,
    name,
    typed,
    busy,
    error,
    authorizeUrl,
    polls,
    isComplete: computed(() => definition.value !== null && isComplete(definition.value, typed.value)),
    /** The text that was typed and not sent. */
    unsent: (): LeftIntegration | undefined =>
      definition.value && stage.value === 'form' && written() !== begun.value
        ? { type: definition.value.type, name: name.value, values: typed.value.values }
        : undefined,
    async goOn(left: LeftIntegration): Promise<void> {
      await known
      const kind = catalog.value.find(({ type }) => type === left.type)
      if (!kind) return
      choose(kind, integration ?? undefined)
      name.value = left.name
      typed.value = { ...typed.value, values: { ...typed.value.values, ...left.values } }
    },
    choose,
    submit,
    end,
    back(): void {
      error.value = ''
      stage.value = 'pick'
    },
  }
}
