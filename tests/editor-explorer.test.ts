import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { editBlock } from './support/operator'

const editors = useEditors()

const selected = (page: Page) =>
  page.evaluate(() => {
    const [guid = ''] = window.editor.selection.activeActions
    return window.editor.blocks.records.get(guid)?.event
  })

it('the explorer leads to a block by keyboard alone, and shows the last of thousands', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Load test 2000'))
  await page.keyboard.press('e')
  const explorer = page.locator('.explorer')
  const name = await page.evaluate(() => {
    const functions = [...window.editor.blocks.records.values()].filter(
      ({ type }) => type === 'trigger_custom_function',
    )
    return functions.map(({ event }) => event!).toSorted()[2]!
  })
  // Functions are folded at first: what is searched for is seen all the same.
  await explorer.locator('input').focus()
  await page.keyboard.insertText(name)
  await page.keyboard.press('Enter')
  await expect.poll(() => selected(page)).toBe(name)

  await explorer.getByRole('button', { name: 'Clear' }).click()
  await explorer.getByRole('option', { name: 'Documents' }).click()
  // From the top to the last row.
  await explorer.locator('input').focus()
  await page.keyboard.press('ArrowUp')
  const isSeen = () =>
    explorer.locator('li.is-marked').evaluate((row) => {
      const { top, bottom } = row.getBoundingClientRect()
      const list = row.closest('[role="listbox"]')!.getBoundingClientRect()
      return !row.nextElementSibling && top >= list.top && bottom <= list.bottom
    })
  await expect.poll(isSeen).toBe(true)

  await page.keyboard.press('Escape')
  await expect.poll(() => explorer.count()).toBe(0)
})

it('the list of what a document starts closes when one of it opens in a window of its own', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  await page.keyboard.press('e')
  await page.getByRole('option', { name: 'Documents' }).click()
  await page.getByRole('button', { name: 'Details' }).click()
  const started = page.getByRole('dialog').getByRole('option', { name: 'Document created' })
  await started.first().waitFor()
  const [opened] = await Promise.all([page.context().waitForEvent('page'), started.first().click()])
  await opened.close()
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})

it('a block without its storage is an issue for the explorer too, and what is found is not folded away', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  const type = 'function_remove_documents'
  await page.evaluate((type) => window.editor.wiring.createAction(null, [0, 0], { type }), type)
  await page.evaluate(() => window.editor.hub.emit('bp:explorer:toggle'))
  const issue = page.locator('.explorer').getByTitle('Select a storage')
  await issue.filter({ hasText: type }).waitFor()
  await page.locator('.explorer input').fill('notify_warehouse')
  await page.getByRole('option', { name: 'notify_warehouse' }).waitFor()
})

it('the explorer leaves the text form its buttons, and has Escape before the timeline, which gives the keyboard back', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  const explorer = page.locator('.explorer')
  await page.keyboard.press('e')
  await explorer.locator('input').waitFor()
  await page.getByRole('tab', { name: 'Code' }).click()
  await page.getByRole('button', { name: 'Check', exact: true }).click({ trial: true })
  await page.getByRole('tab', { name: 'Canvas' }).click()

  const opener = page.locator('.blueprint-head').getByRole('button', { name: 'Menu' })
  await opener.focus()
  await page.evaluate(() => window.editor.hub.emit('bp:timeline:open'))
  const timeline = page.getByText('Timeline', { exact: true })
  await timeline.waitFor()
  await explorer.locator('input').press('Escape')
  await expect.poll(() => explorer.count()).toBe(0)
  expect(await timeline.isVisible()).toBe(true)
  await page.keyboard.press('Escape')
  await timeline.waitFor({ state: 'detached' })
  expect(await opener.evaluate((button) => button === document.activeElement)).toBe(true)
})

it('Escape gives the keyboard back to the canvas, not to the button of the header that was clicked', async () => {
  const page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  const menu = page.getByRole('complementary', { name: 'Blueprint menu' })
  const openers: [name: string, entry?: string][] = [['Switch cluster'], ['Menu'], ['Menu', 'Timeline']]
  for (const [name, entry] of openers) {
    await page.locator('.blueprint-head').getByRole('button', { name }).click()
    if (entry) {
      await menu.getByRole('button', { name: entry }).click()
      await menu.waitFor({ state: 'detached' })
    }
    // What has opened takes the keyboard.
    await page.waitForFunction(() => !document.activeElement!.matches('body, .blueprint-head *'))
    await page.keyboard.press('Escape')
    expect(await page.evaluate(() => document.activeElement!.tagName)).toBe('BODY')
  }
})

it('a blueprint is removed once it is off and nobody calls it, lets go of what was refused, and comes back', async () => {
  const blueprint = await editors.newBlueprint(20)
  const page = await editors.openWindow('demo', blueprint.guid)
  const colleague = await editors.openWindow('tomas', blueprint.guid)
  const [called] = await blueprint.stored()
  const { guid } = called!._meta
  const caller = await editors.asDemo('blueprintactions', {
    type: 'function_custom_execute',
    position: [0, 0],
    in_pins: [],
    out_pins: [],
    blueprint_guid: await editors.guidOf('Order intake'),
    function: { _meta: { guid }, event: 'called', blueprint_guid: blueprint.guid },
  })

  await page.evaluate(() => (window.editor.state.removeModalActive = true))
  const dialog = page.getByRole('dialog', { name: 'Remove Blueprint' })
  const remove = dialog.getByRole('button', { name: 'Remove', exact: true })
  await dialog.getByText('1 reference').waitFor()
  expect(await remove.count()).toBe(0)

  await editors.asDemo('blueprintactions/bulkunsaved', [{ ...caller, is_removed: true }], 'PUT')
  await editors.asDemo(`blueprintactions/unsaved/${caller.blueprint_guid}`, { guids: [caller._meta.guid] })
  await editors.control('fail', {
    method: 'PUT',
    path: 'blueprintactions/bulkunsaved',
    code: 'VALIDATION_FAILED',
    fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] },
  })
  await page.evaluate(editBlock, { guid, fields: { event: 'refused' } })
  await expect.poll(() => page.evaluate(() => window.editor.drafts.validation.held.size)).toBe(1)

  await dialog.getByRole('button', { name: 'Refresh' }).click()
  await remove.waitFor()
  // The blueprint is switched on by somebody whose window tells nobody.
  await editors.asDemo(`blueprints/update/set/active/${blueprint.guid}`, {}, 'PUT')
  await remove.click()
  await dialog.getByText('Blueprint is active').waitFor()
  await editors.asDemo(`blueprints/update/set/inactive/${blueprint.guid}`, {}, 'PUT')
  await page.evaluate(() => window.editor.drafts.deactivate(true))

  await colleague.evaluate(() => (window.editor.state.removeModalActive = true))
  await colleague.getByText('Are you sure').waitFor()
  await remove.click()
  await page.waitForURL(/\/blueprints(\?|$)/)
  await page.getByText('Blueprint removed').waitFor()
  await colleague.getByText('removed this blueprint').waitFor()
  await expect.poll(() => colleague.getByRole('dialog').count()).toBe(0)

  await page.getByText('Recently Removed').click()
  const row = page.getByRole('row').filter({ hasText: blueprint.title })
  await row.getByRole('button', { name: 'Restore' }).click()
  await colleague.getByText('restored this blueprint').waitFor()
  expect(await colleague.getByText('removed this blueprint').count()).toBe(0)
})
