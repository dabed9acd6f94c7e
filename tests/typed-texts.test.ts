import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

/** All that this window's device has kept of typed texts. */
const onDisk = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const found = (await indexedDB.databases()).filter(({ name }) => name!.startsWith('kelm-typed-texts'))
    const texts = found.map(async ({ name }) => {
      const opening = indexedDB.open(name!)
      const db = await new Promise<IDBDatabase>((resolve) => (opening.onsuccess = () => resolve(opening.result)))
      const rows = db.transaction('texts').objectStore('texts').getAll()
      await new Promise((resolve) => (rows.onsuccess = resolve))
      db.close()
      return JSON.stringify(rows.result)
    })
    return (await Promise.all(texts)).join()
  })

const SECRETS = 'input[type=password], textarea[autocomplete=off]'
it.each([
  ['users/create', 'firstname'],
  ['settings/create', 'description'],
  ['wizard', 'timezone'],
  ['node-settings', 'cluster_name'],
  ['auth/applications/add-method', 'client_id'],
])('what is typed on %s is kept on the device, but no secret', async (route, plain) => {
  const page = await openWindow('demo', route)
  await page.locator(SECRETS).first().waitFor({ state: 'attached' })
  const hidden = page.locator(SECRETS)
  for (let at = 0; at < (await hidden.count()); at++) await hidden.nth(at).fill('hush-hush')
  await page.locator(`[name=${plain}]`).fill('plain words')
  await expect.poll(() => onDisk(page)).toContain('plain words')
  expect(await onDisk(page)).not.toContain('hush')
})

async function crash(page: Page, address = page.url()): Promise<Page> {
  await page.goto('chrome://crash').catch(() => {})
  const next = await page.context().newPage()
  await next.goto(address)
  return next
}
const code = (page: Page) => page.getByRole('textbox', { name: 'Code' })
const discard = (page: Page) => page.getByRole('button', { name: 'Discard' })

it.each([
  ['service-providers', ['Add provider']],
  ['home-automation/integrations', ['Add integration', 'UniFi']],
])('what was typed in a form that opens on %s is there again after a crash, but no secret', async (route, way) => {
  let page = await openWindow('demo', route)
  for (const name of way) await page.getByRole('button', { name }).first().click()
  await page.locator(SECRETS).first().fill('hush-hush')
  await page.getByRole('textbox', { name: /^Name/ }).fill('plain words')
  await expect.poll(() => onDisk(page)).toContain('plain words')
  expect(await onDisk(page)).not.toContain('hush')
  page = await crash(page)
  await page.getByText('Passwords, and values that may be secret, are not kept.').waitFor()
  expect(await page.getByRole('textbox', { name: /^Name/ }).inputValue()).toBe('plain words')
  await discard(page).click()
  await expect.poll(() => onDisk(page)).not.toContain('plain words')
})

it('a file that was open in a window that crashed is open again, with what was typed', async () => {
  const [template] = await cluster.asDemo('blueprinttemplates/search', { term: { 'name.keyword': 'Customer portal' } })
  let page = await openWindow('demo', `templates/${template._meta.guid}/files`)
  await page.getByRole('button', { name: 'script.js', exact: true }).click()
  await code(page).press('Control+Home')
  await page.keyboard.insertText('/* mine */')
  await expect.poll(() => onDisk(page)).toContain('mine')
  page = await crash(page)
  await page.getByText('What you typed here is back.').waitFor()
  expect(await code(page).innerText()).toContain('/* mine */')
  await discard(page).click()
  await expect.poll(() => code(page).innerText()).not.toContain('mine')
  await expect.poll(() => onDisk(page)).not.toContain('mine')
})

it('what was typed into a file that is deleted by now can be copied and thrown away, under any notice', async () => {
  const [template] = await cluster.asDemo('blueprinttemplates/search', { term: { 'name.keyword': 'Customer portal' } })
  const file = { type: 'script', name: 'short-lived', value: '', template: template._meta.guid }
  const { _meta } = await cluster.asDemo('_system/state/templatefiles', file)
  let page = await openWindow('demo', 'users/create')
  await page.locator('[name=firstname]').fill('Elsewhere')
  await expect.poll(() => onDisk(page)).toContain('Elsewhere')
  page = await crash(page, page.url().replace('users/create', `templates/${template._meta.guid}/files`))
  await page.getByRole('button', { name: 'short-lived.js' }).click()
  await code(page).focus()
  await page.keyboard.insertText('mine()')
  await expect.poll(() => onDisk(page)).toContain('mine()')

  await cluster.asDemo(`_system/state/templatefiles/${_meta.guid}`, {}, 'DELETE')
  page = await crash(page)
  await page.getByRole('button', { name: 'Copy' }).waitFor()
  await page.getByText('Unsaved text is waiting for you').waitFor()
  const isFree = await discard(page).evaluate((button) => {
    const { left, top, width, height } = button.getBoundingClientRect()
    return button.contains(document.elementFromPoint(left + width / 2, top + height / 2))
  })
  expect(isFree).toBe(true)
  await discard(page).click()
  await discard(page).waitFor({ state: 'detached' })
  await expect.poll(() => onDisk(page)).not.toContain('mine()')
})
