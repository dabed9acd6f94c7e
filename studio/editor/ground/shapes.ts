import { shallowReactive, toRaw } from 'vue'
import type { Blocks } from './blocks'
import { createListeners } from './listeners'
import { blockShape, type BlockShape, type TextWidth } from '../model/block-shape'
import { labelledBy, type Neighbours } from '../model/pin-labels'
import { removedType } from '../model/pins'
import type { ActionRecord, ActionTypeDefinition } from '../model/records'

interface FrameSize {
  readonly width?: number
  readonly height?: number
}

export interface ShapesOptions {
  blocks: Pick<Blocks, 'records' | 'onChange'>
  typeOf(type: string): ActionTypeDefinition | undefined
  textWidth: TextWidth
  coreVersion(): number
  timezone?(): string
  /** Whether the block is the only selected one, which shows more pins. */
  isAlone(guid: string): boolean
}

/** The shape of each block, worked out when it is first needed and again when something behind it has changed. */
export function createShapes({ blocks, typeOf, textWidth, coreVersion, timezone, isAlone }: ShapesOptions) {
  const followed = shallowReactive(new Map<string, BlockShape>())
  const known = toRaw(followed)
  const changed = createListeners<[guids: readonly string[]]>()
  let sizes: ReadonlyMap<string, FrameSize> = new Map()

  const neighbours: Neighbours = (guid) => {
    const block = blocks.records.get(guid)
    return block && { block, definition: typeOf(block.type) }
  }

  function shapeOf(block: ActionRecord, active: boolean): BlockShape {
    const definition = typeOf(block.type) ?? removedType(block)
    const cluster = { coreVersion: coreVersion(), timezone: timezone?.() }
    return blockShape({ ...cluster, block, definition, active, neighbours }, textWidth)
  }

  function make(guid: string): BlockShape {
    const record = blocks.records.get(guid)!
    return shapeOf(sizes.has(guid) ? { ...record, ...sizes.get(guid) } : record, isAlone(guid))
  }

  function of(guid: string): BlockShape {
    let shape = known.get(guid)
    if (!shape) known.set(guid, (shape = make(guid)))
    return shape
  }

  /** Works out shapes again that depend on more than the block's own record. */
  function refresh(guids: readonly string[]): void {
    const stale = guids.filter((guid) => known.has(guid))
    for (const guid of stale) {
      if (blocks.records.has(guid)) followed.set(guid, make(guid))
      else followed.delete(guid)
    }
    if (stale.length) changed.tell(stale)
  }

  const stop = blocks.onChange((changes) => {
    // Nothing has been asked for yet, as when a whole blueprint arrives.
    if (!known.size) return
    refresh([...new Set(changes.flatMap((change) => [change.guid, ...labelledBy(change, blocks.records)]))])
  })

  return {
    of,
    /**
     * The size of a block while it isn't selected, whether or not it is on the canvas. It is stored in the record for
     * those who arrange blocks without drawing them, such as agents.
     */
    drawnSize(block: ActionRecord) {
      const { guid } = block._meta
      const isDrawnSo = blocks.records.get(guid) === block && !isAlone(guid) && !sizes.has(guid)
      const { width, height } = isDrawnSo ? of(guid) : shapeOf(block, false)
      return { placeholder_width: Math.round(width), placeholder_height: Math.round(height) }
    },
    /** The shape for a component, which is drawn again when the shape changes. */
    follow(guid: string): BlockShape | undefined {
      if (!known.has(guid) && blocks.records.has(guid)) known.set(guid, make(guid))
      return followed.get(guid)
    },
    refresh,
    /** Draws these frames, and no others, at another size than their records have. */
    resize(to: ReadonlyMap<string, FrameSize>): void {
      const guids = [...new Set([...sizes.keys(), ...to.keys()])]
      sizes = to
      refresh(guids)
    },
    onChange: changed.add,
    dispose: stop,
  }
}

export type Shapes = ReturnType<typeof createShapes>
