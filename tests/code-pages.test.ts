/*
 * Drives the windows in which code is edited against a test cluster and checks that typed code is
 * not lost, overwritten unnoticed or called deployed too early. Each test opens a window with
 * openWindow, mostly types through typeFirst, and compares what the page shows with what
 * cluster.asDemo reads back. Failures and delays are arranged through cluster.control before the
 * action that is to meet them. The last test is about layout alone: it holds back a font and
 * compares line numbers with their lines.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

/**
 * The exact match matters here: "Deploy" would otherwise also find "Deploying" and "Deployed",
 * which the tests tell apart.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Looks a component up by its current name, so a rename means asking for the new name from then
 * on. Without a match the result is undefined, and reading a field of it throws.
 */
const component = async (name: string) =>
  (await cluster.asDemo('_system/react/components/search', { term: { name } }))[0]
const code = (page: Page) => page.getByRole('textbox', { name: 'Code' })

async function typeFirst(page: Page, text: string): Promise<void> {
  await code(page).press('Control+Home')
  await page.keyboard.insertText(text)
}

it('deploys what the cluster could build, and closes its window only when nothing else was typed', async () => {
  const before = await component('StockChart')
  const path = `_system/react/components/${before._meta.guid}`
  const set = (key: string, value: string) => cluster.asDemo(path, [{ type: 'set.field', key, value }], 'PUT')
  const form = await openWindow('demo', `components/edit/${before._meta.guid}`)
  // The wait begins before the click, as a popup that opened in between would be missed. The waits
  // for dialogs and closing windows further down follow the same order.
  const opening = form.waitForEvent('popup')
  await button(form, 'Edit code').click()
  const page = await opening

  await typeFirst(page, '/*lint!*/')
  await button(page, 'Deploy').click()
  await page.getByText('This does not pass at 1:1').waitFor()
  // Takes the marker out again, so that the codes expected below are built on
  // before.component_code alone.
  await code(page).press('Control+z')
  expect((await component('StockChart')).last_deploy).toBe(before.last_deploy)

  // Meanwhile a colleague renames it, and changes the code as well.
  await set('name', 'StockLevels')
  await set('component', '// theirs')
  await typeFirst(page, '/*mine*/')
  await button(page, 'Deploy').click()
  await page.getByText('This code was changed elsewhere').waitFor()
  expect(await page.getByRole('alert').innerText()).toContain('// theirs')
  expect((await component('StockLevels')).component_code).toBe('// theirs')

  // Without an error code this entry only holds the deployment back. The five seconds leave time
  // to type while it is still running.
  await cluster.control('fail', { method: 'POST', path: 'blueprints/deploy-selected', delay: 5000, times: 1 })
  // The second press, made after the notice has been shown, does write: "// theirs" is replaced by
  // the code of this window.
  await button(page, 'Deploy').click()
  await button(page, 'Deploying').waitFor()
  await typeFirst(page, '/*more*/')
  await button(page, 'Deploy').waitFor()
  expect((await component('StockLevels')).component_code).toBe(`/*mine*/${before.component_code}`)
  expect((await component('StockLevels')).last_deploy).toBeGreaterThan(0)
  // A code that was only stored is not called deployed.
  await page.keyboard.press('Control+s')
  await button(page, 'Updated').waitFor()
  expect(await button(page, 'Deployed').count()).toBe(0)

  // Nothing is typed during this deployment, so the window must close by itself.
  const closing = page.waitForEvent('close')
  await button(page, 'Deploy').click()
  await closing
  expect((await component('StockLevels')).component_code).toBe(`/*more*//*mine*/${before.component_code}`)
})

it('keeps its window until the cluster has deployed the code, or said why not', async () => {
  const { _meta } = await component('OrderOverview')
  const page = await openWindow('demo', `components/editor/${_meta.guid}?hidesidebar=true`)
  await typeFirst(page, '/*mine*/')
  // The minute outlasts the steps up to "release", so the attempt to close meets a deployment that
  // has no answer yet.
  const refusal = { code: 'INTERNAL_ERROR', delay: 60_000, times: 1 }
  await cluster.control('fail', { method: 'POST', path: 'blueprints/deploy-selected', ...refusal })
  await button(page, 'Deploy').click()
  await button(page, 'Deploying').waitFor()
  const asked = page.waitForEvent('dialog')
  // With runBeforeUnload the page may object, and the call does not wait for the page to be gone.
  // Dismissing the dialog keeps the window open.
  void page.close({ runBeforeUnload: true })
  await (await asked).dismiss()
  await cluster.control('release')
  await page.getByText('The code is saved, but it was not deployed').waitFor()

  // Asks the page why it would object to closing. An event dispatched by script opens no dialog,
  // so the reason can be read from returnValue as often as needed. BeforeUnloadEvent has no
  // constructor, hence createEvent, and it must be cancelable as the real one is.
  const reasonToStay = () =>
    page.evaluate(() => {
      const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent
      event.initEvent('beforeunload', false, true)
      dispatchEvent(event)
      return event.returnValue as string
    })
  expect(await reasonToStay()).toBe('undeployed')
  // Typing changes the reason: besides being undeployed, the code now differs from what was saved.
  await typeFirst(page, '/*more*/')
  await expect.poll(reasonToStay).toBe('kept')
})

it('keeps the code of a block in its window until it is stored', async () => {
  const path = '_system/codeeditor/a-block'
  await cluster.control('fail', { method: 'GET', path, code: 'INTERNAL_ERROR', times: 1 })
  const page = await openWindow('demo', 'codeeditor/a-block?hidesidebar=true')
  await button(page, 'Try again').waitFor()
  // As long as the code could not be read there must be no way to save, or an editor without it
  // could replace what is stored.
  expect(await button(page, 'Save').count()).toBe(0)
  await button(page, 'Try again').click()

  await page.getByLabel('Language').selectOption('Plain Text')
  await typeFirst(page, 'typed')
  await cluster.control('fail', { method: 'POST', path, code: 'INTERNAL_ERROR', times: 1 })
  await page.keyboard.press('Control+s')
  await page.getByText('Save failed:').waitFor()

  const asked = page.waitForEvent('dialog')
  void page.close({ runBeforeUnload: true })
  await (await asked).dismiss()
  await page.keyboard.press('Control+s')
  await button(page, 'Saved').waitFor()
  // The language is stored by its key, "text", and not by the label "Plain Text" chosen above.
  expect(await cluster.asDemo(path, {}, 'GET')).toMatchObject({ code: 'typed', language: 'text', name: 'code' })
  const closing = page.waitForEvent('close')
  void page.close({ runBeforeUnload: true })
  await closing
})

/**
 * Reads the code of either kind: a component answers with component_code, and where that is
 * undefined the default takes code, as for a block.
 */
const codeOf = async (path: string) => {
  const { code, component_code = code } = await cluster.asDemo(path, {}, 'GET')
  return component_code as string
}

// The addresses come from functions because the table is built while tests are collected, whereas
// looking up a guid needs the cluster to answer.
it.each([
  ['a block', 'POST', async () => ['codeeditor/shared-block', '_system/codeeditor/shared-block']],
  [
    'a component',
    'PUT',
    async () => {
      const { guid } = (await component('OrderOverview'))._meta
      return [`components/editor/${guid}`, `_system/react/components/${guid}`]
    },
  ],
])('of two who save the code of %s at the same moment one hears that theirs is gone', async (_, method, find) => {
  const [route, path] = (await find()) as [string, string]
  const pages = await Promise.all([1, 2].map(() => openWindow('demo', `${route}?hidesidebar=true`)))
  // The marker is the index of the page, 0 or 1, which later tells whose code was stored.
  for (const [who, page] of pages.entries()) await typeFirst(page, `/*${who}*/`)
  // Both have read the code before the first of them writes it.
  await cluster.control('fail', { method, path, delay: 500, times: 2 })
  await Promise.all(pages.map((page) => page.keyboard.press('Control+s')))
  const refused = async (page: Page) => {
    await page.getByText('This code was changed elsewhere').waitFor()
    return page
  }
  // Promise.any settles with the first page to show the notice. The winner never shows it, so
  // waiting for both would fail, and the later rejection of its wait is ignored.
  const loser = await Promise.any(pages.map(refused))
  expect(await loser.getByLabel('Not saved').count()).toBe(1)
  const winner = pages.findIndex((page) => page !== loser)
  await pages[winner]!.getByLabel('Not saved').waitFor({ state: 'hidden' })
  expect(await codeOf(path)).toContain(`/*${winner}*/`)
})

it('makes a component once, however often it is saved before the list comes back', async () => {
  const page = await openWindow('demo', 'components/create')
  await page.getByLabel('Name').fill('BookList')
  await page.getByLabel('Description').fill('All books')
  await typeFirst(page, '/*mine*/')
  // "Cancel" only asks, since something was typed, and "Stay" must leave the form as it was.
  await button(page, 'Cancel').click()
  await button(page, 'Stay').click()
  await button(page, 'Add another inpin').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name').fill('Book')
  await dialog.getByLabel('ID').fill('Book Name!')
  await dialog.getByLabel('Type').selectOption('UI Class')
  await page.keyboard.press('Enter')
  await button(page, 'Save changes').click()
  await button(page, 'Updated').waitFor()
  // The second save comes from the same form and has to change the component made by the first,
  // not make another.
  await page.getByLabel('Description').fill('All books of a shop')
  await button(page, 'Save changes').click()
  await page.getByRole('link', { name: 'BookList' }).waitFor()

  const found = await cluster.asDemo('_system/react/components/search', { term: { name: 'BookList' } })
  // The ID typed as "Book Name!" is stored in lower case without the space and the exclamation
  // mark.
  const inpins = [{ id: 'bookname', name: 'Book', type: 'uiclass' }]
  expect(found).toMatchObject([{ description: 'All books of a shop', component_inpins: inpins }])
  // toMatchObject also compares the length of an array, so the check above proves there is one
  // component. Here [^]+ spans line breaks between the marker and the exported function.
  expect(found[0].component_code).toMatch(/^\/\*mine\*\/const [^]+export default function CustomComponent\(/)
})

it('keeps each number beside its line when the letters come late', async () => {
  const page = await openWindow('demo', `blueprints/view/${await cluster.guidOf('Order intake')}`)
  // Magnified, lines in letters of two kinds are a little higher.
  const screen = { width: 1280, height: 800, deviceScaleFactor: 1.2, mobile: false }
  await (await page.context().newCDPSession(page)).send('Emulation.setDeviceMetricsOverride', screen)
  let send = () => {}
  // The executor runs at once and puts the resolver into send. Until send is called, each request
  // matching the route below stays held.
  const asked = new Promise<void>((resolve) => (send = resolve))
  await page.route('**/*mono*500*', (route) => asked.then(() => route.continue()))
  // Returns as soon as the navigation is committed, without waiting for resources such as the held
  // font.
  await page.reload({ waitUntil: 'commit' })
  await page.getByRole('tab', { name: 'Code' }).click()
  const isHigher = () =>
    page.locator('.cm-line').evaluateAll((lines) => lines.some((line) => line.getBoundingClientRect().height > 20))
  await expect.poll(isHigher, { timeout: 10_000 }).toBe(true)
  send()
  await expect.poll(isHigher, { timeout: 10_000 }).toBe(false)
  const lowest = async (selector: string) => (await page.locator(selector).last().boundingBox())!.y
  // Compares the tops of the last number and the last line, where small errors have added up: one
  // pixel on each of 30 lines would show as about 30.
  const between = async () => (await lowest('.cm-lineNumbers .cm-gutterElement')) - (await lowest('.cm-line'))
  await expect.poll(between, { timeout: 10_000 }).toBe(0)
})
