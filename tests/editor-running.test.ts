/*
 * Plays blueprints in real editor windows and checks what the blocks then show, what gets stored
 * and what happens when someone leaves while a request is pending. The large run goes through
 * play, then showIteration, then drawn, whose result is compared with the two tables of expected
 * values. Tests that need a slow server hold a request first, act while it is unanswered and
 * release it afterwards. Stored state is read through the API, apart from what the windows show.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import type { App } from 'vue'
import type { ActionRecord } from '../studio/editor/model/records'
import { useEditors } from './support/editors'

const editors = useEditors()

/** Far enough out to see every block, and near enough for its values. */
const VIEW = 'position.zoomScale=0.5&position.blueprintOffsetX=46650&position.blueprintOffsetY=47600'

/**
 * The view goes along in the address. At a scale of 0.5, a window of 3400 by 2760 pixels covers
 * 6800 by 5520 units of the canvas.
 */
async function openWindow(user: string, blueprint: string): Promise<Page> {
  const page = await editors.openWindow(user, `${blueprint}?${VIEW}`)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.setViewportSize({ width: 3400, height: 2760 })
  return page
}

/** An order of a thousand lines, each for 4 euros a piece. They ask for 1 to 1,000 pieces, but for the 500th: "a few". */
const LINES = Array.from({ length: 1000 }, (_, i) => ({ quantity: i === 499 ? 'a few' : String(i + 1), price: 4 }))

/**
 * The mode has to be the exact word on the buttons, as it also makes up the name of the last one,
 * such as "Play Production". Simulation is played without a visit to Other Mode.
 */
async function play(page: Page, mode: string): Promise<void> {
  await page.locator('.item.on_startup_register_uri_post').getByRole('button', { name: 'Run settings' }).click()
  await page.getByRole('button', { name: 'connection httpconnection' }).click()
  const value = page.getByRole('dialog').getByRole('textbox', { name: 'Value' })
  await value.fill(JSON.stringify({ body: { lines: LINES } }))
  await page.getByRole('button', { name: 'Save value' }).click()
  if (mode !== 'Simulation') {
    await page.getByRole('button', { name: 'Other Mode' }).click()
    await page.getByRole('button', { name: mode }).click()
  }
  await page.getByRole('button', { name: `Play ${mode}` }).click()
}

/**
 * The index counts from zero, so 499 is the 500th line. The filter may leave several rows, as 99
 * is also part of 199, hence the exact text. The last wait keeps the caller from reading values of
 * the iteration shown before.
 */
async function showIteration(page: Page, index: number): Promise<void> {
  await page.locator('.item.function_reduce .iteration-button').click()
  await page.getByPlaceholder('Filter iterations...').fill(String(index))
  await page.getByRole('dialog').getByText(`Index ${index}`, { exact: true }).click()
  await page.locator('.item.function_reduce', { hasText: `Index ${index}` }).waitFor()
}

/** The values at the pins, by block type. The sum is 4 * (500,500 - 500), the tax 21 % of that. */
const EVERY_TIME = {
  function_reduce: ['2000000'],
  float_default: ['0.21'],
  function_custom_execute: ['2420000'],
  array_length: ['1000'],
  value_elseif: ['waits for th…'],
}
/**
 * The keys are zero-based indexes. Each list is in text order, not by size. For 999, the 4000 is
 * 1000 pieces at 4 euros, 420000 is 21 % of 2,000,000, and 2420000 is the two together.
 */
const ITERATIONS = {
  // 4 * (1 + 2 + ... + 499) before. Nobody asks for the amount of what cannot be read.
  499: {
    trigger_custom_function: ['499000', '{"quantity":"a few","p…'],
    number_multiply: ['420000'],
    number_add: ['2420000'],
    value_system_setting: ['NL', 'http://localhost:9000/…'],
  },
  // 2,000,000 less the last 4,000 before.
  999: {
    trigger_custom_function: ['1996000', '{"quantity":"1000","pr…'],
    number_multiply: ['4000', '420000'],
    number_add: ['2000000', '2420000'],
    value_system_setting: ['NL', 'https://partner.exampl…'],
  },
}

/**
 * Sorting makes the result independent of where the blocks stand in the page. A type without any
 * value gives an empty list, so a missing value fails the comparison instead of being skipped.
 */
async function drawn(page: Page, types: string[]) {
  const texts = types.map((type) => page.locator(`.item.${type} .simulated-value`).allInnerTexts())
  return Object.fromEntries((await Promise.all(texts)).map((found, at) => [types[at], found.toSorted()]))
}

it('runs a large order in two windows at once, simulated and live', { timeout: 120_000 }, async () => {
  const guid = await editors.guidOf('Order processing')
  const countOrders = () => editors.asDemo('_system/storages/orders/documents/search', { count: true })
  const before = await countOrders()
  const [simulated, live] = await Promise.all([openWindow('tomas', guid), openWindow('demo', guid)])
  await Promise.all([play(simulated, 'Simulation'), play(live, 'Production')])

  const shows = async (page: Page, iteration: keyof typeof ITERATIONS) => {
    await showIteration(page, iteration)
    const expected = { ...EVERY_TIME, ...ITERATIONS[iteration] }
    await expect.poll(() => drawn(page, Object.keys(expected)), { timeout: 10_000 }).toEqual(expected)
  }
  await Promise.all([shows(simulated, 499), shows(live, 999)])
  // Only the live run stores orders: ten large lines, and the batch itself.
  expect(await countOrders()).toBe(before + 11)

  // The hold comes before the restart, or the request could slip through. Leaving the page only
  // counts as leaving a running one after isRunning has resolved.
  const isRunning = await editors.hold('POST', 'blueprints/production')
  await live.evaluate(() => window.editor.running.restartSimulating())
  await isRunning()
  await live.getByRole('link', { name: 'Blueprints', exact: true }).click()
  await live.getByText('A production run has not answered yet').waitFor()
  await editors.control('release')

  // This window still shows iteration 499, the one whose quantity is "a few".
  await simulated.locator('.item.number_from_value').getByText('View Error').click()
  await simulated.getByRole('dialog').getByText('is no number.').waitFor()

  // The wait starts before the click and is awaited after it, so a window that opens at once is
  // not missed.
  const opening = simulated.waitForEvent('popup')
  await simulated.locator('.item.object_new_fields').getByText('huge object').click()
  const value = await opening
  await value.getByText('1 field, 4.8 MB').waitFor()
  // 50 characters times 100,000 make 5,000,000 bytes, which is 4.8 MB when divided by 1024 twice.
  // The comparison runs in the page and only its outcome comes back.
  const catalogue = 'SPADE-100;Spade with ash handle;39.50;EUR;in stock'.repeat(100_000)
  expect(
    await value.locator('.large-text').evaluate((shown, text) => shown.textContent.includes(text), catalogue),
  ).toBe(true)
})

it('asks for a start block when a replay, which needs none, is to run with other values', async () => {
  const page = await openWindow('demo', await editors.guidOf('Order intake'))
  await page.getByRole('button', { name: 'Menu', exact: true }).first().click()
  await page.getByText('Traffic', { exact: true }).click()
  await page.getByRole('button', { name: 'Replay' }).first().click()
  await page.getByRole('button', { name: 'Modify simulation data' }).click()
  await page.getByText('Press play on the block').waitFor()
})

it('a blueprint that is slowly switched off takes no other one with it', async () => {
  const [left, other] = await Promise.all(['Order intake', 'Invoice mail'].map(editors.guidOf))
  // Gives the active flags of the blocks that start a blueprint, read from the server.
  const startersOf = async (blueprint_guid = '') => {
    const rows: ActionRecord[] = await editors.asDemo('blueprintactions/search', {
      term: { blueprint_guid },
      limit: 99,
    })
    return rows.filter(({ type }) => /^on_startup|^storage_event/.test(type)).map(({ active }) => active)
  }
  const page = await editors.openWindow('demo', left!)
  await editors.hold('PUT', 'blueprints/update/set/inactive')
  await page.getByTitle('Click to deactivate').click()
  await page.getByRole('button', { name: 'Deactivate', exact: true }).click()
  // Going through the router keeps the page and its pending request alive, which loading the
  // address would not. The promise is dropped because the navigation waits for the question, and
  // awaiting it here would block the test.
  await page.evaluate((to) => {
    const { config } = document.querySelector<Element & { __vue_app__: App }>('#app')!.__vue_app__
    void config.globalProperties.$router.push(to)
  }, `/${editors.host}/blueprints/view/${other}`)
  await page.getByText('This blueprint is still being switched').waitFor()
  await editors.control('release')
  // Nobody has to answer: the question goes with its reason.
  await page.waitForURL(`**/${other}`)
  await page.getByTitle('Click to deactivate').waitFor()
  // Both starters of the blueprint that was left are off, and the single one of the other is still
  // on.
  expect([await startersOf(left), await startersOf(other)]).toEqual([[false, false], [true]])
})
