import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { newDataDir, startStudio } from './support/studio'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

const stored = () => cluster.asDemo('_system/node_settings', {}, 'GET')
const settingOf = async (label: string) =>
  (await cluster.asDemo('_system/system_key_value/search', { term: { 'label.keyword': label } }))[0]
const secretOf = async (label: string) =>
  (await cluster.asDemo(`_system/system_key_value/${(await settingOf(label))._meta.guid}/secure`, {}, 'GET')).value

it('keeps what two people change in the settings at the same time, in one list too', async () => {
  const before = await stored()
  const settings = { ...before, es_update_on_insert: 'at_specific_insert', threats_blocking_whitelist: '10.0.0.0/8' }
  await cluster.asDemo('_system/node_settings', { settings })
  const [own, colleague] = await Promise.all(['a', 'b'].map(() => openWindow('demo', 'node-settings')))
  await own!.getByLabel('Cluster Name').fill('Halden')
  const missing = await own!.evaluate(
    (keys) => keys.filter((key) => !document.getElementById(key)),
    Object.keys(before),
  )
  expect(missing).toEqual([])

  const save = (page: Page) => page.getByRole('button', { name: 'Save Changes' }).click()
  const addRange = async (page: Page, range: string) => {
    await page.getByLabel('Threat Whitelist').fill(range)
    await page.getByLabel('Threat Whitelist').press('Enter')
  }
  await colleague!.getByLabel('Timezone').selectOption('Asia/Tokyo')
  await addRange(colleague!, '10.1.0.0/16')
  await save(colleague!)
  await colleague!.getByText('Your changes are saved').waitFor()
  await addRange(own!, '10.2.0.0/16')
  await own!.getByRole('button', { name: 'Remove 10.0.0.0/8' }).click()
  await save(own!)
  await own!.getByText('Your changes are saved').waitFor()

  expect(await stored()).toEqual({
    ...settings,
    cluster_name: 'Halden',
    timezone: 'Asia/Tokyo',
    threats_blocking_whitelist: '10.1.0.0/16,10.2.0.0/16',
  })
  // The colleague's settings show up here too, and don't count as unsaved changes.
  expect(await own!.getByLabel('Timezone').inputValue()).toBe('Asia/Tokyo')
  await own!.locator('.side').getByText('Halden', { exact: true }).waitFor()
})

it('keeps what three people save at the same moment', async () => {
  const settings = { ...(await stored()), http_outbound_allowlist: 'a.example' }
  await cluster.asDemo('_system/node_settings', { settings })
  const pages = await Promise.all(['a', 'b', 'c'].map(() => openWindow('demo', 'node-settings')))
  const own = ['Sender Name', 'Contact', 'Account ID']
  for (const [at, page] of pages.entries()) {
    await page.getByLabel(own[at]!, { exact: true }).fill(`own ${at}`)
    await page.getByLabel('Outbound Allowlist').fill(`a.example\n${at}.example`)
  }
  // All three have read the settings before the first one writes them.
  await cluster.control('fail', { method: 'POST', path: '_system/node_settings', delay: 400, times: 3 })
  await Promise.all(pages.map((page) => page.getByRole('button', { name: 'Save Changes' }).click()))
  await Promise.all(pages.map((page) => page.getByText('Your changes are saved').waitFor()))

  const after = await stored()
  expect([after.email_from_name, after.wellknown_security_contact, after.maxmind_account_id]).toEqual([
    'own 0',
    'own 1',
    'own 2',
  ])
  expect(after.http_outbound_allowlist.split('\n').toSorted()).toEqual([
    '0.example',
    '1.example',
    '2.example',
    'a.example',
  ])
})

it('asks before a typed value replaces a newer one', async () => {
  const page = await openWindow('demo', 'node-settings')
  await page.getByLabel('Mirrored trees').fill('media, clips')
  await page.getByLabel('Threat Whitelist').fill('10.7.0.0/16')
  const settings = { ...(await stored()), media_mirror_trees: 'media, stories', threats_blocking_whitelist: '' }
  await cluster.asDemo('_system/node_settings', { settings })

  const save = () =>
    page
      .getByRole('button', { name: /^Save( Changes)?$/ })
      .last()
      .click()
  await save()
  await page.getByText('Mirrored trees to "media, stories"').waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('alert').getByText('somebody else has changed the same value').waitFor()
  expect(await stored()).toEqual(settings)

  await save()
  await page.getByRole('button', { name: 'Replace' }).click()
  await page.getByRole('button', { name: 'Saved' }).first().waitFor()
  // The entry was typed and never added by hand.
  const changes = { media_mirror_trees: 'media, clips', threats_blocking_whitelist: '10.7.0.0/16' }
  expect(await stored()).toEqual({ ...settings, ...changes })
})

it('treats the sender address of the entity as the other settings, though it is saved by itself', async () => {
  const label = 'email_default_from'
  const page = await openWindow('demo', 'node-settings')
  const sender = page.getByLabel(label, { exact: true })
  await expect.poll(() => sender.inputValue(), { timeout: 20_000 }).not.toBe('')
  await sender.fill('own@shop.example')
  await page.getByLabel('Cluster Name').fill('Typed')
  await cluster.asDemo('settings', { label, value: 'colleague@shop.example' }, 'PUT')
  await page.getByRole('button', { name: 'Save key' }).click()
  await page.getByText(`${label} to "colleague@shop.example"`).waitFor()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  expect((await settingOf(label)).value).toBe('colleague@shop.example')

  // The address and the name are both unsaved: one question is enough.
  await page.getByRole('link', { name: 'Cluster Updates' }).click()
  await page.getByRole('button', { name: 'Leave' }).click()
  await page.getByRole('heading', { name: 'Cluster Updates' }).waitFor()
})

it('says on the screen why nothing was saved, under rows that were never on it', async () => {
  const page = await openWindow('demo', 'node-settings')
  await page.getByLabel('Cluster Name').fill('Refused')
  await cluster.control('fail', { method: 'POST', path: '_system/node_settings', code: 'INTERNAL_ERROR', times: 1 })
  await page.getByRole('button', { name: 'Save Changes' }).click()
  const reason = page.getByText('INTERNAL_ERROR')
  await reason.waitFor()
  await page.waitForTimeout(500)
  const isInSight = (element: Element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  }
  expect(await reason.evaluate(isInSight)).toBe(true)
})

it('gives no two system settings the same key, and shows a secret to its end', async () => {
  const value = 'long'.repeat(20)
  await cluster.asDemo('settings', { label: 'odd.token', value, is_secure: true }, 'PUT')
  const page = await openWindow('demo', 'settings')
  await page.locator('.table-bar input').fill('odd.token')
  await page.getByRole('button', { name: 'Show the value' }).click()
  const cell = page.locator('td', { hasText: value })
  expect(await cell.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)

  await page.getByRole('link', { name: 'odd.token' }).click()
  await page.getByLabel('Key').fill('shop.country')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('alert').getByText('"shop.country" exists already').waitFor()
  expect((await settingOf('odd.token')).label).toBe('odd.token')
})

it('takes a secret whose save was done without an answer for no colleague', async () => {
  await cluster.asDemo('settings', { label: 'lost.token', value: 'old', is_secure: true }, 'PUT')
  const page = await openWindow('demo', `settings/edit/${(await settingOf('lost.token'))._meta.guid}`)
  await page.locator('textarea').fill('new')
  const isSent = await cluster.hold('PUT', 'settings')
  const save = page.getByRole('button', { name: 'Save', exact: true })
  await save.click()
  await isSent()
  await cluster.control('drop')
  await cluster.control('release')
  await page.getByRole('alert').getByText('The cluster did not answer.').waitFor()
  await expect.poll(() => secretOf('lost.token')).toBe('new')
  await save.click()
  await page.waitForURL(/settings$/)
})

it('keeps the defaults that were refused, and loads the window anew once all are stored', async () => {
  const page = await openWindow('demo', 'wizard')
  await page.getByLabel('Divide by').fill('1000')
  await page.getByLabel('Thousand seperator').fill('_')
  await cluster.control('fail', { method: 'PUT', path: 'settings', code: 'INTERNAL_ERROR', times: 1 })
  const save = page.getByRole('button', { name: 'Save', exact: true })
  await save.click()
  await page.getByRole('alert').getByText('INTERNAL_ERROR').waitFor()
  expect(await page.locator('.is-changed').count()).toBe(1)
  await Promise.all([page.waitForEvent('load'), save.click()])
  expect(await page.getByLabel('Divide by').inputValue()).toBe('1000')
  const values = await Promise.all(['default_divide_by', 'thousand_seperator'].map(settingOf))
  expect(values.map(({ value }) => value)).toEqual(['1000', '_'])
  expect(await secretOf('postmark_token')).toBe('not-a-real-token')
})

/** All files below a folder that hold the text, in either of the ways in which a browser writes it. */
function filesWith(text: string, folder: string): string[] {
  const forms = [Buffer.from(text), Buffer.from(text, 'utf16le')]
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => forms.some((form) => readFileSync(file).includes(form)))
}

it('leaves no secret behind that was stored, shown and replaced', async () => {
  const data = newDataDir()
  const studio = await startStudio(data)
  const page = await studio.open(cluster, 'node-settings')
  const saveButton = (frame: Frame) => frame.getByRole('button', { name: 'Save', exact: true })
  const seen: unknown[] = []
  const look = async () =>
    seen.push(
      await page.evaluate(async () => {
        const { Logger } = globalThis as unknown as { Logger: { stringified(): string[] } }
        const storage = [localStorage, sessionStorage].map((one) => JSON.stringify({ ...one }))
        return [location.href, document.title, JSON.stringify(history.state), Logger.stringified(), storage]
      }),
    )

  await page.locator('.field', { hasText: 'Messagebird API Token' }).getByRole('button', { name: 'Show' }).click()
  for (const secret of ['marked-secret-1', 'marked-secret-2']) {
    await page.getByLabel('Messagebird API Token').fill(secret)
    await saveButton(page).click()
    await page.getByRole('button', { name: 'Saved' }).first().waitFor()
    await look()
  }
  expect((await stored()).auth_2fa_sms_token).toBe('marked-secret-2')

  await page.getByRole('link', { name: 'Manage Settings' }).click()
  await page.getByRole('link', { name: 'Create Setting' }).click()
  await page.getByLabel('Key').fill('pay.token')
  await page.getByLabel('Yes').check()
  await page.getByRole('textbox', { name: 'Value' }).fill('marked-secret-3')
  await saveButton(page).click()
  await page.locator('.table-bar input').fill('pay.token')
  await page.getByRole('link', { name: 'pay.token' }).click()
  await page.getByRole('button', { name: 'Show the value' }).click()
  const value = page.getByRole('textbox', { name: 'Value' })
  await expect.poll(() => value.inputValue()).toBe('marked-secret-3')
  await look()
  await value.fill('marked-secret-4')
  await saveButton(page).click()
  await page.waitForURL('**/settings')
  expect(await secretOf('pay.token')).toBe('marked-secret-4')

  await page.getByRole('link', { name: 'Block Defaults' }).click()
  await page.getByLabel('Postmark token').fill('marked-secret-5')
  await look()
  await saveButton(page).click()
  // The window loads anew, and no longer knows the token.
  await expect.poll(() => page.getByLabel('Postmark token').inputValue(), { timeout: 20_000 }).toBe('')
  expect(await secretOf('postmark_token')).toBe('marked-secret-5')
  await look()

  await page.getByRole('link', { name: 'Service Providers' }).click()
  const mail = page.getByRole('listitem').filter({ hasText: 'postmark-production' })
  await mail.getByRole('button', { name: 'postmark-production' }).first().click()
  await mail.getByRole('button', { name: 'Replace' }).click()
  await mail.getByRole('button', { name: 'Show' }).click()
  await mail.getByLabel('Server token').fill('marked-secret-6')
  await look()
  await mail.getByRole('button', { name: 'Save changes' }).click()
  await mail.getByText('Saved. Test it').waitFor()
  await look()

  await studio.quit()
  expect(JSON.stringify(seen)).not.toContain('marked-secret')
  expect(filesWith(cluster.host, data)).not.toEqual([])
  expect(filesWith('marked-secret', data)).toEqual([])
}, 120_000)
