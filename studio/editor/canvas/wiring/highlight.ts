import type { View } from '../camera'
import type { Brush } from '../paint'
import { lineEnds, type DrawnLine, type Scene } from '../scene'
import type { Foundation } from '../../ground/foundation'
import { pinColor } from '../../model/colors'
import type { PinEnd } from '../../model/records'
import { traceWire } from '../../model/wire-path'
import { lineKey } from '../../model/wires'

export interface HighlightOptions extends Pick<Foundation, 'colors'> {
  scene: Pick<Scene, 'blocks' | 'lines'>
  redraw(): void
}

/** Highlighted wires are at least this wide, in window pixels, so that they can be followed from far out. */
const LEAST = 2

const keyOf = ({ from_action, to_action, pin }: DrawnLine): string => lineKey(from_action, to_action, pin)

/** Highlights the wires of a pin that was clicked. */
export function createHighlight({ scene, colors, redraw }: HighlightOptions) {
  const highlighted = new Set<string>()

  return {
    toggle({ action, pin, method }: PinEnd): void {
      const { guid } = action._meta
      const isAt = ({ from_action, from_id, to_action, to_id }: DrawnLine) =>
        String(method === 'out' ? [from_action, from_id] : [to_action, to_id]) === String([guid, pin.id])
      for (const line of [...(scene.blocks.get(guid)?.lines ?? [])].filter(isAt))
        if (!highlighted.delete(keyOf(line))) highlighted.add(keyOf(line))
      redraw()
    },

    clear(): void {
      if (!highlighted.size) return
      highlighted.clear()
      redraw()
    },

    /** Whether a highlighted wire is in sight; it may have been removed meanwhile. */
    isShown: (): boolean => [...highlighted].some((key) => scene.lines.has(key)),

    paint(brush: Brush, { zoom }: View): void {
      brush.lineWidth = Math.max(6, LEAST / zoom)
      for (const key of highlighted) {
        const line = scene.lines.get(key)
        if (!line) continue
        brush.strokeStyle = `rgb(${pinColor(line.type, colors())})`
        brush.beginPath()
        traceWire(brush, ...lineEnds(line))
        brush.stroke()
      }
    },
  }
}
