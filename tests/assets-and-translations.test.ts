/*
 * Drives studio windows with Playwright against a test cluster and checks what an operator sees
 * when handling assets and translations. The cases act through roles, labels and placeholders,
 * then compare with what the cluster itself answers or with what the page shows. Where a state in
 * between matters, `cluster.hold` comes before the click that sends the request, and `release`
 * after that state was seen. In the translation cases a write through `cluster.asDemo` plays the
 * colleague, so it has to come after the form was opened and before Save.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { newDataDir } from './support/studio'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

it('gives an uploaded file back, byte for byte, at its copied address', async () => {
  const page = await openWindow('demo', 'assets')
  // The copied address is read back below with `readText()`, which a page may do only with this
  // permission.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByRole('link', { name: 'public', exact: true }).click()
  await page.getByRole('link', { name: 'portal', exact: true }).click()
  await page.getByRole('button', { name: 'logo.svg', exact: true }).waitFor()

  // Each byte value from 0 to 255 once. Bytes from 128 up are no valid UTF-8 in this order, so a
  // step that treated the file as text would change it.
  const buffer = Buffer.from(Array.from({ length: 256 }, (_, byte) => byte))
  // The name needs escaping in an address: a bare `#` would start a fragment, and a bare `%` would
  // be read as an escape.
  const good = { name: 'Größe #1 (50%).bin', mimeType: '', buffer }
  await page.getByRole('button', { name: 'Upload Asset' }).click()
  const dialog = page.getByRole('dialog')
  // Both files have the same bytes and differ only in name, so the refusal of the second can only
  // come from its name.
  await dialog.locator('input[type=file]').setInputFiles([good, { ...good, name: 'setup.exe' }])
  await dialog.getByRole('button', { name: 'Upload Files' }).click()
  await dialog.getByText('setup.exe: FILE_TYPE_NOT_ALLOWED').waitFor()
  await page.getByRole('button', { name: good.name, exact: true }).waitFor()
  await dialog.getByRole('button', { name: 'Remove setup.exe' }).click()
  // The button that had the focus is gone with its file. The focus has to land on a button that is
  // still there, or keyboard users lose their place.
  expect(await page.evaluate(() => document.activeElement?.textContent?.trim())).toBe('Add More Files')
  await dialog.getByPlaceholder('images/products').fill('portal/../logos')
  expect(await dialog.getByRole('button', { name: 'Upload Files' }).isDisabled()).toBe(true)
  await dialog.getByPlaceholder('images/products').fill('portal')
  // The first upload has stored the file already, so this one sends it again. That is why the row
  // below is looked up with `v2`.
  await dialog.getByRole('button', { name: 'Upload Files' }).click()
  await dialog.waitFor({ state: 'detached' })

  // A locator is resolved anew at each use, so the same `row` that finds the copy button here can
  // show after going back that the parent directory does not list the file.
  const row = page.getByRole('row').filter({ hasText: `${good.name} v2` })
  await row.getByRole('button', { name: 'Copy Path' }).click()
  await row.getByRole('img', { name: 'Copied' }).waitFor()
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  // Only the cluster on "localhost" is known to speak plain http.
  const served = copied.replace(`https://${cluster.host}/`, `http://${cluster.host}:8000/`)
  // The test process fetches this, not the page, so nothing of the window's session goes with the
  // request.
  expect(Buffer.from(await (await fetch(served)).arrayBuffer())).toEqual(buffer)

  await page.goBack()
  await page.getByRole('button', { name: 'robots.txt', exact: true }).waitFor()
  // `count()` answers at once without waiting. Had `robots.txt` not been awaited first, a list
  // that is still loading would give 0 as well.
  expect(await row.count()).toBe(0)
})

it('says that the files of a directory are still coming', async () => {
  const page = await openWindow('demo', 'assets')
  await page.getByRole('link', { name: 'public', exact: true }).waitFor()
  // Held only once the first listing is on the page, so that the search caught is the one for
  // `public`.
  await cluster.hold('POST', '_system/assets/search')
  await page.getByRole('link', { name: 'public', exact: true }).click()
  await page.getByRole('link', { name: 'Back to Parent Directory' }).waitFor()
  await page.getByRole('status', { name: 'Loading' }).waitFor()
  await cluster.control('release')
  await page.getByRole('button', { name: 'robots.txt', exact: true }).waitFor()
})

it('says that a video can not be shown, and offers the file', async () => {
  const page = await openWindow('demo', 'assets/public')
  await page.getByRole('button', { name: 'Upload Asset' }).click()
  // Answered here: the cluster speaks plain http, so it would not be found, and nothing said of the video.
  const headers = { 'access-control-allow-origin': '*' }
  // Must stand before the file is opened below. The request succeeds, but its body can not be
  // decoded as a video, and that is the failure the page has to report.
  await page.route('https://**/clip.mp4', (route) => route.fulfill({ body: 'not a video', headers }))
  const clip = { name: 'clip.mp4', mimeType: 'video/mp4', buffer: Buffer.from('not a video') }
  await page.locator('input[type=file]').setInputFiles(clip)
  await page.getByRole('button', { name: 'Upload Files' }).click()
  await page.getByRole('button', { name: 'clip.mp4', exact: true }).click()
  await page.getByText('This file could not be loaded').waitFor()
  await page.getByRole('link', { name: 'Download File' }).waitFor()
})

it('asks before a window closes on files that are being sent', async () => {
  const page = await openWindow('demo', 'assets')
  await page.getByRole('button', { name: 'Upload Asset' }).click()
  const file = { name: 'note.txt', mimeType: 'text/plain', buffer: Buffer.from('note') }
  await page.locator('input[type=file]').setInputFiles(file)
  // Keeps the upload unfinished while the window is asked to close.
  await cluster.hold('POST', '_system/assets/stream')
  await page.getByRole('button', { name: 'Upload Files' }).click()
  // Listened for before the close, as the event could otherwise be missed. This is the browser's
  // own question, unlike the upload dialog found by its role below.
  const asked = page.waitForEvent('dialog')
  void page.close({ runBeforeUnload: true })
  // Dismissing means staying, so the upload can still finish after the release and its dialog go
  // away.
  await (await asked).dismiss()
  await cluster.control('release')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
})

it('says so when a chosen file is no longer there', async () => {
  // A real path instead of a buffer, since only a file on disk can vanish between choosing and
  // sending.
  const file = join(newDataDir(), 'note.txt')
  writeFileSync(file, 'note')
  const page = await openWindow('demo', 'assets')
  await page.getByRole('button', { name: 'Upload Asset' }).click()
  await page.locator('input[type=file]').setInputFiles(file)
  rmSync(file)
  await page.getByRole('button', { name: 'Upload Files' }).click()
  await page.getByRole('alert').getByText('note.txt: A folder').waitFor()
})

it('writes the changed texts of a key with colons, removes an emptied one, and deletes all of them with its row', async () => {
  // Gives the texts by language, straight from the cluster. A key without rows gives `{}`, which
  // is how the deletion is recognised at the end.
  const textsOf = async (key: string) => {
    const rows = await cluster.asDemo('_system/language/search', { term: { 'key.keyword': key } })
    return Object.fromEntries(rows.map((row: Record<string, string>) => [row.language, row.value]))
  }
  const page = await openWindow('demo', 'translations/create')
  await page.getByLabel('Translation Key').fill('aa:order:title')
  await page.getByPlaceholder('Enter EN translation').fill('Order')
  await page.getByPlaceholder('Enter DE translation').fill('Auftrag')
  await page.getByPlaceholder('Enter FR translation').fill('Commande\ndu jour')
  await page.getByRole('button', { name: 'Save' }).click()

  await page.getByRole('link', { name: 'aa:order:title' }).click()
  await page.getByPlaceholder('Enter EN translation').fill('Your order')
  await page.getByPlaceholder('Enter DE translation').fill('')
  // Dutch is written after the form was opened, so the form does not know of it. It must survive
  // both the save and the removal of German.
  const theirs = { key: 'aa:order:title', language: 'nl', translation: 'Opdracht' }
  await cluster.asDemo('_system/language', theirs, 'PUT')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  const row = page.getByRole('row').filter({ hasText: 'aa:order:title' })
  await row.getByRole('button', { name: 'Delete' }).waitFor()
  // English was changed, German emptied, and French left alone with its line break. Dutch is the
  // colleague's.
  expect(await textsOf('aa:order:title')).toEqual({ en: 'Your order', nl: 'Opdracht', fr: 'Commande\ndu jour' })

  await row.getByRole('button', { name: 'Delete' }).click()
  const question = page.getByRole('row', { name: 'Delete this item? aa:order:title Its texts' })
  await question.getByRole('button', { name: 'Delete' }).click()
  // Polled, because the click returns before the cluster has deleted the rows.
  await expect.poll(() => textsOf('aa:order:title')).toEqual({})
  await row.waitFor({ state: 'detached' })
})

it('asks before a text replaces what a colleague has written since', async () => {
  const english = async () =>
    (await cluster.asDemo('_system/languages/cart.add', {}, 'GET')).find(
      ({ language }: Record<string, string>) => language === 'en',
    ).value
  const page = await openWindow('demo', 'translations')
  await page.getByRole('link', { name: 'cart.add', exact: true }).click()
  await page.getByPlaceholder('Enter EN translation').fill('Mine')
  // The form was opened before this write, so its save would overwrite a text that the operator
  // has not seen.
  await cluster.asDemo('_system/language', { key: 'cart.add', language: 'en', translation: 'Theirs' }, 'PUT')
  const [save, dialog] = [page.getByRole('button', { name: 'Save', exact: true }), page.getByRole('alertdialog')]
  await save.click()
  await dialog.getByText('somebody else has set EN to "Theirs"').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('Nothing was saved').first().waitFor()
  expect(await english()).toBe('Theirs')

  // The form still holds "Mine" after Cancel, so the second save meets the same conflict and asks
  // again.
  await save.click()
  await dialog.getByRole('button', { name: 'Replace' }).click()
  await page.getByRole('link', { name: 'Create Translation' }).waitFor()
  expect(await english()).toBe('Mine')
})

it('asks before a new key replaces the texts of one that exists', async () => {
  const page = await openWindow('demo', 'translations/create')
  await page.getByLabel('Translation Key').fill('cart.vat')
  await page.getByPlaceholder('Enter EN translation').fill('Mine')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  const dialog = page.getByRole('alertdialog')
  await dialog.getByText('"cart.vat" exists already. Its text in EN will be replaced').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await page.getByText('Nothing was saved').first().waitFor()
  const texts = await cluster.asDemo('_system/languages/cart.vat', {}, 'GET')
  // Only the absence of the new text is checked, so the case does not depend on what the key held
  // before.
  expect(texts.map(({ value }: Record<string, string>) => value)).not.toContain('Mine')
})
