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

/** In window pixels: from far out it is seen where they lead. */
const LEAST = 2

const keyOf = ({ from_action, to_action, pin }: DrawnLine): string => lineKey(from_action, to_action, pin)

/** Wires that the operator wants to tell from the others: a click on their pin picks them out. */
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

    /** A wire that was removed meanwhile is none. */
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
