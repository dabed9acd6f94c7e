/*
 * Opens one blueprint in two windows under different users and lets both write the template of the
 * same web_render block. The steps build on one another: each starts from the text that the one
 * before it saved or left unsaved. What is stored is read from the records of the other window, so
 * a passing check also shows that the save travelled there. An unsaved text has to outlive a
 * camera move, two presses of Escape, a discard and the removal of its block.
 */
import type { Page } from 'playwright-core'
import type { App } from 'vue'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { startEditors } from './support/editors'
import { cleanUp } from './support/studio'

let robin: Page
let tomas: Page

beforeAll(async () => {
  const editors = await startEditors()
  const museum = await editors.guidOf('Block museum')
  ;[robin, tomas] = await Promise.all([editors.openWindow('demo', museum), editors.openWindow('tomas', museum)])
})
afterAll(cleanUp)

/**
 * Takes the first web_render block in the order of the records, and throws inside the page if the
 * blueprint has none.
 */
const guidOf = (page: Page) =>
  page.evaluate(() => [...window.editor.blocks.records.values()].find(({ type }) => type === 'web_render')!._meta.guid)
const htmlOn = async (page: Page) =>
  page.evaluate((guid) => window.editor.blocks.records.get(guid)?.html, await guidOf(page))
async function openTemplate(page: Page): Promise<void> {
  const request = { type: 'webTemplateEditor', open: true }
  await page.evaluate(([guid, request]) => window.editor.popups.togglePopup(guid, request), [
    await guidOf(page),
    request,
  ] as const)
  await page.locator('.code-window .cm-content').waitFor()
}
/** Presses that follow at once are taken for one. */
const press = async (page: Page, name: string) => {
  await page.waitForTimeout(600)
  await page.locator('.code-window').getByRole('button', { name }).click()
}

it('two people write one template: whoever saves second is told first, and no camera, removal or key drops a text', async () => {
  await openTemplate(robin)
  await openTemplate(tomas)
  await robin.keyboard.insertText('<p>Robin</p>')
  await tomas.keyboard.insertText('<p>Tomas</p>')
  await press(tomas, 'Save')
  await expect.poll(() => htmlOn(robin)).toBe('<p>Tomas</p>')

  await robin.evaluate(() => window.editor.canvas.camera.panViewX(5000, 5000))
  // Robin opened the template before Tomas saved, so this press has to bring up the warning and
  // write nothing. His text is stored once he presses Replace.
  await press(robin, 'Save')
  expect(await robin.locator('.code-window [role="alert"]').textContent()).toContain('changed while you were editing')
  expect(await htmlOn(robin)).toBe('<p>Tomas</p>')
  await press(robin, 'Replace')
  await expect.poll(() => htmlOn(tomas)).toBe('<p>Robin</p>')

  await openTemplate(robin)
  // The text lands in front of what is stored, which gives "more <p>Robin</p>" further down.
  await robin.keyboard.insertText('more ')
  await robin.keyboard.press('Escape')
  await robin.keyboard.press('Escape')
  expect(await robin.locator('.code-window').count()).toBe(1)
  await press(robin, 'Discard')
  await robin.getByText('get your text back').click()
  await expect.poll(() => robin.locator('.code-window .cm-content').textContent()).toBe('more <p>Robin</p>')
  // Not awaited here: the push settles after the dialog is answered, and the click on Stay comes
  // below. Awaiting it at once would block the test.
  const leaving = robin.evaluate(() => {
    const { __vue_app__: app } = document.querySelector('#app') as unknown as { __vue_app__: App }
    return app.config.globalProperties.$router.push('/')
  })
  await robin.getByRole('alertdialog').getByRole('button', { name: 'Stay' }).click()
  await leaving

  await tomas.evaluate(
    async (guid) => {
      window.editor.wiring.removeAction(guid)
      await window.editor.history.save()
    },
    await guidOf(tomas),
  )
  await robin.getByText('no longer in the blueprint').waitFor()
  expect(await robin.locator('.code-window .cm-content').textContent()).toBe('more <p>Robin</p>')
})
