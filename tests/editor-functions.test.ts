import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { settle } from './support/operator'
import { brokenWires } from './support/pictures'

const editors = useEditors()

/** A new block, wired to a new one of the other type where there is one. Answers the guid of the first. */
const add = (page: Page, type: string, runner?: string) =>
  page.evaluate(
    async ([type, runner]) => {
      const { createAction } = window.editor.wiring
      const pin = { id: 'execute_function', type: 'execute_function' }
      const action = runner && (await createAction(null, [50_000, 49_500], { type: runner }))
      const end = action ? ({ action, pin, method: 'out' } as const) : null
      return (await createAction(end, [50_000, 50_000], { type }))!._meta.guid
    },
    [type, runner] as const,
  )
const popupOf = (page: Page, guid: string) => page.locator(`.block-popups[bp-action-guid="${guid}"] .picker`)

/** The function that a block calls, and the pins that the block has for it. */
const pictureOf = (page: Page, guid: string) =>
  page.evaluate((guid) => {
    const { function: called, custom_pins = [] } = window.editor.blocks.records.get(guid)!
    return [called?.event, ...custom_pins.map(({ id }) => id)].join(' ')
  }, guid)

it('a new function comes by keyboard alone, wired with its return, and goes with one undo', async () => {
  const blueprint = await editors.newBlueprint(2)
  const page = await editors.openWindow('demo', blueprint.guid)
  const guid = await add(page, 'function_custom_execute_from_trigger', 'uicomponent_foreach')
  const standing = async () => (await blueprint.stored()).filter(({ is_removed }) => !is_removed)
  await page.evaluate(settle)
  const before = (await standing()).length

  await expect.poll(() => popupOf(page, guid).locator('input:focus').count()).toBe(1)
  await page.keyboard.insertText('each')
  await page.keyboard.press('Enter')
  await expect.poll(() => pictureOf(page, guid)).toBe('each')
  await page.evaluate(settle)
  const made = await standing()
  expect(made.map(({ type }) => type).slice(before)).toEqual([
    'trigger_custom_function',
    'uicomponent_foreach_return',
    'object_field_getter_multiple',
  ])
  expect(brokenWires(made)).toEqual([])

  await page.evaluate(() => window.editor.history.undoRecent())
  await page.evaluate(settle)
  expect([(await standing()).length, await pictureOf(page, guid)]).toEqual([before, ''])
})

it('two people choose for one block at once: it has the pins of the function that it calls', async () => {
  const blueprint = await editors.newBlueprint(2)
  const [mine, theirs] = [
    await editors.openWindow('demo', blueprint.guid),
    await editors.openWindow('tomas', blueprint.guid),
  ]
  const guid = await add(mine, 'function_custom_execute')
  await theirs.waitForFunction((guid) => window.editor.blocks.records.has(guid), guid)
  await theirs.evaluate((guid) => window.editor.popups.togglePopup(guid, { type: 'function', open: true }), guid)
  await Promise.all([
    popupOf(mine, guid).getByRole('option', { name: 'find_customer' }).dispatchEvent('click'),
    popupOf(theirs, guid).getByRole('option', { name: 'count_stock' }).dispatchEvent('click'),
  ])
  await blueprint.agreed([mine, theirs])
  const [one, other] = await Promise.all([mine, theirs].map((page) => pictureOf(page, guid)))
  expect(['find_customer email', 'count_stock sku']).toContain(one)
  expect(other).toBe(one)
})
