import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startEditors } from './support/editors'
import { cleanUp } from './support/studio'

let page: Page

beforeAll(async () => {
  const editors = await startEditors()
  page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  await page.setViewportSize({ width: 1600, height: 1000 })
})
afterAll(cleanUp)

/** Where the first block of this title stands in the window: its head, or one of its pins. */
const placeOf = (title: string, pin?: readonly [side: 'in' | 'out', row: number]): Promise<[x: number, y: number]> =>
  page.evaluate(
    ([title, pin]) => {
      const { camera, scene } = window.editor.canvas
      const { x, y, shape } = [...scene.blocks.values()].find((block) => block.shape.title === title)!
      const main = document.querySelector('.main-print')!.getBoundingClientRect()
      const [side, row] = pin ?? ['in', 0]
      const inset = {
        x: side === 'in' ? 30 : shape.width - 30,
        y: pin ? 90 + 32 * shape.settings.length + 33 * row : 20,
      }
      const { view } = camera
      return [main.left + view.x + (x + inset.x) * view.zoom, main.top + view.y + (y + inset.y) * view.zoom]
    },
    [title, pin] as const,
  )

/** Puts a block in the middle, so far away that it is painted. */
const look = (title: string) =>
  page.evaluate((title) => {
    const { camera, scene } = window.editor.canvas
    const block = [...scene.blocks.values()].find(({ shape }) => shape.title === title)!
    camera.show(block, { x: 800, y: 470 }, 0.3)
  }, title)

it('from afar a wire is drawn between painted pins', async () => {
  await look('Get fields')
  await page.mouse.move(...(await placeOf('Get fields', ['out', 0])))
  await page.mouse.down()
  await page.mouse.move(700, 300, { steps: 3 })
  await page.mouse.move(...(await placeOf('POST endpoint', ['in', 0])), { steps: 3 })
  await page.mouse.up()
  const wire = () =>
    page.evaluate(() => {
      const lines = [...window.editor.canvas.scene.lines.values()]
      return lines.some((line) => line.from.shape.title === 'Get fields' && line.to.shape.title === 'POST endpoint')
    })
  await expect.poll(wire).toBe(true)
})

it('from afar a right click shows the record, in letters that can be read', async () => {
  await look('Create document')
  await page.mouse.click(...(await placeOf('Create document')), { button: 'right' })
  const popup = page.getByRole('dialog')
  await popup.getByText('function_create_document').first().waitFor()
  const size = await popup.evaluate((one) => one.getBoundingClientRect().width / (one as HTMLElement).offsetWidth)
  expect(size).toBeGreaterThanOrEqual(0.79)
  await page.keyboard.press('Escape')
})

it('from afar a double click leads to the function that a block runs', async () => {
  const caller = await page.evaluate(() => {
    const { camera, scene } = window.editor.canvas
    const block = [...scene.blocks.values()].find(({ record }) => record.function?.event === 'notify_warehouse')!
    camera.show(block, { x: 800, y: 470 }, 0.3)
    const { top } = document.querySelector('.main-print')!.getBoundingClientRect()
    return [810, top + 476] as const
  })
  await page.mouse.dblclick(...caller)
  const shown = () =>
    page.evaluate(() => {
      const { canvas, selection } = window.editor
      const [guid = ''] = selection.activeActions
      return [canvas.camera.view.zoom, canvas.scene.blocks.get(guid)?.record.event]
    })
  await expect.poll(shown).toEqual([1, 'notify_warehouse'])
})
