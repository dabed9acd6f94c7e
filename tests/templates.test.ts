import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const named = async (name: string) =>
  cluster.asDemo('blueprinttemplates/search', { term: { 'name.keyword': name }, limit: 9 })
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

it('makes one template of two presses, with the markup of its type and what was typed', async () => {
  const page = await openWindow('demo', 'templates/create')
  await page.getByRole('button', { name: 'UI State Template' }).click()
  await page.getByLabel('Name').fill('shop-front')
  await page.getByLabel('Img-src').fill("'self'")
  await cluster.control('fail', { method: 'POST', path: 'blueprinttemplates', code: 'INTERNAL_ERROR', times: 1 })
  await press(page, 'Create')
  await page.getByRole('alert').getByText('INTERNAL_ERROR').waitFor()
  expect(await page.getByLabel('Img-src').inputValue()).toBe("'self'")
  await page.getByRole('button', { name: 'Create', exact: true }).dblclick()
  await page.getByText('Template created!').waitFor()
  await page.waitForURL(/\/templates(\?|$)/)
  expect(await named('shop-front')).toMatchObject([
    { type: 'uistate', login: false, csp: { img: "'self'" }, html: expect.stringContaining('{{{bind}}}') },
  ])
})

/** What a colleague does while the page is open. */
const change = (guid: string, key: string, value: unknown) =>
  cluster.asDemo(`blueprinttemplates/${guid}`, [{ type: 'set.field', key, value }], 'PUT')

it("lays changed settings over a colleague's, and asks before it replaces one", async () => {
  const [{ _meta }] = await named('Price list')
  const page = await openWindow('demo', `templates/${_meta.guid}`)
  await page.getByLabel('Script-src').fill('a')
  await change(_meta.guid, 'csp', { style: 'b', script: 'theirs' })
  await press(page, 'Save')
  await page.getByRole('alertdialog').getByText('Script-src to "theirs"').waitFor()
  await press(page, 'Replace')
  await page.getByText('Template updated!').waitFor()
  expect(await named('Price list')).toMatchObject([{ type: 'ui', csp: { script: 'a', style: 'b' } }])
})

/** Lets each page save after the others have read, and before any has written. */
async function saveTogether(pages: readonly Page[], path: string): Promise<void> {
  await cluster.control('fail', { method: 'PUT', path, delay: 500, times: pages.length })
  await Promise.all(pages.map((page) => press(page, 'Save')))
  await Promise.all(pages.map((page) => page.waitForURL(/\/(templates|files)(\?|$)/)))
}

it('keeps what two people save in one template at the same moment', async () => {
  const [{ _meta }] = await named('Price list')
  await change(_meta.guid, 'csp', {})
  const pages = await Promise.all([1, 2].map(() => openWindow('demo', `templates/${_meta.guid}`)))
  for (const [at, source] of ['Font-src', 'Img-src'].entries()) await pages[at]!.getByLabel(source).fill('x')
  await saveTogether(pages, `blueprinttemplates/${_meta.guid}`)
  expect(await named('Price list')).toMatchObject([{ csp: { font: 'x', img: 'x' } }])
})

it('gives a pin a function found after a failed search, beside what a colleague set meanwhile', async () => {
  const [{ _meta, in_pins }] = await named('Order page')
  const page = await openWindow('demo', `templates/${_meta.guid}/inpins`)
  await page.getByLabel('Kind of note').selectOption('Function')
  await press(page, 'note: Select function')
  const search = page.getByPlaceholder('Search for a function')
  await cluster.control('fail', { method: 'POST', path: 'blueprintactions/search', code: 'INTERNAL_ERROR', times: 1 })
  await search.fill('format_am')
  await press(page, 'Try again')
  await page.getByRole('option', { name: 'format_amount' }).waitFor()
  await search.press('ArrowDown')
  await search.press('Enter')
  const theirs = { id: 'title', type: 'value', default_value: 'Order' }
  await change(_meta.guid, 'in_pins', [theirs, in_pins[1]])
  await press(page, 'Save Changes')
  await page.waitForURL('**/files')
  const { id: _, ...called } = in_pins[1]
  expect((await named('Order page'))[0].in_pins).toEqual([theirs, in_pins[1], { id: 'note', ...called }])
})

it('loads a file on the chosen pages, and offers no save of a file that could not be read', async () => {
  const files = () =>
    cluster.asDemo('_system/state/templatefiles/search', { term: { 'name.keyword': 'profile-photo' } })
  const [file] = await files()
  const path = `_system/state/templatefiles/${file._meta.guid}`
  await cluster.control('fail', { method: 'GET', path, code: 'GONE', times: 1 })
  const page = await openWindow('demo', `templates/${file._meta.guid}/pages`)
  await page.getByRole('alert').getByText('GONE').waitFor()
  expect(await page.getByRole('button', { name: 'Save' }).count()).toBe(0)
  await press(page, 'Try again')
  await page.getByTitle('Choose pages').click()
  await page.getByRole('option', { name: 'club/join' }).click()
  await page.getByTitle('Remove portal/profile').click()
  await press(page, 'Save')
  await page.waitForURL(`**/templates/${file.template_guid}/files`)
  expect(await files()).toMatchObject([{ load_on_pages: [{ event: 'club/join' }] }])
})

it('keeps which pages two people choose for one file at the same moment', async () => {
  const files = '_system/state/templatefiles'
  const find = () => cluster.asDemo(`${files}/search`, { term: { 'name.keyword': 'profile-photo' } })
  const [{ _meta, load_on_page_guids: before }] = await find()
  const pages = await Promise.all([1, 2].map(() => openWindow('demo', `templates/${_meta.guid}/pages`)))
  const [one, other] = pages as [Page, Page]
  await one.getByTitle(/^Remove /).click()
  await other.getByTitle('Choose pages').click()
  await other.getByRole('option').click()
  await saveTogether(pages, `${files}/${_meta.guid}/pages`)
  const [{ load_on_page_guids: after }] = await find()
  expect([after.length, after.includes(before[0])]).toEqual([1, false])
})
