import { computed, reactive, ref } from 'vue'
import { betweenColumns, indexAt, labelled, xOf, yOf, type Plot, type Scale } from './geometry'
import { nearest, timeLabels, type TimeAxis } from './time-axis'

export interface PlotOptions {
  height(): number
  /** The name of each point or bar in the tip. Without a time axis it also stands below the chart. */
  categories(): readonly string[]
  /** Places every point at its time. */
  time?(): TimeAxis
  /** How many points or bars there are. */
  count(): number
  scale(): Scale
  format(value: number): string
  /** Points reach from edge to edge; every bar has a column. */
  marks: 'points' | 'bars'
  /** A small chart labels no more than both ends of its axes. */
  isSmall?: boolean
}

/** A label below the chart. */
export interface AxisLabel {
  x: number
  text: string
  anchor: 'start' | 'middle' | 'end'
  /** A vertical line goes up from the label. */
  hasLine?: boolean
}

/** The layout of a chart, and the category that the operator points at. `ChartFrame` draws it. */
export function usePlot({ height, categories, time, count, scale, format, marks, isSmall = false }: PlotOptions) {
  const width = ref(0)
  const pointed = ref<number | null>(null)
  /** True while the drawing glides to new values. It follows the window's edge without that. */
  const isGliding = ref(false)

  const textOf = (value: number) => (isSmall && value === 0 ? '0' : format(value))
  const ticks = computed(() => (count() ? scale().ticks.map((value) => ({ value, text: textOf(value) })) : []))
  const area = computed<Plot>(() => {
    const longest = Math.max(0, ...ticks.value.map(({ text }) => text.length))
    return isSmall
      ? { left: Math.max(30, longest * 6.5 + 8), right: width.value - 2, top: 8, bottom: height() - 15 }
      : { left: Math.max(44, longest * 7 + 16), right: width.value - 12, top: 12, bottom: height() - 28 }
  })
  const inner = computed(() => (marks === 'bars' ? betweenColumns(area.value, count()) : area.value))

  /** A bar stands in the middle of the time that it covers. */
  const atTime = (at: number) => {
    const { from, to, span } = time!()
    const middle = marks === 'bars' ? span / 2 : 0
    return area.value.left + ((at + middle - from) / (to - from)) * (area.value.right - area.value.left)
  }
  const x = (index: number) => (time ? atTime(time().at[index]!) : xOf(index, count(), inner.value))
  const columnWidth = computed(() => {
    const room = area.value.right - area.value.left
    return time ? (room * time().span) / (time().to - time().from) : room / count()
  })

  const labels = computed<AxisLabel[]>(() => {
    const all = categories()
    if (!width.value || all.length === 0) return []
    if (time) return timeLabels(time(), area.value)
    const shown = isSmall ? [...new Set([0, all.length - 1])] : labelled(all, inner.value, marks === 'bars')
    const anchorOf = (index: number) => (!isSmall ? 'middle' : index === 0 ? 'start' : 'end')
    return shown.map((index) => ({ x: x(index), text: all[index]!, anchor: anchorOf(index) }))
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
    columnWidth,
    x,
    y: (value: number) => yOf(value, scale(), area.value),
    indexAt: (place: number) => (time ? nearest(time().at.map(atTime), place) : indexAt(place, count(), inner.value)),
    /** Lets the drawing glide to the next values. Small charts don't glide: many at once would take too long. */
    glide(): void {
      isGliding.value = width.value > 0 && !isSmall
    },
  })
  return plot
}

export type PlotView = ReturnType<typeof usePlot>
