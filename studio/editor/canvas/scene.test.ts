import { expect, test } from 'vitest'
import { createBlocks } from '../ground/blocks'
import { createShapes } from '../ground/shapes'
import { block, type, wire } from '../ground/test-blocks'
import { createScene, lineEnds } from './scene'

function setUp() {
  const blocks = createBlocks()
  const shapes = createShapes({
    blocks,
    typeOf: () => type(['value'], ['value']),
    textWidth: (text) => text.length * 10,
    coreVersion: () => 0,
    isAlone: () => false,
  })
  const raised = new Set<string>()
  const scene = createScene({
    blocks,
    shapes,
    changed() {},
    moved() {},
    isGone: ({ label }) => label === 'gone',
    isRaised: (guid) => raised.has(guid),
  })
  const drawn = () => [...scene.lines.values()].map(({ from_action, to_action }) => from_action + to_action)
  return { blocks, scene, drawn, raised }
}

const a = block('a', { out_pins: [wire('b', 'value', 'value')] })
const b = block('b', { position: [100, 500], in_pins: [wire('a', 'value', 'value')] })

test('a wire is drawn as long as its blocks have it, whichever of them came first', () => {
  const { blocks, drawn } = setUp()
  blocks.put([b])
  expect(drawn()).toEqual([])
  blocks.put([a])
  expect(drawn()).toEqual(['ab'])
  blocks.remove(['b'])
  expect(drawn()).toEqual([])
  blocks.put([b])
  expect(drawn()).toEqual(['ab'])
  blocks.put([
    { ...a, out_pins: [] },
    { ...b, in_pins: [] },
  ])
  expect(drawn()).toEqual([])
})

test('a wire follows a dragged block, and the record decides again when the drag is given up', () => {
  const { blocks, scene } = setUp()
  blocks.put([a, b])
  const end = () => lineEnds([...scene.lines.values()][0]!)[1]
  expect(end()).toEqual({ x: 530, y: 190 })
  scene.move(['b'], 40, -10)
  expect(end()).toEqual({ x: 570, y: 180 })
  expect(blocks.records.get('b')).toBe(b)
  scene.move(['b'], 0, 0)
  expect(end()).toEqual({ x: 530, y: 190 })
})

test('the wires of dragged blocks are known, and each change of the others', () => {
  const { blocks, scene } = setUp()
  blocks.put([a, b, block('c')])
  scene.move(['b'], 40, 0)
  const { edition } = scene
  scene.move(['b'], 60, 0)
  expect([scene.heldLines().size, scene.edition]).toEqual([1, edition])
  blocks.put([block('c', { position: [800, 900] })])
  expect(scene.edition).not.toBe(edition)
  scene.move(['b'], 0, 0)
  expect(scene.heldLines().size).toBe(0)
})

test('a block stays in the hand while a colleague moves or changes it', () => {
  const { blocks, scene } = setUp()
  blocks.put([a, b])
  scene.move(['b'], 40, 0)
  blocks.put([block('b', { position: [800, 900] })])
  const place = () => scene.blocks.get('b')!.x
  expect(place()).toBe(540)
  scene.move(['b'], 60, 0)
  expect(place()).toBe(560)
  scene.move(['b'], 0, 0)
  expect(place()).toBe(900)
})

test('a press finds the uppermost block, and a frame only where no block lies in it', () => {
  const { blocks, scene, raised } = setUp()
  blocks.put([
    block('frame', { type: 'group', width: 900, height: 900 }),
    block('under'),
    block('over', { position: [10, 10] }),
  ])
  blocks.put([block('late frame', { type: 'group', width: 900, height: 900 })])
  expect(scene.blockAt({ x: 20, y: 20 })?.guid).toBe('over')
  expect(scene.blockAt({ x: 800, y: 800 })?.record.type).toBe('group')
  expect(scene.blockAt({ x: 5000, y: 0 })).toBeNull()
  for (const guid of ['under', 'frame']) raised.add(guid)
  expect(scene.blockAt({ x: 20, y: 20 })?.guid).toBe('under')
})

test('a press finds the smaller of two, also when the larger came later', () => {
  const { blocks, scene } = setUp()
  const frame = (guid: string, size: number) => block(guid, { type: 'group', width: size, height: size })
  blocks.put([frame('small', 300), frame('large', 900)])
  const found = [20, 800].map((at) => scene.blockAt({ x: at, y: at })?.guid)
  expect(found).toEqual(['small', 'large'])
})

test("a block that is gone is in nobody's way, until it is back with its wires", () => {
  const { blocks, scene, drawn } = setUp()
  blocks.put([a, b])
  blocks.put([{ ...b, label: 'gone' }])
  expect([scene.blockAt({ x: 510, y: 110 }), drawn()]).toEqual([null, []])
  blocks.put([b])
  expect([scene.blockAt({ x: 510, y: 110 })?.guid, drawn()]).toEqual(['b', ['ab']])
})

test('the bounds hold all of a block whose record says only how high the field for its text is', () => {
  const { blocks, scene } = setUp()
  blocks.put([a, block('text', { position: [20, 0], width: 50, height: 30 })])
  const { y, shape } = scene.blocks.get('text')!
  expect(scene.bounds()!.bottom).toBe(y + shape.height)
})
