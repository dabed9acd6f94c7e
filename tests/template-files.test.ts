import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const templateNamed = async (name: string) =>
  (await cluster.asDemo('blueprinttemplates/search', { term: { 'name.keyword': name } }))[0]
const fileNamed = (name: string) =>
  cluster.asDemo('_system/state/templatefiles/search', { term: { 'name.keyword': name } })
const openFiles = async (name: string) => {
  const { _meta } = await templateNamed(name)
  return [await openWindow('demo', `templates/${_meta.guid}/files`), _meta.guid] as const
}
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const code = (page: Page) => page.getByRole('textbox', { name: 'Code' })
const isSaved = (page: Page) => page.getByRole('img', { name: 'Not saved' }).waitFor({ state: 'detached' })
async function replaceText(page: Page, text: string): Promise<void> {
  await code(page).press('Control+a')
  await page.keyboard.insertText(text)
}

it('stores a core file that can work, over a newer one only when asked twice', async () => {
  const [page, guid] = await openFiles('Customer portal')
  await press(page, 'react-root.jsx')
  await replaceText(page, 'export default ({ children }) => children')
  await press(page, 'Save Changes')
  await page.getByText('a react return seem to be missing!').waitFor()
  await replaceText(page, 'export default ({ children }) => {\n  return build!<b>\n}')
  await page.keyboard.press('Control+s')
  await page.getByRole('alert').getByText('Unexpected token @2:9').waitFor()
  expect(await page.locator('.cm-line.has-error').textContent()).toContain('build!')
  expect((await templateNamed('Customer portal')).reactroot).toBeUndefined()

  await replaceText(page, 'export default ({ children }) => {\n  return children\n}')
  await cluster.control('fail', { method: 'PUT', path: `blueprinttemplates/${guid}`, code: 'NOT_FOUND', times: 1 })
  await press(page, 'Save Changes')
  await page.getByRole('alert').getByText("This Core doesn't support React ROOT").waitFor()
  expect(await page.getByRole('alert').innerText()).toContain('NOT_FOUND')

  const theirs = 'export default ({ children }) => { return [children] }'
  await cluster.asDemo(`blueprinttemplates/${guid}/reactroot`, { content: theirs }, 'PUT')
  await press(page, 'Save Changes')
  await page.getByText('The file has been changed since reading it.').waitFor()
  expect(await page.getByRole('alert').innerText()).toContain(theirs)
  expect((await templateNamed('Customer portal')).reactroot).toBe(theirs)
  await press(page, 'Save Changes')
  await isSaved(page)
  expect((await templateNamed('Customer portal')).reactroot).toContain('return children')
})

it('closes a file with typed text only when that is meant', async () => {
  const [page] = await openFiles('Customer portal')
  await press(page, 'script.js')
  await expect.poll(() => code(page).evaluate((one) => one === document.activeElement)).toBe(true)
  await page.keyboard.insertText('mine()')
  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('Find').waitFor()
  await page.keyboard.press('Escape')
  await page.getByPlaceholder('Find').waitFor({ state: 'hidden' })
  expect(await page.getByRole('alertdialog').count()).toBe(0)
  await page.keyboard.press('Escape')
  await press(page, 'Stay')
  expect(await code(page).textContent()).toContain('mine()')
  await page.keyboard.press('Escape')
  await press(page, 'Close file')
  await code(page).waitFor({ state: 'detached' })
})

it('makes one file of two saves, and removes it', async () => {
  const [page] = await openFiles('Customer portal')
  await press(page, 'Add Style')
  await page.getByLabel('Name *').fill('badge')
  await replaceText(page, 'b {}')
  await press(page, 'Save Changes')
  await isSaved(page)
  await replaceText(page, 'i {}')
  await page.keyboard.press('Control+s')
  await expect.poll(() => fileNamed('badge')).toMatchObject([{ type: 'stylesheet', value: 'i {}' }])
  await page.keyboard.press('Escape')
  await press(page, 'Remove badge')
  await cluster.control('fail', { method: 'DELETE', path: '_system/state/templatefiles', code: 'GONE', times: 1 })
  await press(page, 'Delete')
  await page.getByRole('alert').getByText('GONE').waitFor()
  await press(page, 'Remove badge')
  await press(page, 'Delete')
  await expect.poll(() => fileNamed('badge')).toEqual([])
})

it("shows a colleague's newer text to whoever changes only the name", async () => {
  const [page, template] = await openFiles('Customer portal')
  await press(page, 'profile-photo.js')
  await page.getByLabel('Name *').fill('portrait')
  const [{ _meta, type, name }] = await fileNamed('profile-photo')
  const theirs = { type, name, value: 'theirs()', template }
  await cluster.asDemo(`_system/state/templatefiles/${_meta.guid}`, theirs, 'PUT')
  await press(page, 'Save Changes')
  await expect.poll(() => code(page).textContent()).toBe('theirs()')
  await press(page, 'Save Changes')
  await expect.poll(() => fileNamed('portrait')).toMatchObject([{ value: 'theirs()' }])
})

it("keeps a component's markup on screen until it is stored", async () => {
  const [page, guid] = await openFiles('Back office')
  await press(page, 'Edit Component')
  await replaceText(page, '<p bp-element="main"></p>')
  await cluster.control('fail', { method: 'PUT', path: '_system/uicomponents', code: 'INTERNAL_ERROR', times: 1 })
  await press(page, 'Save Changes')
  await page.getByRole('alert').getByText('INTERNAL_ERROR').waitFor()
  await cluster.hold('PUT', '_system/uicomponents')
  await press(page, 'Save Changes')
  await page.keyboard.press('Escape')
  await page.getByText('Close this file?').waitFor()
  await cluster.control('release')
  await page.getByText('Close this file?').waitFor({ state: 'detached' })
  await code(page).waitFor({ state: 'detached' })
  const stored = await cluster.asDemo(`_system/uicomponents_by_template_guid/${guid}`, {}, 'GET')
  expect(stored).toMatchObject([{ html: '<p bp-element="main"></p>', group: expect.any(String) }])
})

it('lists a file whose answer was lost, and what the address looks for', async () => {
  const [page] = await openFiles('Customer portal')
  await press(page, 'Add Script')
  await page.getByLabel('Name *').fill('doubtful')
  const isSent = await cluster.hold('POST', '_system/state/templatefiles')
  await press(page, 'Save Changes')
  await page.getByText('Saving').waitFor()
  await isSent()
  await cluster.control('drop')
  await cluster.control('release')
  await page.getByText('This file may exist by now.').waitFor()
  await expect.poll(() => fileNamed('doubtful'), { timeout: 10_000 }).toHaveLength(1)
  await page.keyboard.press('Escape')
  await press(page, 'Close file')
  await page.getByText('doubtful.js').waitFor()

  const [print, doubtful] = ['invoice-print.css', 'doubtful.js'].map((name) => page.getByText(name))
  await page.getByLabel('Search by name').fill('doubt')
  await print!.waitFor({ state: 'detached' })
  // Back to an earlier search.
  await page.evaluate(() => {
    for (const query of ['?template=print', '?']) history.pushState(history.state, '', query)
    history.back()
  })
  await print!.waitFor()
  expect(await doubtful!.count()).toBe(0)
})
