/*
 * Opens the studio's built pages in a browser against one cluster, and checks whether everybody
 * can read and reach what they show. The list of pages comes from the route table, `RECORDS` fills
 * in the addresses, and `isAtRest` tells when a page can be measured. That function and the `find`
 * functions run inside the page: Playwright sends only their source, so they can't use anything
 * declared outside them here. Further tests compare positions before and after an event. `page`
 * and `cluster` are shared, so what a test changes in them has to be undone or set anew by the
 * next.
 */
import type axe from 'axe-core'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createRoutes } from '../studio/frame/routes'
import { pages } from '../studio/pages'
import { startEditors } from './support/editors'
import { cleanUp } from './support/studio'

/** The rules of axe-core that can't hold on every page, each with the reason. */
const OFF: Readonly<Record<string, string>> = {}

declare global {
  // `axe` is there only once its script has been added to the document. `drawn` is the markup that
  // `isAtRest` saw the last time.
  interface Window {
    axe: typeof axe
    drawn?: string
  }
}

type Cluster = Awaited<ReturnType<typeof startEditors>>

const templateOf = async ({ asDemo }: Cluster): Promise<string> =>
  (await asDemo('blueprinttemplates/search', { term: { 'name.keyword': 'Order page' } }))[0]._meta.guid

/** The records that pages about one record show. A page whose address ends in another `:name` needs its line here. */
const RECORDS: Readonly<Record<string, (cluster: Cluster) => Promise<string>>> = {
  'blueprints/view/:guid': ({ guidOf }) => guidOf('Order intake'),
  'blueprints/console/:guid': ({ guidOf }) => guidOf('Order intake'),
  'blueprints/snapshot/:guid/preview': async ({ asDemo, guidOf }) =>
    (await asDemo(`blueprints/snapshots/${await guidOf('Order intake')}`, {}, 'GET'))[0]._meta.guid,
  'blueprints/redirect-to-action/:guid': async () => 'a',
  'bpfields/:id': async ({ asDemo }) => (await asDemo('blueprintfields/search', { limit: 1 }))[0]._meta.guid,
  'users/view/:guid': async ({ asDemo }) =>
    (await asDemo('users/search', { term: { username: 'mira' } }))[0]._meta.guid,
  'storages/:guid': async ({ asDemo }) =>
    (await asDemo('_system/storages/search', { term: { name: 'orders' } }))[0]._meta.guid,
  'apihistory/details/:guid': async ({ asDemo }) =>
    (await asDemo('apihistory/search', { term: { status_code: 500 } }))[0]._meta.guid,
  'history/:guid/:type': async ({ guidOf }) => `${await guidOf('Order intake')}/blueprint`,
  'domains/edit/:domain': async () => 'shop.haldenmoss.example',
  'queue/:id': async ({ asDemo }) => (await asDemo('queue/search', { limit: 1 }))[0]._meta.guid,
  'system-issues/:guid': async ({ asDemo }) => (await asDemo('_system/hints/search', { limit: 1 }))[0]._meta.guid,
  'systemlogs/details/:guid': async ({ asDemo }) =>
    (await asDemo('_system/systemlogs/search', { term: { node: 'node-3' } }))[0]._meta.guid,
  'settings/edit/:guid': async ({ asDemo }) =>
    (await asDemo('_system/system_key_value/search', { term: { is_secure: true } }))[0]._meta.guid,
  'user/details/:guid': async ({ asDemo }) =>
    (await asDemo('users/search', { term: { username: 'ines' } }))[0]._meta.guid,
  'usergroups/:guid': async ({ asDemo }) =>
    (await asDemo('_system/usergroups/search', { term: { name: 'Stock takers' } }))[0]._meta.guid,
  'authentication-groups/:guid': async ({ asDemo }) =>
    (await asDemo('_system/authentication-groups/search', { term: { name: 'Office' } }))[0]._meta.guid,
  'redis/keys/:key': async ({ asDemo }) =>
    encodeURIComponent((await asDemo('_system/redis_keys/search', { limit: 1 }))[0].key),
  'home-automation/devices/:id': async ({ asDemo }) =>
    encodeURIComponent((await asDemo('_system/homeassist/devices', {}, 'GET')).devices[0].id),
  'assets/:dir': async () => 'public@products',
  'translations/edit/:key': async () => '1:order.title:en',
  'components/edit/:guid': async ({ asDemo }) =>
    (await asDemo('_system/react/components/search', { limit: 1 }))[0]._meta.guid,
  'components/editor/:guid': async ({ asDemo }) =>
    (await asDemo('_system/react/components/search', { limit: 1 }))[0]._meta.guid,
  'codeeditor/:guid': async () => 'a-block',
  'templates/:guid': templateOf,
  'templates/revisions/:guid': templateOf,
  'templates/:guid/files': templateOf,
  'templates/:guid/inpins': templateOf,
  'templates/:guid/pages': async ({ asDemo }) =>
    (await asDemo('_system/state/templatefiles/search', { limit: 1 }))[0]._meta.guid,
}

/**
 * A marker that is recognised by identity: routes that carry this very object have no page of
 * their own and are left out. Another empty object in the comparison would let them all through.
 */
const MISSING = {}
/**
 * Worked out while the module loads, because `it.each` needs the list before any hook runs.
 * "/:host/blueprints/view/:guid" becomes "blueprints/view/:guid", the form of the keys in
 * `RECORDS`; an optional guid at the end is dropped, so such a page opens without a record.
 */
const built = createRoutes(pages, MISSING)
  .filter((route) => route.component && route.component !== MISSING && route.path !== '/')
  .map(({ path }) => path.replace('/:host/', '').replace('/:guid?', ''))

let cluster: Cluster
let page: Page
beforeAll(async () => {
  cluster = await startEditors()
  page = await cluster.openWindow('demo', await cluster.guidOf('Order intake'))
})
afterAll(cleanUp)

/** Whether the page has its heading, waits for nothing, and has stopped changing. */
function isAtRest(): boolean {
  const { drawn } = window
  // Each look leaves its markup for the next one. A freshly loaded document has none yet, so it
  // takes at least two looks with the same markup to be at rest.
  window.drawn = document.body.innerHTML
  // A question that comes unasked takes no press at first, and its button then fades in.
  const isFading = document.getAnimations().some((animation) => animation instanceof CSSTransition)
  if (isFading || document.querySelector('[role="alertdialog"] [aria-disabled="true"]')) return false
  const waits = document.querySelector('.kelm-spinner, .is-old')
  // Without the heading an empty document that doesn't change would count as finished.
  return drawn === window.drawn && Boolean(document.querySelector('h1')) && !waits
}

/** Finds what no scrolling brings into view: text cut off by narrow cells, and controls beyond an edge. */
function findLost(): string[] {
  // Anything but visible cuts off what sticks out, but only auto and scroll let a person bring it
  // back with a scrollbar.
  const cuts = (element: Element) => getComputedStyle(element).overflowX !== 'visible'
  const scrolls = (element: Element) => /auto|scroll/.test(getComputedStyle(element).overflowX)
  // A cell of 40 pixels with 60 pixels of text counts; a cell of 120 that shortens its text
  // doesn't, since enough of it can still be read. The one pixel allows for rounding.
  const isNarrow = (cell: Element) =>
    cell.clientWidth < 50 && cell.scrollWidth > cell.clientWidth + 1 && cuts(cell) && !cell.matches('.sr-only, input')
  function isOut(control: Element): boolean {
    const { left, right, width } = control.getBoundingClientRect()
    // Goes up no further than the nearest box that scrolls, because everything inside that one can
    // be brought into view.
    for (let box = control.parentElement; box && !scrolls(box); box = box.parentElement) {
      const edge = box.getBoundingClientRect()
      const seen = Math.min(right, edge.right) - Math.max(left, edge.left)
      // At least 24 pixels must show, or the whole control if it is narrower. A button from 290 to
      // 390 in a box that ends at 300 shows 10 and is lost; if the box ends at 320, it shows 30
      // and passes.
      if (cuts(box) && seen < Math.min(width, 24)) return true
    }
    return false
  }
  const all = (selector: string) => [...document.querySelectorAll(`.content ${selector}`)]
  // A content area that is wider than its window counts as a find itself, even if nothing in it is
  // cut.
  const page = [...document.querySelectorAll('.content')].filter((one) => one.scrollWidth > one.clientWidth)
  const cells = all(':is(th, td, td *)').filter(isNarrow)
  const controls = all(':is(a, button, input, select, textarea)').filter(isOut)
  return [...page, ...cells, ...controls].map(({ outerHTML }) => outerHTML.slice(0, 200))
}

/** Controls whose ring, which tells where the keyboard is, is cut off by a box around them. */
function findCutRings(): string[] {
  const isCut = (control: HTMLElement) => {
    // `focusVisible` draws the ring as if the keyboard had come here, and `preventScroll` keeps
    // the focus from moving the boxes that are about to be measured.
    control.focus({ preventScroll: true, focusVisible: true } as FocusOptions)
    const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(control)
    // How far the ring goes beyond the control: 2 pixels wide at an offset of 2 reach 4. At an
    // offset of -2 they reach 0, so the ring lies inside and no box around it can cut it.
    const reach = outlineStyle === 'none' ? 0 : parseFloat(outlineWidth) + parseFloat(outlineOffset)
    const { left, right, top, bottom, width } = control.getBoundingClientRect()
    // Controls one pixel wide or less are those hidden from sight, whose ring nobody sees.
    if (reach <= 0 || width <= 1) return false
    for (let box = control.parentElement; box; box = box.parentElement) {
      const { overflowX, overflowY, position } = getComputedStyle(box)
      const edge = box.getBoundingClientRect()
      // The room between control and box, only in the directions in which the box cuts. With a
      // reach of 4, a room of 3 on one side is enough to count as cut.
      const sides = [
        ...(overflowX === 'visible' ? [] : [left - edge.left, edge.right - right]),
        ...(overflowY === 'visible' ? [] : [top - edge.top, edge.bottom - bottom]),
      ]
      // A control that is scrolled half out of sight comes into sight with the keyboard.
      if (sides.every((room) => room >= 0) && sides.some((room) => room < reach)) return true
      // A fixed box is placed by the window, so the overflow of the boxes around it no longer
      // matters.
      if (position === 'fixed') break
    }
    return false
  }
  const controls = document.querySelectorAll<HTMLElement>(':is(a, button, input, select, textarea, [tabindex="0"])')
  return [...controls].filter(isCut).map(({ outerHTML }) => outerHTML.slice(0, 200))
}

/** Controls whose ring covers one of their first letters, and titles of rows whose ring is cut off by their cell. */
function findCoveredLetters(): string[] {
  // The left edge of the leftmost visible text, measured by text node, since the control's own box
  // says nothing about letters that stick out of it. Without text it stays Infinity, and the
  // comparison with the ring is then false.
  function leftOfLetters(control: Element): number {
    const letters = document.createRange()
    const texts = document.createTreeWalker(control, NodeFilter.SHOW_TEXT)
    let least = Infinity
    while (texts.nextNode()) {
      letters.selectNodeContents(texts.currentNode)
      const { left, width } = letters.getBoundingClientRect()
      // Blanks between elements take no room, and their empty boxes would give a wrong edge.
      if (width > 0) least = Math.min(least, left)
    }
    return least
  }
  const isCovered = (control: HTMLElement) => {
    control.focus({ preventScroll: true, focusVisible: true } as FocusOptions)
    const { outlineStyle, outlineOffset } = getComputedStyle(control)
    const { left } = control.getBoundingClientRect()
    // The offset leads to the inner edge of the ring. For a control at 100 with an offset of 2
    // that is 98, so a letter at 97 is covered; with -2 it is 102, and a letter at 100 is covered
    // too.
    if (outlineStyle !== 'none' && leftOfLetters(control) < left - parseFloat(outlineOffset)) return true
    if (!control.matches('.row-title')) return false
    // Stops at the row, so only the cell and the boxes within it count. One that cuts and begins
    // to the right of the title takes away the ring's left side.
    for (let box = control.parentElement; box && !box.matches('tr'); box = box.parentElement)
      if (getComputedStyle(box).overflowX !== 'visible' && box.getBoundingClientRect().left > left) return true
    return false
  }
  const controls = document.querySelectorAll<HTMLElement>('.content :is(a, button, [tabindex="0"])')
  return [...controls].filter(isCovered).map(({ outerHTML }) => outerHTML.slice(0, 200))
}

it.each(built)('everybody can read "%s"', async (path) => {
  // The case before this one has left the window at its small size.
  await page.setViewportSize({ width: 1280, height: 800 })
  const record = await RECORDS[path]?.(cluster)
  // Parameters that follow each other are replaced as one, so "history/:guid/:type" takes a record
  // of the form "guid/blueprint", while "/files" after a guid stays. The replacement is a function
  // so that a "$" in a key is taken literally. A parameter without a line in `RECORDS` would open
  // an address with "undefined" in it.
  await page.goto(new URL(`/${cluster.host}/${path.replace(/:\w+(?:\/:\w+)*/, () => record!)}`, page.url()).href)
  await page.waitForFunction(isAtRest, undefined, { polling: 100 })
  // Added after each navigation, because a new document doesn't keep the scripts of the last one.
  await page.addScriptTag({ path: 'node_modules/axe-core/axe.min.js' })
  const rules = Object.fromEntries(Object.keys(OFF).map((rule) => [rule, { enabled: false }]))
  const { violations } = await page.evaluate((rules) => window.axe.run({ rules, resultTypes: ['violations'] }), rules)
  // Names the rule and the markup of each place, so that a failure tells where to look without
  // running it again.
  expect(violations.map(({ id, help, nodes }) => [id, help, ...nodes.map(({ html }) => html)])).toEqual([])

  expect(await page.evaluate(findCutRings)).toEqual([])
  expect(await page.evaluate(findCoveredLetters)).toEqual([])

  // A window of 1600 x 1000 with text at 200 %
  await page.setViewportSize({ width: 800, height: 500 })
  // The narrow window may draw the page differently, so it has to settle again before it is
  // measured.
  await page.waitForFunction(isAtRest, undefined, { polling: 100 })
  expect(await page.evaluate(findLost)).toEqual([])
})

async function show(path: string): Promise<void> {
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.goto(new URL(`/${cluster.host}/${path}`, page.url()).href)
  await page.waitForFunction(isAtRest, undefined, { polling: 100 })
}

it('no row of a list moves when one is selected, or asks whether it may go', async () => {
  await show('blueprinttags')
  const rows = page.locator('tbody tr')
  // Positions in the window, so a row counts as moved both when something above it grows and when
  // the page scrolls.
  const places = () => rows.evaluateAll((all) => all.map((row) => row.getBoundingClientRect().top))
  const before = await places()
  await rows.nth(1).getByRole('button', { name: 'Delete' }).click()
  // Delete only asks here: its Cancel button is pressed next, and the record stays for the other
  // tests.
  expect(await places()).toEqual(before)
  await rows.nth(1).getByRole('button', { name: 'Cancel' }).click()
  await rows.nth(1).getByRole('checkbox').click()
  expect(await places()).toEqual(before)
})

it.each([
  ['blueprinttags', "Couldn't load this list"],
  ['home-automation/integrations', 'Not up to date'],
  ['node-update', 'Not up to date'],
  ['traffic/insights', 'Not up to date'],
])('what "%s" has shown stays in its place when it can no longer be read', async (path, notice) => {
  await show(path)
  const places = () =>
    page.locator('.content :is(h2, tr, li)').evaluateAll((all) => all.map((one) => one.getBoundingClientRect().top))
  const before = await places()
  // The failures are in place before the connections drop, so a page that asks again finds nothing
  // to refresh itself with.
  for (const path of ['_system', 'apihistory']) await cluster.control('fail', { path, code: 'INTERNAL_ERROR' })
  await cluster.control('drop')
  await page.getByText(notice).waitFor()
  expect(await places()).toEqual(before)
  // The cluster is shared, and the next case has to load its page from answers that work.
  await cluster.control('calm')
})

/** An answer in which each list of records has a gap, as a script may leave it. */
function withGaps(answer: unknown): unknown {
  // Only lists whose first entry is an object get a gap: [{a: 1}] becomes [null, {a: 1}], while a
  // list of words and an empty one stay as they are.
  if (Array.isArray(answer)) return typeof answer[0] === 'object' ? [null, ...answer.map(withGaps)] : answer
  if (typeof answer !== 'object' || answer === null) return answer
  // Goes on into each value, so lists deep within an answer get their gaps as well.
  return Object.fromEntries(Object.entries(answer).map(([key, value]) => [key, withGaps(value)]))
}

it.each([
  ['service-providers', 'shelf-cache'],
  ['live-logs', 'http:/api/orders'],
  ['user-activity', 'Ines Duarte'],
  ['node-usage', 'python'],
])('"%s" shows all else that stands in a list with a gap', async (path, text) => {
  await cluster.asDemo('_system/logs/scopes', { scope: 'http:/api/orders' })
  // A window of its own, because the routes set below would otherwise change the answers for the
  // tests that follow.
  const other = await cluster.openWindow('demo', await cluster.guidOf('Order intake'))
  // Set before the page is opened, as only sockets opened later are caught. Handling the server's
  // messages ends their automatic passing on, so each has to be sent on by hand; those from the
  // page still go through by themselves.
  await other.routeWebSocket(/./, (socket) =>
    socket.connectToServer().onMessage((message) => {
      const frame = JSON.parse(String(message))
      // A message without a result stays without one, because JSON leaves out what is undefined.
      socket.send(JSON.stringify({ ...frame, result: withGaps(frame.result) }))
    }),
  )
  // The log stream is left out: `json()` waits for the end of an answer, and a stream may not have
  // one.
  await other.route(/_system\/(?!logs\/stream)/, async (route) => {
    const response = await route.fetch()
    await route.fulfill({ response, json: withGaps(await response.json()) })
  })
  await other.goto(new URL(`/${cluster.host}/${path}`, other.url()).href)
  await other.getByText(text, { exact: true }).first().waitFor()
  await other.close()
})

it('nothing on Home moves when its answers come late, and a late warning is in sight', async () => {
  await show('home')
  const late = ['info', '_system/hints/search', '_system/cluster_stats/hour', 'blueprintchanges/search']
  // Holds back only the first answer of each path, until the release below. The reload has to come
  // after this, or its requests would be answered at once.
  for (const path of late) await cluster.control('fail', { path, delay: 60_000, times: 1 })
  await page.reload()
  const places = () =>
    page.locator('.card, nav a').evaluateAll((all) => all.map((one) => one.getBoundingClientRect().top))
  await page.getByRole('link', { name: 'Order intake' }).first().waitFor()
  const before = await places()
  // Proves that the late answers are really still out, so that `before` shows the page without
  // them.
  expect(await page.locator('.legend').innerText()).toBe('')
  await cluster.control('release')
  await page.getByText('Errors', { exact: true }).waitFor()
  // Both texts come with the late answers. Measuring before they show could pass simply because
  // nothing had happened yet.
  await page.getByText('Updated').first().waitFor()
  const warning = page.getByRole('button', { name: 'Detected Abnormalities' })
  // Within the first 100 pixels, so it is seen without scrolling, although it came after
  // everything else.
  expect((await warning.boundingBox())!.y).toBeLessThan(100)
  expect(await places()).toEqual(before)
  await warning.click()
  await page.getByRole('link', { name: 'Should shrink queue payloads' }).waitFor()
})

it('from a link that goes with its page Tab goes on in the page that it has opened', async () => {
  await show('settings')
  await page.getByRole('link', { name: 'Create Setting' }).click()
  const key = page.getByRole('textbox', { name: 'Key' })
  await key.waitFor()
  // The link that had the focus is gone with its page. One Tab must lead to the first field of the
  // new page, and not begin again at the navigation.
  await page.keyboard.press('Tab')
  expect(await key.evaluate((field) => field === document.activeElement)).toBe(true)
})

it('the dialog in which one figure is set opens in its field', async () => {
  await show('user-activity')
  await page.getByRole('button', { name: 'Configure Duration Display' }).click()
  const figure = page.getByRole('spinbutton', { name: 'Max Duration Value' })
  // Polled, since the field may get the focus a moment after it has appeared.
  await expect.poll(() => figure.evaluate((field) => field === document.activeElement)).toBe(true)
})

it('a page whose record is gone says what it would have shown', async () => {
  await show('user/details/gone')
  // The heading has to come first and the notice after it, so a bare "not found" without the
  // page's name fails.
  expect(await page.locator('.content').innerText()).toMatch(/^User Details\n+User not found/)
})
