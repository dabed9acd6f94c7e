import type { Canvas } from '../canvas/canvas'
import type { Foundation } from '../foundation'
import type { ActionRecord } from '../model/records'
import type { Pickers } from '../pickers/pickers'

export interface AddByKeyOptions extends Pick<Foundation, 'blocks' | 'selection' | 'shapes'> {
  canvas: {
    camera: Pick<Canvas['camera'], 'toCanvas'>
    scene: Pick<Canvas['scene'], 'blockAt'>
    stage: Pick<Canvas['stage'], 'size'>
  }
  popups: { addBlock: Pick<Pickers['addBlock'], 'requestFlow'> }
}

const GAP = 140
/** From a block's top to where its wire comes in. */
const HEAD = 70

/**
 * Offers a block to go on with: behind the selected one, wired to its first free way out. After a value, which has
 * none, it goes on behind the block that uses it.
 */
export function createAddByKey({ blocks, selection, shapes, canvas, popups }: AddByKeyOptions) {
  const wayOut = ({ _meta }: ActionRecord) =>
    shapes.of(_meta.guid).out.find(({ type, connected }) => type === 'flow' && !connected)

  return function addByKey(): void {
    const { addBlock } = popups
    const { width, height } = canvas.stage.size
    const [only = ''] = selection.activeActions.size === 1 ? selection.activeActions : []
    const selected = blocks.records.get(only)
    const users = selected?.out_pins.flatMap(({ action_guid = '' }) => blocks.records.get(action_guid) ?? []) ?? []
    const action = [selected, ...users].find((block) => block && wayOut(block)) ?? selected
    if (!action?.position) return addBlock.requestFlow(null, canvas.camera.toCanvas({ x: width / 2, y: height / 2 }))

    const shape = shapes.of(action._meta.guid)
    const pin = wayOut(action)
    const [top, left] = action.position
    const x = left + shape.width + GAP
    let y = top + HEAD
    for (let there = canvas.scene.blockAt({ x, y }); there && there.record.type !== 'group'; ) {
      y = there.y + there.shape.height + GAP
      there = canvas.scene.blockAt({ x, y })
    }
    addBlock.requestFlow(pin ? { action, pin, method: 'out', type: pin.type } : null, { x, y })
  }
}
