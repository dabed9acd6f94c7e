import { CanvasEvents } from '#core/blueprints/canvas-control'
import { blockAddress, blockInAddress } from '#core/blueprints/short-ids'
import { ClusterRest } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { isObject, messageOf, textOf } from '#libs/values'
import { watch } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import { isTakenBack } from '../../model/wire-rules'
import type { Running } from '../../running/running'
import { referenceOf, type Reference } from './references'

/** Storage key of a guid for the window that opens next, which goes to that block. All windows share it. */
const HAND_OVER = 'bp:ui:blueprint:search:item'

export interface NavigationOptions extends Pick<Foundation, 'blocks' | 'cluster' | 'hub' | 'notify' | 'state'> {
  canvas: Pick<Canvas, 'focusAction'> & { pointer: Pick<Canvas['pointer'], 'partUnder'> }
  running: Pick<Running, 'handOver'>
  lifetime: Lifetime
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
  query(): URLSearchParams
  openWindow(address: string): void
}

const log = new Logger('BlueprintView')

/** Leads to blocks: on this canvas, or in another window if they belong to another blueprint. */
export function createNavigation(options: NavigationOptions) {
  const { blocks, cluster, hub, notify, state, canvas, running, lifetime, storage, query, openWindow } = options

  function focusAction(guid: unknown): void {
    if (guid) canvas.focusAction(String(guid))
    else log.error('focusAction: Could not find guid')
  }

  function openAt(blueprint: string, guid: string, more: Record<string, string> = {}): void {
    openWindow(blockAddress(ClusterRest.customHost, blueprint, guid, more))
    try {
      // The window opens even if the storage is full, since the address names the block too.
      storage.setItem(HAND_OVER, guid)
    } catch (error) {
      log.warn('Could not hand over a block:', messageOf(error))
    }
  }

  /** Leads to a block from a list. Answers whether this window shows it now. */
  function goToBlock({ guid, blueprint_guid }: Reference, inNewWindow = false): boolean {
    const block = blocks.records.get(guid)
    const isHere = block !== undefined && !isTakenBack(block)
    if (isHere && !inNewWindow) canvas.focusAction(guid)
    else if (blueprint_guid && (isHere || blueprint_guid !== state.blueprint?._meta.guid)) openAt(blueprint_guid, guid)
    else notify({ text: 'This block is no longer there.', tone: 'yellow' })
    return isHere && !inNewWindow
  }

  /** Leads to the block that another one refers to. `from` is the guid of that one. */
  async function goToFunction({ guid, blueprint_guid }: Reference, from = ''): Promise<void> {
    if (blocks.records.has(guid)) return canvas.focusAction(guid)
    if (!blueprint_guid || blueprint_guid === state.blueprint?._meta.guid) return
    try {
      const answer = await cluster.request('GET', `blueprints/${encodeURIComponent(blueprint_guid)}`)
      const name = (isObject(answer) && textOf(answer.short_id)) || blueprint_guid
      openAt(name, guid, running.handOver(from, guid))
    } catch (error) {
      log.warn('Could not hand over a function:', messageOf(error))
    }
  }

  function mousedblclick(event: MouseEvent): void {
    if (document.elementFromPoint(event.clientX, event.clientY)?.closest('button, input')) return
    const block = blocks.records.get(canvas.pointer.partUnder(event).head ?? '')
    const reference = block && referenceOf(block, blocks.records.values())
    if (reference) void goToFunction(reference, block._meta.guid)
  }

  /** Guids of the blocks that the address and other windows name. The last one that is on the canvas counts. */
  function wantedBlocks(): string[] {
    const [linked, named] = ['a', 'action_guid'].map((name) => query().get(name))
    const isLinked = (guid: string) => guid === linked || blockInAddress(guid) === linked
    return [named || storage.getItem(HAND_OVER) || '', ...[...blocks.records.keys()].filter(isLinked)]
  }

  let hasArrived = false

  /** Goes to the wanted block once it is there. If this device's copy lacks it, the cluster's answer is awaited. */
  function arrive(): void {
    if (hasArrived || state.isLoading || state.loadError) return
    const guid = wantedBlocks().findLast((wanted) => blocks.records.has(wanted))
    if (!guid && state.servingFromCache) return
    hasArrived = true
    storage.removeItem(HAND_OVER)
    if (guid) canvas.focusAction(guid)
  }

  lifetime.own(watch(() => [state.isLoading, state.servingFromCache], arrive))
  lifetime.follow(hub, 'bp:view:search_make_item_active', canvas.focusAction)
  lifetime.follow(hub, CanvasEvents.FOCUS_ACTION, focusAction)
  lifetime.listen(window, 'dblclick', mousedblclick)

  return {
    goToBlock,
    goToFunction,
    /** Goes to a block again, because the page's address has changed. */
    updatePositionSearchBased(): void {
      hasArrived = false
      arrive()
    },
  }
}

export type Navigation = ReturnType<typeof createNavigation>
