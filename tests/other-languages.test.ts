/*
 * Writes into a running editor the way an input method does, and checks which text or value comes
 * of it. Compositions and the keys that belong to them go through a DevTools session, which is
 * bound to one page; plain keys go through Playwright's keyboard. A test typically adds a block,
 * focuses its field, writes, and reads back either the field or the editor's record. Records are
 * polled, since they may follow the field a moment later.
 */
import type { CDPSession, Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { useEditors } from './support/editors'

const editors = useEditors()
let page: Page
let browser: CDPSession

beforeAll(async () => {
  page = await editors.openWindow('demo', await editors.guidOf('Order intake'))
  browser = await page.context().newCDPSession(page)
})

/**
 * Each call replaces the whole pending composition and puts the caret at its end, so callers pass
 * growing words. An empty text ends the composition with nothing written.
 */
const compose = (text: string) =>
  browser.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
/** A key that the input method takes. */
const press = (key: string) =>
  browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, code: key, windowsVirtualKeyCode: 229 })

/**
 * Plays one word from its first letters to the accepted text, which may differ from the last step:
 * "ni" ends as "你好".
 */
async function write(steps: readonly string[], word: string): Promise<void> {
  for (const step of steps) await compose(step)
  // Code 229 marks this Enter as the input method's own; only the release below carries 13. A
  // field that took this press for a plain Enter would act before the word has come.
  await press('Enter')
  await browser.send('Input.insertText', { text: word })
  await browser.send('Input.dispatchKeyEvent', {
    type: 'keyUp',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 13,
  })
}

/** Shows a new block and answers its guid. */
const add = (type: string) =>
  page.evaluate(async (type) => {
    const { blocks, canvas, drafts } = window.editor
    const [top, left] = [40_000, 40_000]
    const guid = (await drafts.storeAction({ type, position: [top, left] } as never))!._meta.guid
    canvas.camera.show({ x: left, y: top }, { x: 400, y: 300 })
    return blocks.records.get(guid)!._meta.guid
  }, type)

it('Escape takes back the word that is being written, and the text stays open', async () => {
  const guid = await add('value_default')
  const field = page.locator(`#input-${guid}`)
  await field.focus()
  await write(['n', 'ni'], '你好')
  await compose('sh')
  await press('Escape')
  // The Escape before this belongs to the input method and only drops "sh". The field must keep
  // the focus; the next Escape is a plain key for the editor.
  await compose('')
  expect(await field.evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.press('Escape')
  const value = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.value, guid)
  await expect.poll(value).toBe('你好')
})

it('a number can be written in wide digits', async () => {
  const guid = await add('number_default')
  await page.locator(`#input-${guid}`).focus()
  // The minus is typed as a plain key and the rest is composed, so the two have to join: wide
  // digits and the wide point become 12.5, and the unit behind them falls away.
  await page.keyboard.type('-')
  await write(['１２．５'], '１２．５円')
  await page.keyboard.press('Enter')
  const value = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.default_value, guid)
  await expect.poll(value).toBe('-12.5')
})

it('an accent that the browser has forgotten, as the keyboard went to its field in that moment, is put on its letter', async () => {
  const field = page.locator(`#input-${await add('value_default')}`)
  await field.fill('[]')
  await page.keyboard.press('ArrowLeft')
  // Each string splits into a pending accent and the key after it. ´ and e give é, while ´ and x
  // have no common letter, so both stay. A blank after ^ leaves the accent alone.
  for (const [accent, key] of ['´e', '`A', '´x', '^ ', '~n'] as const) {
    await compose(accent!)
    await page.keyboard.press(key!)
  }
  expect(await field.inputValue()).toBe('[éÀ´x^ñ]')
  await field.blur()
})

it.each([
  ['value text', 'value_default', '.item [id^="input-"]'],
  ['function', 'trigger_custom_function', '[role="dialog"][aria-label="Name your function"] input'],
])('an accent begun before “%s” has come stays on its letter, and in its place', async (search, type, asked) => {
  const { _meta: blueprint } = await editors.asDemo('blueprints', { title: 'Accents' })
  const hurried = await editors.openWindow('demo', blueprint.guid)
  const accents = await hurried.context().newCDPSession(hurried)
  await hurried.getByRole('dialog').waitFor()
  await hurried.keyboard.press('Escape')
  await hurried.keyboard.press('Enter')
  await hurried.getByRole('dialog', { name: 'Add block' }).waitFor()
  await hurried.keyboard.type(search)
  await hurried.locator('.is-active').waitFor()
  // The list may still be asking, too.
  await editors.control('fail', { method: 'POST', path: 'blueprintactions', delay: 60_000 })
  await hurried.keyboard.press('Enter')
  const meanwhile = hurried.getByRole('textbox', { name: 'Text for the new block' })
  await meanwhile.waitFor({ state: 'attached' })
  await hurried.keyboard.type('t')
  // The accent is still pending when the held request is let go, so the new block arrives in the
  // middle of a composition.
  await accents.send('Input.imeSetComposition', { text: '´', selectionStart: 1, selectionEnd: 1 })
  await editors.control('release')
  await hurried.locator(`.item.${type}`).waitFor()
  // Longer than a block takes to get the keyboard. Real keyboards forget an accent that loses its field.
  await hurried.waitForTimeout(300)
  expect(await meanwhile.evaluate((field) => field === document.activeElement)).toBe(true)
  await accents.send('Input.insertText', { text: 'é' })
  await hurried.keyboard.type('l')
  // The t came before the accent and the l after it, so "tél" proves both that nothing was lost
  // and that the order held.
  await expect.poll(() => hurried.locator(asked).first().inputValue()).toBe('tél')
})

it('the blanks of a pin’s id become "_" once its word is written', async () => {
  const guid = await add('trigger_custom_function')
  await page.evaluate((guid) => window.editor.popups.togglePopup(guid, { type: 'pinAdd', open: true }), guid)
  const id = page.getByRole('textbox', { name: 'ID *' })
  await id.fill('')
  await write(['ni', 'ni h', 'ni hao'], '你 好')
  expect(await id.inputValue()).toBe('你_好')
})

it.each([
  [['en-US', 'de'], '3,5', '3.5'],
  [['en-US'], '1,500', '1500'],
])('a comma in a number field means what it means to readers of %s', async (languages, typed, value) => {
  const guid = await add('on_startup_register_uri_post')
  await page.evaluate((guid) => window.editor.popups.togglePopup(guid, { type: 'rate_limit', open: true }), guid)
  const field = page.getByRole('spinbutton').first()
  // Redefines the languages of the shared page, so each case sets its own. With German among them
  // "3,5" is a fraction; with English alone the comma in "1,500" only groups digits.
  await page.evaluate(
    (all) => Object.defineProperty(navigator, 'languages', { value: all, configurable: true }),
    languages,
  )
  await field.fill('')
  await page.keyboard.type(typed)
  expect(await field.inputValue()).toBe(value)
})
