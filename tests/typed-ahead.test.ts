import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import { useEditors } from './support/editors'

const editors = useEditors()
let page: Page

beforeAll(async () => {
  const { _meta } = await editors.asDemo('blueprints', { title: 'Slow cluster' })
  page = await editors.openWindow('demo', _meta.guid)
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await page.evaluate(async () => {
    const in_pins = [{ in_id: 'separator', type: 'value', value: 'log' }]
    await window.editor.wiring.createAction(null, [0, 0], { type: 'value_join', fields: { in_pins } })
    await window.editor.wiring.createAction(null, [50_000, 50_400], { type: 'function_log' })
  })
})

beforeEach(async () => {
  await editors.control('calm')
  await page.evaluate(() => {
    ;(document.activeElement as HTMLElement).blur()
    const { blocks, selection, wiring } = window.editor
    wiring.removeActions([...blocks.records.values()].slice(2).map(({ _meta }) => _meta.guid))
    selection.select([])
  })
})

const soon = { timeout: 8000 }
const slow = (times = 100) => editors.control('fail', { method: 'POST', path: 'blueprintactions', delay: 1500, times })
/** The newest block of a type. */
const made = (type: string) =>
  page.evaluate(
    (type) => [...window.editor.blocks.records.values()].findLast((block) => block.type === type && !block.is_removed),
    type,
  )

async function chooseFromMenu(entry: string, x = 250): Promise<void> {
  await page.mouse.click(x, 600, { button: 'right' })
  await page.getByRole('menuitem', { name: entry }).click()
}

/** Waits until a field has the keyboard that isn't that of a block. */
const fieldOpen = () =>
  expect.poll(() => page.evaluate(() => document.activeElement!.matches('input:not(.unseen-field)'))).toBe(true)

async function chooseFromList(search: string, row: string, open = () => page.keyboard.press('Enter')): Promise<void> {
  await open()
  await fieldOpen()
  await page.keyboard.type(search)
  await page.locator('.add-block .is-active', { hasText: row }).waitFor()
  await page.keyboard.press('Enter')
}

const PLACES: Record<string, () => Promise<unknown>> = {
  'a value at a pin': () => page.locator('.item.value_join').getByRole('button', { name: 'log' }).click(),
  "the blueprint's name": () => page.getByRole('button', { name: 'Rename' }).click(),
  'the next list': () => chooseFromMenu('Add new block'),
  'the Explorer': () => page.getByRole('button', { name: 'Explorer' }).click(),
  // The window's own menu is outside of the page.
  'the search, from the menu of the window': () => page.evaluate(() => window.editor.tools.finder.openSearch()),
}
/** Types into a field that opens, before and after the new block has come, and leaves it. */
async function typeInto(place: string, coming: string): Promise<void> {
  const { keyboard } = page
  await PLACES[place]!()
  await fieldOpen()
  await keyboard.press('Control+a')
  await keyboard.type('two')
  await expect.poll(() => made(coming), soon).toBeTruthy()
  await page.evaluate(() => window.editor.canvas.canvasSettled())
  await keyboard.type(' three')
  expect(await page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe('two three')
  await keyboard.press('Escape')
}

async function menuByKey(): Promise<void> {
  await page.locator('.item.value_join [bp-pin-drag]').first().focus()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Add comment' }).press('Enter')
}

async function frameAll(): Promise<void> {
  await page.keyboard.press('Control+a')
  await page.keyboard.press('g')
}

it.each(Object.keys(PLACES))('text for a new block waits for it while the operator types into %s', async (place) => {
  const { keyboard } = page
  await slow()
  await chooseFromList('value text', 'Text')
  await keyboard.type('one')
  await typeInto(place, 'value_default')
  await expect.poll(() => page.locator('.item.value_default .value').inputValue(), soon).toBe('one')
})

it('what a new block asks for takes the keyboard from nobody who types elsewhere, and gets its text later', async () => {
  await slow()
  await chooseFromMenu('Add function')
  await page.keyboard.type('one')
  await typeInto('a value at a pin', 'trigger_custom_function')
  await expect.poll(() => page.getByRole('dialog').getByRole('textbox').inputValue(), soon).toBe('one')
  await page.keyboard.press('Escape')
})

it.each([
  ['a comment from the menu', () => chooseFromMenu('Add comment'), 'comment_chat'],
  ['a comment from the menu that a key has opened on a pin', menuByKey, 'comment_chat'],
  ['a comment from the list', () => chooseFromList('comment', 'Comment'), 'comment_chat'],
  ['a function from the menu', () => chooseFromMenu('Add function'), 'trigger_custom_function'],
  ['a frame', frameAll, 'group'],
] as const)('%s takes the text that is typed at once', async (_, ask, type) => {
  await slow()
  await ask()
  await page.keyboard.type('elder')
  await page.keyboard.press('Enter')
  await expect.poll(async () => JSON.stringify((await made(type)) ?? null), soon).toContain('"elder"')
})

const valueByKey = () => chooseFromList('value text', 'Text')
const valueFromMenu = () => chooseFromList('value text', 'Text', () => chooseFromMenu('Add new block', 700))
const valueForWire = () =>
  chooseFromList('value text', 'Text', async () => {
    await page.locator('.item.function_log [bp-pin-drag="in"][bp-pin-type="value"]').first().hover()
    await page.mouse.down()
    await page.mouse.move(250, 600, { steps: 5 })
    await page.mouse.up()
  })
const comment = () => chooseFromMenu('Add comment')
const nextComment = () => chooseFromMenu('Add comment', 700)
const aFunction = () => chooseFromMenu('Add function')

/** The texts in the fields of new blocks, in the order in which these have come. */
const texts = () =>
  page.evaluate(() =>
    [...window.editor.blocks.records.values()].slice(2).flatMap(({ is_removed, _meta: { guid } }) => {
      if (is_removed) return []
      const field = document.querySelector<HTMLInputElement>(
        `#input-${guid}, #comment-${guid}, .block-popups[bp-action-guid="${guid}"] input`,
      )
      return field?.value ?? 'no field'
    }),
  )

it.each([
  ['a value from the menu, after one by key', valueByKey, 'one', valueFromMenu],
  ['a value from the menu, after one without a text', valueByKey, '', valueFromMenu],
  ['a value from the menu, after a comment', comment, 'one', valueFromMenu],
  ['a comment, after another one', comment, 'one', nextComment],
  ['a comment, after a function', aFunction, 'one', nextComment],
  ['a function, after a comment', comment, 'one', aFunction],
  ['a value for a wire, after one by key', valueByKey, 'one', valueForWire],
])('%s that is still on its way, has its own text', async (_, askFirst, first, askSecond) => {
  await slow()
  await askFirst()
  await page.keyboard.type(first)
  await askSecond()
  await page.keyboard.type('two')
  await expect.poll(texts, soon).toEqual([first, 'two'])
})

it('a block that comes before the one asked for earlier leaves that its text', async () => {
  await slow(1)
  await comment()
  await page.keyboard.type('one')
  await nextComment()
  await page.keyboard.type('two')
  await expect.poll(texts, soon).toEqual(['two', 'one'])
})

it('characters that another program types for the operator wait like those of keys', async () => {
  await slow()
  await valueByKey()
  const devtools = await page.context().newCDPSession(page)
  for (const text of 'aé ñb')
    if (/[a-z ]/.test(text)) await page.keyboard.press(text)
    // The browser learns the character, but no key that makes it.
    else await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: '\0', text })
  await expect.poll(texts, soon).toEqual(['aé ñb'])
})
