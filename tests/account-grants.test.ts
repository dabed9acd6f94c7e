import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, endLater, startCluster } from './support/studio'
import { startWindows } from './support/windows'

// Only under the name "localhost" can a browser that is not signed in do so over plain http.
let cluster: Awaited<ReturnType<typeof startCluster>>
let editor: Page

/** The cluster, its sign-in and its provider send browsers back to one address, wherever the pages are served. */
async function openDoor(): Promise<string> {
  const door = createServer(({ url }, response) => {
    response.writeHead(302, { location: new URL(editor.url()).origin + url }).end()
  })
  await new Promise<void>((resolve) => door.listen(0, 'localhost', resolve))
  endLater(() => door.close())
  return `http://localhost:${(door.address() as AddressInfo).port}`
}

beforeAll(async () => {
  cluster = await startCluster('localhost', { studioOrigin: await openDoor() })
  const windows = await startWindows(cluster)
  const search = { term: { type: 'carrierconnection_create_label', blueprint_title: 'Return labels' } }
  const [block] = await cluster.asDemo('blueprintactions/search', search)
  const route = `blueprints/view/${block.blueprint_guid}?a=${block._meta.guid.slice(0, 8)}`
  editor = await windows.openWindow('demo', route)
})
afterAll(cleanUp)

const grant = () => editor.getByRole('button', { name: 'Connect using oAuth 2.0' })
const connected = () => editor.getByRole('button', { name: 'Connected' })

/** The provider's page, as the operator's press opens it. */
async function begin(): Promise<Page> {
  const opened = editor.waitForEvent('popup')
  await grant().press('Enter')
  const provider = await opened
  await provider.getByRole('link', { name: 'Allow' }).waitFor()
  return provider
}

async function disconnect(): Promise<void> {
  const guid = await connected().evaluate((button) => button.closest('.item')!.getAttribute('bp-action-guid'))
  const { oauth_access_token: _, ...block } = await cluster.asDemo(`blueprintactions/${guid}`, {}, 'GET')
  await cluster.asDemo('blueprintactions/bulkunsaved', [block], 'PUT')
  await grant().waitFor()
}

it('connects a block where the grant began, without a question, and closes the provider’s window', async () => {
  const provider = await begin()
  const closed = provider.waitForEvent('close')
  await provider.getByRole('link', { name: 'Allow' }).click()
  await closed
  await connected().waitFor()
  expect(await grant().count()).toBe(0)
  await disconnect()
})

it('goes on in a browser that has to sign in first, and asks there for which block it is', async () => {
  const provider = await begin()
  const context = await editor.context().browser()!.newContext()
  const elsewhere = await context.newPage()
  await elsewhere.goto(provider.url())
  await provider.close()
  await elsewhere.getByRole('link', { name: 'Allow' }).click()

  await elsewhere.getByRole('button', { name: 'Sign In' }).click()
  await elsewhere.getByRole('link', { name: 'Robin Vale' }).click()
  const question = elsewhere.getByRole('alertdialog')
  await expect.poll(() => question.textContent()).toContain('“carrier label” in “Return labels” on localhost')
  expect(await grant().count()).toBe(1)
  // The question takes no press that came too soon.
  await question.locator('[aria-disabled=false]', { hasText: 'Connect' }).click()
  await elsewhere.getByRole('heading', { name: 'Connected' }).waitFor()
  await connected().waitFor()
  await disconnect()
})

it('connects nothing when the provider was refused, or when somebody only followed a link', async () => {
  const provider = await begin()
  const link = await provider.getByRole('link', { name: 'Allow' }).getAttribute('href')
  await provider.getByRole('link', { name: 'Deny' }).click()
  await provider.getByRole('heading', { name: 'Authentication failed' }).waitFor()

  // The state has come back once already; this is what a stranger's link looks like.
  await provider.goto(link!)
  await provider.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await provider.getByRole('heading', { name: 'Not connected' }).waitFor()
  expect(await grant().count()).toBe(1)
})
