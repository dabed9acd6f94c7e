import { nextTick, shallowRef } from 'vue'
import type { DrawnBlock } from './scene'

/** So many elements may stay although their blocks are out of view. */
const SPARE = 40

/**
 * Which blocks have an element on the page. They come a few a frame, so that no frame is late; until its turn a block
 * is painted on the canvas. What components don't decide, where their elements stand, is kept here too.
 */
export function createElements({
  clock = () => performance.now(),
  isKept = (_guid: string): boolean => false,
  /** Of two that overlap and are equally large the later one lies on top. */
  orderOf = (_guid: string): number => 0,
} = {}) {
  const shown = shallowRef<readonly string[]>([])
  let listed: ReadonlySet<string> = new Set()
  const elements = new Map<string, HTMLElement>()
  /** What an element takes until it is on the page, in milliseconds: not until it is painted, with all else in that frame. */
  let perBlock = 1

  /** The operator works in this one: it stays, wherever the view goes. */
  const isInUse = (guid: string) => isKept(guid) || (elements.get(guid)?.contains(document.activeElement) ?? false)

  function show(guids: readonly string[]): void {
    shown.value = guids.toSorted((one, other) => orderOf(one) - orderOf(other))
    listed = new Set(guids)
  }

  function place({ guid, x, y }: DrawnBlock): void {
    const element = elements.get(guid)
    if (!element) return
    // Not a transform: with one on each block the browser makes a layer of each.
    element.style.left = `${x}px`
    element.style.top = `${y}px`
  }

  return {
    shown,
    has: (guid: string): boolean => elements.has(guid),
    /** It has an element, or gets one in this frame. */
    comes: (guid: string): boolean => listed.has(guid),
    place,

    attach(block: DrawnBlock, element: HTMLElement): () => void {
      elements.set(block.guid, element)
      place(block)
      return () => void elements.delete(block.guid)
    },

    /** These blocks have left the canvas. */
    drop(guids: ReadonlySet<string>): void {
      if (shown.value.some((guid) => guids.has(guid))) show(shown.value.filter((guid) => !guids.has(guid)))
    },

    /**
     * Brings the page closer to the blocks that should have an element, the first of them first, within so many
     * milliseconds. Answers whether there is more to do.
     */
    approach(wanted: readonly DrawnBlock[], budget: number): boolean {
      const missing = wanted.filter(({ guid }) => !elements.has(guid))
      // Only as many go as come: what is just out of view is soon back, and emptying the page isn't free either.
      const spare = shown.value.length - wanted.length - SPARE
      // Each batch costs something by itself: where many are missing, few a frame would make all frames late.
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
        // The quickest tell what it really takes; the others waited for something else.
        perBlock = Math.max(0.1, Math.min(took, perBlock * 1.1))
      })
      return true
    },
  }
}

export type Elements = ReturnType<typeof createElements>
