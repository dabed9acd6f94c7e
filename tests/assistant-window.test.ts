/*
 * Tests the Assistant's window that holds a page for each of two clusters, through the running
 * studio and its bridge `kelmDesktop`. `open` calls the bridge from a cluster's own window, and
 * `pageOf` then finds that cluster's page in the shared one. Both pages stay loaded while one is
 * on screen, so tests can question the hidden one too. Clusters, sign-ins and typed texts carry
 * over from test to test, which makes their order matter: one restarts the studio, and the last
 * signs out of `here`.
 */
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { askingCard } from './support/cards'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// One window for two clusters. One of them is "localhost", whose sign-in page is reached over plain http.
type Cluster = Awaited<ReturnType<typeof startCluster>>
let [here, there] = [] as unknown as [Cluster, Cluster]
let studio: Awaited<ReturnType<typeof startStudio>>
/**
 * Made once for the whole file, because the restarted studio has to find what the first one has
 * stored.
 */
const data = newDataDir()

beforeAll(async () => {
  here = await startCluster('localhost')
  // With the same seed it would give the same tokens.
  there = await startCluster(ownAddress(), { seed: 'there' })
  studio = await startStudio(data, { program: 'dev-host.js' })
  // `ownWindow` looks for a window that is already there, so both clusters need theirs before the
  // first test.
  await studio.open(here, 'home')
  await studio.open(there, 'home')
})
afterAll(cleanUp)

const ownWindow = ({ host }: Cluster) => studio.frame(`//app.kelm-studio.localhost/${host}/`)
/** The cluster's page in the Assistant's window. */
const pageOf = async ({ host }: Cluster): Promise<Frame> => {
  // The own window can have the same path, but its address starts with `//app.`. Null makes
  // `until` ask again until the Assistant's page turns up.
  const page = await until(async () => {
    const found = await studio.frame(`/${host}/assistant`)
    return found.url().includes('//app.') ? null : found
  })
  await page.waitForLoadState()
  return page
}
/**
 * Judged from the frame element around the page, since a document can't tell from its own styles
 * that its frame is hidden.
 */
const isOnScreen = async (page: Frame) =>
  (await page.frameElement()).evaluate((frame) => getComputedStyle(frame as Element).visibility === 'visible')
const isSignedIn = (page: Frame, { host }: Cluster) =>
  until(() =>
    page
      .evaluate(async (host) => (await kelmDesktop!.assistantStatus(host)).state === 'ready', host)
      // The page may be loaded again just then.
      .catch(() => false),
  )
/** A press on "Assistant" in the cluster's own window. */
async function open(cluster: Cluster): Promise<Frame> {
  const own = await ownWindow(cluster)
  // The bridge has to report this cluster as ready before the window is asked for.
  await isSignedIn(own, cluster)
  await own.evaluate((host) => kelmDesktop!.assistantOpenWindow(host), cluster.host)
  return pageOf(cluster)
}
const messageBox = (page: Frame) => page.getByRole('textbox', { name: 'Message the assistant' })
const switchTo = (from: Frame, { host }: Cluster) => from.evaluate((to) => kelmDesktop!.assistantSwitch(to), host)

it('who begins a conversation on another cluster writes it there, and no further press of theirs leads away', async () => {
  let page = await open(here)
  await messageBox(page).waitFor()
  // The first time that cluster's page has to be loaded; then both are there.
  for (const to of [there, here, there]) {
    // The section without `aria-current` belongs to the cluster that isn't shown, so each round
    // leads to the other one.
    await page.locator('section:not([aria-current]) header button').click()
    // This is the further press from the title. It must not work the button again and lead back.
    // It may end up in the box as a space, which is why the expected text allows one in front.
    await page.page().keyboard.press('Space')
    page = await pageOf(to)
    const box = messageBox(page)
    // Each frame has its own active element, so the box can be active in a frame that doesn't get
    // the keys. `hasFocus` settles that.
    await expect.poll(() => box.evaluate((one) => one === document.activeElement && document.hasFocus())).toBe(true)
    await page.page().keyboard.type('and the orders')
    expect([await box.inputValue(), await isOnScreen(page)]).toEqual([
      expect.stringMatching(/^ ?and the orders$/),
      true,
    ])
    // Typed text is kept for each cluster, and a later test expects to find the second cluster's
    // box empty.
    await box.fill('')
  }
})

it('shows a page for each cluster, and each acts on its own alone', async () => {
  const first = await open(here)
  await isSignedIn(first, here)
  expect(await isOnScreen(first)).toBe(true)
  const overview = await first.evaluate(() => kelmDesktop!.assistantOverview())
  expect(overview.map(({ host }) => host).toSorted()).toEqual([here.host, there.host].toSorted())

  expect(await switchTo(first, there)).toBe(true)
  const second = await pageOf(there)
  await isSignedIn(second, there)
  // Both are asked together, because the switch is complete only when one page has appeared and
  // the other has gone.
  await until(async () => (await isOnScreen(second)) && !(await isOnScreen(first)))

  // Not even under another cluster's address.
  const reached = await first.evaluate(
    async ([own, other]) => {
      // Changes the address without loading anything, so the page of one cluster now claims to be
      // the other's. The bridge has to go by something else than this address.
      history.replaceState(null, '', `/${other}/assistant`)
      const answers = [
        await kelmDesktop!.vaultGet(other!),
        await kelmDesktop!.assistantList(other!),
        (await kelmDesktop!.assistantStatus(other!)).state,
        await kelmDesktop!.agentList(other!),
        await kelmDesktop!.cacheList(other!),
        await fetch(`http://${other}:8000/api/v1/users/me`).then(
          () => 'read',
          () => 'not read',
        ),
      ]
      // Put back because `pageOf` finds pages by address: under the wrong one, this page could be
      // taken for the other cluster's.
      history.replaceState(null, '', `/${own}/assistant?hidesidebar=true`)
      return answers
    },
    [here.host, there.host],
  )
  expect(reached).toEqual([null, [], 'unavailable', [], [], 'not read'])
})

it('lists a cluster as soon as somebody signs in to it', async () => {
  const page = await open(here)
  await isSignedIn(page, here)
  // Done in the other cluster's window, so the news has to reach this page without a reload.
  await (await ownWindow(there)).evaluate(() => kelmDesktop!.rememberCluster('new.example'))
  await page.getByText('new.example').waitFor()
})

it('what was half typed outlives a switch and a restart, and belongs to its cluster', async () => {
  const typed = messageBox(await open(here))
  await typed.fill('half a sentence')
  const other = await open(there)
  expect(await messageBox(other).inputValue()).toBe('')
  await messageBox(other).fill('another one')
  // The page was only hidden meanwhile, so `typed` still points to a living box. After the restart
  // below, the boxes have to be looked up anew.
  await open(here)
  expect(await typed.inputValue()).toBe('half a sentence')

  // As long as a text may take to the disk.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await studio.quit()
  studio = await startStudio(data, { program: 'dev-host.js' })
  // In the other order than before.
  for (const [cluster, text] of [
    [there, 'another one'],
    [here, 'half a sentence'],
  ] as const) {
    const box = messageBox(await open(cluster))
    await expect.poll(() => box.inputValue(), { timeout: 10_000 }).toBe(text)
  }
})

it('tells a page of its own conversations, and has their questions over it alone', async () => {
  // Opened first, so that `page` is the one on screen when the question comes.
  const other = await open(there)
  const page = await open(here)
  type Heard = typeof globalThis & { heard: string[] }
  for (const one of [page, other])
    await one.evaluate(() => {
      // Every page keeps a list of its own. Events of a conversation go in by their type, changes
      // of the overview as "list".
      const heard = ((globalThis as Heard).heard = [] as string[])
      kelmDesktop!.onAssistantEvent(({ type }) => heard.push(type))
      kelmDesktop!.onAssistantOverviewChanged(() => heard.push('list'))
    })
  // Ten steps, as the tenth is the first with a number of two digits, and that number is measured
  // below.
  const plan = {
    summary: 'Keep returns',
    steps: Array.from({ length: 10 }, () => ({ title: 'Make a storage' })),
    storages: ['returns_kept'],
  }
  await messageBox(page).fill(`call mcp__studio__studio_propose_plan ${JSON.stringify(plan)}`)
  await messageBox(page).press('Enter')
  const card = await until(() => askingCard(page.page()))
  await card.getByText('Start this plan?').waitFor()
  expect(await isOnScreen(card)).toBe(true)
  // What scrolls cuts off all beside it: there has to be room for the number of the last step.
  const [room, number] = await card.locator('.words ol').evaluate((list) => {
    const style = getComputedStyle(list)
    // A canvas with the list's own font gives the width of "10. " in pixels. With 20 for the
    // number, a padding of 24 passes and one of 18 would cut it off.
    const pen = document.createElement('canvas').getContext('2d')!
    pen.font = style.font
    return [parseFloat(style.paddingLeft), pen.measureText('10. ').width]
  })
  expect(room).toBeGreaterThan(number!)
  await open(there)
  // The card is a frame of its own, so it has to be hidden and shown again along with the page
  // that it belongs to.
  await expect.poll(() => isOnScreen(card)).toBe(false)
  await open(here)
  await expect.poll(() => isOnScreen(card)).toBe(true)
  await card.getByRole('button', { name: 'Not now' }).click()
  // Once the turn is over for this page, the other one can be asked what it heard. The set drops
  // repeats: changes of the list must have come, and nothing of the turn itself.
  await until(() => page.evaluate(() => (globalThis as Heard).heard.includes('turn-done')))
  expect(new Set(await other.evaluate(() => (globalThis as Heard).heard))).toEqual(new Set(['list']))
})

it('who signs out in the own window is signed out here, and who signs in there goes on here', async () => {
  const own = await ownWindow(here)
  const page = await open(here)
  await isSignedIn(page, here)
  await own.getByRole('button', { name: 'Sign out' }).click()
  await own.getByRole('dialog').getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('button', { name: 'Sign In' }).waitFor()
  // The whole list is compared: the entry of this cluster is gone, and the other cluster's sign-in
  // is untouched.
  expect(await page.evaluate(() => kelmDesktop!.vaultList())).toEqual([{ host: there.host, username: 'demo' }])

  // A login page has no place here. The press leads to a window of the cluster's own.
  await page.getByRole('button', { name: 'Sign In' }).click()
  await (await ownWindow(here)).getByRole('button', { name: 'Sign In' }).click()
  const login = await studio.frame(`${here.host}:8000/login`)
  // Somebody other than "demo" signs in, so the new entry can't be mistaken for the old one.
  await login.fill('#username', 'ines')
  await login.fill('#password', 'any')
  await login.press('#password', 'Enter')
  await isSignedIn(page, here)
  expect(await page.evaluate(() => kelmDesktop!.vaultList())).toContainEqual({ host: here.host, username: 'ines' })
  // What the one before has typed is not for her.
  expect(await messageBox(page).inputValue()).toBe('')
})
