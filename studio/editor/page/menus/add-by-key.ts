import type { Canvas } from '../../canvas/canvas'
import type { Foundation } from '../../ground/foundation'
import type { ActionRecord, PinEnd } from '../../model/records'
import type { Point } from '../../model/wire-path'
import type { Pickers } from '../../pickers/pickers'
import { freePlace, HEAD } from '../../canvas/wiring/free-place'

export interface AddByKeyOptions extends Pick<Foundation, 'blocks' | 'selection' | 'shapes' | 'state'> {
  canvas: {
    camera: Pick<Canvas['camera'], 'toCanvas'>
    pointer: Pick<Canvas['pointer'], 'pressed'>
    scene: Pick<Canvas['scene'], 'blocksIn'>
    stage: Pick<Canvas['stage'], 'seenBox' | 'size'>
  }
  popups: { addBlock: Pick<Pickers['addBlock'], 'requestFlow'> }
}

/** Distance to the next block: on the right from the block's right edge, on the left from its left one. */
const [AFTER, BEFORE] = [140, 300]

/**
 * Opens the picker for a pin. Without a pin the new block follows the selected one, from its first free flow pin. A
 * value has none, so there it follows the block that uses the value. With none selected it comes where the operator has
 * clicked, or in the middle if that is out of view.
 */
export function createAddByKey({ blocks, selection, shapes, state, canvas, popups }: AddByKeyOptions) {
  const wayOut = (action: ActionRecord): PinEnd | null => {
    const pin = shapes.of(action._meta.guid).out.find(({ type, connected }) => type === 'flow' && !connected)
    return pin ? { action, pin, method: 'out', type: pin.type } : null
  }

  function clicked(): Point | null {
    const { pressed } = canvas.pointer
    const { left, top, right, bottom } = canvas.stage.seenBox()
    const isSeen = pressed && pressed.x > left && pressed.x < right && pressed.y > top && pressed.y < bottom
    return isSeen ? pressed : null
  }

  return function addByKey(end: PinEnd | null = null): void {
    const { addBlock } = popups
    const { width, height } = canvas.stage.size
    const [only = ''] = selection.activeActions.size === 1 ? selection.activeActions : []
    // A removed block doesn't count: after an undo, the block that it took back is still selected.
    const standing = blocks.records.get(only)
    const selected = standing?.is_removed ? undefined : standing
    const users = selected?.out_pins.flatMap(({ action_guid = '' }) => blocks.records.get(action_guid) ?? []) ?? []
    const from = end ?? [selected, ...users].flatMap((block) => (block && wayOut(block)) ?? [])[0] ?? null
    const action = from?.action ?? selected
    const free = (at: Point) => freePlace(canvas.scene, at, state.grid_size)
    if (!action?.position)
      return addBlock.requestFlow(null, clicked() ?? free(canvas.camera.toCanvas({ x: width / 2, y: height / 2 })))

    const [top, left] = action.position
    const x = from?.method === 'in' ? left - BEFORE : left + shapes.of(action._meta.guid).width + AFTER
    addBlock.requestFlow(from, free({ x, y: top + HEAD.y }), 0, action._meta.guid)
  }
}
