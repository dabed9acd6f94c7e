// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { createElements } from './elements'
import type { DrawnBlock } from './scene'

const drawn = (guid: string) => ({ guid, x: 0, y: 0 }) as DrawnBlock
const blocks = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => drawn(`${from + index}`))

test('elements come a few at a time, the first wanted first, and go when there are too many', () => {
  const elements = createElements({ clock: () => 0 })
  /** Gives each listed block an element, as the page does. */
  const show = () => {
    for (const guid of elements.shown.value)
      if (!elements.has(guid)) elements.attach(drawn(guid), document.createElement('i'))
  }
  expect(elements.approach(blocks(0, 30), 5)).toBe(true)
  expect(elements.shown.value).toEqual(['0', '1', '2', '3', '4'])
  for (show(); elements.approach(blocks(0, 100), 30);) show()
  expect(elements.shown.value).toHaveLength(100)
  for (; elements.approach(blocks(200, 210), 30);) show()
  expect(elements.shown.value).toHaveLength(50)
  expect(elements.shown.value).toEqual(expect.arrayContaining(blocks(200, 210).map(({ guid }) => guid)))
})

test('of very many an eighth comes at once, since each batch costs something by itself', () => {
  const elements = createElements({ clock: () => 0 })
  elements.approach(blocks(0, 400), 5)
  expect(elements.shown.value).toHaveLength(50)
})

test('a frame in which the machine had other work makes the next ones hardly smaller', async () => {
  let now = 0
  const elements = createElements({ clock: () => now })
  const batches: number[] = []
  for (const took of [20, 500, 500, 20]) {
    const before = elements.shown.value.length
    elements.approach(blocks(before, before + 100), 20)
    now += took
    await nextTick()
    batches.push(elements.shown.value.length - before)
  }
  expect(Math.min(...batches)).toBeGreaterThan(15)
})

test('blocks lie over each other in their own order, not in that in which they came into view', () => {
  const elements = createElements({ clock: () => 0, orderOf: Number })
  for (const guid of ['7', '3', '5']) elements.approach([drawn(guid)], 5)
  expect(elements.shown.value).toEqual(['3', '5', '7'])
})
