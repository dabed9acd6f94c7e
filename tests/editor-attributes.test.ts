/*
 * Drives the attributes popup of a block in a browser and compares what it shows with what the
 * editor's records hold. Each test calls `open` for a blueprint, a page and two blocks of its own,
 * so no test depends on an earlier one. Input goes in by mouse and keyboard, and `entries` then
 * reads the records through `window.editor`, in the same window or in a colleague's. Where an edit
 * has to travel to another window the tests poll; where it must count already they read once.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { useEditors } from './support/editors'

const editors = useEditors()

/**
 * For an edit that has to cross the cluster to another window, which can take longer than
 * `expect.poll` waits by default.
 */
const arrives = { timeout: 10_000 }
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** A text and a value beside it, in a blueprint of their own. */
async function open(type = 'component_text') {
  const blueprint = await editors.newBlueprint(5)
  const page = await editors.openWindow('demo', blueprint.guid)
  const [text, value] = await page.evaluate(async (type) => {
    const { wiring, canvas } = window.editor
    const made = []
    for (const [one, left] of [
      [type, 50_600],
      ['value_default', 50_000],
    ] as const) {
      // The blocks are made one after the other, so `made` holds the text first and the value
      // second, as the destructuring outside expects. Positions are [top, left]: both lie 50,000
      // down, and the value 600 to the left of the text.
      made.push((await wiring.createAction(null, [50_000, left], { type: one }))!._meta.guid)
    }
    canvas.focusAction(made[0]!)
    return made as [string, string]
  }, type)
  await page.locator(`.item[bp-action-guid="${text}"]`).getByRole('button', { name: 'Menu' }).press('Enter')
  await page.getByRole('menuitem', { name: 'attributes' }).press('Enter')
  await page.getByRole('dialog', { name: 'Attributes' }).waitFor()
  return { blueprint, page, text, value }
}
const entries = (page: Page, guid: string) =>
  page.evaluate((guid) => {
    // A block may have no attributes field at all, and the default turns that into {}. Were a key
    // there twice, only its last value would show, as `Object.fromEntries` overwrites.
    const { attributes = [] } = window.editor.blocks.records.get(guid)!
    return Object.fromEntries(attributes.map(({ key, value }) => [key, value]))
  }, guid)

it("what is typed counts by itself, beside a colleague's work, and when the popup or the page goes", async () => {
  const { blueprint, page, text } = await open()
  const colleague = await editors.openWindow('ines', blueprint.guid)
  const title = page.getByLabel('title', { exact: true })
  await title.pressSequentially('Hel')
  // Nothing has confirmed the text yet: no Enter, and the field still has the keyboard. The
  // colleague must see it all the same.
  await expect.poll(() => entries(colleague, text), arrives).toMatchObject({ title: 'Hel' })
  await colleague.evaluate((guid) => {
    const { blocks, drafts } = window.editor
    const block = blocks.records.get(guid)!
    const lang = { element: 'main', key: 'lang', custom: true, type: 'value', value: 'nl' }
    drafts.updateActionWithData({ ...block, attributes: [...block.attributes!, lang] })
  }, text)
  // Typing goes on only after the colleague's entry has reached this popup. So "lo" meets a list
  // that was changed from outside while the field was in use, and must still land behind "Hel".
  await page.getByLabel('lang', { exact: true }).waitFor()
  await title.pressSequentially('lo')
  await page.keyboard.press('Escape')
  // Read once and not polled: by the time Escape has been handled, the last letters must be in the
  // records, and the colleague's entry beside them.
  expect(await entries(page, text)).toEqual({ title: 'Hello', lang: 'nl' })

  const line = page.locator(`.item[bp-action-guid="${text}"]`).getByRole('button', { name: /lang/ })
  await line.click()
  // `page.keyboard` types into whatever has the focus. Without this wait the next letters could go
  // elsewhere.
  await expect
    .poll(() => page.getByLabel('lang', { exact: true }).evaluate((one) => one === document.activeElement))
    .toBe(true)
  await page.keyboard.type('-BE')
  // Leaves straight after the last key, with the popup still open. Only the colleague's window can
  // show now that the edit got out: "nl" and "-BE" make "nl-BE".
  await page.goBack()
  await expect.poll(() => entries(colleague, text), arrives).toEqual({ title: 'Hello', lang: 'nl-BE' })
})

it('whose text takes the place of what a colleague wrote meanwhile hears what it was', async () => {
  const { blueprint, page, text } = await open()
  const colleague = await editors.openWindow('ines', blueprint.guid)
  const title = page.getByLabel('title', { exact: true })
  await title.pressSequentially('Mine')
  await expect.poll(() => entries(colleague, text), arrives).toMatchObject({ title: 'Mine' })
  await colleague.evaluate((guid) => {
    const { blocks, drafts } = window.editor
    const block = blocks.records.get(guid)!
    drafts.updateActionWithData({ ...block, attributes: [{ ...block.attributes![0]!, value: 'Theirs' }] })
  }, text)
  // Never a pause: what is typed would count before the other text comes.
  const typeOn = () => title.press('x').then(() => entries(page, text))
  // Each try types one more x and then reads, so the polling itself keeps the typing going, about
  // every 100 ms. It ends once the records hold the colleague's text while the field still holds
  // "Mine" and some x's.
  await expect.poll(typeOn, { ...arrives, interval: 100 }).toEqual({ title: 'Theirs' })
  await page.keyboard.press('Escape')
  await page.getByText(/replaced what Ines .* “Theirs”/).waitFor()
  // How many x's there are depends on how many tries the poll needed, so the pattern asks for at
  // least one.
  expect(await entries(page, text)).toEqual({ title: expect.stringMatching(/^Minex+$/) })
})

it('of a list another entry is chosen by typing it, and what is no entry stays in the field', async () => {
  const { page, text } = await open('component_button')
  const line = page.locator(`.item[bp-action-guid="${text}"]`).getByRole('button', { name: 'class' })
  const look = page.getByLabel('look', { exact: true })
  const isFocused = () => look.evaluate((one) => one === document.activeElement)
  await line.click()
  await expect.poll(isFocused).toBe(true)
  // The first letters are enough to choose an entry. What is stored is the entry's value,
  // "btn-success", and not the words that the list shows.
  await page.keyboard.type('Gre')
  await page.keyboard.press('Enter')
  await look.waitFor({ state: 'detached' })
  expect(await entries(page, text)).toMatchObject({ class: 'btn-success' })

  await line.click()
  await expect.poll(isFocused).toBe(true)
  await page.keyboard.type('Blue')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Not in the list').waitFor()
  // A refused text changes nothing in the records: the field keeps "Blue" for correction, and the
  // class chosen before stays.
  expect([await look.inputValue(), await entries(page, text)]).toMatchObject(['Blue', { class: 'btn-success' }])
})

it('an exposure takes its wire along when it goes, and one undo brings both back', async () => {
  const { page, text, value } = await open()
  await button(page, 'Expose title').click()
  await page.evaluate(
    ([text, value]) => {
      const { blocks, shapes, wiring } = window.editor
      // Builds one end of a wire as `chainPins` takes it. Without an id the first pin on that side
      // is used, which does for the value; the text needs the id of the pin that the exposure has
      // just added.
      const end = (guid: string, method: 'in' | 'out', id?: string) => {
        const pin = shapes.of(guid)[method].find((one) => !id || one.id === id)!
        return { action: blocks.records.get(guid)!, method, pin, type: pin.type }
      }
      wiring.chainPins(end(value, 'out'), end(text, 'in', 'at-title-main'))
    },
    [text, value] as const,
  )
  // A wire is recorded at both of its blocks, so both are counted. [1, 0] would be a wire that
  // only one end knows of.
  const wires = () =>
    page.evaluate(
      ([text, value]) => {
        const { records } = window.editor.blocks
        return [records.get(text)!.in_pins.length, records.get(value)!.out_pins.length]
      },
      [text, value] as const,
    )
  expect(await wires()).toEqual([1, 1])
  await button(page, 'Expose title').click()
  expect([await wires(), await entries(page, text)]).toEqual([[0, 0], {}])
  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await wires()).toEqual([1, 1])
  await expect.poll(() => button(page, 'Expose title').getAttribute('aria-pressed')).toBe('true')
})

it('every kind of value is stored as the page takes it', async () => {
  const { page, text } = await open('component_input_week')
  const value = page.getByLabel('value', { exact: true })
  await value.click()
  // The 15th stands only once in a month's calendar: even six full weeks leave at most 42 - 28 =
  // 14 cells for the days after the month, and those before it are its neighbour's last.
  await page.getByRole('gridcell').getByText('15', { exact: true }).click()
  await expect.poll(() => value.inputValue()).toMatch(/^\d{4}-W\d\d$/)
  await page.getByRole('radio', { name: 'On' }).click()
  await button(page, 'New Attribute').click()
  await page.getByLabel('Attribute', { exact: true }).fill('bp-x')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').waitFor()
  // The name before this one was refused, and the field stayed open for another. Spaces around the
  // name and the quotes in it are dropped, which leaves data-size.
  await page.getByLabel('Attribute', { exact: true }).fill(' data-"size" ')
  await page.keyboard.press('Enter')
  await page.getByLabel('data-size', { exact: true }).waitFor()
  await page.keyboard.type('12')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Attributes' }).waitFor({ state: 'detached' })
  // `toEqual` also proves that the refused bp-x left no entry. The switch is stored as the text
  // 'true', not as a boolean.
  expect(await entries(page, text)).toEqual({
    value: expect.stringMatching(/^\d{4}-W\d\d$/),
    required: 'true',
    'data-size': '12',
  })
})

it('a time is typed into its field while the clock stands open below, or chosen there by keys', async () => {
  const { page, text } = await open('component_input_time')
  const value = page.getByLabel('value', { exact: true })
  const clock = page.locator('.date-calendar .dp--menu')
  const hasKeyboard = () => clock.evaluate((one) => one.contains(document.activeElement))
  await value.click()
  await clock.waitFor()
  // The clock is done with what it does as it opens.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)))
  // Typed with no further click: the open clock must leave the keyboard to the field, or the
  // digits would never reach it.
  await page.keyboard.type('10:20:30', { delay: 50 })
  await page.keyboard.press('Enter')
  await clock.waitFor({ state: 'detached' })
  expect(await entries(page, text)).toMatchObject({ value: '10:20:30' })

  await page.locator(`.item[bp-action-guid="${text}"]`).getByRole('button', { name: 'value' }).click()
  await button(page, 'Choose value').press('Enter')
  await expect.poll(hasKeyboard).toBe(true)
})
