/*
 * Measures whether pages make way for a panel at the right edge of a window that stays 1200 pixels
 * wide. One page is opened before the tests and shared by them; each test loads its own address in
 * it through show, which waits for content and then puts up the panel. Layout may settle a moment
 * later, so what is expected after a change of the panel is polled or waited for.
 */
import { beforeAll, expect, test } from 'vitest'
import type { Page } from 'playwright-core'
import { holdEditor } from './support/operator'
import { useWindows } from './support/windows'

const PANEL = 400
/**
 * The x coordinate at which the panel begins: 1200 - 400 = 800. A control may end at 800 exactly,
 * while one that ends at 801 counts as covered.
 */
const ROOM = 1200 - PANEL

const { cluster, openWindow } = useWindows()
let page: Page
beforeAll(async () => {
  page = await openWindow('demo', 'home')
  await page.setViewportSize({ width: ROOM + PANEL, height: 800 })
})

/** Shows a plain panel that is as wide as it says. */
const setPanel = (width: number) =>
  page.evaluate((width) => {
    document.documentElement.style.setProperty('--assistant-dock-space', `${width}px`)
    document.querySelector('.side-panel')?.remove()
    document.body.append(Object.assign(document.createElement('div'), { className: 'side-panel' }))
  }, width)

const show = async (path: string, seen: string) => {
  await page.goto(new URL(`/${cluster.host}/${path}`, page.url()).href)
  await page.locator(seen).first().waitFor()
  await setPanel(PANEL)
}

/** Controls that reach under the panel, or that it covers. */
const findCovered = () =>
  page
    .locator(':is(a, button, input, select, textarea):visible')
    .evaluateAll(
      (all, room) => all.filter((one) => one.getBoundingClientRect().right > room).map(({ outerHTML }) => outerHTML),
      ROOM,
    )

/** One that also has something to tell at the weekend. */
async function device(): Promise<string> {
  const { devices } = await cluster.asDemo('_system/homeassist/devices', {}, 'GET')
  // Throws when no device has temperature as its first capability, so the case fails before it
  // opens a page.
  return devices.find(({ capabilities }: { capabilities: string[] }) => capabilities[0] === 'temperature').id
}
test.each([
  ['the home page', async () => 'home', '.chart svg'],
  ['a list', async () => 'users/overview', 'tbody .row-title'],
  ['a form', async () => 'node-settings', '.field input'],
  ['a device', async () => `home-automation/devices/${encodeURIComponent(await device())}`, '.chart svg'],
  ['the editor', async () => `blueprints/view/${await cluster.guidOf('Order intake')}`, '.bp-minimap canvas'],
])('%s keeps all that can be pressed beside a panel at the right edge', async (_, path, seen) => {
  // The path is a function because the table is built before beforeAll has run; a guid or a device
  // is asked for only here, within the test.
  await show(await path(), seen)
  await expect.poll(findCovered).toEqual([])
})

async function showChange(): Promise<void> {
  await show(`blueprints/view/${await cluster.guidOf('Order intake')}`, '.bp-minimap canvas')
  await page.waitForFunction(holdEditor)
  await page.evaluate(() => {
    const { blocks, drafts } = window.editor
    drafts.updateActionWithData({ ...[...blocks.records.values()][0]!, label: 'Changed' })
  })
}

test('the bar with "Save" stands beside the map, not on it', async () => {
  await showChange()
  await setPanel(PANEL + 20)
  const edge = (selector: string, side: 'left' | 'right') =>
    page.locator(selector).evaluate((bar, side) => bar.getBoundingClientRect()[side], side)
  // Positive only when the bar ends left of the map: an end at 500 and a map from 510 give 10,
  // while touching gives 0 and fails.
  const gap = async () => (await edge('.bp-minimap', 'left')) - (await edge('.editor-foot', 'right'))
  await page.getByRole('button', { name: '1 change' }).waitFor()
  await expect.poll(gap, { timeout: 5000 }).toBeGreaterThan(0)
})

test('"Undo" can be pressed beside the side menu, too', async () => {
  await showChange()
  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await setPanel(PANEL + 100)
  // Once the menu has slid in
  await page.locator('.editor-menu').click({ trial: true })
  // A click needs the button itself under the pointer, so one that stays covered runs into the
  // timeout.
  await page.getByRole('button', { name: 'Undo' }).click({ timeout: 5000 })
  await page.getByRole('button', { name: '1 change' }).waitFor({ state: 'detached' })
})

test('a page folds by the room that the panel leaves, and has all of it back', async () => {
  await show('users/overview', 'tbody .row-title')
  const menu = page.getByRole('navigation', { name: 'Pages' })
  const passwordless = page.getByRole('columnheader', { name: 'Passwordless' })
  const isWide = async () => [await menu.isVisible(), await passwordless.isVisible()]
  await expect.poll(isWide).toEqual([false, false])
  // The viewport keeps its 1200 pixels; only the room beside the panel grows, from 800 to 1200.
  await setPanel(0)
  await expect.poll(isWide).toEqual([true, true])
})

test('what is fixed to a page follows while the panel is dragged wider', async () => {
  await show('blueprinttags', 'tbody [type=checkbox]')
  await page.locator('tbody [type=checkbox]').first().click()
  const bar = page.locator('.save-bar')
  const end = async () => ((box) => Math.round(box!.x + box!.width))(await bar.boundingBox())
  const before = await end()
  await setPanel(PANEL + 100)
  // The panel grew from 400 to 500, so an end at 790 has to move to 690.
  await expect.poll(end).toBe(before - 100)
})
