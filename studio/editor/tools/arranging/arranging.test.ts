// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import { createBlocks } from '../../ground/blocks'
import type { Moment } from '../../canvas/pointer'
import { createScene } from '../../canvas/scene'
import { createSelection } from '../../ground/selection'
import { createListeners } from '../../ground/listeners'
import type { ActionRecord, Position } from '../../model/records'
import { createShapes } from '../../ground/shapes'
import { block, type, wire } from '../../ground/test-blocks'
import { createArranging, type ArrangingOptions } from './arranging'
import ConfirmAlignmentModal from './ConfirmAlignmentModal.vue'

function setUp(made: ActionRecord[]) {
  const blocks = createBlocks()
  const selection = createSelection()
  const typeOf = () => type(['value1', 'value2'], ['value1', 'value2'])
  const shapes = createShapes({ blocks, typeOf, textWidth: () => 100, coreVersion: () => 0, isAlone: () => false })
  const scene = createScene({ blocks, shapes, changed() {}, moved() {} })
  const moves = createListeners<[at: Moment]>()
  const pointer = { last: { point: { x: 0, y: 0 } } as Moment, isHeld: false, onMove: moves.add }
  const updateActionPositionBulk = vi.fn<(positions: ReadonlyMap<string, Position>) => boolean>((positions) => {
    blocks.put([...positions].map(([guid, position]) => ({ ...blocks.records.get(guid)!, position })))
    return true
  })
  const storeAction = vi.fn<ArrangingOptions['drafts']['storeAction']>(async () => block('frame'))
  const recentSelectionGrid = { value: null as unknown }
  const arranging = createArranging({
    blocks,
    selection,
    canEdit: () => true,
    mayEdit: () => true,
    state: { grid_size: 32 } as ArrangingOptions['state'],
    canvas: { scene, pointer, gestures: [], recentSelectionGrid } as never,
    drafts: { storeAction, updateActionPositionBulk },
  })
  blocks.put(made)
  selection.select(made.map(({ _meta }) => _meta.guid))
  const movePointer = (x: number, y: number) => moves.tell({ point: { x, y }, event: { shiftKey: true } } as Moment)
  const release = () => window.dispatchEvent(new KeyboardEvent('keyup', { key: 'Shift' }))
  const moved = () => updateActionPositionBulk.mock.calls.map(([positions]) => Object.fromEntries(positions))
  return { arranging, selection, scene, storeAction, recentSelectionGrid, moved, movePointer, release }
}

const at = (top: number, left: number) => block(`${top}/${left}`, { position: [top, left] })

test('a column stands under its topmost block, and who stands there already is left alone', () => {
  const frame = block('frame', { type: 'group', position: [0, 0] })
  const { arranging, moved } = setUp([frame, at(64, 96), at(32, 160), at(128, 320)])
  arranging.verticalAlignItems()
  expect(moved()).toEqual([{ '64/96': [64, 160], '128/320': [128, 160] }])
})

test('in a row wires run level, from block to block', () => {
  const { arranging, moved } = setUp([
    block('a', { position: [320, 0] }),
    // This wire leads from the second pin, which lies 33 px below the first, to the first.
    block('b', { position: [0, 320], in_pins: [wire('a', 'value2', 'value1')] }),
    block('c', { position: [640, 640], in_pins: [{ in_id: 'value2', value: 1 }, wire('b', 'value1', 'value1')] }),
    block('elsewhere', { position: [960, 960], in_pins: [wire('a', 'value1', 'value1')] }),
    block('free', { position: [0, 1280] }),
    block('after', { position: [64, 1600], in_pins: [wire('free', 'value1', 'value1')] }),
  ])
  arranging.horizontalAlignItems()
  expect(moved()).toEqual([{ b: [353, 320], c: [353, 640], free: [960, 1280], after: [960, 1600] }])
})

test('many blocks are aligned only after a question', () => {
  const { arranging, moved } = setUp(Array.from({ length: 11 }, (_, index) => at(index * 32, index * 32)))
  arranging.verticalAlignItems()
  expect([arranging.pendingAlignment.value, moved()]).toEqual([{ type: 'vertical', count: 11 }, []])
  arranging.handleAlignmentConfirm('vertical')
  expect(Object.keys(moved()[0]!)).toHaveLength(10)
})

test('with Shift the selection follows the pointer along one axis, and lands where it is let go', () => {
  const { arranging, scene, moved, movePointer, release } = setUp([at(64, 64), at(128, 256)])
  arranging.spaceItems()
  movePointer(30, 80)
  movePointer(80, 30)
  expect([...scene.blocks.values()].map(({ x, y }) => [y, x])).toEqual([
    [64, 144],
    [128, 336],
  ])
  expect(moved()).toEqual([])
  release()
  movePointer(500, 0)
  expect(moved()).toEqual([{ '64/64': [64, 144], '128/256': [128, 336] }])
})

test('Shift without a move leaves blocks where they are, also beside the grid', () => {
  const { arranging, moved, release } = setUp([at(70, 70)])
  arranging.spaceItems()
  release()
  expect(moved()).toEqual([])
})

test('a move that ends on the same place of the grid is none', () => {
  const { arranging, scene, moved, movePointer, release } = setUp([at(64, 64)])
  arranging.spaceItems()
  movePointer(10, 0)
  release()
  expect([moved(), scene.blocks.get('64/64')!.x]).toEqual([[], 64])
})

test('a frame goes where the rubber band was drawn, its title above, and asks for its name', async () => {
  const small = block('small', { type: 'comment_warning_icon', position: [220, 120] })
  const { arranging, selection, storeAction, recentSelectionGrid } = setUp([small])
  recentSelectionGrid.value = { x: 100, y: 200, width: 300, height: 300 }
  await arranging.groupItems()
  const frame = { type: 'group', name: 'New Group', position: [150, 100], width: 300, height: 350 }
  expect(storeAction).toHaveBeenCalledExactlyOnceWith(frame)
  expect([...selection.activeActions]).toEqual(['frame'])
  expect(arranging.groupTitleModal.value).toBe('frame')
  arranging.groupTitleModal.value = null
  selection.select(['small'])
  storeAction.mockRejectedValueOnce(new Error('refused'))
  await arranging.groupItems()
  expect(arranging.groupTitleModal.value).toBeNull()
})

test('blocks that the last rubber band does not hold get the frame around them', async () => {
  const { arranging, scene, storeAction, recentSelectionGrid } = setUp([at(1000, 2000), at(1400, 2600)])
  const { width, height } = scene.blocks.get('1400/2600')!.shape
  recentSelectionGrid.value = { x: 100, y: 200, width: 300, height: 300 }
  await arranging.groupItems()
  const size = { width: 600 + width + 64, height: Math.round(400 + height + 64) + 50 }
  expect(storeAction).toHaveBeenCalledWith(expect.objectContaining({ position: [918, 1968], ...size }))
})

test('a large alignment is confirmed or left', () => {
  const [onConfirm, onClose] = [vi.fn(), vi.fn()]
  const app = createApp(ConfirmAlignmentModal, { alignmentType: 'vertical', itemCount: 12, onConfirm, onClose })
  app.mount(document.body.appendChild(document.createElement('div')))
  const [, cancel, align] = [...document.querySelectorAll('button')]
  cancel!.click()
  expect([onConfirm, onClose].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  expect(align!.textContent?.trim()).toBe('Align 12 blocks vertically')
  align!.click()
  expect([onConfirm.mock.calls, onClose.mock.calls.length]).toEqual([[['vertical']], 2])
  app.unmount()
})
