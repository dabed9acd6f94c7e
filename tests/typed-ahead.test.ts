import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { useEditors } from './support/editors'
import { holdEditor } from './support/operator'

const editors = useEditors()
let page: Page

beforeAll(async () => {
  const { _meta } = await editors.asDemo('blueprints', { title: 'Slow cluster' })
  page = await editors.openWindow('demo', _meta.guid)
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  // From the list, so that the studio's own panels have listened to the keys before the editor does.
  await page.getByRole('link', { name: 'Blueprints', exact: true }).click()
  await page.getByRole('link', { name: 'Slow cluster' }).click()
  await page.waitForFunction(holdEditor)
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await editors.control('fail', { method: 'POST', path: 'blueprintactions', delay: 700 })
})

async function chooseFromMenu(entry: string, x: number): Promise<void> {
  await page.mouse.click(x, 600, { button: 'right' })
  await page.getByRole('menuitem', { name: entry }).click()
}

async function chooseFromList(search: string, row: string): Promise<void> {
  await page.keyboard.press('Enter')
  await page.locator('.add-block input').waitFor()
  await page.keyboard.type(search)
  await page.locator('.add-block .is-active', { hasText: row }).waitFor()
  await page.keyboard.press('Enter')
}

const textOf = (type: string) =>
  page.evaluate((type) => {
    const all = [...window.editor.blocks.records.values()]
    return JSON.stringify(all.findLast((block) => block.type === type) ?? null)
  }, type)

it.each([
  ['list', () => chooseFromList('value text', 'Text'), '.item.value_default .value'],
  ['menu', () => chooseFromMenu('Add comment', 250), '.item.comment_chat input'],
])('characters that another program types for the operator wait like those of keys: %s', async (_, ask, field) => {
  await ask()
  const devtools = await page.context().newCDPSession(page)
  for (const text of 'aé ñb')
    if (/[a-z ]/.test(text)) await page.keyboard.press(text)
    // The browser learns the character, but no key that makes it.
    else await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: '\0', text })
  await expect.poll(() => page.locator(field).inputValue()).toBe('aé ñb')
})

it.each([
  ['menu', () => chooseFromMenu('Add comment', 250), 'comment_chat'],
  ['list', () => chooseFromList('comment', 'Comment'), 'comment_chat'],
  ['function', () => chooseFromMenu('Add function', 900), 'trigger_custom_function'],
] as const)('a new comment or function takes what is typed at once: %s', async (word, ask, type) => {
  await ask()
  await page.keyboard.type(word)
  await page.keyboard.press('Enter')
  await expect.poll(() => textOf(type)).toContain(`"${word}"`)
  await page.evaluate(() => {
    ;(document.activeElement as HTMLElement).blur()
    window.editor.selection.select([])
  })
})

it('a new comment takes its text while the popup of another block stands open', async () => {
  await chooseFromMenu('Add function', 500)
  await page.getByRole('dialog').getByRole('textbox').waitFor()
  const comments = page.locator('input[id^="comment-"]')
  const before = await comments.count()
  await chooseFromMenu('Add comment', 1200)
  await expect.poll(() => comments.count()).toBe(before + 1)
  const text = 'call them before noon'
  await page.keyboard.type(text)
  // Letter by letter, each after a look for what may open, it would take half a minute.
  const all = () => comments.evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value))
  await expect.poll(all, { timeout: 12_000 }).toContain(text)
})

/** Empties the canvas but for a block with a text of its own at a pin. */
async function clear(): Promise<void> {
  await editors.control('calm')
  await page.evaluate(async () => {
    ;(document.activeElement as HTMLElement).blur()
    const { blocks, canvas, selection, wiring } = window.editor
    wiring.removeActions([...blocks.records.keys()])
    const in_pins = [{ in_id: 'separator', type: 'value', value: 'log' }]
    const join = await wiring.createAction(null, [50_000, 50_000], {
      type: 'value_join',
      fields: { in_pins, extended_pins: 1 },
    })
    canvas.focusAction(join!._meta.guid)
    await canvas.canvasSettled()
    selection.select([])
  })
}
const slow = (times = 100) => editors.control('fail', { method: 'POST', path: 'blueprintactions', delay: 1500, times })
const soon = { timeout: 8000 }
const isThere = (type: string) =>
  page.evaluate(
    (type) => [...window.editor.blocks.records.values()].some((one) => one.type === type && !one.is_removed),
    type,
  )

/** The texts in the fields of new blocks, in the order in which these have come. */
const texts = () =>
  page.evaluate(() =>
    [...window.editor.blocks.records.values()].flatMap(({ type, is_removed, _meta: { guid } }) => {
      if (is_removed || type === 'value_join') return []
      const field = document.querySelector<HTMLInputElement>(
        `#input-${guid}, #comment-${guid}, .block-popups[bp-action-guid="${guid}"] input`,
      )
      return field?.value ?? 'no field'
    }),
  )

const value = () => chooseFromList('value text', 'Text')
const comment = () => chooseFromMenu('Add comment', 250)
const aFunction = () => chooseFromMenu('Add function', 250)
const nextComment = () => chooseFromMenu('Add comment', 1000)
async function nextValue(open = () => chooseFromMenu('Add new block', 1000)): Promise<void> {
  await open()
  await page.locator('.add-block input').waitFor()
  await page.keyboard.type('value text')
  await page.locator('.add-block .is-active', { hasText: 'Text' }).waitFor()
  await page.keyboard.press('Enter')
}

const valueForWire = () =>
  nextValue(async () => {
    await page.locator('.item.value_join [bp-pin-drag="in"]').last().hover()
    await page.mouse.down()
    await page.mouse.move(250, 600, { steps: 5 })
    await page.mouse.up()
  })

const PLACES: Record<string, () => Promise<unknown>> = {
  'a value at a pin': () => page.locator('.item.value_join').getByRole('button', { name: 'log' }).click(),
  "the blueprint's name": () => page.getByRole('button', { name: 'Rename' }).click(),
  'the next list': () => chooseFromMenu('Add new block', 1000),
  'the Explorer': () => page.getByRole('button', { name: 'Explorer' }).click(),
  'the cluster switcher, opened by key': () => page.keyboard.press('Control+Shift+K'),
}

it.each([
  ['a value at a pin', value, 'value_default'],
  ["the blueprint's name", value, 'value_default'],
  ['the next list', value, 'value_default'],
  ['the Explorer', value, 'value_default'],
  ['the cluster switcher, opened by key', value, 'value_default'],
  ['a value at a pin', aFunction, 'trigger_custom_function'],
])('text for a new block waits for it while the operator types into %s', async (place, ask, type) => {
  const { keyboard } = page
  await clear()
  await slow()
  await ask()
  await keyboard.type('one')
  await PLACES[place]!()
  const inField = () => page.evaluate(() => document.activeElement!.matches('input:not(.unseen-field)'))
  await expect.poll(inField).toBe(true)
  await keyboard.press('Control+a')
  await keyboard.type('two')
  await expect.poll(() => isThere(type), soon).toBe(true)
  await page.evaluate(() => window.editor.canvas.canvasSettled())
  await keyboard.type(' three')
  expect(await page.evaluate(() => (document.activeElement as HTMLInputElement).value)).toBe('two three')
  await keyboard.press('Escape')
  await expect.poll(texts, soon).toEqual(['one'])
  await keyboard.press('Escape')
})

it.each([
  ['a value, after another one', value, 'one', nextValue],
  ['a value, after one without a text', value, '', nextValue],
  ['a value, after a comment', comment, 'one', nextValue],
  ['a value for a wire, after another one', value, 'one', valueForWire],
  ['a comment, after another one', comment, 'one', nextComment],
  ['a comment, after a function', aFunction, 'one', nextComment],
  ['a function, after a comment', nextComment, 'one', aFunction],
])('each of two blocks that are asked for by mouse has its own text: %s', async (_, askFirst, first, askSecond) => {
  await clear()
  await slow()
  await askFirst()
  await page.keyboard.type(first)
  await askSecond()
  await page.keyboard.type('two')
  await expect.poll(texts, soon).toEqual([first, 'two'])
})

it('a block that comes before the one asked for earlier leaves that its text', async () => {
  await clear()
  await slow(1)
  await comment()
  await page.keyboard.type('one')
  await nextComment()
  await page.keyboard.type('two')
  await expect.poll(texts, soon).toEqual(['two', 'one'])
})

it.each([
  ['as it appears', () => Promise.resolve()],
  ['after typing elsewhere', PLACES['a value at a pin']!],
])('a press into the field of a new block leaves what was typed before at its begin: %s', async (_, goElsewhere) => {
  await clear()
  await slow()
  await value()
  await page.keyboard.type('one')
  await goElsewhere()
  const find = () => document.querySelector('.item.value_default .value')?.getBoundingClientRect().toJSON()
  const { x, y } = await (await page.waitForFunction(find, null, soon)).jsonValue()
  await page.mouse.click(x + 40, y + 10)
  await page.keyboard.type('two')
  await expect.poll(texts, soon).toEqual(['onetwo'])
})

it('a press on the free canvas as a new comment appears keeps no text from it', async () => {
  await clear()
  await slow()
  await nextComment()
  await page.keyboard.type('one')
  const find = () => document.querySelector('.item.comment_chat input')?.getBoundingClientRect().toJSON()
  const { x, y } = await (await page.waitForFunction(find, null, soon)).jsonValue()
  await page.mouse.click(x + 40, y + 150)
  await expect.poll(texts, soon).toEqual(['one'])
})

it('a text that still waits when the operator leaves the page is offered on the next one', async () => {
  await clear()
  await slow()
  await value()
  await page.keyboard.type('one')
  await PLACES['a value at a pin']!()
  await page.getByRole('link', { name: 'Blueprints', exact: true }).first().click()
  await page.getByRole('link', { name: 'Slow cluster' }).waitFor()
  await page.getByRole('status').getByText('“one”').waitFor()
})

it('so it is when the page is loaded anew', async () => {
  await page.getByRole('link', { name: 'Slow cluster' }).click()
  await page.waitForFunction(holdEditor)
  await clear()
  await slow()
  await value()
  await page.keyboard.type('one')
  await page.reload()
  await page.getByRole('status').getByText('“one”').waitFor()
})
