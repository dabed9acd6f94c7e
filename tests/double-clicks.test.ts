/*
 * Checks that the second press of a double click does not hit what the first press has moved or
 * opened under the pointer. Most tests make a first press, then a second one at that place, and
 * finish with a deliberate action by keyboard. Once the effect of that last action is visible, an
 * unwanted effect of the second press would be visible too, so no test has to wait for nothing to
 * happen. Where timing matters, presses go through the DevTools protocol with timestamps of their
 * own.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { holdEditor } from './support/operator'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()
const PATIENT = { timeout: 20_000 }
const read = (path: string) => cluster.asDemo(`_system/${path}`, {}, 'GET')

/** The second press of a double click: it hits what the first has brought under the pointer. */
async function pressAgain(button: Locator): Promise<void> {
  await button.hover()
  const { mouse } = button.page()
  await mouse.down({ clickCount: 2 })
  await mouse.up({ clickCount: 2 })
}

interface Named {
  [field: string]: string
}
const namesIn = async (path: string, list: string, field: string): Promise<string[]> =>
  (await read(path))[list].map((entry: Named) => entry[field])

/**
 * Each row gives the page, the name of its buttons and a function that reads the remaining names
 * from the cluster, in the order in which the page lists them.
 */
const LISTS: readonly [what: string, route: string, button: string | RegExp, stored: () => Promise<string[]>][] = [
  ['binding', 'service-providers', /^Unbind/, () => namesIn('service-bindings', 'bindings', 'purpose')],
  ['provider', 'service-providers', 'Delete', () => namesIn('service-providers', 'providers', 'name')],
  ['scope', 'live-logs', /^Disable scope/, () => namesIn('logs/scopes', 'scopes', 'scope')],
  [
    'device',
    'home-automation/adopt',
    /^Adopt ./,
    async () => {
      const { devices } = await read('homeassist/devices?include_unadopted=1')
      // Adopted devices drop out, so adopting one shortens the list just as deleting does
      // elsewhere.
      return devices.flatMap(({ id, adopted }: { id: string; adopted: boolean }) => (adopted ? [] : id))
    },
  ],
]
it.each(LISTS)('a double click takes one %s, and not the next, which has moved up', async (_, route, name, stored) => {
  // Runs for every row of the table, though only the scopes need it, so that there are three to
  // disable.
  for (const scope of ['a', 'b', 'c']) await cluster.asDemo('_system/logs/scopes', { scope })
  const page = await openWindow('demo', route)
  const buttons = page.getByRole('button', { name, exact: true })
  await page.getByRole('heading', { level: 1 }).waitFor()
  const before = await stored()
  // The providers show "Delete" only after each has been opened by its name.
  if (name === 'Delete') for (const text of before) await page.getByRole('button', { name: text }).first().click()
  await expect.poll(() => buttons.count(), PATIENT).toBe(before.length)

  await buttons.first().click()
  await expect.poll(() => buttons.count(), PATIENT).toBe(before.length - 1)
  await pressAgain(buttons.first())
  // If the second press had removed another row, it would be missing too once this removal is stored.
  await buttons.last().press('Enter')
  // With a, b and c stored, the first click takes a, the second press lands on b, and Enter takes
  // c. Only b may remain, which is slice(1, -1).
  await expect.poll(stored, PATIENT).toEqual(before.slice(1, -1))
})

it('quick presses on "Delete" in a list only ask, however many they are', async () => {
  const page = await openWindow('demo', 'blueprinttags')
  const rows = page.locator('tbody tr')
  const bins = page.getByRole('button', { name: 'Delete' })
  const box = (await bins.first().boundingBox())!
  // The point is measured once and kept, so later presses hit whatever has come up there by then.
  const at = { x: box.x + box.width / 2, y: box.y + box.height / 2, button: 'left' } as const
  const hand = await page.context().newCDPSession(page)
  const before = await rows.count()
  const first = Date.now() / 1000
  // Two triple clicks, with timestamps a fifth of a second apart from 0 to 1 second, however long
  // the calls themselves take.
  for (const [index, clickCount] of [1, 2, 3, 1, 2, 3].entries())
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await hand.send('Input.dispatchMouseEvent', { ...at, type, clickCount, timestamp: first + index / 5 })
  // The presses must have left the question open, or there would be no "Cancel" to press.
  await page.getByRole('button', { name: 'Cancel' }).press('Enter')
  // If a press had removed the first row, it would be missing too once this removal is stored.
  await bins.last().press('Enter')
  await page.getByRole('row', { name: 'Delete this item?' }).getByRole('button', { name: 'Delete' }).press('Enter')
  // One row fewer accounts for the deletion confirmed by keyboard; a second missing row would come
  // from the quick presses.
  await expect.poll(() => rows.count(), PATIENT).toBe(before - 1)
})

it('a double click beside a field opens its page, and nothing of the list that comes up there', async () => {
  const page = await openWindow('demo', 'bpfields')
  const title = page.locator('td .row-title')
  const cell = (await page.locator('td:has(.row-title)').first().boundingBox())!
  // Eight pixels from the right edge of the cell, so the press falls beside the title and not on
  // it.
  const at = { x: cell.x + cell.width - 8, y: cell.y + cell.height / 2, button: 'left' } as const
  // However long the page takes to open on this machine, the presses have the times of a double click.
  const hand = await page.context().newCDPSession(page)
  const first = Date.now() / 1000
  async function press(clickCount: number, after: number): Promise<void> {
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await hand.send('Input.dispatchMouseEvent', { ...at, type, clickCount, timestamp: first + after })
  }
  await press(1, 0)
  await page.waitForURL(/bpfields\/./)
  await title.first().waitFor()
  // Marks the body when a click reaches the window. It is added after the navigation, so the first
  // press cannot set the mark.
  await page.evaluate(() => window.addEventListener('click', () => document.body.classList.add('is-pressed')))
  await press(2, 0.2)
  expect(await page.locator('.is-pressed').count()).toBe(0)
  // A single press a second later does get through. This shows that the listener works and that
  // clicks are not held off for good.
  await press(1, 1)
  expect(await page.locator('.is-pressed').count()).toBe(1)
})

it('a double click on "Adopt" does not switch the device, whose controls come up there', async () => {
  const { devices } = await read('homeassist/devices?include_unadopted=1')
  const { id } = devices.find(({ name }: Named) => name === 'Yard light')
  const page = await openWindow('demo', `home-automation/devices/${id}`)
  await page.getByRole('button', { name: 'Adopt' }).click()
  await pressAgain(page.getByRole('button', { name: 'Off' }))
  // "On" gives the list of commands something to wait for. Had "Off" taken the second press, there
  // would be two commands, and toMatchObject compares the length as well.
  await page.getByRole('button', { name: 'On', exact: true }).press('Enter')
  const commands = async () => (await cluster.calls()).calls.filter(({ path }) => path.endsWith('/command'))
  await expect.poll(commands, PATIENT).toMatchObject([{ body: { capability: 'power', value: true } }])
})

it('a double click on a switch leaves it as the first press has set it', async () => {
  const [{ _meta }] = await cluster.asDemo('_system/storages/search', { term: { name: 'stock' } })
  const page = await openWindow('demo', `storages/${_meta.guid}`)
  await page.getByRole('button', { name: 'Enable Revisions' }).click()
  await pressAgain(page.getByRole('button', { name: 'Disable Revisions' }))
  // Another action is carried through to its answer before the calls are counted, which gives a
  // second toggle time to appear among them.
  await page.getByRole('button', { name: 'Reverify' }).press('Enter')
  await page.getByRole('button', { name: 'Reverified' }).waitFor()
  const { calls } = await cluster.calls()
  expect(calls.filter(({ path }) => path.endsWith('revisions/toggle'))).toHaveLength(1)
})

it('a press as the end of the pairing moves the cards adopts nothing', async () => {
  const adopted = async () => {
    const { devices } = await read('homeassist/devices?include_unadopted=1')
    return devices.flatMap(({ id, adopted }: { id: string; adopted: boolean }) => (adopted ? id : []))
  }
  const page = await openWindow('demo', 'home-automation/adopt')
  await page.getByRole('button', { name: 'Open pairing' }).click()
  await page.getByText('Pairing is open on').waitFor()
  const before = await adopted()
  // Runs wholly inside the page, so that the press on "Adopt" follows directly on the change of
  // the document. A round trip to the test would leave time in between and miss that moment.
  await page.evaluate(async () => {
    const press = (name: RegExp) =>
      [...document.querySelectorAll('button')]
        .find((button) => name.test(button.ariaLabel ?? button.textContent))!
        .dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
    // The observer has to be in place before "Stop pairing" is pressed, or the change could pass
    // unseen.
    const ended = new Promise<void>((resolve) => {
      const isOpen = () => document.body.textContent.includes('Pairing is open on')
      new MutationObserver(() => isOpen() || resolve()).observe(document.body, { subtree: true, childList: true })
    })
    press(/Stop pairing/)
    await ended
    press(/^Adopt ./)
  })
  await page
    .getByRole('button', { name: /^Adopt ./ })
    .last()
    .press('Enter')
  // One more than before is the device adopted by keyboard; two more would mean that the press
  // during the move had counted.
  await expect.poll(adopted, PATIENT).toHaveLength(before.length + 1)
})

/**
 * The wait for holdEditor comes before anything else, since the tests reach into window.editor
 * afterwards.
 */
const openBlueprint = async (title: string): Promise<Page> => {
  const page = await openWindow('demo', `blueprints/view/${await cluster.guidOf(title)}`)
  await page.waitForFunction(holdEditor)
  return page
}

it('presses on "Redo" at one place all reach it, though the bar around it grows', async () => {
  const page = await openBlueprint('Order intake')
  // Labels one block "a" and then "b" and undoes both, which leaves two steps to redo. The record
  // is fetched anew for each label, so the second change builds on the first.
  const guid = await page.evaluate(() => {
    const { blocks, drafts, history } = window.editor
    const [guid] = [...blocks.records.keys()]
    for (const label of ['a', 'b'])
      drafts.updateActionWithData({ ...blocks.records.get(guid!)!, label }, { description: label })
    for (let step = 0; step < 2; step++) void history.undoRecent()
    return guid!
  })
  // Measured once, before the first redo. The second click uses the same point, so the button must
  // still lie under it when the bar has grown by "1 change".
  const { x, y } = (await page.getByRole('button', { name: 'Redo' }).boundingBox())!
  for (const label of ['a', 'b']) {
    await page.mouse.click(x + 10, y + 10)
    await page.getByRole('button', { name: '1 change' }).waitFor()
    const shown = () => page.evaluate((guid) => window.editor.blocks.records.get(guid)!.label, guid)
    await expect.poll(shown, PATIENT).toBe(label)
  }
})

it('a double click on "Capture" takes one snapshot', async () => {
  const page = await openBlueprint('Order intake')
  await page.evaluate(() => window.editor.views.snapshots.toggle())
  const capture = page.getByRole('button', { name: 'Capture', exact: true })
  const cards = page.locator('.snapshots li')
  // Waits for the list to load; counting earlier could give too small a number.
  await cards.first().waitFor()
  const before = await cards.count()
  await capture.click()
  await expect.poll(() => cards.count(), PATIENT).toBe(before + 1)
  await pressAgain(capture)
  // If the second press had taken another one, it would be there too once this one is.
  await page.getByLabel('Label').fill('Before the move')
  await capture.press('Enter')
  await cards.filter({ hasText: 'Before the move' }).waitFor()
  // One snapshot from the click and one from Enter. A third would come from the second press.
  expect(await cards.count()).toBe(before + 2)
})

it('a double click opens what a second click would close', async () => {
  const page = await openBlueprint('Order intake')
  // Changes and focuses the block first, as the places below include its own buttons and "Reset".
  await page.evaluate(() => {
    const { blocks, canvas, drafts } = window.editor
    const block = [...blocks.records.values()].find(({ type }) => type === 'on_startup_register_uri_post')!
    drafts.updateActionWithData({ ...block, label: 'Changed' })
    canvas.focusAction(block._meta.guid)
  })
  const [head, block] = ['.blueprint-head', '.item.on_startup_register_uri_post'].map((place) => page.locator(place))
  // The selectors name the open state. The explorer, for one, is matched only without its
  // is-closed class.
  const OPENED: readonly [place: Locator, button: string, opened: string][] = [
    [head!, 'Menu', '.editor-menu'],
    [head!, 'Explorer', '.explorer:not(.is-closed)'],
    [block!, 'Run settings', '.simulation-settings'],
    [block!, 'Menu', '.action-menu'],
    [page.locator('.editor-foot'), 'Reset', '.reset-confirm'],
  ]
  for (const [place, button, opened] of OPENED) {
    await place.getByRole('button', { name: button, exact: true }).dblclick()
    await page.locator(opened).waitFor()
  }
})

// Here the second press waits until the popup is up, unlike a dblclick, which sends both at once.
// The selector for the switcher leaves out a scrim that is already on its way out.
it.each([
  ['Tags', '[placeholder^="Search or create tags"]'],
  [/need.? updating/, '.validation-chip .popup'],
  [/^Switch cluster/, '.scrim:not([class*=leave]) .switcher'],
])('nor does the second press close what has come up by then: %s', async (name, opened) => {
  const page = await openBlueprint('Price rules')
  const { x, y } = (await page.locator('.blueprint-head').getByRole('button', { name }).boundingBox())!
  const hand = await page.context().newCDPSession(page)
  const first = Date.now() / 1000
  for (const clickCount of [1, 2]) {
    // The timestamps stay 0.2 seconds apart even if the popup takes longer to appear, so the
    // browser still sees a double click.
    const at = { x: x + 10, y: y + 10, button: 'left', clickCount, timestamp: first + clickCount / 5 } as const
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await hand.send('Input.dispatchMouseEvent', { ...at, type })
    await page.locator(opened).waitFor()
  }
})

it('quick presses on "Next save" select no text once the last one is shown', async () => {
  const page = await openBlueprint('Order intake')
  await page.evaluate(() => window.editor.hub.emit('bp:timeline:open'))
  const next = page.getByRole('button', { name: 'Next save' })
  // With force the presses skip Playwright's checks, so the second one is sent even if the button
  // can no longer be used. A double click on text would normally select a word, and the selection
  // must stay empty.
  await next.dblclick({ force: true })
  expect(await page.evaluate(() => String(getSelection()))).toBe('')
})
