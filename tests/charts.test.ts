import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openMuseum } from './support/museum'
import { cleanUp } from './support/studio'

let page: Page

beforeAll(async () => {
  page = await openMuseum()
  // Charts far from the screen aren't measured. Here all are looked at.
  await page.addStyleTag({ content: '.viz-item { content-visibility: visible !important }' })
  await page.emulateMedia({ reducedMotion: 'reduce' })
})
afterAll(cleanUp)

const chartOf = (exhibit: string): Locator => page.locator(`[id="${exhibit}"] .viz-item`).nth(1)

it('whatever is printed stands within its chart, and the marks of an axis apart, however narrow that is', async () => {
  expect(await page.evaluate(findCut)).toEqual([])
})

it('with reduced motion nothing moves', async () => {
  await chartOf('bars, few').getByRole('tab', { name: 'Table' }).click()
  await chartOf('bars, few').getByRole('tab', { name: 'Chart' }).click()
  expect(await page.evaluate(() => document.getAnimations().length)).toBe(0)
})

const RIGHT = 'ArrowRight'
const LEFT = 'ArrowLeft'

it.each<[string, string[], string[]]>([
  ['bars, below zero, missing and equal', ['Tab', 'Tab', 'Tab'], ['Gain 10', 'Gain 10', 'Loss -5', '__proto__ —']],
  ['bars, stacked', ['Tab'], ['De Groene Hof 3 Web shop — Phone 2 Shop', 'Moss & Daughters 4 Web shop 1 Phone 1 Shop']],
  [
    'line, a gap and a long figure',
    [LEFT, LEFT, 'Escape', RIGHT],
    ['14 Dec 2026 €1,234,567,890.12', '13 Dec 2026 €90,000.00', '12 Dec 2026 No value', '', '10 Dec 2026 €100,000.00'],
  ],
  ['line, numbers', [LEFT], ['2.5K 2', '500 8']],
  ['number, trend', [LEFT, LEFT, LEFT, LEFT], ['', '13 Dec 2026 4', '11 Dec 2026 5', '10 Dec 2026 3', '10 Dec 2026 3']],
  ['number, trend over numbers', [LEFT], ['', '1 4']],
  [
    'pie, few',
    [LEFT, RIGHT, 'Escape', RIGHT],
    [
      'Web shop 60 60% of the total',
      'Other 4 4% of the total',
      'Web shop 60 60% of the total',
      '',
      'Web shop 60 60% of the total',
    ],
  ],
  [
    'heatmap, few',
    ['ArrowUp', LEFT, 'ArrowDown'],
    [
      'Monday, 12:00 to 13:00 40',
      'Monday, 12:00 to 13:00 40',
      'Monday, 11:00 to 12:00 38',
      'Tuesday, 11:00 to 12:00 34',
    ],
  ],
  ['flow, few', [LEFT], ['Web shop → Paid 400 66.7% of Web shop', 'Other → Open 28.57 48.1% of Other']],
])('%s: each value is read by keyboard', async (exhibit, keys, said) => {
  const chart = chartOf(exhibit)
  const readout = async () => (await chart.getByRole('status').innerText()).replace(/\s+/g, ' ').trim()
  await chart.locator('svg[tabindex], svg [tabindex]').first().focus()
  const heard = [await readout()]
  for (const key of keys) {
    await page.keyboard.press(key)
    heard.push(await readout())
  }
  expect(heard).toEqual(said)
})

it('the mouse reads what it is over, until it leaves', async () => {
  const readout = (exhibit: string) => chartOf(exhibit).locator('.viz-tip')
  const drawing = chartOf('line, few').locator('svg.viz')
  await drawing.hover({ position: { x: 150, y: 100 } })
  const { x, width } = (await drawing.boundingBox())!
  const tip = (await readout('line, few').boundingBox())!
  expect(await readout('line, few').innerText()).toMatch(/^16 Dec 2026\s+\d+\s+Web shop\s+\d+\s+Phone$/)
  expect([tip.x > x + 150, tip.x + tip.width <= x + width]).toEqual([true, true])

  await chartOf('bars, few').getByRole('img', { name: 'Hofje 12' }).hover()
  expect(await readout('line, few').count()).toBe(0)
  expect(await readout('bars, few').innerText()).toMatch(/^Hofje 12\s+€2,964.75$/)

  const narrow = page.locator('[id="bars, long names"] .viz-item').first()
  await narrow.locator('svg.viz').hover({ position: { x: 110, y: 20 } })
  const boxes = await Promise.all([narrow, narrow.locator('.viz-tip')].map((one) => one.boundingBox()))
  expect(boxes[1]!.x).toBeGreaterThan(boxes[0]!.x)
})

it('the tabs answer to the keyboard, and the query is copied', async () => {
  const chart = chartOf('flagged')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await chart.getByRole('button').click()
  await chart.getByRole('button', { name: 'Copied' }).waitFor()
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('{ "aggs": {} }')

  const tabs = chartOf('bars, few').getByRole('tab')
  await tabs.first().focus()
  await page.keyboard.press('ArrowRight')
  const focused = () => page.evaluate(() => document.activeElement!.textContent!.trim())
  expect([await focused(), await chartOf('bars, few').getByRole('row').count()]).toEqual(['Table', 7])
  await page.keyboard.press('Home')
  expect(await focused()).toBe('Chart')
})

it('screen readers find their way', async () => {
  await page.addScriptTag({ path: 'node_modules/axe-core/axe.min.js' })
  const { violations } = await page.evaluate(() =>
    window.axe.run('section > div:last-child', { resultTypes: ['violations'] }),
  )
  expect(violations.map(({ id, nodes }) => [id, nodes.length, nodes[0]!.html])).toEqual([])
})

/** Runs in the page: the texts of drawings that reach over the edge of their chart, or into the mark before them. */
function findCut(): string[] {
  return [...document.querySelectorAll('.viz-item')].flatMap((chart) => {
    const { left, right } = chart.getBoundingClientRect()
    const cut = [...chart.querySelectorAll('svg.viz text, .viz-number strong, .viz-kpis dd')].filter((text) => {
      const place = text.getBoundingClientRect()
      return place.left < left || place.right > right || text.scrollWidth > text.clientWidth + 1
    })
    const marks = [...chart.querySelectorAll('.tick')]
    const touching = marks.filter((mark, i) => {
      const [before, place] = [marks[i - 1]?.getBoundingClientRect(), mark.getBoundingClientRect()]
      return before?.top === place.top && before.left < place.right && before.right > place.left
    })
    return [...cut, ...touching].map(
      (text) => `${chart.closest('section')!.id}, ${Math.round(right - left)}: ${text.textContent.trim()}`,
    )
  })
}
