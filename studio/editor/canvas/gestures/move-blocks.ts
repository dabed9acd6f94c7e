import type { ActionRecord, Position } from '../../model/records'
import { far, type Point } from '../../model/wire-path'
import type { Camera } from '../camera'
import { TITLED } from '../frame-titles'
import type { Gesture } from '../pointer'
import type { DrawnBlock, Scene } from '../scene'
import type { Selection } from '../../ground/selection'

export interface MoveOptions {
  camera: Pick<Camera, 'view'>
  scene: Pick<Scene, 'blocks' | 'move'>
  selection: Selection
  /** An operator who may not edit pans from a block's head, as from anywhere. */
  canEdit(): boolean
  updateActionPositionBulk(positions: ReadonlyMap<string, Position>): void
  /** Tells who has removed these blocks while they were dragged. */
  tellGone(dragged: readonly ActionRecord[]): void
}

/** A move by less than this is a click. In window pixels. */
export const SLOP = 2

/** Drags the selected blocks by a block's head, with the left button. Their records follow at the release. */
export function createMoveBlocks(options: MoveOptions): Gesture {
  const { camera, scene, selection, canEdit, tellGone, updateActionPositionBulk } = options

  /** A frame that is selected alone takes along what lies in it. */
  function movedWith(guid: string): string[] {
    const frame = scene.blocks.get(guid)
    if (!selection.isAlone(guid) || frame?.record.type !== 'group') return [...selection.activeActions]
    const { x, y, shape } = frame
    const isInside = (at: Point) => at.x >= x && at.y >= y && at.x <= x + shape.width && at.y <= y + shape.height
    const inside = [...scene.blocks.values()].filter((block) => !block.record.is_removed && isInside(block))
    return inside.map((block) => block.guid)
  }

  return ({ event, head, point: from }) => {
    if (!head || !canEdit()) return null
    // The right button moves a frame by its painted title, without the blocks that lie in it.
    const isFrame = scene.blocks.get(head)?.record.type === 'group'
    const isBare = event.button === 2 && isFrame && camera.view.zoom <= TITLED
    if (event.button !== 0 && !isBare) return null
    if (event.ctrlKey || event.metaKey) {
      if (selection.has(head)) selection.renderActionsInactive([head])
      else selection.renderActionsActive([head])
      return { move() {}, release() {} }
    }
    if (isBare || !selection.has(head)) selection.select([head])
    const moved = isBare ? [head] : movedWith(head)
    const dragged = moved.flatMap((guid) => scene.blocks.get(guid) ?? [])
    let isDropped = false
    return {
      move({ event: { ctrlKey, metaKey }, point }) {
        isDropped ||= ctrlKey || metaKey
        if (isDropped) scene.move(moved, 0, 0)
        else scene.move(moved, point.x - from.x, point.y - from.y)
      },
      release({ event: { type }, point }) {
        const isClick = far(point, from) * camera.view.zoom <= SLOP
        if (!isClick && !isDropped && type !== 'pointercancel') {
          const blocks = moved.flatMap((guid) => scene.blocks.get(guid) ?? [])
          const [dx, dy] = [point.x - from.x, point.y - from.y]
          // Blocks inside a dragged frame aren't held themselves: if a colleague has moved one, it goes on from there.
          const placeOf = ({ x, y, record: { position } }: DrawnBlock): Position =>
            isFrame && position ? [position[0] + dy, position[1] + dx] : [y, x]
          updateActionPositionBulk(new Map(blocks.map((block) => [block.guid, placeOf(block)])))
          tellGone(dragged.flatMap(({ guid, record }) => (scene.blocks.has(guid) ? [] : record)))
        }
        // Blocks return to the places of their records, which stay the old ones if the change was refused.
        scene.move(moved, 0, 0)
      },
    }
  }
}
