import { useListener } from '#core/events/use-listener'
import { createScrollArea, type ScrollArea } from '#components/table/parts/scroll-area'
import { computed, onBeforeUnmount, onMounted, ref, watch } from 'vue'

/** Rows come and go so many at a time; as many are drawn beyond both edges of the screen. */
const STEP = 10

/**
 * The rows near the screen, of a long table whose rows are all equally high, and the height of the others above and
 * below them. `start` is the element at whose upper edge the first row begins.
 */
export function useNearRows<Entry>(rows: () => readonly Entry[], height: number, start: () => Element | null) {
  const [from, to] = [ref(0), ref(4 * STEP)]
  let area: ScrollArea | undefined

  function look(): void {
    const above = area!.top() - start()!.getBoundingClientRect().top
    const stepAt = (pixels: number) => Math.floor(pixels / height / STEP) * STEP
    from.value = Math.max(0, stepAt(above) - STEP)
    to.value = Math.max(0, stepAt(above + area!.height()) + 2 * STEP)
  }

  onMounted(() => {
    area = createScrollArea(start()!, look)
    look()
  })
  onBeforeUnmount(() => area?.stop())
  useListener(window, 'resize', look)
  watch(rows, look, { flush: 'post' })

  return computed(() => {
    const all = rows()
    const [first, end] = [Math.min(from.value, all.length), Math.min(to.value, all.length)]
    return { drawn: all.slice(first, end), above: first * height, below: (all.length - end) * height }
  })
}
