import { isNoAnswer } from '#core/cluster/cluster-rest'
import { Logger } from '#core/events/logger'
import { isObject } from '#libs/values'
import type { Drafts } from '../../edits/drafts/drafts'
import type { Foundation } from '../../ground/foundation'
import { pinPlace } from '../../model/block-shape'
import type { ActionRecord, PinEntry, Side } from '../../model/records'
import { layoutRequestBody, layoutSizeEntry, type LayoutSizes } from './layout-request'
import { isRemoved, type LayoutResult, type LayoutTarget } from './records'

export interface AskOptions extends Pick<Foundation, 'blocks' | 'cluster' | 'shapes' | 'state'> {
  drafts: Pick<Drafts, 'drain' | 'hasUnsent' | 'isOnItsWay' | 'writeOf'>
}

const ROUNDS = 20
const DRAIN_MS = 20_000
const DEADLINE_MS = 90_000

const log = new Logger('BlueprintView')

const later = <T>(ms: number, value: T): Promise<T> => new Promise((resolve) => setTimeout(resolve, ms, value))

export function createAskCluster({ blocks, cluster, shapes, state, drafts }: AskOptions) {
  async function drain(): Promise<boolean> {
    for (let round = 0; round < ROUNDS; round++) {
      if (!(await drafts.drain())) return false
      if (!drafts.hasUnsent()) return true
    }
    log.warn('Layout: block writes kept coming while draining them; not laying out')
    return false
  }

  function pinOffsets({ _meta, in_pins, out_pins }: ActionRecord): Record<string, number> {
    const shape = shapes.of(_meta.guid)
    const wired = (side: Side, pins: readonly PinEntry[]) => {
      const ids = new Set(pins.flatMap((pin) => (pin.action_guid ? String(pin[`${side}_id`]) : [])))
      const drawn = shape[side].filter(({ id }) => ids.has(String(id)))
      return drawn.map(({ id }) => [`${side}:${id}`, pinPlace(shape, side, String(id)).y])
    }
    return Object.fromEntries([...wired('in', in_pins), ...wired('out', out_pins)])
  }

  return {
    /** Waits until all writes are answered: one that came after the layout would put its whole block back. */
    async flushPendingWrites(): Promise<void> {
      if (!(await Promise.race([drain(), later(DRAIN_MS, false)]))) throw new Error('LAYOUT_WRITES_PENDING')
    },

    measureLayoutSizes(): LayoutSizes {
      const drawn = [...blocks.records.values()].filter((block) => block.type !== 'group' && !isRemoved(block))
      const entries = drawn.map((block) => {
        const { width, height } = shapes.of(block._meta.guid)
        return [block._meta.guid, layoutSizeEntry(width, height, pinOffsets(block))] as const
      })
      return Object.fromEntries(entries.flatMap(([guid, entry]) => (entry ? [[guid, entry]] : [])))
    },

    /** Notes the blocks as they are now, to compare them when the answer comes. */
    noteBlocks() {
      const records = new Map(blocks.records)
      const writes = new Map([...records.keys()].map((guid) => [guid, drafts.writeOf(guid)]))
      return {
        records,
        /** Whether this page has changed the block since. The write may come after the layout. */
        isChanged: (guid: string): boolean => drafts.isOnItsWay(guid) || drafts.writeOf(guid) !== writes.get(guid),
      }
    },

    /** Asks for a layout. A request can't be taken back: after its deadline nobody knows what it has done. */
    requestLayout(target: LayoutTarget, sizes: LayoutSizes, options: { dryRun?: true; compare?: true } = {}) {
      return new Promise<unknown>((resolve, reject) => {
        const giveUp = () => reject(new Error(options.dryRun ? 'LAYOUT_TIMEOUT' : 'LAYOUT_TIMEOUT_STAGED'))
        const timer = setTimeout(giveUp, DEADLINE_MS)
        cluster
          .request('POST', `blueprintactions/layout/${state.blueprint!._meta.guid}`, {
            body: layoutRequestBody(target, sizes, options),
          })
          .then(resolve, (error) => (isNoAnswer(error) ? giveUp() : reject(error)))
          .finally(() => clearTimeout(timer))
      })
    },
  }
}

export function logLayoutDiagnostics({ warnings, drift }: LayoutResult): void {
  for (const warning of warnings) log.warn('Layout:', warning)
  if (!drift.length) return
  const counts: Record<string, number> = {}
  for (const record of drift) {
    const type = String((isObject(record) && record.type) || 'unknown')
    counts[type] = (counts[type] ?? 0) + 1
  }
  log.info('Layout: pin model drift by block type', counts, drift)
}
