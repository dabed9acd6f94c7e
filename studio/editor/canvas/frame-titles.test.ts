import { expect, it } from 'vitest'
import { frameTitledAt, titlesOf } from './frame-titles'
import type { DrawnBlock } from './scene'

const frame = (name: string, corner: number, width: number) =>
  ({ x: corner, y: corner, record: { type: 'group', name }, shape: { width, height: 500 } }) as unknown as DrawnBlock

const frames = [frame('Flows 1 to 3', 80, 3000), frame('Cart', 0, 6000), frame('Tiny', 900, 60)]

it.each([
  [
    'the corner of its own frame',
    0.25,
    [
      ['Cart', 0],
      ['Flows 1 to 3', 80],
    ],
  ],
  [
    'the end of the outer frame’s title, where that leaves no room above it',
    0.2,
    [
      ['Cart', 0],
      ['Flows 1 to 3', 280],
    ],
  ],
  ['none, where there is no room beside it either', 0.02, [['Cart', 0]]],
])('the title of a nested frame stands at %s', (_, zoom, expected) => {
  expect(titlesOf(frames, zoom).map(({ frame: { record }, box }) => [record.name, box.left])).toEqual(expected)
})

it('a title holds its own frame', () => {
  const heldAt = (x: number, y: number) => frameTitledAt(frames, { x, y }, 0.25)?.record.name
  expect([heldAt(100, -20), heldAt(100, 60), heldAt(2000, 60)]).toEqual(['Cart', 'Flows 1 to 3', undefined])
})
