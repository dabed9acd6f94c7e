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

it('a file that was open in a window that crashed is open again, with what was typed', async () => {
  const [template] = await cluster.asDemo('blueprinttemplates/search', { term: { 'name.keyword': 'Customer portal' } })
  let page = await openWindow('demo', `templates/${template._meta.guid}/files`)
  await page.getByRole('button', { name: 'script.js', exact: true }).click()
  const code = () => page.getByRole('textbox', { name: 'Code' })
  await code().press('Control+Home')
  await page.keyboard.insertText('/* mine */')
  await expect.poll(() => onDisk(page)).toContain('mine')
  const address = page.url()
  await page.goto('chrome://crash').catch(() => {})
  page = await page.context().newPage()
  await page.goto(address)
  await page.getByText('What you typed here is back.').waitFor()
  expect(await code().innerText()).toContain('/* mine */')
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.poll(() => code().innerText()).not.toContain('mine')
  expect(await onDisk(page)).not.toContain('mine')
})
