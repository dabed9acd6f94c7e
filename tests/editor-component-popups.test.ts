/*
 * Drives the popups of one blueprint in a real browser, with two users' windows open on it side by
 * side. The tests click and type through locators, and read or change the model by sending small
 * functions into the page, where window.editor holds blocks, wiring and history. Such functions
 * cannot see the test's variables, so guids are handed over as arguments. Both windows are opened
 * once and shared, so blocks made by one test are still there for the next, and the order of the
 * tests counts. What the colleague sees is polled, because it comes later than the change itself.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { readBlock } from '../studio/editor/model/read-block'
import type { ActionRecord } from '../studio/editor/model/records'
import { useEditors } from './support/editors'
import { settle } from './support/operator'
import { brokenWires } from './support/pictures'

const editors = useEditors()
let page: Page
let colleague: Page

beforeAll(async () => {
  const guid = await editors.guidOf('Customer portal')
  page = await editors.openWindow('demo', guid)
  colleague = await editors.openWindow('ines', guid)
})

/**
 * Polls on the colleague's window get ten seconds in place of the default of expect.poll, since
 * the change has to travel there first.
 */
const arrives = { timeout: 10_000 }

it('a column brings its class along and takes its wires away, in one step each, in every window', async () => {
  const [grid, look, text] = await page.evaluate(prepareGrid)
  const has = (view: Page) => view.evaluate(wiresOf, grid)
  const block = page.locator(`.item[bp-action-guid="${grid}"]`)
  const column = block.getByRole('button', { name: 'column' })
  const before = await has(page)
  // The copied column is expected to have the same class wired to a pin of its own,
  // class-column_duplicate_0001. wiresOf answers sorted texts and toEqual minds the order, so this
  // list is sorted as well.
  const more = [...before, `uiclass ${look} class-column_duplicate_0001`].toSorted()

  await column.first().click()
  await expect.poll(() => has(page)).toEqual(more)
  // One undo has to remove the column and its wire together. If they were two steps in the
  // history, a wire or a column would be left and the next line would fail.
  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await has(page)).toEqual(before)
  await page.evaluate(() => window.editor.history.redoRecent())
  // The redo has to come first, as this wires the free text into the copied column. From here the
  // copy has two wires, its class and its text, hence more.length + 1.
  await page.evaluate(fillCopy, [grid, text] as const)
  const full = await has(page)
  expect(full).toHaveLength(more.length + 1)
  await expect.poll(() => has(colleague), arrives).toEqual(full)

  // The last column button takes the copy away again. Both of its wires must go with it, and the
  // single undo further down must bring both back.
  await column.last().click()
  await expect.poll(() => has(page)).toEqual(before)
  await expect.poll(() => has(colleague), arrives).toEqual(before)
  await page.evaluate(settle)
  const search = { term: { blueprint_guid: await editors.guidOf('Customer portal') }, limit: -1 }
  const rows: unknown[] = await editors.asDemo('blueprintactions/search', search)
  // A row that readBlock gives nothing for becomes an empty list, which flatMap drops. The stored
  // rows are checked besides the windows because wiresOf leaves out a wire that has lost one end.
  expect(brokenWires(rows.flatMap((row) => readBlock(row) ?? []))).toEqual([])
  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await has(page)).toEqual(full)
  await expect.poll(() => has(colleague), arrives).toEqual(full)
})

it('a validation is made, and saved over what a colleague has changed of it meanwhile', async () => {
  const guid = await page.evaluate(newBlock, 'fieldvalidation_get_single')
  const chosen = (view: Page) => view.evaluate((guid) => window.editor.blocks.records.get(guid)?.validation, guid)
  const list = page.getByRole('dialog', { name: 'Field validation' })
  await list.waitFor()
  // Nothing is focused first, so this relies on the list taking the keyboard when it opens. The
  // wait for the active entry matters, because Enter before it could act on something else.
  await page.keyboard.type('Order code')
  await list.locator('.is-active', { hasText: 'Order code' }).waitFor()
  await page.keyboard.press('Enter')

  const form = page.getByRole('dialog', { name: 'Fieldvalidation' })
  // Typed with slashes and a flag, the pattern is expected to be stored as HM-\d+ alone, as the
  // rule compared at the end shows.
  await form.getByLabel('Pattern', { exact: true }).fill('/HM-\\d+/i')
  await page.keyboard.press('Escape')
  // Escape has closed the form without saving. Opening the entry again must show what was typed,
  // marked as not saved yet.
  await list.getByText('Order code').last().click()
  await form.getByText('not saved yet').waitFor()
  const [stored] = await editors.asDemo('_system/blueprintvalidation/search', { term: { key: 'Order code' } })
  const { guid: own, update_hash } = stored._meta
  // Plays the colleague's part through the API: the stored rule gets a minlength and the form
  // still open knows nothing of it. The path names the update_hash just read, the state this write
  // is based on.
  await editors.asDemo(`_system/blueprintvalidation/${own}/${update_hash}`, { ...stored, minlength: 4 }, 'PUT')
  const tried = form.getByLabel('Validation test')
  const isWrong = () => tried.evaluate((field) => field.matches(':invalid'))
  // The unsaved pattern is already in force here: HM-x has no digit after the dash and is invalid,
  // HM-7 matches.
  await tried.fill('HM-x')
  expect(await isWrong()).toBe(true)
  await tried.fill('HM-7')
  expect(await isWrong()).toBe(false)

  // The first Save runs into the other change and raises an alert instead of closing the form. The
  // form then shows the foreign minlength of 4 beside the typed pattern, and the second Save
  // stores both.
  await form.getByRole('button', { name: 'Save' }).click()
  await form.getByRole('alert').waitFor()
  expect(await form.getByLabel('Minlength', { exact: true }).inputValue()).toBe('4')
  await form.getByRole('button', { name: 'Save' }).click()
  await form.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => window.editor.popups.typedRules.size)).toBe(0)
  const rules = { key: 'Order code', type: 'text', pattern: 'HM-\\d+', minlength: 4 }
  for (const view of [page, colleague]) await expect.poll(() => chosen(view), arrives).toMatchObject([rules])
  expect(await editors.asDemo(`_system/blueprintvalidation/${own}`, {}, 'GET')).toMatchObject(rules)
})

it('a rule that is a pin is tried with what is wired to it, and takes its wire along when it is none any more', async () => {
  const guid = await page.evaluate(newBlock, 'fieldvalidation_get_single')
  const most = await page.evaluate(newBlock, 'number_default')
  const list = page.getByRole('dialog', { name: 'Field validation' })
  await list.getByText('discount').click()
  const form = page.getByRole('dialog', { name: 'Fieldvalidation: edit' })
  const [tried, expose] = [form.getByLabel('Validation test'), form.getByRole('button', { name: 'Expose Max' })]
  const isWrong = () => tried.evaluate((field) => field.matches(':invalid'))
  // 50 passes the rule as it is stored. It turns invalid once Max is a pin fed by the number
  // block, whose default_value is 9, and valid again when the pin is gone.
  await tried.fill('50')
  expect(await isWrong()).toBe(false)
  await expose.click()
  await page.evaluate(supplyRule, [guid, most] as const)
  await expect.poll(isWrong).toBe(true)
  const wires = () => page.evaluate(wiresOf, guid)
  expect(await wires()).toHaveLength(1)

  await expose.click()
  await expect.poll(isWrong).toBe(false)
  // Counts the raw entries on both blocks. wiresOf would not do here, as it hides a wire left over
  // on one end, which is just what must not remain.
  const ends = () =>
    page.evaluate(
      ([guid, most]) => {
        const { records } = window.editor.blocks
        return [...records.get(guid)!.in_pins, ...records.get(most)!.out_pins].length
      },
      [guid, most] as const,
    )
  expect(await ends()).toBe(0)
  await page.evaluate(() => window.editor.history.undoRecent())
  expect(await wires()).toHaveLength(1)
})

it('styles are added by keyboard, and half a name is none', async () => {
  const guid = await page.evaluate(newBlock, 'uistyle_custom')
  const popup = page.getByRole('dialog', { name: 'Add custom style' })
  const search = popup.getByRole('combobox', { name: 'Style' })
  const styles = () =>
    page.evaluate(
      (guid) => window.editor.blocks.records.get(guid)!.styling?.map(({ key, value }) => `${key}: ${value}`),
      guid,
    )
  await popup.waitFor()
  for (const [typed, value] of [
    ['paddi', '12px'],
    ['--own', '3'],
  ] as const) {
    await search.focus()
    // Half a name with Enter takes the suggestion, so paddi becomes padding, while --own is kept
    // as typed. Enter must also move the focus to the value field, or the value would be typed
    // into the search.
    await page.keyboard.type(typed)
    await page.keyboard.press('Enter')
    await expect.poll(() => popup.locator('.attribute input:focus').count()).toBe(1)
    await page.keyboard.type(value)
  }
  await search.focus()
  await page.keyboard.type('colo')
  await page.keyboard.press('Escape')
  await expect.poll(() => search.evaluate((field) => field === document.activeElement)).toBe(false)
  await popup.getByRole('button', { name: 'Close', exact: true }).last().click()
  await popup.waitFor({ state: 'detached' })
  // The order is part of the check: --own stands first although padding was typed before it.
  // Nothing of the abandoned colo may appear.
  expect(await styles()).toEqual(['--own: 3', 'padding: 12px'])
  await expect
    .poll(() => colleague.evaluate((guid) => window.editor.blocks.records.get(guid)?.html, guid))
    .toContain('12px')
})

it('Enter in an empty search for a translation closes it', async () => {
  await page.evaluate(newBlock, 'value_translate_key')
  const search = page.getByPlaceholder('Search through translation keys')
  // Waits for the options, so that Enter meets a filled list and still closes the search instead
  // of choosing the first key.
  await page.getByRole('dialog', { name: 'Translation' }).getByRole('option').first().waitFor()
  await search.press('Enter')
  await search.waitFor({ state: 'detached' })
})

it('texts typed for a translation are not lost with the page', async () => {
  await page.evaluate(newBlock, 'value_translate_key')
  const keys = page.getByPlaceholder('Search through translation keys')
  await keys.fill('cart.add')
  await page.getByText('cart.add', { exact: true }).click()
  const texts = page.getByRole('dialog', { name: 'cart.add' })
  await texts.getByLabel('FR').fill('Ajouter')
  await page.getByRole('link', { name: 'Blueprints' }).click()
  const question = page.getByRole('alertdialog', { name: 'Leave this page?' })
  await question.getByRole('button', { name: 'Stay' }).click()
  expect(await texts.getByLabel('FR').inputValue()).toBe('Ajouter')
  await texts.getByRole('button', { name: 'Save' }).click()
  await texts.waitFor({ state: 'detached' })
  // The same link that asked before must now lead away without a question. It takes the shared
  // page off the blueprint, so this test has to stay the last one that uses it.
  await page.getByRole('link', { name: 'Blueprints' }).click()
  await page.getByRole('heading', { name: 'Blueprints', level: 1 }).waitFor()
})

// These run in the page.

async function newBlock(type: string): Promise<string> {
  const { blocks, canvas, wiring } = window.editor
  // The second number grows by 600 for every block already there, so new blocks don't land on each
  // other: with 10 records it is 56,000.
  const place = [46_000, 50_000 + 600 * blocks.records.size] as const
  const made = await wiring.createAction(null, place, { type, fields: { default_value: 9 } })
  // Focusing a block is what brings up its popup. The number block is left out so that the
  // validation list opened just before stays in front.
  if (type !== 'number_default') canvas.focusAction(made!._meta.guid)
  return made!._meta.guid
}

/**
 * Wires the supplier's number to the first custom pin of the block. That pin comes from the click
 * on Expose Max, so calling this earlier would find none.
 */
function supplyRule([guid, supplier]: readonly [string, string]): void {
  const { blocks, wiring } = window.editor
  const [action, source] = [guid, supplier].map((one) => blocks.records.get(one)!) as [ActionRecord, ActionRecord]
  const type = 'number'
  wiring.chainPins(
    { action: source, method: 'out', type, pin: { id: type, type } },
    { action, method: 'in', type, pin: action.custom_pins![0]! },
  )
}

/** The portal's grid, one column of which has a class already. Answers it, the class, and a text that stands free. */
async function prepareGrid() {
  const { blocks, canvas, wiring } = window.editor
  const grid = [...blocks.records.values()].find(({ type }) => type === 'component_bootstrap_grid_row_with_columns')!
  const [top, left] = grid.position!
  const look = (await wiring.createAction(null, [top + 900, left], { type: 'uiclass_custom' }))!
  const text = (await wiring.createAction(null, [top + 1200, left], { type: 'component_text' }))!
  const pin = (id: string) => ({ id, type: 'uiclass' })
  // Gives the original column its class before anything is clicked; the test then sees whether a
  // copy takes this wire over.
  wiring.chainPins(
    { action: look, method: 'out', type: 'uiclass', pin: pin('uiclass') },
    { action: grid, method: 'in', type: 'uiclass', pin: pin('class-column') },
  )
  canvas.focusAction(grid._meta.guid)
  return [grid._meta.guid, look._meta.guid, text._meta.guid] as const
}

function fillCopy([grid, text]: readonly [string, string]): void {
  const { blocks, wiring } = window.editor
  const [action, source] = [grid, text].map((guid) => blocks.records.get(guid)!) as [ActionRecord, ActionRecord]
  const type = 'uicomponent'
  wiring.chainPins(
    { action: source, method: 'out', type, pin: { id: type, type } },
    { action, method: 'in', type, pin: { id: 'column_duplicate_0001', type } },
  )
}

/** The wires to the block that stand on both its ends. */
function wiresOf(guid: string): string[] {
  // A wire is noted twice, in in_pins of the receiver and in out_pins of the supplier. Only those
  // found on both are answered, as "type supplier pin"; a supplier that no longer exists drops the
  // wire. Sorting makes two answers comparable.
  const { records } = window.editor.blocks
  return records
    .get(guid)!
    .in_pins.filter(({ action_guid, in_id }) =>
      records.get(action_guid!)?.out_pins.some((wire) => wire.action_guid === guid && wire.in_id === in_id),
    )
    .map(({ type, action_guid, in_id }) => `${type} ${action_guid} ${in_id}`)
    .toSorted()
}
