import type { ActionRecord, ActionTypeDefinition, PinEntry, Side } from '../../model/records'
import type { Point } from '../../model/wire-path'
import type { Brush } from '../paint'
import { drawBlock, drawFrame } from './draw-block'
import { drawPins, pinCentre, pinsOf } from './draw-pins'
import { pinColorOf, type Rect } from './surface'
import { blockHeight, blockLeft, blockTop, blockWidth, isGroupBlock, blocksOf, worldToScreen } from './transform'
import type { BlockCollection, CanvasTransform } from './transform'

export * from './transform'

export interface DrawOptions {
  readonly types?: Readonly<Record<string, ActionTypeDefinition>>
  /** Whether wires are drawn too. */
  readonly connections?: boolean
}

/** Draws blocks from their records, without an editor: for pictures of a blueprint. */
export function drawBlueprintCanvas(
  brush: Brush,
  blocks: BlockCollection,
  transform: CanvasTransform | null,
  { types = {}, connections = false }: DrawOptions = {},
): void {
  if (!transform) return
  const { scale } = transform
  const colors = window.type_colors
  const all = blocksOf(blocks)
  const placeOf = (block: ActionRecord): Rect => ({
    ...worldToScreen(transform, blockLeft(block), blockTop(block)),
    width: Math.max(1, blockWidth(block) * scale),
    height: Math.max(1, blockHeight(block) * scale),
  })

  for (const block of all) if (isGroupBlock(block)) drawFrame(brush, block, placeOf(block), scale, colors)

  const byGuid = new Map(connections ? all.map((block) => [block._meta.guid, block]) : [])
  const pinAt = (block: ActionRecord, side: Side, wanted: string | undefined): Point => {
    const pins: readonly PinEntry[] = pinsOf(block, types[block.type], side)
    const row = pins.findIndex(({ id, out_id, in_id }) => [id, out_id, in_id].includes(wanted))
    return pinCentre(placeOf(block), side, Math.max(0, row), scale)
  }
  for (const from of byGuid.values()) {
    for (const { action_guid = '', type = 'flow', out_id, in_id } of from.out_pins) {
      const to = byGuid.get(action_guid)
      if (!to) continue
      const isFlow = type === 'flow'
      brush.strokeStyle = isFlow ? 'rgb(187, 187, 187)' : `rgba(${pinColorOf(type, colors)}, 0.8)`
      brush.lineWidth = Math.max(1, (isFlow ? 6 : 2) * scale)
      traceLine(brush, pinAt(from, 'out', out_id), pinAt(to, 'in', in_id), 5 * scale)
      brush.stroke()
    }
  }

  for (const block of all) {
    if (isGroupBlock(block)) continue
    const rect = placeOf(block)
    const definition = types[block.type]
    const isLarge = drawBlock(brush, block, definition, rect, scale, colors)
    if (isLarge) drawPins(brush, block, definition, rect, scale, colors)
  }
}

function traceLine(brush: Brush, from: Point, to: Point, stub: number): void {
  const towards = to.x >= from.x ? stub : -stub
  const middle = (from.x + to.x) / 2
  brush.beginPath()
  brush.moveTo(from.x, from.y)
  brush.lineTo(from.x + towards, from.y)
  brush.bezierCurveTo(middle, from.y, middle, to.y, to.x - towards, to.y)
  brush.lineTo(to.x, to.y)
}
