/*
 * Checks that pages stay usable when the window is small, and keep their place when its size
 * changes. The tests share one page and need their order, as address, window size and scroll
 * position carry over: the first leads to the page whose row the second reads, and the list
 * scrolled in one test is the one that the next leaves and returns to. For those two, firstSeen
 * names the row at the top, which has to stay the same.
 */
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()
let page: Page
beforeAll(async () => {
  page = await openWindow('demo', 'users/overview')
  // A window of 1600 x 1000 with text at 200 %
  await page.setViewportSize({ width: 800, height: 500 })
})

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })

test('the menu lies over the page until it has led elsewhere, and the keyboard finds its way back', async () => {
  const menu = page.getByRole('navigation', { name: 'Pages' })
  await button('Menu').press('Enter')
  // Typed without naming a field, so it works only if opening the menu has moved the focus to one
  // that takes it.
  await page.keyboard.type('banned')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Banned' }).waitFor()
  expect(await menu.isVisible()).toBe(false)

  await button('Menu').click()
  await page.keyboard.press('Escape')
  expect(await menu.isVisible()).toBe(false)
  // Names no button: it opens the menu again only if Escape has given the focus back to the one
  // that opened it.
  await page.keyboard.press('Enter')
  await button(/^Settings/).click()
  const settings = page.getByRole('dialog')
  await settings.waitFor()
  expect(await menu.isVisible()).toBe(false)
  const { x, y, width, height } = (await settings.boundingBox())!
  expect([x >= 0, y >= 0, x + width <= 800, y + height <= 500]).toEqual([true, true, true, true])
  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })
  expect(await button('Menu').evaluate((opener) => opener === document.activeElement)).toBe(true)
})

test('what has no column of its own stands in the row, and comes back with the room', async () => {
  // Row 0 holds the headings, so 1 is the first with data.
  const row = page.getByRole('row').nth(1)
  const heading = page.getByRole('columnheader', { name: 'Reason' })
  await page.getByRole('definition').first().waitFor()
  expect([await heading.count(), await row.textContent()]).toEqual([0, expect.stringContaining('Reason')])
  await page.setViewportSize({ width: 1200, height: 800 })
  await heading.waitFor()
  expect(await row.getByRole('definition').count()).toBe(0)
})

test('a name that is cut is shown whole under the pointer', async () => {
  // Replaces the last segment of the open address, so /a/b becomes /a/templates.
  await page.goto(new URL('templates', page.url()).href)
  const name = page.getByText('PASSWORDRESETEMAIL', { exact: true })
  await name.hover()
  await expect.poll(() => name.getAttribute('title')).toBe('PASSWORDRESETEMAIL')
})

const firstSeen = () =>
  page.evaluate(() => {
    const top = document.querySelector('.content')!.getBoundingClientRect().top
    const rows = [...document.querySelectorAll('.data-table .row-title')]
    // Compares whole rows: with the content from 100, a row that starts at 95 is passed over and
    // one at 135 is taken. Gives undefined when there is none.
    return rows.find((row) => row.closest('tr')!.getBoundingClientRect().top >= top)?.textContent
  })

/** Frames take longer on a busy machine, and so does the page. */
const isDrawn = () =>
  page.evaluate(async () => {
    for (let frames = 0; frames < 12; frames++) await new Promise(requestAnimationFrame)
  })

test('whoever reads in the middle of a list stays there when the window changes', async () => {
  await page.goto(new URL('translations', page.url()).href)
  await page.getByRole('row').nth(10).waitFor()
  await page.locator('.content').evaluate((content) => content.scrollTo(0, 1500))
  await isDrawn()
  const before = await firstSeen()
  for (const [width, height] of [
    [800, 500],
    [1060, 700],
    [700, 900],
    [1200, 800],
  ] as const) {
    await page.setViewportSize({ width, height })
    await isDrawn()
    // Each size is held against the row from before the first change, so small shifts can't add up
    // unnoticed. The width is there to name the size in a failure.
    expect([width, await firstSeen()]).toEqual([width, before])
  }
})

test('a list that is left again before all of it is back comes back at its place all the same', async () => {
  const before = await firstSeen()
  await page.getByRole('link', { name: 'Users', exact: true }).click()
  await page.getByRole('heading', { name: 'Users' }).waitFor()
  // Holds up one search for 3 seconds, so the first return is left again while the list is still
  // incomplete.
  await cluster.control('fail', { method: 'POST', path: '_system/language/search', delay: 3000, times: 1 })
  await page.goBack()
  await page.getByRole('heading', { name: 'Translations' }).waitFor()
  await page.goForward()
  await page.getByRole('heading', { name: 'Users' }).waitFor()
  await page.goBack()
  await expect.poll(firstSeen, { timeout: 10_000 }).toBe(before)
})

test('the entry of the open page is in view when the menu comes back with the room', async () => {
  await page.getByRole('link', { name: 'User Activity', exact: true }).click()
  const isInView = () =>
    page.locator('[aria-current=page]').evaluate((entry) => {
      const { top, bottom } = entry.getBoundingClientRect()
      const menu = entry.closest('nav')!.getBoundingClientRect()
      return top >= menu.top && bottom <= menu.bottom
    })
  await expect.poll(isInView).toBe(true)
  await page.setViewportSize({ width: 600, height: 400 })
  // Waits until the menu is gone, or the two changes of size could pass as one and nothing would
  // have to come back.
  await expect.poll(() => page.getByRole('navigation', { name: 'Pages' }).isVisible()).toBe(false)
  await page.setViewportSize({ width: 1200, height: 800 })
  await expect.poll(isInView).toBe(true)
})

test('the headings of a table stay above their columns, and what the keyboard reaches is seen', async () => {
  await page.goto(new URL(`/${cluster.host}/ai/intel/library`, page.url()).href)
  await page.getByText('60 results').waitFor()
  /** Whether the pixels at both ends of the element are its own. */
  const isSeen = (element: Element) => {
    const { left, right, top, height } = element.getBoundingClientRect()
    // Only the topmost element at a point counts. For an element from 100 to 180 the points are
    // 102 and 178; a fixed column over its left end, or a point outside the window, where nothing
    // is found, makes this false.
    return [left + 2, right - 2].every((x) => element.contains(document.elementFromPoint(x, top + height / 2)))
  }
  // Beside the Assistant's panel, and with large text, too
  for (const width of [640, 440]) {
    await page.setViewportSize({ width, height: 800 })
    await page.locator('.table-frame').evaluate((frame) => frame.scrollTo(150, 0))
    expect(await page.getByRole('columnheader', { name: 'Learning' }).evaluate(isSeen)).toBe(true)
    await button('Refresh results').focus()
    for (const reached of ['TR', 'domain rule', 'verified', 'TR', 'invariant', 'verified']) {
      await page.keyboard.press('Tab')
      const focused = page.locator(':focus')
      // A row is a stop of the Tab key too. It is counted to keep the sequence, but not checked.
      if (reached === 'TR') continue
      expect([width, await focused.textContent(), await focused.evaluate(isSeen)]).toEqual([width, reached, true])
    }
  }
})
