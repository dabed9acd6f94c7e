import type { View } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import { paintLines, type Brush } from '../canvas/paint'
import { NEAR } from '../canvas/stage'
import type { Foundation } from '../foundation'
import type { Severity } from './performance/severity'
import { SEVERITY_COLORS } from './performance/severity'

/** Of the dashes that run along a wire, in canvas pixels. */
const DASH = 5
const SPEED = 50 / 1000
/** The dashes move by less than their length between two pictures, and the machine has other things to do. */
const PAUSE_MS = 33
const SLOW: ReadonlySet<Severity | undefined> = new Set<Severity>(['slow', 'veryslow', 'critical'])

export interface PaintRunOptions extends Pick<Foundation, 'colors'> {
  canvas: Pick<Canvas, 'overlays' | 'scene' | 'stage'>
  isShown(): boolean
  lit(): ReadonlySet<string>
  severityOf(guid: string): Severity | undefined
}

/** The wires that a run came along, moving, and far out the blocks that took long. */
export function createPaintRun({ canvas, colors, isShown, lit, severityOf }: PaintRunOptions) {
  const { overlays, scene, stage } = canvas
  const isStill = matchMedia('(prefers-reduced-motion: reduce)')
  let frame = 0
  let paintedAt = 0

  function paint(brush: Brush, { x, y, zoom }: View): void {
    if (!isShown()) return
    const { width, height } = stage.size
    const seen = { left: -x / zoom, top: -y / zoom, right: (width - x) / zoom, bottom: (height - y) / zoom }
    const passed = scene.linesIn(seen).filter((line) => lit().has(`${line.from_action}_${line.to_action}`))
    const isFlow = ({ type }: { type: string }) => type === 'flow' || type === 'state'
    paintLines(brush, passed.filter((line) => !isFlow(line)), zoom, colors())
    brush.setLineDash([DASH, DASH])
    brush.lineDashOffset = isStill.matches ? 0 : -performance.now() * SPEED
    paintLines(brush, passed.filter(isFlow), zoom, colors())
    brush.setLineDash([])
    if (zoom >= NEAR) return
    for (const block of scene.blocksIn(seen)) {
      const severity = severityOf(block.guid)
      if (!severity || !SLOW.has(severity)) continue
      brush.strokeStyle = SEVERITY_COLORS[severity].color
      brush.lineWidth = 3 / zoom
      brush.strokeRect(block.x, block.y, block.shape.width, block.shape.height)
    }
  }
  overlays.push(paint)

  function move(now: number): void {
    frame = 0
    if (!isShown() || isStill.matches) return
    if (now - paintedAt >= PAUSE_MS) {
      paintedAt = now
      stage.redraw()
    }
    frame = requestAnimationFrame(move)
  }

  return {
    /** A run is shown now, or no longer. */
    changed(): void {
      stage.thinWires(isShown())
      frame ||= requestAnimationFrame(move)
    },
    dispose: (): void => cancelAnimationFrame(frame),
  }
}
