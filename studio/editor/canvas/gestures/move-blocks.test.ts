import { expect, test } from 'vitest'
import { createBlocks } from '../../ground/blocks'
import type { Position } from '../../model/records'
import { createShapes } from '../../ground/shapes'
import { block, type } from '../../ground/test-blocks'
import type { Moment, Press, Release } from '../pointer'
import { createScene } from '../scene'
import { createSelection } from '../../ground/selection'
import { createMoveBlocks } from './move-blocks'

function setUp({ canEdit = true, zoom = 1 } = {}) {
  const blocks = createBlocks()
  const selection = createSelection()
  const shapes = createShapes({
    blocks,
    isAlone: () => false,
    coreVersion: () => 0,
    textWidth: () => 100,
    typeOf: () => type([], []),
  })
  const scene = createScene({ blocks, shapes, changed() {}, moved() {} })
  blocks.put([
    block('frame', { type: 'group', width: 500, height: 500 }),
    block('inside', { position: [100, 100] }),
    block('outside', { position: [100, 900] }),
  ])
  const written = new Map<string, Position>()
  const gone: string[] = []
  const gesture = createMoveBlocks({
    scene,
    selection,
    camera: { view: { x: 0, y: 0, zoom } },
    canEdit: () => canEdit,
    updateActionPositionBulk: (places) => places.forEach((place, guid) => written.set(guid, place)),
    tellGone: (dragged) => gone.push(...dragged.map(({ _meta }) => _meta.guid)),
  })
  const at = (x: number, event: object = {}) => ({ event, point: { x, y: 0 }, place: { x, y: 0 } }) as unknown as Moment
  /** Drags a block to the right by canvas pixels. Answers which blocks had moved at the end. */
  function drag(head: string, { by = 40, button = 0, during = {}, end = {}, meanwhile = () => {} } = {}) {
    const hold = gesture({ ...at(0, { button }), head } as Press)
    hold?.move(at(by, during))
    const seen = [...scene.blocks.values()].filter(({ x, record }) => x !== record.position![1]).map(({ guid }) => guid)
    meanwhile()
    hold?.release({ ...at(by, end), pin: null } as Release)
    return { isTaken: hold !== null, seen, written: [...written.keys()] }
  }
  return { blocks, drag, gone, scene, selection, written }
}

test('the selected blocks go together, and a frame alone takes along what lies in it', () => {
  const { drag, selection, written } = setUp()
  expect(drag('inside').written).toEqual(['inside'])
  expect(written.get('inside')).toEqual([100, 140])
  selection.select(['inside', 'outside'])
  expect(drag('outside').seen).toEqual(['inside', 'outside'])
  expect(drag('frame').seen).toEqual(['frame', 'inside'])
})

test('what somebody moves meanwhile goes on from there with its frame, and stays in the hand that holds it', () => {
  const { blocks, drag, written } = setUp()
  const meanwhile = () => blocks.put([block('inside', { position: [200, 100] })])
  drag('frame', { meanwhile })
  expect(written.get('inside')).toEqual([200, 140])
  blocks.put([block('inside', { position: [100, 100] })])
  drag('inside', { meanwhile })
  expect(written.get('inside')).toEqual([100, 140])
})

test('a block that goes while it is dragged is told, and the others move', () => {
  const { blocks, drag, gone, selection } = setUp()
  selection.select(['inside', 'outside'])
  expect([drag('outside', { meanwhile: () => blocks.remove(['inside']) }).written, gone]).toEqual([
    ['outside'],
    ['inside'],
  ])
})

test.each([
  ['Ctrl is pressed on the way', { during: { ctrlKey: true } }],
  ['the browser takes the pointer away', { end: { type: 'pointercancel' } }],
])('a move is given up when %s', (_, way) => {
  const { drag, scene } = setUp()
  expect(drag('inside', way).written).toEqual([])
  expect(scene.blocks.get('inside')!.x).toBe(100)
})

test('a trembling hand moves no block, however far out', () => {
  expect(setUp({ zoom: 0.1 }).drag('inside', { by: 20 }).written).toEqual([])
  expect(setUp().drag('inside', { by: 20 }).written).toEqual(['inside'])
})

test('nothing stays where no record says it is', () => {
  // The change never reaches the records here, as when it is refused.
  const { drag, scene } = setUp()
  drag('inside')
  expect(scene.blocks.get('inside')!.x).toBe(100)
})

test('whoever may not edit pans from a head, and from afar the right button moves a frame without its blocks', () => {
  expect(setUp({ canEdit: false }).drag('inside').isTaken).toBe(false)
  expect(setUp().drag('frame', { button: 2 }).isTaken).toBe(false)
  expect(setUp({ zoom: 0.2 }).drag('frame', { button: 2 }).seen).toEqual(['frame'])
})
