import { nextTick, shallowRef } from 'vue'
import type { DrawnBlock } from './scene'

/** This many elements may stay although their blocks are out of view. */
const SPARE = 40

/**
 * Knows which blocks have an element on the page, and puts the elements in their places. They come a few a frame, so
 * that no frame is late; until its turn a block is painted on the canvas.
 */
export function createElements({
  clock = () => performance.now(),
  isKept = (_guid: string): boolean => false,
  /** Of two equally large blocks that overlap, the one with the higher number lies on top. */
  orderOf = (_guid: string): number => 0,
} = {}) {
  const shown = shallowRef<readonly string[]>([])
  let listed: ReadonlySet<string> = new Set()
  const elements = new Map<string, HTMLElement>()
  /** Milliseconds until an element is on the page, without the painting that follows in the same frame. */
  let perBlock = 1

  /** Whether the operator works in this block: its element stays, wherever the view goes. */
  const isInUse = (guid: string) => isKept(guid) || (elements.get(guid)?.contains(document.activeElement) ?? false)

  function show(guids: readonly string[]): void {
    shown.value = guids.toSorted((one, other) => orderOf(one) - orderOf(other))
    listed = new Set(guids)
  }

  /**
   * Puts a block's element in its place. One that is dragged over all others is a layer, which the browser only moves.
   * What stands still is none: many layers would make every frame slower.
   */
  function place({ guid, x, y }: DrawnBlock, isLayer = false): void {
    const element = elements.get(guid)
    if (!element) return
    element.style.left = isLayer ? '0' : `${x}px`
    element.style.top = isLayer ? '0' : `${y}px`
    element.style.transform = isLayer ? `translate3d(${x}px, ${y}px, 0)` : ''
  }

  return {
    shown,
    has: (guid: string): boolean => elements.has(guid),
    /** Whether the block has an element, or gets one in this frame. */
    comes: (guid: string): boolean => listed.has(guid),
    place,

    attach(block: DrawnBlock, element: HTMLElement): () => void {
      elements.set(block.guid, element)
      place(block)
      return () => void elements.delete(block.guid)
    },

    /** Takes away the elements of blocks that have left the canvas. */
    drop(guids: ReadonlySet<string>): void {
      if (shown.value.some((guid) => guids.has(guid))) show(shown.value.filter((guid) => !guids.has(guid)))
    },

    /** Brings elements for these blocks, in their order, for so many milliseconds. Answers whether more remain. */
    approach(wanted: readonly DrawnBlock[], budget: number): boolean {
      const missing = wanted.filter(({ guid }) => !elements.has(guid))
      // No more elements go than come: a block just out of view is soon back, and emptying the page isn't free either.
      const spare = shown.value.length - wanted.length - SPARE
      // Each batch costs something by itself: where many are missing, small batches would make all frames late.
      const room = Math.max(1, Math.floor(budget / perBlock), Math.floor(missing.length / 8))
      const near = new Set(spare > 0 ? wanted.map(({ guid }) => guid) : [])
      const gone = spare > 0 ? shown.value.filter((guid) => !near.has(guid) && !isInUse(guid)) : []
      const leaving = new Set(gone.slice(0, Math.min(spare, room)))
      const coming = missing.slice(0, room).map(({ guid }) => guid)
      if (!coming.length && !leaving.size) return false
      const start = clock()
      show([...shown.value.filter((guid) => !leaving.has(guid)), ...coming])
      void nextTick(() => {
        const took = (clock() - start) / (coming.length + leaving.size / 2)
        // Only the quickest batches tell what an element really takes; the others waited for something else.
        perBlock = Math.max(0.1, Math.min(took, perBlock * 1.1))
      })
      return true
    },
  }
}

export type Elements = ReturnType<typeof createElements>
