import { expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { editBlock, work } from './support/operator'
import { brokenWires, differences, pictureOf } from './support/pictures'

const editors = useEditors()

it('a window that is killed with refused, unanswered and unsent edits loses none', { timeout: 120_000 }, async () => {
  const blueprint = await editors.newBlueprint(40)
  let page = await editors.openWindow('demo', blueprint.guid)
  let guids = (await blueprint.stored()).filter(({ type }) => type !== 'group').map(({ _meta }) => _meta.guid)
  for (const seed of [1, 2, 3]) {
    const calm = editors.makeTrouble()
    guids = await page.evaluate(work, { seed, edits: 20, guids })
    const shown = pictureOf(await page.evaluate(() => [...window.editor.blocks.records.values()]))
    const isCalm = calm()
    page = await editors.crash(page)
    await isCalm
    // The edits come back a moment after the blocks.
    const lost = async () => differences(shown, await blueprint.agreed([page]))
    await expect.poll(lost, { timeout: 20_000 }).toEqual({})
    expect(brokenWires(await blueprint.stored())).toEqual([])
  }
})

it('text typed in a popup and the text view is back after a session has ended', { timeout: 120_000 }, async () => {
  const guid = await editors.guidOf('Block museum')
  let page = await editors.openWindow('demo', guid)
  await page.evaluate(() => {
    const { blocks, popups } = window.editor
    const [block] = [...blocks.records.values()].filter(({ type }) => type === 'state_flow_modal')
    popups.togglePopup(block!._meta.guid, { type: 'modalDescription', open: true })
  })
  const popup = () => page.locator('.block-popups textarea')
  await popup().fill('In the popup')
  await page.getByRole('tab', { name: 'Code' }).click()
  const source = () => page.getByRole('textbox', { name: 'Blueprint Language' })
  await expect.poll(() => source().innerText()).toContain(' = ')
  await source().press('Control+Home')
  await page.keyboard.insertText('// In the text')

  await editors.control('expire', { user: 'demo' })
  await page.getByRole('button', { name: 'Check' }).click()
  // The question comes unasked: a press in its first moment isn't taken.
  async function leave(): Promise<boolean> {
    await page
      .getByRole('button', { name: 'Leave' })
      .click({ timeout: 300 })
      .catch(() => {})
    return page.getByText('Sign in again to go on.').isVisible()
  }
  await expect.poll(leave, { timeout: 30_000 }).toBe(true)
  await editors.control('calm')
  page = await editors.signIn(page, 'demo', guid)
  await expect.poll(() => source().innerText()).toContain('// In the text')
  expect(await popup().inputValue()).toBe('In the popup')
})

it('a refused change is back after a sign-out in another window, which ends this one without a question', async () => {
  const blueprint = await editors.newBlueprint(5)
  const page = await editors.openWindow('demo', blueprint.guid)
  const { guid } = (await blueprint.stored())[0]!._meta
  await editors.control('fail', {
    method: 'PUT',
    path: 'blueprintactions/bulkunsaved',
    code: 'VALIDATION_FAILED',
    fields: { items: [{ index: 0, errors: [{ code: 'invalid_pin' }] }] },
  })
  await page.evaluate(editBlock, { guid, fields: { label: 'Refused' } })
  await expect.poll(() => page.evaluate(() => window.editor.drafts.validation.held.size)).toBe(1)

  const beside = await page.context().newPage()
  await beside.goto(new URL(`/${editors.host}/home`, page.url()).href)
  await beside.locator('.side > footer').getByText('Sign out').click()
  await beside.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click()
  await page.getByText(`You signed out of ${editors.host} in another window.`).waitFor()
  await editors.signIn(page, 'demo', blueprint.guid)
  const shown = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.label, guid)
  await expect.poll(shown).toBe('Refused')
  await editors.control('calm')
})
