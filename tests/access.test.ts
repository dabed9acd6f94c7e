import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useWindows } from './support/windows'

const GROUPS = '_system/usergroups'
const RULES = '_system/authentication-groups'
const CLIENTS = '_system/oauth/clients'

const { cluster, openWindow } = useWindows()

const recordOf = async (path: string, name: string) => (await cluster.asDemo(`${path}/search`, { term: { name } }))[0]
const bothOpen = (route: string) => Promise.all([openWindow('demo', route), openWindow('demo', route)])

it('people are put into a group, and taken out again, by keyboard alone', async () => {
  const { _meta } = await recordOf(GROUPS, 'Visitors')
  const page = await openWindow('demo', `usergroups/${_meta.guid}`)
  const { keyboard } = page
  await page.getByRole('button', { name: 'Add Users' }).press('Enter')
  await cluster.control('fail', { method: 'POST', path: 'users/search', delay: 300, times: 1 })
  for (const name of ['duarte', 'lindqvist', 'haas']) {
    await keyboard.type(name)
    await keyboard.press('Enter') // before the answer
    await page.getByRole('grid').getByRole('row', { name }).getByRole('button', { name: 'Added' }).waitFor()
  }
  await keyboard.press('Escape')
  const rows = page.locator('.table tr')
  await expect.poll(() => rows.count()).toBe(4)

  // A key that is held down removes only one.
  const remove = rows.filter({ hasText: 'tomas' }).getByRole('button')
  await remove.focus()
  for (let i = 0; i < 5; i++) await keyboard.down('Enter')
  await keyboard.up('Enter')
  await expect.poll(() => rows.count()).toBe(3)
  await keyboard.press('Tab')
  expect(
    await rows
      .filter({ hasText: 'lena' })
      .getByRole('button')
      .evaluate((button) => button.matches(':focus')),
  ).toBe(true)
  expect(await cluster.asDemo(`${GROUPS}/${_meta.guid}/users`, {}, 'GET')).toHaveLength(3)
})

it('what a colleague has revoked stays revoked', async () => {
  const group = await recordOf(GROUPS, 'Order desk')
  const [own, colleague] = await bothOpen(`usergroups/${group._meta.guid}`)
  for (const page of [own, colleague]) await page.getByLabel('Scopes').click()
  await colleague.getByRole('button', { name: 'Remove scope' }).last().click()
  await own.getByLabel('New scope').fill('stock_view')
  for (const page of [colleague, own]) {
    await page.getByRole('button', { name: 'Save Scopes' }).click()
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    await page.waitForURL('**/usergroups')
  }
  expect(await recordOf(GROUPS, 'Order desk')).toMatchObject({ scope: ['orders_view', 'stock_view'] })

  const rules = await recordOf(RULES, 'Office')
  const pages = await bothOpen(`authentication-groups/${rules._meta.guid}`)
  await pages[1].getByRole('button', { name: 'Remove 10.0.2.0' }).click()
  const whitelist = pages[0].getByRole('button', { name: 'IP whitelist' })
  await whitelist.click()
  await pages[0].keyboard.type('10.')
  await pages[0].keyboard.press('Escape') // thought better of it
  await whitelist.click()
  await pages[0].keyboard.type('10.0.2.7')
  for (const page of pages.toReversed()) {
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    await page.waitForURL('**/authentication-groups')
  }
  expect(await recordOf(RULES, 'Office')).toMatchObject({ ip_whitelist: ['10.0.2.1', '10.0.2.7'] })
})

it('what two people revoke in the same moment is revoked, though neither save knew of the other', async () => {
  const save = async (path: string, pages: readonly Page[]) => {
    await cluster.control('fail', { method: 'PUT', path, delay: 400, times: 2 })
    await Promise.all(pages.map((page) => page.getByRole('button', { name: 'Save', exact: true }).click()))
    await Promise.all(pages.map((page) => page.waitForURL((url) => !/[a-f0-9]{64}/.test(url.pathname))))
  }
  const [{ _meta }] = await cluster.asDemo('users/search', { term: { username: 'tomas' } })
  const users = await bothOpen(`users/view/${_meta.guid}`)
  for (const [at, right] of ['Manage system settings', 'Manage Cache'].entries()) {
    await users[at]!.getByRole('button', { name: 'System & Cluster' }).click()
    await users[at]!.getByLabel(right).uncheck()
  }
  await save('users/', users)
  const { settings } = await cluster.asDemo(`users/${_meta.guid}`, {}, 'GET')
  expect(JSON.stringify(settings)).not.toMatch(/setting_system_settings|setting_redis_keys/)

  const scope = ['stock_view', 'stock_count', 'stock_edit']
  const group = await cluster.asDemo(GROUPS, { name: 'Counters', scope })
  const groups = await bothOpen(`usergroups/${group._meta.guid}`)
  for (const [at, page] of groups.entries()) {
    await page.getByLabel('Scopes').click()
    await page.getByRole('button', { name: 'Remove scope' }).nth(at).click()
    await page.getByRole('button', { name: 'Save Scopes' }).click()
  }
  await save(GROUPS, groups)
  expect(await recordOf(GROUPS, 'Counters')).toMatchObject({ scope: ['stock_edit'] })
})

it.each([
  ['users', 'users/view', 'Warehouse', 'Last name'],
  [GROUPS, 'usergroups', 'Stock takers', 'Name'],
  [RULES, 'authentication-groups', 'Remote work', 'Expiry in seconds'],
])('nobody replaces unasked what a colleague has just set in %s', async (path, route, name, label) => {
  const term = path === 'users' ? { firstname: name } : { name }
  const [{ _meta }] = await cluster.asDemo(`${path}/search`, { term })
  const [own, colleague] = await bothOpen(`${route}/${_meta.guid}`)
  for (const [page, typed] of [
    [colleague, '3601'],
    [own, '7202'],
  ] as const) {
    await page
      .getByRole('textbox', { name: label })
      .or(page.getByRole('spinbutton', { name: label }))
      .fill(typed)
  }
  for (const page of [colleague, own]) {
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    if (page === colleague) await page.waitForURL((url) => !url.pathname.includes(_meta.guid))
  }
  await own.getByText(`set ${label} to "3601"`).waitFor()
  await own.getByRole('button', { name: 'Cancel' }).last().click()
  await own.getByText('Nothing was saved: somebody else has changed the same value.').waitFor()
  expect(JSON.stringify(await cluster.asDemo(`${path}/${_meta.guid}`, {}, 'GET'))).toMatch(/"?3601"?/)
})

it.each([
  ['otto', 'translations/create', true],
  ['yara', 'translations/create', false],
  ['yara', 'authentication-groups/create', true],
])('whoever may not change something hears so before typing: %s at %s', async (user, route, isTold) => {
  const page = await openWindow(user, route)
  await page.getByRole('button', { name: 'Save' }).waitFor()
  expect(await page.getByText('Your account may not change this.').isVisible()).toBe(isTold)
})

it('a client whose secret nobody has seen is told of, and never made twice', async () => {
  const before = await cluster.asDemo(CLIENTS, {}, 'GET')
  const page = await openWindow('demo', 'auth/applications/add-client')
  await page.getByLabel('Application name').fill('Label app')
  const add = page.getByRole('button', { name: 'Add client' })
  await add.click()
  await page.getByRole('alert').getByText('INVALID_BODY').waitFor()
  expect(await page.getByLabel('Redirect URL').getAttribute('aria-invalid')).toBe('true')

  await page.getByLabel('Redirect URL').fill('https://labels.example/back')
  const isSent = await cluster.hold('POST', CLIENTS)
  await add.dblclick()
  await isSent()
  await cluster.control('drop')
  await cluster.control('release')
  await expect.poll(() => cluster.asDemo(CLIENTS, {}, 'GET'), { timeout: 10_000 }).toHaveLength(before.length + 1)
  const [list] = await Promise.all([
    page.context().waitForEvent('page'),
    page.getByRole('link', { name: 'Look at the list' }).click(),
  ])
  await list.getByRole('cell', { name: 'Label app' }).waitFor()
  expect(await page.getByLabel('Application name').inputValue()).toBe('Label app')

  await add.click()
  const secret = await page.getByLabel('Client Secret').inputValue()
  expect(secret).toMatch(/^[0-9a-f]{48}$/)
  await page.getByRole('link', { name: 'User Groups' }).click() // a slip
  await page.getByRole('button', { name: 'Stay' }).click()
  expect(await page.getByLabel('Client Secret').inputValue()).toBe(secret)
  await page.getByRole('link', { name: "I've saved the credentials" }).click()
  await page.getByRole('cell', { name: 'Label app' }).last().waitFor()
  expect(await cluster.asDemo(CLIENTS, {}, 'GET')).toHaveLength(before.length + 2)
})

it('whoever leaves before the answer hears that there is a new client', async () => {
  const page = await openWindow('demo', 'auth/applications/add-client')
  await page.getByLabel('Application name').fill('Left behind')
  await page.getByLabel('Redirect URL').fill('https://left.example/back')
  const isSent = await cluster.hold('POST', CLIENTS)
  await page.getByRole('button', { name: 'Add client' }).click()
  await isSent()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.waitForURL('**/auth/applications')
  await cluster.control('release')
  await page.getByText('This client was added. Nobody has seen its secret.').waitFor()
  await page.getByRole('cell', { name: 'Left behind' }).waitFor()
})

it('a session that ends takes nobody along who was not added', async () => {
  const { _meta } = await recordOf(GROUPS, 'Visitors')
  const page = await openWindow('demo', `usergroups/${_meta.guid}`)
  await page.getByRole('button', { name: 'Add Users' }).click()
  await page.keyboard.type('yara')
  await page.getByRole('row', { name: 'yara' }).waitFor()
  await cluster.control('expire', { user: 'demo', code: 'TOKEN_EXPIRED' })
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Stay' }).click()
  await page.getByText('yara was not added').waitFor()
  await cluster.control('calm')
})
