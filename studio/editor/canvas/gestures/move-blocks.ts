import type { Position } from '../../model/records'
import type { Point } from '../../model/wire-path'
import type { Gesture } from '../pointer'
import type { Scene } from '../scene'
import type { Selection } from '../selection'

export interface MoveOptions {
  scene: Pick<Scene, 'blocks' | 'move'>
  selection: Selection
  /** Whoever may not edit pans from a block's head, as from anywhere. */
  canEdit(): boolean
  updateActionPositionBulk(positions: ReadonlyMap<string, Position>): void
}

/** A smaller move is a click. */
const SLOP = 2

/** The left button on a block's head: the selected blocks follow the pointer, their records follow at the release. */
export function createMoveBlocks({ scene, selection, canEdit, updateActionPositionBulk }: MoveOptions): Gesture {
  /** A frame that is selected alone takes along what lies in it. */
  function movedWith(guid: string): string[] {
    const frame = scene.blocks.get(guid)
    if (!selection.isAlone(guid) || frame?.record.type !== 'group') return [...selection.activeActions]
    const { x, y, shape } = frame
    const isInside = (at: Point) => at.x >= x && at.y >= y && at.x <= x + shape.width && at.y <= y + shape.height
    return [...scene.blocks.values()].filter(isInside).map((block) => block.guid)
  }

  return ({ event, head, point: from }) => {
    if (!head || event.button !== 0 || !canEdit()) return null
    if (event.ctrlKey || event.metaKey) {
      if (selection.has(head)) selection.renderActionsInactive([head])
      else selection.renderActionsActive([head])
      return { move() {}, release() {} }
    }
    if (!selection.has(head)) selection.select([head])
    const moved = movedWith(head)
    return {
      move: ({ point }) => scene.move(moved, point.x - from.x, point.y - from.y),
      release({ point }) {
        const [dx, dy] = [point.x - from.x, point.y - from.y]
        if (Math.abs(dx) <= SLOP && Math.abs(dy) <= SLOP) return scene.move(moved, 0, 0)
        const places = moved.flatMap((guid) => scene.blocks.get(guid) ?? [])
        updateActionPositionBulk(new Map(places.map(({ guid, x, y }) => [guid, [y, x]])))
      },
    }
  }
}
