/*
 * Drives the studio through sign-in, two clusters, a restart and a lost connection, and looks at
 * what it leaves on disk. The tests build on each other and need their order: the first signs in
 * at localhost, later ones work in that window, and the link test counts on the second cluster
 * having been opened before it. They share one data directory, whose JSON files show what the
 * studio has written, and the studio variable, which the restart replaces. The last test quits the
 * studio, so nothing that needs it running can follow.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, launch, newDataDir, readJson, startCluster, startStudio, until } from './support/studio'

// The sign-in page of a cluster is reached over plain http under the name "localhost" only.
let cluster: Awaited<ReturnType<typeof startCluster>>
let other: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
/**
 * Outlives a single studio: the restart and the extra launches use it again, which is how they
 * meet the sessions and windows of the first one.
 */
const data = newDataDir()

beforeAll(async () => {
  cluster = await startCluster('localhost')
  other = await startCluster('127.0.0.31')
  studio = await startStudio(data)
})
afterAll(cleanUp)

it('signs in on the cluster’s own page and comes back', async () => {
  const start = await studio.frame('//app.')
  await start.fill('#host', 'localhost')
  await start.press('#host', 'Enter')

  const login = await studio.frame('localhost:8000/login')
  // The bridge is there, but a page of a cluster gets nothing from it, whatever its address says.
  const asked = () =>
    Promise.all([
      kelmDesktop!.vaultList(),
      kelmDesktop!.listClusters(),
      kelmDesktop!.saveRoute('localhost', '/localhost/home'),
    ])
  expect(await login.evaluate(asked)).toEqual([[], [], undefined])
  await login.fill('input[type=password]', 'any')
  await login.press('input[type=password]', 'Enter')

  const home = await studio.frame('//app.kelm-studio.localhost/localhost/')
  await home.getByText('Halden & Moss').waitFor()
  await home.locator('.side > footer', { hasText: 'Robin Vale' }).waitFor()
  expect(Object.keys(readJson(data, 'sessions.json').records)).toEqual(['localhost'])
})

it('lets a page act on its own cluster only', async () => {
  const home = await studio.frame('/localhost/')
  const answers = await home.evaluate(async () => {
    const flow = { guid: `${'a'.repeat(64)}b12`, title: 'Flow', category: 'x', updated: 1, actions: [] }
    const own = await kelmDesktop!.cachePut('localhost', flow)
    const foreign = await kelmDesktop!.cachePut('127.0.0.31', flow)
    // A frame inside the page gets its bridge only once it has loaded.
    const frame = document.createElement('iframe')
    // Listens before the frame is given an address and attached, so that its load event can't be
    // missed.
    const loaded = new Promise((resolve) => frame.addEventListener('load', resolve))
    frame.src = location.href
    document.body.append(frame)
    await loaded
    const inner = frame.contentWindow as unknown as typeof globalThis
    // The cache of localhost has just taken a flow from the outer page, so the empty list is a
    // refusal and not an empty cache.
    const embedded = [await inner.kelmDesktop!.vaultList(), await inner.kelmDesktop!.cacheList('localhost')]
    frame.remove()
    return { own, foreign, embedded, foreignList: await kelmDesktop!.cacheList('127.0.0.31') }
  })
  expect(answers).toEqual({ own: true, foreign: false, embedded: [[], []], foreignList: [] })
})

it('opens another cluster in a window of its own and comes back to both after a restart', async () => {
  const home = await studio.frame('/localhost/')
  const session = { host: other.host, username: 'demo', token: await other.token() }
  const opened = await home.evaluate(async (session) => {
    await kelmDesktop!.vaultSave(session)
    await kelmDesktop!.rememberCluster(session.host)
    return kelmDesktop!.openCluster(session.host, `/${session.host}/users/overview`)
  }, session)
  expect(opened).toBe(true)
  await (
    await studio.frame(`/${other.host}/users/overview`)
  )
    .locator('.side > footer', { hasText: 'Robin Vale' })
    .waitFor()
  // Waits for the route on disk, since quitting earlier could leave an older one there to come
  // back to. The host may have no entry yet, hence the optional step.
  await until(() => readJson(data, 'window-state.json')[other.host]?.route === `/${other.host}/users/overview`)
  await home.getByRole('link', { name: 'Cluster Usage' }).click()
  await until(() => readJson(data, 'window-state.json').localhost?.route === '/localhost/usage')

  await studio.quit()
  const bounds = readJson(data, 'window-state.json').localhost.bounds
  expect(bounds.width).toBeGreaterThan(1000)

  // Frames of the studio that has quit are of no use any more, so both windows are looked up anew.
  studio = await startStudio(data)
  await (await studio.frame('/localhost/usage')).locator('.side > footer', { hasText: 'Robin Vale' }).waitFor()
  await (
    await studio.frame(`/${other.host}/users/overview`)
  )
    .locator('.side > footer', { hasText: 'Robin Vale' })
    .waitFor()
})

it('hands a second launch over to the running studio', async () => {
  const second = launch(data)
  await second.gone
  expect(second.output()).toBe('')

  const withLink = launch(data, [`kelm://${other.host}/settings`])
  await withLink.gone
  await studio.frame(`/${other.host}/`)
  // Order counts here, and a second entry for the host of the link would fail: its window was open
  // already.
  expect(readJson(data, 'settings.json').values.windows.lastOpen).toEqual(['localhost', other.host])
})

it('notices when the cluster goes away and comes back', async () => {
  const home = await studio.frame('/localhost/')
  await home.getByRole('link', { name: 'General Information' }).click()
  await home.getByText('HTTP Traffic').waitFor()
  // A reload would lose this class, so finding it at the end shows that the page itself recovered.
  await home.evaluate(() => document.body.classList.add('same-page'))
  await cluster.control('down', { ms: 60_000 })
  const notice = home.getByRole('alertdialog')
  await notice.waitFor()
  await cluster.control('drop') // It is back at once.
  await notice.waitFor({ state: 'detached' })
  expect(await home.locator('body.same-page').count()).toBe(1)
})

it('leaves no token in the clear, in any file or log', async () => {
  const token = await cluster.token()
  const home = await studio.frame('/localhost/')
  // A counter-check: if this mark weren't found on disk, not finding the token would prove little.
  await home.evaluate(() => sessionStorage.setItem('mark', 'stored by this page'))
  await studio.quit()
  // Read after the studio has quit, so that files it writes on its way out are included. Folders
  // are dropped, as reading one as a file throws.
  const bytes = readdirSync(data, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name)))
  // Searched as bytes: in a text of that encoding it would be found at even places only.
  const isOnDisk = (text: string) =>
    bytes.some((file) => file.includes(text) || file.includes(Buffer.from(text, 'utf16le')))
  // The browser writes down what pages store.
  expect([isOnDisk('stored by this page'), isOnDisk(token), studio.output().includes(token)]).toEqual([
    true,
    false,
    false,
  ])
})
