/*
 * Runs the desktop studio against a cluster, both started once for all tests here. The tests work
 * on frames: the editor's page lies in one, while menus and questions belong to the shell around
 * it. They cover windows, language, refused changes, clipboard and the copy kept for work offline.
 * The last test stops the cluster, so tests that need it have to come before.
 */
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { editBlock, holdEditor } from './support/operator'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'

// The editor in a real desktop window, where it is a frame: browsers treat frames differently from pages.
let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  // Has to be set before the studio starts, since a process takes over its environment at launch.
  // The first test expects de-DE from it.
  vi.stubEnv('LC_ALL', 'de_DE.UTF-8')
  studio = await startStudio(newDataDir())
})
afterAll(cleanUp)

/**
 * Expects the list to be showing and answers the text field once it is visible. It serves both
 * with the cluster running and after it has stopped.
 */
async function openFromList(page: Frame) {
  await page.getByRole('link', { name: 'Invoice mail' }).click()
  const text = page.locator('.item.value_default textarea')
  await text.waitFor()
  return text
}
const backToList = (page: Frame) => page.getByRole('link', { name: 'Blueprints', exact: true }).click()

const isMapDrawn = (page: Frame) =>
  page.locator('.bp-minimap canvas').evaluate((map: HTMLCanvasElement) => {
    const { data } = map.getContext('2d')!.getImageData(0, 0, map.width, map.height)
    // An untouched canvas is all zeros, four bytes to a pixel, so a single value above zero proves
    // that something was drawn.
    return data.some((value) => value > 0)
  })

/**
 * Reads the copy the desktop keeps for this host. A blueprint not kept yet gives an empty text, so
 * a poll simply tries again.
 */
const textInCopy = (page: Frame, host: string) =>
  page.evaluate(async (host) => {
    const summary = (await kelmDesktop!.cacheList(host)).find(({ title }) => title === 'Invoice mail')
    return summary ? JSON.stringify(await kelmDesktop!.cacheGet(host, summary.guid)) : ''
  }, host)

it.runIf(process.platform === 'linux')('pages hear what the operator reads, whatever the browser speaks', async () => {
  const page = await studio.frame('//app.')
  expect(await page.evaluate(() => navigator.language)).toBe('de-DE')
})

it('a new blueprint is made in a window of its own without a question', async () => {
  const page = await studio.open(cluster, 'blueprints')
  await page.getByRole('link', { name: 'Create Blueprint' }).click({ modifiers: ['ControlOrMeta'] })
  const beside = await studio.frame('/blueprints/view/')
  await beside.getByRole('dialog', { name: 'Lets name this blueprint' }).waitFor()
  // The frame's page is the whole window; closing it leaves the others as they were.
  await beside.page().close()
})

it('a refused change is back once the page is loaded again, and the question before says so', async () => {
  // The refusal stays in force until calm is sent at the end. The label found after loading again
  // can therefore not have come from the cluster.
  await cluster.control('fail', {
    method: 'PUT',
    path: 'blueprintactions/bulkunsaved',
    code: 'VALIDATION_FAILED',
    fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] },
  })
  const page = await studio.open(cluster, `blueprints/view/${await cluster.guidOf('Order intake')}`)
  await page.waitForFunction(holdEditor)
  const guid = await page.evaluate(() => [...window.editor.blocks.records.keys()][0]!)
  await page.evaluate(editBlock, { guid, fields: { label: 'Refused' } })
  // The reload must wait until the refused change is held, or there would be nothing to ask about
  // and nothing to bring back.
  await expect.poll(() => page.evaluate(() => window.editor.drafts.validation.held.size)).toBe(1)

  await page.press('body', 'F5')
  // The question appears in the frame around the page, so it is looked for there. The parent is
  // taken from the page's own window.
  const shell = page.parentFrame()!
  await shell.getByText('are back when you open this blueprint again').waitFor({ timeout: 10_000 })
  await shell.getByText('Leave', { exact: true }).click()
  // The next page has no editor in hand yet.
  await page.waitForFunction(() => !window.editor)
  // Only now is it certain that the new page answers; the old one still had the label in its
  // records and would have passed.
  await page.waitForFunction(holdEditor)
  const shown = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.label, guid)
  await expect.poll(shown).toBe('Refused')
  await cluster.control('calm')
  await page.page().close()
})

it('a blueprint is edited, saved and closed, and opens again without its cluster', { timeout: 120_000 }, async () => {
  const { host } = cluster
  const page = await studio.open(cluster, 'blueprints')
  const text = await openFromList(page)
  await expect.poll(() => isMapDrawn(page), { timeout: 10_000 }).toBe(true)

  // Beside its titles the menu bar takes the keyboard, and the next press on the canvas takes it back.
  await page
    .parentFrame()!
    .locator('#menu')
    .click({ position: { x: 600, y: 5 } })
  await page.locator('.canvas').click({ position: { x: 5, y: 300 } })
  // The key opens the explorer only if the canvas has the keyboard, and pressing Escape in its
  // input waits until that input exists.
  await page.page().keyboard.press('e')
  await page.locator('.explorer input').press('Escape')

  await text.fill('With kind regards')
  await text.press('ControlOrMeta+a')
  await text.press('ControlOrMeta+c')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('With kind regards')
  await text.blur()
  await page.locator('.editor-head').getByRole('button', { name: 'Save', exact: true }).click()
  await expect.poll(() => textInCopy(page, host), { timeout: 20_000 }).toContain('With kind regards')
  // Left without saving on purpose: the copy must also hold text that was not sent by the Save
  // button.
  await text.fill('Yours, unsaved')
  await backToList(page)
  await expect.poll(() => textInCopy(page, host), { timeout: 20_000 }).toContain('Yours, unsaved')

  // The poll before this line matters, as the blueprint can from here on only be opened from the
  // copy. Finding the unsaved text shows that the copy was used.
  await cluster.stop()
  expect(await (await openFromList(page)).inputValue()).toBe('Yours, unsaved')
  await page.getByText('Offline: showing the last version').waitFor()

  const shell = await studio.frame('//shell.')
  await shell.getByText('File', { exact: true }).click()
  await shell.getByText('Recent Blueprints').click()
  await shell.getByText('Invoice mail').waitFor()
})
