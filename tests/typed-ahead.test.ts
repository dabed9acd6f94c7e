import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import { useEditors } from './support/editors'

const editors = useEditors()
let page: Page

beforeAll(async () => {
  const { _meta } = await editors.asDemo('blueprints', { title: 'Slow cluster' })
  page = await editors.openWindow('demo', _meta.guid)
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

it('characters that another program types for the operator wait like those of keys', async () => {
  await chooseFromList('value text', 'Text')
  const devtools = await page.context().newCDPSession(page)
  for (const text of 'aé ñb')
    if (/[a-z ]/.test(text)) await page.keyboard.press(text)
    // The browser learns the character, but no key that makes it.
    else await devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key: '\0', text })
  await expect.poll(() => page.locator('.item.value_default .value').inputValue()).toBe('aé ñb')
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
