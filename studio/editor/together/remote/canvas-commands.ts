import { CanvasEvents, resolvePanPoint } from '#core/blueprints/canvas-control'
import { Logger } from '#core/events/logger'
import { isObject } from '#libs/values'
import { shallowRef } from 'vue'
import type { Canvas } from '../../canvas/canvas'
import { boxOf, unionRect } from '../../canvas/scene'
import type { Foundation } from '../../ground/foundation'
import type { Lifetime } from '#core/events/lifetime'
import { CENTER_POINT } from '../../model/records'
import type { Marks } from '../../canvas/marks'
import { fitScale, normalizeTarget, resolveZoom, type CanvasTarget, type Size } from './target'

export interface CanvasCommandsOptions extends Pick<Foundation, 'hub'> {
  canvas: Pick<Canvas, 'camera' | 'canvasSettled'> & {
    scene: Pick<Canvas['scene'], 'blocks'>
    stage: Pick<Canvas['stage'], 'size'>
  }
  marks: Pick<Marks<'canvas-selected'>, 'mark'>
  lifetime: Lifetime
}

/** The smallest width into which blocks are fitted, however narrow the canvas is. */
const NARROWEST = 320
/** The area that is shown if the canvas is empty. */
const WHOLE = { left: 0, top: 0, right: 2 * CENTER_POINT, bottom: 2 * CENTER_POINT }

const log = new Logger('BlueprintView')

/** Commands by which the page, and through it the host process, controls this canvas. Each ends when it is drawn. */
export function createCanvasCommands({ hub, canvas, marks, lifetime }: CanvasCommandsOptions) {
  const { camera, scene, stage, canvasSettled } = canvas
  const canvasSelectedGuids = shallowRef<readonly string[]>([])

  function canvasViewport(): Size {
    const { width, height } = stage.size
    return { width: Math.max(NARROWEST, width), height }
  }

  /** The boxes of the blocks that a command is about. For a single flow all blocks count. */
  function canvasTargetRects({ guids }: CanvasTarget) {
    const blocks = guids.length ? guids.flatMap((guid) => scene.blocks.get(guid) ?? []) : [...scene.blocks.values()]
    if (!guids.length && !blocks.length) return [WHOLE]
    return blocks.map(boxOf)
  }

  async function canvasFit(payload?: unknown): Promise<void> {
    const target = normalizeTarget(payload)
    const box = unionRect(canvasTargetRects(target))
    if (!box) return log.warn('canvas fit: nothing on screen matches', payload)
    const viewport = canvasViewport()
    const scale = fitScale(box, viewport, isObject(payload) ? payload : {})
    const middle = { x: (box.left + box.right) / 2, y: (box.top + box.bottom) / 2 }
    camera.show(middle, { x: viewport.width / 2, y: viewport.height / 2 }, scale)
    await canvasSettled()
    hub.emit('blueprint:fit-complete', { scale, guids: target.guids })
  }

  async function canvasSelect(payload?: unknown): Promise<void> {
    const { kind, guids } = normalizeTarget(payload)
    const found = guids.filter((guid) => scene.blocks.has(guid))
    if (kind === 'guids' && !found.length) log.warn('canvas select: nothing on screen matches')
    if (kind === 'flow') log.warn('canvas select: flows cannot be selected, cleared instead')
    canvasSelectedGuids.value = found
    marks.mark('canvas-selected', found)
    await canvasSettled()
    hub.emit('blueprint:select-complete', { guids: [...canvasSelectedGuids.value] })
  }

  function canvasSetZoom(payload: unknown): void {
    const zoom = resolveZoom(payload, canvasViewport())
    if (zoom) camera.zoomTo(zoom.scale, zoom.origin)
    else log.warn('canvas set-zoom: unusable payload', payload)
  }

  function canvasPan(payload: unknown): void {
    const { zoomOffsetX: x, zoomOffsetY: y } = camera.getPosition()
    const point = resolvePanPoint(payload, { x, y })
    if (point) camera.applyPosition({ zoomOffsetX: Math.round(point.x), zoomOffsetY: Math.round(point.y) })
    else log.warn('canvas pan: unusable payload', payload)
  }

  lifetime.follow(hub, CanvasEvents.FIT, canvasFit)
  lifetime.follow(hub, CanvasEvents.SELECT, canvasSelect)
  lifetime.follow(hub, CanvasEvents.SET_ZOOM, canvasSetZoom)
  lifetime.follow(hub, CanvasEvents.PAN, canvasPan)

  return { canvasFit, canvasSelect, canvasSelectedGuids }
}

export type CanvasCommands = ReturnType<typeof createCanvasCommands>
