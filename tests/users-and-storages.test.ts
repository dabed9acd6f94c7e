import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio } from './support/studio'
import { startWindows } from './support/windows'

let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
let openWindow: Awaited<ReturnType<typeof startWindows>>['openWindow']
const data = newDataDir()
const PATIENT = { timeout: 20_000 }

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  studio = await startStudio(data)
  openWindow = (await startWindows(cluster)).openWindow
})
afterAll(cleanUp)

// The operator has no mouse, and no rights at first.
it('keeps what was typed until the cluster takes it', async () => {
  const page = await studio.open(cluster, 'users/overview', 'otto')
  const keyboard = page.page().keyboard
  await page.getByRole('link', { name: 'Mira Okafor' }).waitFor()
  await page.locator('.table-bar input').focus()
  await keyboard.type('mira')
  await page.getByText('1 result', { exact: true }).waitFor()
  await keyboard.press('Escape')
  await page.locator('.data-table').focus()
  await keyboard.press('ArrowDown')
  await cluster.hold('GET', 'users/')
  await keyboard.press('Enter')

  await page.getByRole('heading', { name: 'Update user' }).waitFor()
  expect(await page.getByRole('button', { name: 'Save' }).count()).toBe(0)
  await cluster.control('release')
  await page.getByLabel('Email').focus()
  await keyboard.press('Control+A')
  await keyboard.type('mira@haldenmoss.test')
  const save = page.getByRole('button', { name: 'Save Changes' })
  await save.click({ trial: true }) // no notice lies over it
  await save.press('Enter')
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

const bothOpen = (route: string) => Promise.all([openWindow('demo', route), openWindow('demo', route)])

it('keeps what two people change in one user', async () => {
  const [tomas] = await cluster.asDemo('users/search', { term: { username: 'tomas' } })
  const [own, colleague] = await bothOpen(`users/view/${tomas._meta.guid}`)
  for (const page of [own, colleague]) await page.getByRole('button', { name: 'System & Cluster' }).click()

  await colleague.getByLabel('Manage system settings').uncheck()
  await colleague.getByRole('button', { name: 'Add Scope' }).click()
  await colleague.getByLabel('Access Scope #2').fill('stock_view')
  await colleague.getByRole('button', { name: 'Save Changes' }).click()
  await colleague.waitForURL('**/users/overview**')

  await own.getByLabel('Email').fill('tomas@haldenmoss.test')
  await own.getByLabel('Manage Cache').uncheck()
  await own.getByRole('button', { name: 'Add Scope' }).click()
  await own.getByLabel('Access Scope #2').fill('orders_view')
  await own.getByRole('button', { name: 'Save Changes' }).click()
  await own.waitForURL('**/users/overview**')

  const [after] = await cluster.asDemo('users/search', { term: { username: 'tomas' } })
  const taken = ['setting_system_settings', 'setting_redis_keys']
  expect(after).toMatchObject({
    email: 'tomas@haldenmoss.test',
    custom_scopes: ['*', 'stock_view', 'orders_view'],
    settings: tomas.settings.filter(({ key }: { key: string }) => !taken.includes(key)),
  })
})

it('leaves a storage as a colleague has switched it meanwhile', async () => {
  const [orders] = await cluster.asDemo('_system/storages/search', { term: { name: 'orders' } })
  const [own, colleague] = await bothOpen(`storages/${orders._meta.guid}`)
  for (const page of [colleague, own]) {
    await page.getByRole('button', { name: 'Protect Storage' }).click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Protect storage' }).click()
    await page.getByRole('button', { name: 'Remove Protection' }).waitFor()
  }
  await own.getByText('This storage is already protected: somebody else was faster.').waitFor()
  for (const page of [colleague, own]) {
    await page.getByRole('button', { name: 'Enable Revisions' }).click()
    await page.getByRole('button', { name: 'Disable Revisions' }).waitFor()
  }
  const [after] = await cluster.asDemo('_system/storages/search', { term: { name: 'orders' } })
  expect(after.options).toMatchObject({ protect_developer_read: true, revisions: true })
})

it('shows on the screen why a save was refused, and asks before typed changes are lost', async () => {
  const [mira] = await cluster.asDemo('users/search', { term: { username: 'mira' } })
  const page = await openWindow('demo', `users/view/${mira._meta.guid}`)
  const reason = page.getByText('Another user already has this username.')
  const isOnScreen = () =>
    reason.evaluateAll((found) =>
      found.some((one) => {
        const { left, top, bottom } = one.getBoundingClientRect()
        return top >= 0 && bottom <= innerHeight && one.contains(document.elementFromPoint(left + 5, bottom - 5))
      }),
    )
  await page.getByLabel('Password', { exact: true }).fill('garden7')
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await page.getByText('At least 8 characters').waitFor()
  await page.getByLabel('Password', { exact: true }).fill('')

  await page.getByLabel('Username').fill('otto')
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await expect.poll(isOnScreen, PATIENT).toBe(true)

  const stay = async () => {
    await page.getByRole('alertdialog').getByRole('button', { name: 'Stay' }).click()
    expect(await page.getByLabel('Username').inputValue()).toBe('otto')
  }
  await page.getByRole('link', { name: 'Manage Storages' }).click()
  await stay()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click()
  await stay()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.waitForURL('**/users/overview**')
})

it('goes on with a new user who is typed on while being saved', async () => {
  const page = await openWindow('demo', 'users/create')
  const texts = { Username: 'nadia', 'First name': 'Nadia', 'Last name': 'Roth' }
  for (const [label, text] of Object.entries(texts)) await page.getByLabel(label).fill(text)
  await cluster.hold('POST', 'users')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByLabel('Email').fill('nadia@haldenmoss.test')
  await cluster.control('release')
  await page.getByRole('heading', { name: 'Update user' }).waitFor()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.waitForURL('**/users/overview**')
  const found = await cluster.asDemo('users/search', { term: { username: 'nadia' } })
  expect(found).toMatchObject([{ firstname: 'Nadia', email: 'nadia@haldenmoss.test' }])
})

it('comes back to a list in the order and at the row where it was left', async () => {
  for (let i = 0; i < 120; i++) await cluster.asDemo('_system/storages', { name: `shelf_${i}` })
  const page = await openWindow('demo', 'storages/overview')
  await page.getByRole('button', { name: 'Documents' }).click()
  const last = page.getByRole('link', { name: 'suppliers' })
  await expect
    .poll(async () => {
      await page.mouse.move(700, 500)
      await page.mouse.wheel(0, 300)
      return last.isVisible()
    }, PATIENT)
    .toBe(true)
  const place = async () => (await last.isVisible()) && Math.round((await last.boundingBox())!.y)
  let before = await place()
  // The wheel runs out.
  await expect.poll(async () => before === (before = await place()), { interval: 200 }).toBe(true)
  await last.click()
  await page.getByText('All info for suppliers').waitFor()
  await page.goBack()
  await expect.poll(place, PATIENT).toBe(before)
})

it('whoever opened a row by keys goes on from it after coming back', async () => {
  const page = await openWindow('demo', 'users/overview')
  await page.getByRole('link', { name: 'Robin Vale' }).waitFor()
  await page.locator('.search-box input').focus()
  for (const key of ['Escape', 'ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('heading', { name: 'Update user' }).waitFor()
  const username = await page.getByLabel('Username').inputValue()
  await page.goBack()
  await expect.poll(() => page.locator('tr:focus').innerText(), PATIENT).toContain(username)
})
