import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { endLater } from './support/studio'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const PROVIDERS = '_system/service-providers'
const providerNamed = async (wanted: string) =>
  (await cluster.asDemo(PROVIDERS, {}, 'GET')).providers.find(({ name }: { name: string }) => name === wanted)
/** The writes that pages have sent to paths beginning so, since the call of that number. */
async function sentTo(path: string, since: number) {
  const { calls } = await cluster.calls(since)
  const sent = calls.filter((call) => call.path.startsWith(path) && call.method !== 'GET')
  return sent as { body: { fields: object } }[]
}
const row = (page: Page, name: string) => page.getByRole('listitem').filter({ hasText: name })

it('keeps what is typed for a provider through every reading of the lists, and what a colleague saved', async () => {
  const page = await openWindow('demo', 'service-providers')
  const mail = row(page, 'postmark-production')
  await mail.getByRole('button', { name: 'postmark-production' }).first().click()
  await mail.getByLabel('Message stream').selectOption('broadcast')
  await mail.getByRole('button', { name: 'Replace' }).click()
  await page.keyboard.type('marked-secret')

  await mail.getByRole('button', { name: 'Test connection' }).click()
  await mail.getByText('Without your unsaved changes: Connection verified.').waitFor()
  await row(page, 'warehouse-channel').getByRole('button').first().click()
  await row(page, 'warehouse-channel').getByRole('button', { name: 'Enable' }).click()
  await row(page, 'warehouse-channel').getByRole('button', { name: 'Disable' }).waitFor()
  expect(await mail.getByLabel('Server token').inputValue()).toBe('marked-secret')

  const { _meta } = await providerNamed('postmark-production')
  await cluster.asDemo(`${PROVIDERS}/${_meta.guid}`, { fields: { from: 'ines@haldenmoss.example' } }, 'PATCH')
  await mail.getByRole('button', { name: 'Save changes' }).click()
  await mail.getByText('Saved. Test it to confirm the new credentials.').waitFor()
  const config = { from: 'ines@haldenmoss.example', message_stream: 'broadcast' }
  expect(await providerNamed('postmark-production')).toMatchObject({ config, secrets: { server_token: 'set' } })
  expect(await page.content()).not.toContain('marked-secret')

  const { next: before } = await cluster.calls()
  await mail.getByRole('button', { name: 'Replace' }).click()
  await mail.getByRole('button', { name: 'Save changes' }).click()
  await expect.poll(() => sentTo(PROVIDERS, before)).toMatchObject([{ body: { fields: config } }])
  expect((await sentTo(PROVIDERS, before))[0]!.body.fields).not.toHaveProperty('server_token')
})

it('does once what is clicked twice, and tests a provider once at a time', async () => {
  const page = await openWindow('demo', 'service-providers')
  const { next: before } = await cluster.calls()
  await page.getByLabel('New Binding').selectOption('Cache')
  await page.getByLabel('Provider', { exact: true }).selectOption('shelf-cache')
  await page.getByRole('button', { name: 'Bind', exact: true }).dblclick()
  await page.getByRole('button', { name: 'Unbind Cache' }).waitFor()
  expect(await sentTo('_system/service-bindings', before)).toHaveLength(1)

  const cache = row(page, 'shelf-cache')
  await cache.getByRole('button').first().click()
  await cluster.hold('POST', PROVIDERS)
  await cache.getByRole('button', { name: 'Test connection' }).click()
  await cache.getByRole('button', { name: 'Disable' }).click()
  await cache.getByRole('button', { name: 'Enable' }).waitFor()
  expect(await cache.getByRole('button', { name: 'Testing...' }).isDisabled()).toBe(true)
  await cluster.control('release')
})

it('notices that a provider no longer answers', async () => {
  const listener = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
  endLater(() => listener.close())
  await once(listener, 'listening')
  const { port } = listener.address() as AddressInfo
  const page = await openWindow('demo', 'service-providers')
  await page.getByRole('button', { name: 'Add provider' }).click()
  await page.getByLabel('Type', { exact: true }).selectOption('Relay')
  await page.getByLabel('Name').fill('door-bell')
  await page.getByLabel('Web hook').fill(`http://127.0.0.1:${port}/`)
  await page.getByRole('button', { name: 'Create provider' }).click()

  const bell = row(page, 'door-bell')
  await bell.getByRole('button').first().click()
  await bell.getByRole('button', { name: 'Test connection' }).click()
  await bell.getByText('Connection verified.').waitFor()
  listener.closeAllConnections()
  listener.close()
  await bell.getByRole('button', { name: 'Test connection' }).click()
  await bell.getByRole('alert').getByText('ECONNREFUSED').waitFor()
  await bell.getByText('needs attention').waitFor()
})

it('changes of a domain only what was chosen, and none before it was read', async () => {
  const name = 'shop.haldenmoss.example'
  const page = await openWindow('demo', `domains/edit/${name}`)
  await page.getByLabel('Password Reset', { exact: true }).selectOption({ index: 1 })
  const security = { name, originalname: name, template_security: 'chosen-by-a-colleague' }
  await cluster.asDemo('_system/entity/domains', security, 'PUT')
  await page.getByLabel('Record name').fill('till.haldenmoss.example')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('link', { name: 'till.haldenmoss.example' }).waitFor()
  const { domains } = await cluster.asDemo('_system/entity/information', {}, 'GET')
  expect(domains[0]).toMatchObject({
    name: 'till.haldenmoss.example',
    template_security: 'chosen-by-a-colleague',
    template_passwordreset: expect.stringMatching(/./),
  })
  // The address with the old name shows an error, not an empty form that could be saved.
  await page.goBack()
  await page.getByText('DOCUMENT_NOT_FOUND').waitFor()
  expect(await page.getByLabel('Record name').count()).toBe(0)
  await page.goForward()
  await page.getByRole('link', { name: 'till.haldenmoss.example' }).waitFor()

  await cluster.control('fail', { method: 'GET', path: '_system/entity', code: 'INTERNAL_ERROR' })
  await page.getByRole('link', { name: cluster.host }).click()
  await page.getByRole('alert').getByText('INTERNAL_ERROR').waitFor()
  expect(await page.getByRole('button', { name: 'Save' }).count()).toBe(0)
  await cluster.control('calm')
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor()
})

it('asks before a provider or a domain loses what a colleague has chosen meanwhile', async () => {
  const page = await openWindow('demo', 'service-providers')
  const mail = row(page, 'postmark-production')
  const answer = (word: string) => page.getByRole('alertdialog').getByRole('button', { name: word }).click()
  await mail.getByRole('button', { name: 'postmark-production' }).first().click()
  await mail.getByRole('textbox', { name: 'From address' }).fill('own@haldenmoss.example')
  const { _meta } = await providerNamed('postmark-production')
  await cluster.asDemo(`${PROVIDERS}/${_meta.guid}`, { fields: { from: 'tomas@haldenmoss.example' } }, 'PATCH')
  // The lists are read again, and the field goes on showing what was typed.
  await mail.getByRole('button', { name: 'Test connection' }).click()
  await mail.getByText('Connection verified.').waitFor()
  await mail.getByRole('button', { name: 'Save changes' }).click()
  await page.getByText('to "tomas@haldenmoss.example"').waitFor()
  await answer('Cancel')
  await mail.getByText('somebody else has changed the same value').waitFor()
  expect((await providerNamed('postmark-production')).config.from).toBe('tomas@haldenmoss.example')
  await mail.getByRole('button', { name: 'Save changes' }).click()
  await answer('Replace')
  await mail.getByText('Saved. Test it').waitFor()
  expect((await providerNamed('postmark-production')).config.from).toBe('own@haldenmoss.example')

  const name = 'portal.haldenmoss.example'
  await page.getByRole('link', { name: 'Manage Domains' }).click()
  await page.getByRole('link', { name }).click()
  await page.getByLabel('Login', { exact: true }).selectOption({ index: 1 })
  await cluster.asDemo('_system/entity/domains', { name, template_login: 'chosen-by-a-colleague' }, 'PUT')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Login to another value').waitFor()
  await answer('Replace')
  await page.getByRole('link', { name: 'Add domain' }).waitFor()
})

it('shows a job without the session that made it, also when it cannot be read again', async () => {
  const page = await openWindow('demo', 'queue/overview')
  const job = page.getByRole('link', { name: 'Rebuild the price list' })
  await job.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'View JSON' }).click()
  await page.getByRole('dialog').getByText('raw_payload').waitFor()
  expect(await page.content()).not.toContain('not-a-real-session')
  await page.keyboard.press('Escape')

  await page.clock.install()
  await job.click()
  await page.getByText('Robin Vale (demo)').waitFor()
  expect(await page.content()).not.toContain('not-a-real-session')
  await cluster.control('fail', { method: 'GET', path: 'queue/', code: 'INTERNAL_ERROR', times: 1 })
  await page.clock.runFor(30_000)
  await page.getByText('This job could not be read again').waitFor()
  await page.getByText('Robin Vale (demo)').waitFor()
})

it('hides the failed jobs only while there are none', async () => {
  const page = await openWindow('demo', 'queue/overview')
  const search = page.getByPlaceholder('Search through failed items')
  await search.fill('nowhere')
  await page.getByText('No results found').waitFor()
  await page.reload()
  await page.getByText('No results found').waitFor()
  await search.fill('')
  await page.getByRole('link', { name: 'Send invoice 20418' }).waitFor()

  await cluster.control('fail', { method: 'POST', path: 'queue/search', code: 'INTERNAL_ERROR' })
  await page.reload()
  await expect.poll(() => page.getByText("Couldn't load this list").filter({ visible: true }).count()).toBe(4)
  await cluster.control('calm')
})

it('leaves an issue open that the cluster would not resolve', async () => {
  const [{ _meta }] = await cluster.asDemo('_system/hints/search', { limit: 1 })
  const page = await openWindow('demo', 'home')
  await page.locator('.issue').first().click()
  await page.getByText(_meta.guid.slice(0, 8)).first().waitFor()
  await cluster.control('fail', { method: 'DELETE', path: '_system/hints', code: 'INSUFFICIENT_PERMISSIONS', times: 1 })
  await page.getByRole('button', { name: 'Mark as Resolved' }).click()
  await page.getByRole('alert').getByText('INSUFFICIENT_PERMISSIONS').waitFor()
  await page.getByRole('button', { name: 'Mark as Resolved' }).click()
  await page.getByText('Issue Resolved').waitFor()
})
