import type { View } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import { paintLines, type Brush } from '../canvas/paint'
import { outline } from '../canvas/paint-blocks'
import type { Box, DrawnLine } from '../canvas/scene'
import { NEAR } from '../canvas/stage'
import type { Foundation } from '../ground/foundation'
import { SEVERITY_COLORS, type Severity } from './performance/severity'

/** Of the dashes that run along a wire, in canvas pixels. */
const DASH = 5
const SPEED = 50 / 1000
/** The dashes move by less than their length between two pictures, and the machine has other things to do. */
const PAUSE_MS = 33
const SLOW: ReadonlySet<Severity | undefined> = new Set<Severity>(['slow', 'veryslow', 'critical'])

/** Wires that say what comes next. */
const isWay = ({ type }: DrawnLine): boolean => type === 'flow' || type === 'state'

export interface PaintRunOptions extends Pick<Foundation, 'colors'> {
  canvas: Pick<Canvas, 'overlays' | 'scene' | 'stage' | 'thinning' | 'wires'>
  isShown(): boolean
  lit(): ReadonlySet<string>
  severityOf(guid: string): Severity | undefined
}

/** The wires that a run came along, moving, and far out the blocks that took long. */
export function createPaintRun({ canvas, colors, isShown, lit, severityOf }: PaintRunOptions) {
  const { overlays, scene, stage, thinning, wires } = canvas
  const isStill = matchMedia('(prefers-reduced-motion: reduce)')
  let frame = 0
  let movedAt = 0

  function paintPassed(brush: Brush, { zoom }: View, seen: Box): void {
    if (!isShown()) return
    const passed = scene.linesIn(seen).filter((line) => lit().has(`${line.from_action}_${line.to_action}`))
    const ways = passed.filter(isWay)
    paintLines(
      brush,
      passed.filter((line) => !isWay(line)),
      zoom,
      colors(),
    )
    if (zoom >= NEAR) paintMoving(brush, ways, zoom)
    else paintLines(brush, ways, zoom, colors())
  }

  function paintMoving(brush: Brush, ways: readonly DrawnLine[], zoom: number): void {
    brush.setLineDash([DASH, DASH])
    brush.lineDashOffset = isStill.matches ? 0 : -performance.now() * SPEED
    paintLines(brush, ways, zoom, colors())
    brush.setLineDash([])
    if (ways.length && !isStill.matches) frame ||= requestAnimationFrame(move)
  }

  /** Their elements would have a ring. */
  function paintSlow(brush: Brush, { zoom }: View, seen: Box): void {
    if (!isShown() || zoom >= NEAR) return
    brush.lineWidth = 3 / zoom
    for (const block of scene.blocksIn(seen)) {
      const severity = severityOf(block.guid)
      if (!severity || !SLOW.has(severity)) continue
      brush.strokeStyle = SEVERITY_COLORS[severity].color
      outline(brush, block, stage.cardSize(block))
    }
  }

  /** The next picture, which asks for the one after it as long as something moves in view. */
  function move(now: number): void {
    frame = 0
    if (now - movedAt < PAUSE_MS) frame = requestAnimationFrame(move)
    else {
      movedAt = now
      stage.redraw()
    }
  }
  wires.push(paintPassed)
  overlays.push(paintSlow)
  thinning.push(isShown)

  return {
    /** A run is shown now, or no longer. */
    changed: stage.redraw,
    dispose: (): void => cancelAnimationFrame(frame),
  }
}
