import { ClusterRest } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { scopedStorageKey } from '#core/window/scoped-storage'
import { messageOf } from '#libs/values'
import { shallowReactive } from 'vue'
import type { Cluster } from '../cluster'
import { createListeners } from '../listeners'
import { readType, type NamedType } from '../../model/read-type'
import type { ActionTypeDefinition } from '../../model/records'
import { openActionTypeDb, type ActionTypeDb } from './action-type-db'
import { LEGACY_TYPES } from './legacy-types'
import { takeOlderTypes } from './older-types'

interface ActionTypesPlace {
  host?: string
  storage?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
}

const log = new Logger('Action Type Cache')

const readTypes = (answer: unknown): NamedType[] =>
  (Array.isArray(answer) ? answer : []).flatMap((row) => readType(row) ?? [])

/** Knows the definitions of all block types that this browser has met on the cluster. */
export function createActionTypes(
  cluster: Pick<Cluster, 'request'>,
  { host = ClusterRest.customHost, storage = localStorage }: ActionTypesPlace = {},
) {
  const types = shallowReactive<Record<string, ActionTypeDefinition>>({ ...LEGACY_TYPES })
  const known = new Map<string, NamedType>()
  const changed = createListeners<[types: readonly string[]]>()
  const versionKey = scopedStorageKey(host || '_nohost', 'action_types:core:version')
  let database: Promise<ActionTypeDb> | undefined
  let loading: Promise<void> | undefined

  /** Uses the browser's database. If that fails, definitions come from the cluster each time. */
  const stored = <T>(use: (db: ActionTypeDb) => Promise<T>): Promise<T | void> =>
    (database ??= openActionTypeDb(host)).then(use).catch((error) => log.error('No stored types:', messageOf(error)))

  function take(definitions: readonly NamedType[]): void {
    const replaced = definitions.filter(({ type }) => types[type]).map(({ type }) => type)
    for (const definition of definitions) {
      known.set(definition.type, definition)
      types[definition.type] = definition
    }
    if (replaced.length) changed.tell(replaced)
  }

  /** Reads the stored definitions, so that blocks can be drawn before the cluster answers. */
  const ensureRegistryLoaded = (): Promise<void> =>
    (loading ??= stored((db) => db.all()).then((kept) => take((kept ?? []).filter(({ type }) => !known.has(type)))))

  async function fetchTypes(names: readonly string[]): Promise<NamedType[]> {
    if (!names.length) return []
    const answer = await cluster.request('POST', 'blueprintactiontypes/types', { body: { types: names } })
    return readTypes(answer)
  }

  /** Asks for the names and hashes of definitions, without the rest. */
  async function fetchHashes(names: readonly string[]): Promise<NamedType[]> {
    if (!names.length) return []
    const body = { bool: { must: [{ terms: { 'type.keyword': names } }] }, fields: ['type'], limit: 5000 }
    const answer = await cluster.request('POST', 'blueprintactiontypes/search', { body })
    return readTypes(answer)
  }

  const hashOf = (type: string) => known.get(type)?._meta?.update_hash

  async function getType(type: string, updateHash?: string): Promise<ActionTypeDefinition | null> {
    if (known.has(type) && (!updateHash || hashOf(type) === updateHash)) return known.get(type)!
    try {
      const fetched = await fetchTypes([type])
      take(fetched)
      void stored((db) => db.put(fetched))
      return fetched[0] ?? null
    } catch (error) {
      log.warn('Could not ask for', type, messageOf(error))
      return types[type] ?? null
    }
  }

  return {
    types: types as Readonly<Record<string, ActionTypeDefinition>>,
    getAllTypeValues: (): ReadonlyMap<string, ActionTypeDefinition> => known,
    getType,
    hasWebPages: async (): Promise<boolean> => (await getType('web_page')) !== null,
    ensureRegistryLoaded,
    /** Hears of changed types, whose blocks may look different now. */
    onChange: changed.add,

    /** The cluster's version as this browser last heard of it; 0 if it never did. */
    knownVersion: (): number => Number(storage.getItem(versionKey)) || 0,

    /** Forgets the definitions if the cluster has a new version, which may describe its types differently. */
    async refresh(coreVersion: number | '?'): Promise<void> {
      if (coreVersion === '?') return
      const older = takeOlderTypes(storage)
      if (older.length) await stored((db) => db.put(older))
      await ensureRegistryLoaded()
      const version = String(coreVersion)
      if (storage.getItem(versionKey) === version) return
      known.clear()
      await stored((db) => db.clear())
      try {
        storage.setItem(versionKey, version)
      } catch (error) {
        log.warn('Could not note the version:', messageOf(error))
      }
    },

    /** Closes the database, which would otherwise stay open as long as the window exists. */
    dispose(): void {
      void database?.then((db) => db.close()).catch(() => {})
      database = undefined
    },

    /** Loads the definitions that a blueprint needs. New ones are fetched while the cluster compares the known ones. */
    async loadTypesFromCache(names: Iterable<string> = []): Promise<void> {
      await ensureRegistryLoaded()
      const wanted = [...new Set(names)]
      const [kept, unseen] = [wanted.filter((type) => known.has(type)), wanted.filter((type) => !known.has(type))]
      const [fetched, current] = await Promise.all([fetchTypes(unseen), wanted.length > 1 ? fetchHashes(kept) : []])
      const changed = current.filter(({ type, _meta }) => hashOf(type) !== _meta?.update_hash)
      take([...fetched, ...(await fetchTypes(changed.map(({ type }) => type)))])
      void stored((db) => db.put([...fetched, ...current].flatMap(({ type }) => known.get(type) ?? [])))
    },
  }
}

export type ActionTypes = ReturnType<typeof createActionTypes>
