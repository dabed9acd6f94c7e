import { shallowReactive } from 'vue'
import type { Canvas } from './canvas'
import { outline } from './paint-blocks'
import { NEAR } from './stage'

export interface MarksOptions {
  canvas: Pick<Canvas, 'overlays'> & {
    scene: Pick<Canvas['scene'], 'blocks'>
    stage: Pick<Canvas['stage'], 'redraw' | 'cardSize'>
  }
}

export interface Outline {
  /** A colour, or the style sheet's name of one. */
  readonly color: string
  readonly isDashed?: true
}

/** Outlines of blocks: a class on those that have an element, and painted on the canvas for the others. */
export function createMarks<Mark extends string>(
  outlines: Readonly<Record<Mark, Outline>>,
  { canvas: { overlays, scene, stage } }: MarksOptions,
) {
  const marks = Object.keys(outlines) as Mark[]
  const marked = new Map(marks.map((mark) => [mark, shallowReactive(new Set<string>())]))

  const colorOf = ({ color }: Outline): string =>
    color.startsWith('--') ? getComputedStyle(document.documentElement).getPropertyValue(color) : color

  overlays.push((brush, { zoom }) => {
    if (zoom >= NEAR) return
    for (const mark of marks) {
      const guids = marked.get(mark)!
      if (!guids.size) continue
      const { isDashed } = outlines[mark]
      brush.strokeStyle = colorOf(outlines[mark])
      brush.lineWidth = (isDashed ? 1.5 : 3) / zoom
      brush.setLineDash(isDashed ? [6 / zoom, 4 / zoom] : [])
      for (const guid of guids) {
        const block = scene.blocks.get(guid)
        if (block) outline(brush, block, stage.cardSize(block))
      }
    }
    brush.setLineDash([])
  })

  return {
    /** Gives the mark to these blocks, and takes it off all others. */
    mark(mark: Mark, guids: Iterable<string>): void {
      const [now, next] = [marked.get(mark)!, new Set(guids)]
      for (const guid of Array.from(now)) if (!next.has(guid)) now.delete(guid)
      for (const guid of next) now.add(guid)
      stage.redraw()
    },
    marksOf: (guid: string): Record<string, boolean> =>
      Object.fromEntries(marks.map((mark) => [mark, marked.get(mark)!.has(guid)])),
  }
}

export type Marks<Mark extends string> = ReturnType<typeof createMarks<Mark>>
