import type { Effort, EngineAnswer, EngineChoice, EngineState } from '#libs/assistant/engines'
import type { Settings } from '../../lib/settings'
import type { Engine, EngineCatalog, EngineModel } from '../engines/contract'
import type { Runner } from './runner'
import type { EngineSetup } from '../engines/setup'

/** A page isn't kept waiting for an engine that is asked for its models. */
const CATALOG_WAIT_MS = 300

export interface EngineEntry {
  engine: Engine
  setup: EngineSetup
  catalog: EngineCatalog
}

export interface WantedChoice {
  engine: string | null
  model: string | null
  effort: string | null
}

/** Claude's choices are older than the second engine, and keep their names. */
const keyOf = ({ id }: Engine, what: 'Model' | 'Effort'): string =>
  id === 'claude' ? `assistant${what}` : `assistant${id[0]!.toUpperCase()}${id.slice(1)}${what}`

/**
 * Which engine, model and effort conversations start with. What is said goes to the engine's maker under the operator's
 * account, so it changes by the operator's choice alone.
 */
export function createEngineChoice({
  entries,
  settings,
  runner,
  isHelper,
}: {
  /** In the order in which they are offered. */
  entries: readonly EngineEntry[]
  settings: Settings
  runner(): Pick<Runner, 'isLive' | 'clusterOf' | 'engineOf' | 'busy' | 'stop'>
  isHelper(cluster: string, conversation: string): boolean
}) {
  const lastStates = new Map<string, string>()

  const entryFor = (id: unknown): EngineEntry | null => entries.find(({ engine }) => engine.id === id) ?? null
  const storedEntry = (): EngineEntry | null => entryFor(settings.get('assistantEngine'))
  const chosenEntry = (): EngineEntry =>
    storedEntry() ?? entries.find(({ engine }) => lastStates.get(engine.id) === 'ready') ?? entries[0]!

  /** A fresh look at every engine. */
  const states = (): Promise<EngineState[]> =>
    Promise.all(
      entries.map(async ({ engine: { id, name }, setup }) => {
        const status = await setup.status()
        lastStates.set(id, status.state)
        return { id, name, ...status }
      }),
    )

  function chosenModel({ engine, catalog }: EngineEntry, models = catalog.current()): EngineModel | null {
    const wanted = [settings.get(keyOf(engine, 'Model')), engine.defaults.model]
    const found = wanted.map((value) => models.find((model) => model.value === value)).find(Boolean)
    return found ?? models[0] ?? null
  }
  function recommendedFor({ engine }: EngineEntry, model: EngineModel | null): Effort | null {
    const effort = model?.recommended ?? engine.defaults.effort
    return effort && model?.efforts.includes(effort) ? effort : null
  }
  function chosenEffort(entry: EngineEntry, models = entry.catalog.current()): Effort | null {
    const model = chosenModel(entry, models)
    const stored = settings.get(keyOf(entry.engine, 'Effort')) as Effort
    if (model?.efforts.includes(stored)) return stored
    return recommendedFor(entry, model) ?? model?.efforts.at(-1) ?? null
  }

  async function engineChoice(entry = chosenEntry()): Promise<EngineChoice> {
    const { engine, catalog } = entry
    let timer: NodeJS.Timeout | undefined
    const soon = new Promise<EngineModel[]>((resolve) => {
      timer = setTimeout(() => resolve(catalog.current()), CATALOG_WAIT_MS)
    })
    const models = await Promise.race([catalog.list().catch(() => catalog.current()), soon])
    clearTimeout(timer)
    const model = chosenModel(entry, models)
    return {
      id: engine.id,
      name: engine.name,
      model: model?.value ?? '',
      effort: chosenEffort(entry, models),
      settled: catalog.known(),
      models: models.map(({ value, name, more }) => ({ value, name, more: more === true })),
      efforts: [...(model?.efforts ?? [])],
      recommended: recommendedFor(entry, model),
    }
  }

  return {
    entryFor,
    storedEntry,
    chosenEntry,
    states,
    engineChoice,
    hasLooked: (): boolean => lastStates.size > 0,
    /** The model and effort that a process of this engine runs on. */
    choiceFor: (entry: EngineEntry) => ({
      model: chosenModel(entry)?.value ?? null,
      effort: chosenEffort(entry),
    }),
    /** Stores the engine in use, so that it never changes behind the operator's back. */
    settleOn: (id: string): void => void settings.set('assistantEngine', id),

    /** The operator picks an engine, or a model and an effort of the one in use. */
    async setEngine(cluster: string, conversation: string | null, wanted: WantedChoice): Promise<EngineAnswer> {
      const engines = await states()
      const refuse = async (reason: 'helper' | 'unknown' | 'not-ready' | 'busy'): Promise<EngineAnswer> => ({
        ok: false,
        reason,
        engine: await engineChoice(),
        engines,
      })
      const done = async (entry: EngineEntry): Promise<EngineAnswer> => ({
        ok: true,
        engine: await engineChoice(entry),
        engines,
      })
      const live = runner()
      const isLive = () =>
        conversation !== null && live.isLive(conversation) && live.clusterOf(conversation) === cluster
      const isBusy = () => isLive() && live.busy(conversation!)

      if (wanted.engine !== null) {
        if (conversation !== null && isHelper(cluster, conversation)) return refuse('helper')
        const entry = entryFor(wanted.engine)
        if (!entry) return refuse('unknown')
        if (lastStates.get(wanted.engine) !== 'ready') return refuse('not-ready')
        if (isBusy()) return refuse('busy')
        settings.set('assistantEngine', wanted.engine)
        if (isLive() && live.engineOf(conversation!) !== wanted.engine) live.stop(conversation!)
        return done(entry)
      }

      const entry = chosenEntry()
      const { engine, catalog } = entry
      const models = await catalog.list()
      const model = models.find(({ value }) => value === wanted.model)
      const efforts = (model ?? chosenModel(entry, models))?.efforts ?? []
      const effort = efforts.find((level) => level === wanted.effort)
      if (!model && !effort) return refuse('unknown')
      if (isBusy()) return refuse('busy')
      if (model) settings.set(keyOf(engine, 'Model'), model.value)
      if (effort) settings.set(keyOf(engine, 'Effort'), effort)
      if (isLive() && !(engine.perTurnChoice && live.engineOf(conversation!) === engine.id)) live.stop(conversation!)
      return done(entry)
    },
  }
}

export type EngineChoices = ReturnType<typeof createEngineChoice>
