import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startEditors } from './support/editors'
import { cleanUp } from './support/studio'

let windows: [Page, Page]
/** A function, a block that calls it, and one with a free pin beside it. */
let guids: { start: string; caller: string; join: string }

beforeAll(async () => {
  const editors = await startEditors()
  const blueprint = await editors.guidOf('Order intake')
  windows = [await editors.openWindow('demo', blueprint), await editors.openWindow('tomas', blueprint)]
  guids = await windows[0].evaluate(() => {
    const all = [...window.editor.blocks.records.values()]
    const [start, join] = ['trigger_custom_function', 'value_join'].map(
      (type) => all.find((one) => one.type === type)!._meta.guid,
    )
    return { start: start!, join: join!, caller: all.find((one) => one.function?._meta?.guid === start)!._meta.guid }
  })
})
afterAll(cleanUp)

const pins = (page: Page) =>
  page.evaluate(({ start, caller, join }) => {
    const { blocks, shapes } = window.editor
    const wire = blocks.records.get(join)!.in_pins.find(({ in_id }) => in_id === 'separator')
    return {
      given: shapes.of(start).out.map(({ id }) => id),
      taken: shapes.of(caller).in.map(({ id }) => id),
      wired: wire?.action_guid === start && wire.out_id,
    }
  }, guids)
const before = { given: ['flow', 'order'], taken: ['flow', 'order'], wired: false }
const openPopup = (page: Page, type: string) =>
  page.evaluate(([type, guid]) => window.editor.popups.togglePopup(guid, { type, open: true }), [
    type,
    guids.start,
  ] as const)

it('a wire that is dropped on a function makes it a parameter, for its callers too, in one step', async () => {
  const [page, other] = windows
  expect(await pins(page)).toEqual(before)
  await page.evaluate(({ start, caller, join }) => {
    const { blocks, canvas, drafts, shapes } = window.editor
    // The place for the function's new pin then lies over the block that calls it.
    const [above, side] = blocks.records.get(start)!.position!
    drafts.updateActionPositionBulk(new Map([[caller, [above + shapes.of(start).height, side]]]))
    const [top, left] = blocks.records.get(join)!.position!
    canvas.camera.show({ x: left - 300, y: top }, { x: 600, y: 400 })
  }, guids)
  await page.locator(`.item[bp-action-guid="${guids.join}"] [bp-pin-id="separator"]`).hover()
  await page.mouse.down()
  const head = (await page.locator(`.item[bp-action-guid="${guids.start}"]`).boundingBox())!
  await page.mouse.move(head.x + 60, head.y + 20, { steps: 5 })
  await page.locator('.pin-drop-ghost').hover()
  await page.mouse.up()
  const after = { given: ['flow', 'order', 'separator'], taken: ['flow', 'order', 'separator'], wired: 'separator' }
  expect(await pins(page)).toEqual(after)
  await expect.poll(() => pins(other)).toEqual(after)

  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await pins(page)).toEqual(before)
  await expect.poll(() => pins(other)).toEqual(before)
})

it('the keyboard stays with the pins when one was edited or removed', async () => {
  const [page] = windows
  const holder = () => page.evaluate(() => document.activeElement!.getAttribute('bp-pin-id'))
  await page.locator(`.item[bp-action-guid="${guids.start}"] [bp-pin-id="order"]`).focus()
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('dialog', { name: 'Edit: ' }).waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(holder).toBe('order')
  for (const key of ['Tab', 'Tab', 'Enter']) await page.keyboard.press(key)
  await expect.poll(holder).toBe('flow')

  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await pins(page)).toEqual(before)
})

it('two people give a function a parameter at the same moment, and both stay', async () => {
  await Promise.all(
    windows.map(async (page, who) => {
      await openPopup(page, 'pinAdd')
      await page.getByRole('textbox', { name: 'ID *' }).fill(['buyer', 'carrier'][who]!)
    }),
  )
  await Promise.all(windows.map((page) => page.keyboard.press('Enter')))
  const both = ['buyer', 'carrier', 'flow', 'order']
  for (const page of windows)
    await expect
      .poll(
        async () => {
          const { given, taken } = await pins(page)
          return [given.toSorted(), taken.toSorted()]
        },
        { timeout: 10_000 },
      )
      .toEqual([both, both])
})
