import { expect, it } from 'vitest'
import { frameTitledAt, titlesOf } from './frame-titles'
import type { DrawnBlock } from './scene'

const frame = (name: string, x: number, width: number) =>
  ({ x, y: 0, record: { type: 'group', name }, shape: { width, height: 500 } }) as unknown as DrawnBlock

it('the title of a frame in the corner of another stands beside that one, and each holds its own frame', () => {
  const frames = [frame('Flows 1 to 3', 20, 3000), frame('Cart', 0, 6000), frame('Tiny', 10, 60)]
  const titles = titlesOf(frames, 0.1)
  expect(titles.map(({ box }) => [box.left, box.right])).toEqual([
    [0, 560],
    [560, 1840],
  ])
  const heldAt = (x: number) => frameTitledAt(frames, { x, y: -100 }, 0.1)?.record.name
  expect([heldAt(100), heldAt(700), heldAt(2000)]).toEqual(['Cart', 'Flows 1 to 3', undefined])
})
