import type { Page } from 'playwright-core'
import { afterEach, expect, it, vi } from 'vitest'
import { useWindows } from './support/windows'

vi.setConfig({ testTimeout: 120_000 })
const { cluster, openWindow } = useWindows()
afterEach(() => cluster.control('calm'))

/** Signs in as the cluster's own page does, which comes back with a token. */
async function signIn(page: Page, user: string): Promise<void> {
  await page.goto(new URL(`/${cluster.host}/access_token/${await cluster.token(user)}`, page.url()).href)
  await page.waitForURL((url) => !url.pathname.includes('access_token'))
}
async function openBeside(page: Page, user: string): Promise<Page> {
  const beside = await page.context().newPage()
  await beside.goto(new URL('/', page.url()).href)
  await signIn(beside, user)
  return beside
}
const isSignedInAs = (page: Page, name: string) => page.locator('.side > footer', { hasText: name }).waitFor()
const open = (page: Page, link: string) => page.getByRole('link', { name: link, exact: true }).click()

async function signOut(page: Page): Promise<void> {
  await page.locator('.side > footer').getByText('Sign out').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click()
  await page.locator('#host').waitFor()
}

it('a window stays its user’s while somebody else signs in beside it, and ends without them', async () => {
  const robins = await openWindow('demo', 'users/overview')
  const ines = await openBeside(robins, 'ines')
  await isSignedInAs(ines, 'Ines Duarte')
  await robins.reload()
  await isSignedInAs(robins, 'Robin Vale')

  await cluster.control('expire', { user: 'demo', code: 'TOKEN_EXPIRED' })
  await open(robins, 'Manage Tags')
  await robins.getByText(`Your session on ${cluster.host} has ended.`).waitFor()
  await robins.getByRole('button', { name: 'ines ·' }).waitFor()
  await ines.reload()
  await isSignedInAs(ines, 'Ines Duarte')
})

it('whoever takes a window over finds nothing of its last user', async () => {
  const page = await openWindow('demo', 'users/overview')
  await page.getByPlaceholder('Search…').fill('yara')
  await page.getByText('1 result').waitFor()
  await signIn(page, 'ines')
  await open(page, 'Users')
  await page.getByText(/^\d+ results$/).waitFor()
  expect(await page.getByPlaceholder('Search…').inputValue()).toBe('')
})

it.each(['ends', 'is signed out of elsewhere'])(
  'what is typed when the session %s is saved after the next sign-in',
  async (how) => {
    const [group] = await cluster.asDemo('_system/usergroups/search', { term: { name: 'Order desk' } })
    const page = await openWindow('demo', `usergroups/${group._meta.guid}`)
    const beside = await openBeside(page, 'demo')
    const name = `typed before it ${how}`
    await page.getByLabel('Name').fill(name)
    if (how === 'ends') {
      await cluster.control('expire', { user: 'demo', code: 'TOKEN_EXPIRED' })
      await page.getByRole('button', { name: 'Save', exact: true }).click()
      await page.getByText('Your session has ended', { exact: true }).waitFor()
    } else {
      await signOut(beside)
      await page.getByText('You signed out in another window').waitFor()
    }
    await page.getByRole('button', { name: 'Stay' }).click()
    await cluster.control('calm')
    // The notice goes by itself.
    await Promise.all([page.getByText('You are signed in again').waitFor(), signIn(beside, 'demo')])
    await page.getByRole('button', { name: 'Save', exact: true }).click()
    await page.getByRole('cell', { name }).waitFor()
    // The next case begins with the group as it was.
    await cluster.asDemo(`_system/usergroups/${group._meta.guid}`, group, 'PUT')
  },
)

it('what was typed for a cluster isn’t saved to another one that has come to its address', async () => {
  const page = await openWindow('demo', 'node-settings')
  const beside = await openBeside(page, 'demo')
  await page.locator('[name=cluster_name]').fill('The one before')
  const stranger = { username: 'demo', firstname: 'Robin', lastname: 'Vale', _meta: { guid: 'of the other cluster' } }
  await cluster.control('fail', { method: 'GET', path: 'users/me', raw: JSON.stringify(stranger) })
  await signIn(beside, 'demo')
  const notice = page.getByText('Another cluster answers')
  await notice.waitFor()
  await page.getByRole('button', { name: 'Save Changes' }).click()
  await page.getByText('Your session has ended.').waitFor()
  const { cluster_name: name } = await cluster.asDemo('_system/node_settings', {}, 'GET')
  expect(name).not.toBe('The one before')

  page.on('dialog', (question) => void question.accept())
  await notice.click()
  await page.waitForFunction(() => !document.body.innerText.includes('Another cluster answers'))
  await page.locator(`[name=cluster_name]`).waitFor()
  expect(await page.locator('[name=cluster_name]').inputValue()).toBe(name)
})

it('a sign-out ends the user’s other windows, which say so until the next sign-in', async () => {
  const page = await openWindow('demo', 'users/overview')
  const beside = await openBeside(page, 'demo')
  const notice = page.getByText(`You signed out of ${cluster.host} in another window.`)
  await signOut(beside)
  await notice.waitFor()
  await signIn(beside, 'demo')
  await notice.waitFor({ state: 'detached' })
  await signOut(beside)
  await page.reload()
  await page.locator('#host').waitFor()
})

it('who signs in again goes on where the session ended', async () => {
  const page = await openWindow('demo', 'users/overview')
  await isSignedInAs(page, 'Robin Vale')
  await cluster.control('expire', { user: 'demo', code: 'TOKEN_EXPIRED' })
  await open(page, 'Manage Storages')
  await page.getByText(`Your session on ${cluster.host} has ended.`).waitFor()
  await cluster.control('calm')
  await signIn(page, 'demo')
  await page.waitForURL('**/storages/**')
})
