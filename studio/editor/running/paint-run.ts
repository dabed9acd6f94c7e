import type { View } from '../canvas/camera'
import type { Canvas } from '../canvas/canvas'
import { paintLines, type Brush } from '../canvas/paint'
import { outline } from '../canvas/paint-blocks'
import type { Box, DrawnLine } from '../canvas/scene'
import { NEAR } from '../canvas/stage'
import type { Foundation } from '../ground/foundation'
import { SEVERITY_COLORS, type Severity } from './performance/severity'

/** Length of the dashes that move along a wire, in canvas pixels. */
const DASH = 5
const SPEED = 50 / 1000
/** Pause between two pictures. The dashes move by less than their length meanwhile, and other work gets its turn. */
const PAUSE_MS = 33
const SLOW: ReadonlySet<Severity | undefined> = new Set<Severity>(['slow', 'veryslow', 'critical'])

/** Whether a wire tells the order of execution. */
const isWay = ({ type }: DrawnLine): boolean => type === 'flow' || type === 'state'

export interface PaintRunOptions extends Pick<Foundation, 'colors'> {
  canvas: Pick<Canvas, 'overlays' | 'scene' | 'stage' | 'thinning' | 'wires'>
  isShown(): boolean
  lit(): ReadonlySet<string>
  severityOf(guid: string): Severity | undefined
}

/** Paints the wires through which a run came, with moving dashes. From afar it also marks slow blocks. */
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

  /** Outlines slow blocks that are painted. Those with an element have a ring. */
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

  /** Draws the next picture. As long as something visible moves, another one follows. */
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
    /** Called when a run appears or disappears. */
    changed: stage.redraw,
    dispose: (): void => cancelAnimationFrame(frame),
  }
}
