// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createApp, nextTick } from 'vue'
import { createBlocks } from '../ground/blocks'
import { createScene } from '../canvas/scene'
import { createShapes } from '../ground/shapes'
import { block, type } from '../ground/test-blocks'
import { EDITOR } from '../use-editor'
import BlockRun from './BlockRun.vue'

test('a value ends before the next block, also when that comes closer', async () => {
  const blocks = createBlocks()
  const shapes = createShapes({
    blocks,
    coreVersion: () => 0,
    isAlone: () => false,
    textWidth: () => 0,
    typeOf: () => type(['value'], ['value']),
  })
  const scene = createScene({ blocks, shapes, changed() {}, moved() {} })
  const [first, next] = [block('a'), block('b', { position: [0, 800] })]
  blocks.put([first, next])
  const shape = shapes.of('a')
  const shown = { values: new Map([['value', 'a long text']]), layer: { precompiled: new Set() } }
  const running = { shownValues: new Map([['a', shown]]), checked: { value: new Map() }, places: new Map() }
  const app = createApp(BlockRun, { action: first, shape })
  app.directive('tap', {})
  app.provide(EDITOR, { blocks, canvas: { scene }, running } as never)
  app.mount(document.body)
  const width = () => parseInt(document.querySelector<HTMLElement>('.simulated-value')!.style.width)
  const before = width()

  blocks.put([{ ...next, position: [0, shape.width + 100] }])
  await nextTick()
  expect([before > 100, width() < 100]).toEqual([true, true])
  app.unmount()
})
