import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'

let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
const data = newDataDir()

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  studio = await startStudio(data)
})
afterAll(cleanUp)

// The operator has no mouse, and no rights at first.
it('keeps what was typed until the cluster takes it', async () => {
  const start = await studio.frame('//app.')
  const session = { host: cluster.host, username: 'otto', token: await cluster.token('otto') }
  await start.evaluate(async (session) => {
    await kelmDesktop!.vaultSave(session)
    await kelmDesktop!.rememberCluster(session.host)
    await kelmDesktop!.openCluster(session.host, `/${session.host}/users/overview`)
  }, session)
  const page = await studio.frame(`/${cluster.host}/users/overview`)
  const keyboard = page.page().keyboard
  await page.getByRole('link', { name: 'Mira Okafor' }).waitFor()
  await page.locator('.table-bar input').focus()
  await keyboard.type('mira')
  await page.getByText('1 result', { exact: true }).waitFor()
  await keyboard.press('Escape')
  await page.locator('.data-table').focus()
  await keyboard.press('ArrowDown')
  await cluster.control('fail', { method: 'GET', path: 'users/', delay: 500, times: 1 })
  await keyboard.press('Enter')

  await page.getByRole('heading', { name: 'Update user' }).waitFor()
  expect(await page.getByRole('button', { name: 'Save' }).count()).toBe(0)
  await page.getByLabel('Email').focus()
  await keyboard.press('Control+A')
  await keyboard.type('mira@haldenmoss.test')
  await page.getByRole('button', { name: 'Save Changes' }).press('Enter')
  await page.getByRole('alert').getByText('INSUFFICIENT_PERMISSIONS').waitFor()
  expect(await page.getByLabel('Email').inputValue()).toBe('mira@haldenmoss.test')

  const [otto] = await cluster.asDemo('users/search', { term: { username: 'otto' } })
  const settings = [{ type: 'set.field', key: 'settings', value: [{ key: 'is_root_user', value: 'on' }] }]
  await cluster.asDemo(`users/${otto._meta.guid}`, settings, 'PUT')
  await page.getByRole('button', { name: 'Save', exact: true }).press('Enter')
  await page.getByRole('link', { name: 'Mira Okafor' }).waitFor()
  const [mira] = await cluster.asDemo('users/search', { term: { username: 'mira' } })
  expect(mira).toMatchObject({ email: 'mira@haldenmoss.test', custom_scopes: ['orders_view'], settings: [] })
})

it('protects a storage after a question, and deletes an empty one', async () => {
  const page = await studio.frame(`/${cluster.host}/`)
  await page.evaluate(() => location.reload()) // the rights are new
  const keyboard = page.page().keyboard
  await page.getByRole('link', { name: 'Manage Storages' }).press('Enter')
  await page.getByRole('link', { name: 'carts' }).press('Enter')
  await page.getByRole('button', { name: 'Protect Storage' }).press('Enter')
  await page.getByRole('alertdialog').waitFor()
  await keyboard.press('Enter')
  await page.getByRole('button', { name: 'Remove Protection' }).waitFor()

  await page.getByRole('button', { name: 'Delete Storage' }).press('Enter')
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).press('Enter')
  await page.getByRole('link', { name: 'orders' }).waitFor()
  expect(await page.getByRole('link', { name: 'carts' }).count()).toBe(0)
})
