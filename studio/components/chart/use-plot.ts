import { computed, reactive, ref } from 'vue'
import { betweenColumns, indexAt, labelled, xOf, yOf, type Plot, type Scale } from './geometry'

export interface PlotOptions {
  height(): number
  /** What stands below the chart, from left to right. */
  categories(): readonly string[]
  /** How many points or bars there are. */
  count(): number
  scale(): Scale
  format(value: number): string
  /** Points reach from edge to edge; every bar has a column. */
  marks: 'points' | 'bars'
  /** Small charts name no more than both ends of their axes. */
  isSmall?: boolean
}

/** Where a chart draws what, and which of its categories the operator points at. `ChartFrame` shows it. */
export function usePlot({ height, categories, count, scale, format, marks, isSmall = false }: PlotOptions) {
  const width = ref(0)
  const pointed = ref<number | null>(null)
  /** What is drawn glides to new values, but follows the window's edge at once. */
  const isGliding = ref(false)

  const textOf = (value: number) => (isSmall && value === 0 ? '0' : format(value))
  const ticks = computed(() => (count() ? scale().ticks.map((value) => ({ value, text: textOf(value) })) : []))
  const area = computed<Plot>(() => {
    const longest = Math.max(0, ...ticks.value.map(({ text }) => text.length))
    return isSmall
      ? { left: Math.max(30, longest * 5.5 + 8), right: width.value - 2, top: 8, bottom: height() - 15 }
      : { left: Math.max(44, longest * 7 + 16), right: width.value - 12, top: 12, bottom: height() - 28 }
  })
  const inner = computed(() => (marks === 'bars' ? betweenColumns(area.value, count()) : area.value))
  const labels = computed(() => {
    const all = categories()
    if (!width.value || all.length === 0) return []
    return isSmall ? [...new Set([0, all.length - 1])] : labelled(all, inner.value, marks === 'bars')
  })

  const plot = reactive({
    width,
    pointed,
    isGliding,
    ticks,
    area,
    labels,
    marks,
    height: computed(height),
    categories: computed(categories),
    count: computed(count),
    isSmall,
    columnWidth: computed(() => (area.value.right - area.value.left) / count()),
    x: (index: number) => xOf(index, count(), inner.value),
    y: (value: number) => yOf(value, scale(), area.value),
    indexAt: (x: number) => indexAt(x, count(), inner.value),
    /** Before other values are drawn. Of many charts at once none glides: that would take too long. */
    glide(): void {
      isGliding.value = width.value > 0 && !isSmall
    },
  })
  return plot
}

export type PlotView = ReturnType<typeof usePlot>
