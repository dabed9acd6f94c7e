import { onBeforeUnmount, onMounted, ref, shallowRef, useTemplateRef } from 'vue'

/** What is read beside a mark of a drawing. Its place is counted from the upper left corner of the drawing's box. */
export interface ChartTip {
  x: number
  y: number
  title: string
  rows: { value: string; label?: string; color?: string; box?: boolean }[]
}

/** The width of an element in whole pixels, 0 until it is known. */
export function measuredWidth(element: () => HTMLElement | null) {
  const width = ref(0)
  const observer = new ResizeObserver(([entry]) => (width.value = Math.round(entry!.contentRect.width)))
  onMounted(() => observer.observe(element()!))
  onBeforeUnmount(() => observer.disconnect())
  return width
}

/** What all drawings share: `box` around the `drawing`, its width, and the mark that is read there. */
export function useDrawing<Mark = number>() {
  const box = useTemplateRef<HTMLElement>('box')
  const drawing = useTemplateRef<SVGSVGElement>('drawing')
  const hovered = shallowRef<Mark | null>(null)
  const tip = shallowRef<ChartTip | null>(null)

  function show(mark: Mark, next: ChartTip | null): void {
    hovered.value = mark
    tip.value = next
  }

  function leave(): void {
    hovered.value = null
    tip.value = null
  }

  /** Turns a place in the drawing into one in its box. */
  function inBox(x: number, y: number): { x: number; y: number } {
    const [outer, inner] = [box.value!, drawing.value!].map((element) => element.getBoundingClientRect())
    return { x: x + inner!.left - outer!.left, y: y + inner!.top - outer!.top }
  }

  function pointer({ clientX, clientY }: PointerEvent): { x: number; y: number } {
    const { left, top } = box.value!.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }

  return { width: measuredWidth(() => box.value), hovered, tip, show, leave, inBox, pointer }
}

const ALONG: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 }
const AROUND: Record<string, number> = { ...ALONG, ArrowUp: -1, ArrowDown: 1 }

/** The point to which an arrow key leads along a line, as far as its ends. Null for other keys. */
export function nextAlong(event: KeyboardEvent, current: number, count: number): number | null {
  const step = ALONG[event.key]
  if (!step || count === 0) return null
  event.preventDefault()
  return Math.min(count - 1, Math.max(0, current + step))
}

/** The mark to which an arrow key leads, around both ends. Without one the first comes. Null for other keys. */
export function nextAround(event: KeyboardEvent, current: number | null, count: number): number | null {
  const step = AROUND[event.key]
  if (!step || count === 0) return null
  event.preventDefault()
  return current === null ? 0 : (current + step + count) % count
}
