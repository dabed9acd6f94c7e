import { shouldCache, shouldPaintStale, shouldReadCache, toCacheRecord } from '#libs/blueprint-cache-policy'
import { syncPromoteCurrent } from '#core/window/desktop'
import type { CacheRecord } from '#libs/records'
import { whenIdle } from '#core/window/idle'
import type { Foundation } from '../../ground/foundation'
import { readBlock } from '../../model/read-block'
import type { ActionRecord, BlueprintRecord } from '../../model/records'
import { guidInAddress, noteGuid } from './blueprint-address'
import { getCachedFlow, putCachedFlow, putCachedFlowInPieces, touchCachedFlow } from './flow-cache'

/** A blueprint as this device saw it last. */
export interface Copy {
  readonly blueprint: BlueprintRecord
  readonly actions: readonly ActionRecord[]
}

const FRAME_MS = 1000 / 60
/** How long a copy waits at most for the page to be idle, and then each further piece of it. */
const FIRST_MS = 2000
const NEXT_MS = 20

/** Ends when nobody drags or pans. `limit` ends each wait if the page is never told that it is idle. */
async function stillness(limit: number): Promise<void> {
  // A hidden page keeps nobody waiting, and would hardly be told that it is idle.
  while (!document.hidden) {
    await new Promise<void>((resolve) => void whenIdle(resolve, { needed: FRAME_MS, limit }))
    if (!document.body.classList.contains('is-canvas-moving')) return
  }
}

/**
 * Blocks that wait to be copied in a quiet moment, by blueprint. A newer copy replaces the one that waits, also if
 * another editor has asked for it: who comes back to a blueprint gets a new editor.
 */
const waiting = new Map<string, object>()

type CopiesOptions = Pick<Foundation, 'isReadOnly' | 'types'> & { host: string }

/** The copies of blueprints that this device keeps, as far as the canvas can show them. */
export function createCopies({ host, isReadOnly, types }: CopiesOptions) {
  async function put(
    blueprint: BlueprintRecord,
    actions: Record<string, unknown>[],
    send: (host: string, flow: CacheRecord) => Promise<boolean>,
  ): Promise<void> {
    if (!shouldCache({ isReadOnly: isReadOnly.value, actionCount: actions.length, blueprint })) return
    await send(host, toCacheRecord(blueprint, actions))
    if (blueprint.short_id) noteGuid(host, blueprint.short_id, blueprint._meta.guid)
  }

  /** Keeps a copy at once, for a page that may be gone in a moment. */
  async function keepNow(blueprint: BlueprintRecord, actions: Record<string, unknown>[]): Promise<void> {
    waiting.delete(blueprint._meta.guid)
    await put(blueprint, actions, putCachedFlow)
  }

  return {
    keepNow,

    /** Reads the copy of the blueprint that an address names, if this canvas can show it. */
    async read(name: string): Promise<Copy | null> {
      if (!shouldReadCache({ isReadOnly: isReadOnly.value })) return null
      const guid = guidInAddress(host, name) || name
      const [cached] = await Promise.all([getCachedFlow(host, guid), types.ensureRegistryLoaded()])
      if (!shouldPaintStale({ isReadOnly: isReadOnly.value, cached })) return null
      const actions = cached!.actions.flatMap((row) => readBlock(row) ?? [])
      if (!actions.every(({ type }) => type === 'group' || types.types[type])) return null
      // Blocks know whether their blueprint runs; the copy doesn't.
      const active = actions.some((block) => block.active)
      return { blueprint: { _meta: { guid: cached!.guid }, title: cached!.title, active, tags: [] }, actions }
    },

    /** Keeps the blocks as the cluster sent them, in quiet moments, since copying thousands takes a while. */
    async keep(blueprint: BlueprintRecord, actions: Record<string, unknown>[]): Promise<void> {
      const { guid } = blueprint._meta
      waiting.set(guid, actions)
      const isNewest = () => waiting.get(guid) === actions
      const hurry = () => void (isNewest() && keepNow(blueprint, actions))
      window.addEventListener('beforeunload', hurry)
      await stillness(FIRST_MS)
      const isStillWanted = () => stillness(NEXT_MS).then(isNewest)
      if (isNewest()) await put(blueprint, actions, (...flow) => putCachedFlowInPieces(...flow, isStillWanted))
      window.removeEventListener('beforeunload', hurry)
      if (isNewest()) waiting.delete(guid)
    },

    /** Notes that the blueprint was opened: copies in use are kept, and the background sync takes it first. */
    noteOpened(guid: string): void {
      void touchCachedFlow(host, guid)
      void syncPromoteCurrent(guid)
    },
  }
}
