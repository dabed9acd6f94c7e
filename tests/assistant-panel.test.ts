/*
 * Browser tests for an assistant panel with a scripted backend. `show` opens a window, puts the
 * scripted bridge in place, signs the page in through a token in its address and goes to the route
 * under test. The tests then act with mouse and keyboard, and read the outcome from the page or
 * from the calls that the bridge has recorded in the page's `scripted`. Guids and realtime events
 * come from the cluster, so some tests join scripted conversations to the cluster's own
 * blueprints. `showHelpers` adds two helpers at work, whose drafts appear once its `end` has been
 * awaited.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { scriptBridge, type BridgeScript } from './support/scripted-bridge'
import { useWindows } from './support/windows'

const { cluster, openWindow } = useWindows()

/**
 * The title is repeated in the one text of the history, so a test can tell from the page which
 * conversation is open: `talk('c', 'Labels')` shows "All about Labels". Conversations used side by
 * side therefore need different titles.
 */
const talk = (id: string, title: string) => ({
  id,
  title,
  createdAt: 0,
  updatedAt: 0,
  live: false,
  busy: false,
  waiting: false,
  history: [{ type: 'text' as const, text: `All about ${title}`, at: 1, n: 1 }],
})

/**
 * The bridge is scripted before the first `go`, so the page under test loads with its answers in
 * place. A test that changes an answer later does so in the page, through `scripted.script`.
 */
async function show(route: string, script: Partial<BridgeScript> = {}): Promise<Page> {
  const page = await openWindow('demo', 'home')
  await scriptBridge(page, script)
  // The path starts with a slash, so `new URL` keeps the origin of the current page and drops its
  // path and query.
  const go = (route: string) => page.goto(new URL(`/${cluster.host}/${route}`, page.url()).href)
  // On the desktop the page keeps its token elsewhere.
  await go(`access_token/${await cluster.token()}`)
  // The app leaves the token's address by itself once it has dealt with it. Going to the route
  // earlier could cut off the sign-in.
  await page.waitForURL((url) => !url.pathname.includes('access_token'))
  await go(route)
  return page
}
/**
 * Runs in the page, where `scripted` lives, so `name` has to be handed over as an argument. The
 * result holds one array of arguments per matching call, in the order of the calls.
 */
const calls = (page: Page, name: string) =>
  page.evaluate((name) => scripted.calls.filter((call) => call.name === name).map(({ args }) => args), name)
const box = (page: Page) => page.getByRole('textbox', { name: 'Message the assistant' })
/**
 * This looks just once. Where the focus moves some time after a press, poll it.
 */
const hasKeyboard = (page: Page) => box(page).evaluate((field) => field === document.activeElement)

test('the keyboard goes into the panel and back to the canvas, which keeps out of it meanwhile', async () => {
  const page = await show(`blueprints/view/${await cluster.guidOf('Order intake')}`)
  const menu = page.getByRole('button', { name: 'Menu', exact: true })
  const isMenuOpen = () => menu.getAttribute('aria-expanded')
  // The canvas has to be there before the first key, or the test would say nothing about who gets
  // the keys.
  await page.locator('.bp-minimap canvas').waitFor()

  await page.keyboard.press('Control+j')
  await expect.poll(() => hasKeyboard(page)).toBe(true)
  // With the keyboard on the canvas an "m" opens the menu, as the end of this test shows. Here
  // both letters belong to the box and the menu stays shut.
  await page.keyboard.type('mm')
  expect([await box(page).inputValue(), await isMenuOpen()]).toEqual(['mm', 'false'])

  await page.keyboard.press('Escape')
  // The counterpart to the check above: without it, a menu that ignores "m" altogether would pass.
  await page.keyboard.press('m')
  await expect.poll(isMenuOpen).toBe('true')
})

test('a double click on "Open the assistant" opens the panel, and closes it no more', async () => {
  const page = await show(`blueprints/view/${await cluster.guidOf('Order intake')}`)
  // Measured once, before the panel opens, because the second press has to fall on the same spot
  // whatever is there by then.
  const { x, y } = (await page.getByRole('button', { name: 'Open the assistant' }).boundingBox())!
  // A `clickCount` of 2 makes the browser take the second press for the end of a double click,
  // even though the test waits for the focus in between.
  for (const clickCount of [1, 2]) {
    await page.mouse.move(x + 10, y + 10)
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
    await expect.poll(() => hasKeyboard(page)).toBe(true)
  }
})

test('a chart that was clicked shows no ring when the keyboard comes back from the panel', async () => {
  const page = await show('home')
  const chart = page.getByRole('slider')
  // Focus that comes from a mouse click doesn't match `:focus-visible` on a slider, so the chart
  // starts without a ring.
  await chart.click()
  await page.keyboard.press('Control+j')
  await expect.poll(() => hasKeyboard(page)).toBe(true)
  // A typed key makes the keyboard the latest input. That is when a browser may draw a ring around
  // an element that gets its focus back from a script.
  await page.keyboard.type('m')
  await page.keyboard.press('Control+j')
  // The focus has to be back first: an element without it never matches `:focus-visible`, and the
  // next check would pass for nothing.
  await expect.poll(() => chart.evaluate((element) => element === document.activeElement)).toBe(true)
  expect(await chart.evaluate((element) => element.matches(':focus-visible'))).toBe(false)
})

test('a model is picked by its number, which the box doesn’t get', async () => {
  const page = await show('home')
  await page.locator('#app h1').first().waitFor()
  await page.keyboard.press('Control+j')
  await page.getByRole('button', { name: 'Model: Large' }).click()
  // The menu takes the digit as a choice: 2 turns "Large" into "Medium". The box has the keyboard
  // again afterwards and must still be empty, so the digit wasn't passed on to it.
  await page.keyboard.press('2')
  await page.getByRole('button', { name: 'Model: Medium' }).waitFor()
  await expect.poll(() => hasKeyboard(page)).toBe(true)
  expect(await box(page).inputValue()).toBe('')
})

test('the next keys are for what was pressed last', async () => {
  const page = await show('home', { conversations: [talk('a', 'Large orders'), talk('c', 'Labels')] })
  await page.locator('#app h1').first().waitFor()
  await page.keyboard.press('Control+j')
  await page.getByRole('button', { name: 'Effort: High' }).press('Enter')
  await page.keyboard.press('ArrowLeft')
  await page.getByRole('button', { name: 'Effort: Medium' }).waitFor()
  await page.keyboard.press('Escape')

  const { x, y, width } = (await page.locator('.desk').boundingBox())!
  // A spot near the top right corner of the desk, 20 pixels in and 12 down. With x = 1000 and a
  // width of 400, the click lands at 1380.
  await page.mouse.click(x + width - 20, y + 12)
  await expect.poll(() => hasKeyboard(page)).toBe(true)

  const search = page.getByRole('textbox', { name: 'Search conversations' })
  // The second round shows that the search starts afresh: if "Large" were kept and typed on to,
  // the field would hold "LargeLabels".
  for (const words of ['Large', 'Labels']) {
    await page.getByRole('button', { name: 'Conversations', exact: true }).click()
    // Keys typed before the field has the focus would go elsewhere, and the value would lack its
    // first letters.
    await expect.poll(() => search.evaluate((field) => field === document.activeElement)).toBe(true)
    await page.keyboard.type(words)
    expect(await search.inputValue()).toBe(words)
    await page.keyboard.press('Escape')
  }
})

test('a window of its own shows what its address asks for, and leaves other clusters to their own pages', async () => {
  // An entry of the overview is given without its history, so that part is taken out.
  const { history: _, ...elsewhere } = talk('b', 'Other orders')
  const page = await show('assistant?hidesidebar=true&c=a', {
    conversations: [talk('a', 'Large orders'), talk('c', 'Labels')],
    answers: { assistantOverview: [{ host: 'b.example', name: 'B', color: '', conversations: [elsewhere] }] },
  })
  await page.getByText('All about Large orders').waitFor()
  await expect.poll(() => calls(page, 'assistantViewReady')).toHaveLength(1)

  // Right after the list has come, only a key counts.
  await page.getByRole('button', { name: /^Other orders/ }).press('Enter')
  // The press hands over the host and the conversation's id, and this page goes on showing its own
  // conversation.
  await expect.poll(() => calls(page, 'assistantSwitch')).toEqual([['b.example', 'b']])
  await page.getByText('All about Large orders').waitFor()

  const route = `/${cluster.host}/assistant?hidesidebar=true&c=c`
  // Plays the message from the desktop that sends an open window to another route. The text must
  // change from conversation "a" to "c" with no `goto` by the test.
  await page.evaluate((route) => scripted.push('onWindowNavigate', { route }), route)
  await page.getByText('All about Labels').waitFor()
})

test('a page that is loaded again shows the conversation that it showed', async () => {
  const page = await show('home', { conversations: [talk('a', 'Large orders'), talk('b', 'Labels')] })
  // Needed after each load, as a reload leaves the panel closed. The heading shows that the app is
  // there to hear the key.
  const open = async () => {
    await page.locator('#app h1').first().waitFor()
    await page.keyboard.press('Control+j')
  }
  await open()
  await page.getByRole('button', { name: 'Conversations' }).click()
  await page.getByRole('button', { name: /^Labels/ }).click()
  await page.getByText('All about Labels').waitFor()
  await page.reload()
  await open()
  await page.getByText('All about Labels').waitFor()

  await page.getByRole('button', { name: 'Start a new conversation' }).click()
  await page.reload()
  await open()
  // The greeting proves something only after the list has been asked for. Before that, the page
  // might show it merely because it doesn't know the earlier conversations yet.
  await expect.poll(() => calls(page, 'assistantList')).toHaveLength(1)
  await page.getByText('What are we building?').waitFor()
})

test('a helper that is about to start stands on the ground of its conversation', async () => {
  const lane = { id: 'conv-00000001', title: 'Count the parcels', badge: '1', shared: false, blueprints: [] }
  const history = [{ type: 'helpers-started' as const, batch: 'b', lanes: [lane], at: 1, n: 1 }]
  const page = await show('assistant?c=a', { conversations: [{ ...talk('a', 'Parcels'), history }] })
  // The history holds the start of the helper and nothing from the helper itself, which keeps its
  // lane in the starting state. The expected colour is how a browser reports a transparent
  // background.
  const ground = await page.locator('.lane.is-starting').evaluate((lane) => getComputedStyle(lane).backgroundColor)
  expect(ground).toBe('rgba(0, 0, 0, 0)')
})

/** A conversation with two helpers at work. `end` has both leave a draft of the blueprint. */
async function showHelpers() {
  const guid = await cluster.guidOf('Order intake')
  const lanes = ['conv-00000001', 'conv-00000002'].map((id, at) => {
    return { id, title: `Job ${at}`, badge: '1', shared: false, blueprints: [] }
  })
  const history = [{ type: 'helpers-started' as const, batch: 'b', lanes, at: 1, n: 1 }]
  const page = await show('assistant?c=a', { conversations: [{ ...talk('a', 'Parcels'), history }] })
  // Built from the same lanes as the start, because `helper` has to carry the id of a lane that is
  // running. Both results name the same blueprint, yet the button counts two drafts.
  const ends = lanes.map(({ id }) => {
    const changed = [{ guid, created: 0, updated: 1, removed: 0 }]
    const result = { state: 'changed' as const, changed, tested: false, published: [], answer: '' }
    return { type: 'lane-ended' as const, helper: id, ...result }
  })
  const button = (name: string) => page.getByRole('button', { name })
  async function end(): Promise<void> {
    await page.evaluate((ends) => scripted.play(ends, 'a', 0), ends)
    // Waiting here lets callers measure or press the new buttons as soon as `end` returns.
    await button('Publish all two').waitFor()
  }
  return { guid, page, button, end }
}

test('a second press at the place of "Stop all" neither meets "Publish all" nor selects words', async () => {
  const { page, button, end } = await showHelpers()
  // Taken while "Stop all" still exists. If it starts at 100 and is 80 wide, "Publish all two" has
  // to start beyond 180, out of reach of a second press at 140.
  const { x, y, width, height } = (await button('Stop all').boundingBox())!
  await button('Stop all').click()
  await end()
  expect((await button('Publish all two').boundingBox())!.x).toBeGreaterThan(x + width)
  await page.mouse.move(x + width / 2, y + height / 2)
  // Only the second half of a double click is played, since the first half has already hit "Stop
  // all".
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  const selected = () => page.evaluate(() => String(getSelection()))
  expect(await selected()).toBe('')
  // Nor does a double click beside buttons select theirs.
  await page.mouse.dblclick(x + width / 2, y + height / 2)
  expect(await selected()).not.toMatch(/View|Publish/)
})

test('after "Stop all" by keyboard the next keys are for the message box', async () => {
  const { page, button, end } = await showHelpers()
  await button('Stop all').press('Enter')
  await end()
  expect(await hasKeyboard(page)).toBe(true)
})

test('what helpers have left is looked at again when somebody removes its blueprint', async () => {
  const { guid, page, end } = await showHelpers()
  await end()
  const looks = async () => (await calls(page, 'assistantCheckLanes')).length
  // The look caused by the end of the helpers has to be over before the event is sent. Then the
  // second one can be put down to the event.
  await expect.poll(looks, { timeout: 5000 }).toBe(1)
  await cluster.asDemo(`blueprintactions/realtime/${guid}`, { event: 'blueprint-removed', message: {} })
  await expect.poll(looks, { timeout: 5000 }).toBe(2)
})

test('each draft is published from its own card, and none whose blueprint is gone', async () => {
  const [one, other] = [await cluster.guidOf('Order intake'), await cluster.guidOf('Customer portal')]
  // The numbers in `n` rise through the whole history: the first blueprint gets 0 and 1, the
  // second 2 and 3, and the end of the turn follows with 9.
  const history = [one, other].flatMap((blueprint, at) => [
    { type: 'tool-started' as const, id: `${at}`, tool: 'stage_flow', blueprint, at, n: 2 * at },
    { type: 'tool-finished' as const, id: `${at}`, tool: 'stage_flow', ok: true, at, n: 2 * at + 1 },
  ])
  const done = { type: 'turn-done' as const, ok: true, stopped: false, at: 9, n: 9 }
  const page = await show('assistant?c=a', { conversations: [{ ...talk('a', 'Orders'), history: [...history, done] }] })
  const publish = (title: string) =>
    page.locator('.bp-card', { hasText: title }).getByRole('button', { name: 'Publish' })
  await publish('Customer portal').waitFor()
  // The answer is changed before the event goes out, so whoever asks because of the event already
  // hears that this draft is taken. The other blueprint still gets null and keeps its button.
  await page.evaluate((gone) => {
    scripted.script.answers.assistantDraftTaker = (_host, _conversation, guid) => (guid === gone ? 'others' : null)
  }, other)
  await cluster.asDemo(`blueprintactions/realtime/${other}`, { event: 'blueprint-removed', message: {} })
  await publish('Customer portal').waitFor({ state: 'detached' })
  await publish('Order intake').click()
  await expect.poll(() => calls(page, 'assistantSend')).toHaveLength(1)
  // The slice leaves out the first argument and compares the conversation, the words and the
  // blueprint of the draft.
  expect((await calls(page, 'assistantSend'))[0]!.slice(1, 4)).toEqual(['a', 'Publish it', { blueprint: one }])
})

test('a conversation that is deleted here takes along what was being written for it', async () => {
  const page = await show('assistant?c=a', { conversations: [talk('a', 'Large orders')] })
  await page.getByText('All about Large orders').waitFor()
  await box(page).fill('And the small')
  await page.getByRole('button', { name: 'Delete Large orders' }).click()
  await page.getByRole('button', { name: 'Delete Large orders' }).waitFor({ state: 'detached' })
  await expect.poll(() => box(page).inputValue()).toBe('')
})

// Two different recommendations put the word "Recommended" in different places in the menu, and it
// has to fit in both.
test.each(['low', 'max'])(
  'the menu for the effort keeps its words in sight: %s is recommended',
  async (recommended) => {
    const page = await show('home')
    await page.locator('#app h1').first().waitFor()
    // Changed in place before the panel is opened, so that the menu is drawn with this
    // recommendation.
    await page.evaluate((recommended) => {
      const status = scripted.script.answers.assistantStatus as { engine: object }
      Object.assign(status.engine, { recommended })
    }, recommended)
    await page.keyboard.press('Control+j')
    await page.getByRole('button', { name: 'Effort: High' }).press('Enter')
    const menu = page.getByRole('dialog', { name: 'Effort' })
    // Both edges are compared: in a menu from 100 to 400, a word from 350 to 410 would fail the
    // second check.
    const [around, word] = [(await menu.boundingBox())!, (await menu.getByText('Recommended').boundingBox())!]
    expect(word.x).toBeGreaterThan(around.x)
    expect(word.x + word.width).toBeLessThan(around.x + around.width)

    const help = menu.getByText(/^More effort thinks longer/)
    expect(await help.isVisible()).toBe(false)
    await page.keyboard.press('Tab')
    await help.waitFor()
  },
)
