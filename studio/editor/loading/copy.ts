import { shouldCache, shouldPaintStale, shouldReadCache, toCacheRecord } from '#libs/blueprint-cache-policy'
import { syncPromoteCurrent } from '#core/desktop'
import { isBlueprintGuid } from '#libs/blueprint-guid'
import { whenIdle } from '#core/idle'
import { scopedStorageKey } from '#core/scoped-storage'
import { guidOfShortId } from '#core/short-ids'
import { readPreference, writePreference } from '#core/user-settings/preferences'
import type { Foundation } from '../foundation'
import { readBlock } from '../model/read-block'
import type { ActionRecord, BlueprintRecord } from '../model/records'
import { getCachedFlow, putCachedFlow, touchCachedFlow } from './flow-cache'

/** A blueprint as this device saw it last. */
export interface Copy {
  readonly blueprint: BlueprintRecord
  readonly actions: readonly ActionRecord[]
}

const FRAME_MS = 1000 / 60

/** Ends when no frame is due: nobody drags or pans. */
async function stillness(): Promise<void> {
  do await new Promise<void>((resolve) => void whenIdle(resolve, { needed: FRAME_MS, limit: 2000 }))
  while (document.body.classList.contains('is-canvas-moving'))
}

type CopiesOptions = Pick<Foundation, 'isReadOnly' | 'types'> & { host: string }

/** The copies of blueprints that this device keeps, as far as the canvas can show them. */
export function createCopies({ host, isReadOnly, types }: CopiesOptions) {
  /** Most addresses name a blueprint by its short id, and only the cluster knows whose that is. */
  const shortIdKey = (id: string) => scopedStorageKey(host, `blueprint-guid:${id}`)

  /** Of the blueprint that an address names; empty for a short id that this device doesn't know yet. */
  const guidOf = (name: string): string =>
    isBlueprintGuid(name) ? name : (guidOfShortId(name) ?? readPreference(shortIdKey(name)) ?? '')

  /** What waits for a quiet moment, by blueprint: the newest, since each finds its own. */
  const waiting = new Map<string, object>()

  /** For a page that may be gone in a moment. */
  async function keepNow(blueprint: BlueprintRecord, actions: Record<string, unknown>[]): Promise<void> {
    waiting.delete(blueprint._meta.guid)
    if (!shouldCache({ isReadOnly: isReadOnly.value, actionCount: actions.length, blueprint })) return
    await putCachedFlow(host, toCacheRecord(blueprint, actions))
    if (blueprint.short_id) writePreference(shortIdKey(blueprint.short_id), blueprint._meta.guid)
  }

  return {
    ...{ guidOf, keepNow },

    /** Of the blueprint that an address names. */
    async read(name: string): Promise<Copy | null> {
      if (!shouldReadCache({ isReadOnly: isReadOnly.value })) return null
      const guid = guidOf(name) || name
      const [cached] = await Promise.all([getCachedFlow(host, guid), types.ensureRegistryLoaded()])
      if (!shouldPaintStale({ isReadOnly: isReadOnly.value, cached })) return null
      const actions = cached!.actions.flatMap((row) => readBlock(row) ?? [])
      if (!actions.every(({ type }) => type === 'group' || types.types[type])) return null
      // Blocks know whether their blueprint runs; the copy doesn't.
      const active = actions.some((block) => block.active)
      return { blueprint: { _meta: { guid: cached!.guid }, title: cached!.title, active, tags: [] }, actions }
    },

    /** The blocks as the cluster sent them; in a quiet moment, since copying thousands takes a while. */
    async keep(blueprint: BlueprintRecord, actions: Record<string, unknown>[]): Promise<void> {
      waiting.set(blueprint._meta.guid, actions)
      await stillness()
      if (waiting.get(blueprint._meta.guid) === actions) await keepNow(blueprint, actions)
    },

    /** Copies of what is used stay, and the background sync takes this blueprint first. */
    noteOpened(guid: string): void {
      void touchCachedFlow(host, guid)
      void syncPromoteCurrent(guid)
    },
  }
}
