/*
 * Runs the window manager together with the page records, the bridge channels, the stored state
 * and the list of open windows, all on a fake runtime. Before each test a host starts on empty
 * storage with one launch window. Tests then act as a page does, by navigating and asking over the
 * bridge, or as the operator does, by closing, quitting and pressing keys. Storage is an object
 * outside of the host, so a second start on the same object stands for a restart.
 */
import type { BoxOptions } from '#runtime/types'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createHostBridge } from '../../lib/bridge'
import { createOpenWindows } from './open-windows'
import { isAppSchemeUrl } from '../../lib/request-host'
import { createFakeRuntime, senderOf } from '../../lib/runtime-fake'
import type { FakeWindow } from '../../lib/runtime-fake'
import { createPages } from './pages'
import { registerWindows } from './window-channels'
import { createWindowManager } from './window-manager'
import { createWindowState } from './window-state'

const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() }

/** The host as `main` puts it together, as far as windows go; what it stores outlives a restart. */
function start(stored: { windows: Record<string, unknown>; settings: Record<string, unknown> }) {
  const fake = createFakeRuntime()
  const { runtime } = fake
  // Reading hands out a copy, so a change made by the state counts as stored only once it is
  // written.
  const state = createWindowState({
    file: { read: () => structuredClone(stored.windows), write: (value) => Boolean((stored.windows = value)) },
    // The clock stands still, so nothing stored depends on when a test runs.
    now: () => 1,
  })
  const links: string[] = []
  const signIns: string[] = []
  // The callbacks name bridge and openWindows, which are declared further down and need the
  // manager themselves. Arrow functions look them up only when called; passing openWindows.persist
  // directly would throw here.
  const manager = createWindowManager({
    windows: runtime.windows,
    dialogs: runtime.dialogs,
    state,
    log,
    isStudioUrl: isAppSchemeUrl,
    load: ({ page }, route) => void page.load(`kelm-studio://app${route || '/'}`),
    navigate: ({ page }, route) => bridge.push(page, 'onWindowNavigate', { route }),
    decorate: () => {},
    onClaimed: () => openWindows.persist(),
    onSignIn: (cluster) => void signIns.push(cluster),
    onSignInLeft: (cluster) => void signIns.push(`${cluster} left`),
    onClosed: () => openWindows.persist(),
    onStayed: () => openWindows.quitCancelled(),
    openExternal: runtime.shell.openExternal,
    openLink: (link) => void links.push(link),
  })
  const openWindows = createOpenWindows({
    settings: {
      get: (key) => stored.settings[key] ?? null,
      // The assignment yields the stored value, so storing an object reports success.
      set: (key, value) => Boolean((stored.settings[key] = value)),
    },
    manager,
    quitsWithLastWindow: true,
  })
  const pages = createPages({ ...runtime, hostOf: manager.hostOf })
  const bridge = createHostBridge({
    bridge: runtime.bridge,
    isStudioUrl: isAppSchemeUrl,
    recordOf: pages.recordOf,
    logger: () => log,
  })
  const { broadcastOpenClusters } = registerWindows({
    bridge,
    manager,
    state,
    windows: runtime.windows,
    pages,
    onRouteSaved: () => {},
    log,
    registry: { knows: (host) => host.endsWith('.example') },
  })
  runtime.app.on('before-quit', openWindows.quitBegins)
  // Completes quitsWithLastWindow above: once no window is left, the app quits as well.
  runtime.app.on('all-closed', () => void runtime.app.quit())
  // Comes after the wiring, since windows that open here may call back into what is set up above.
  openWindows.reopen()
  return {
    ...fake,
    manager,
    links,
    signIns,
    broadcastOpenClusters,
    // A function, so that a test gets the addresses of the moment at which it asks.
    addresses: () => fake.windows.map(({ page }) => page.url()),
  }
}

let stored: Parameters<typeof start>[0]
let host: ReturnType<typeof start>
let first: FakeWindow
beforeEach(() => {
  stored = { windows: {}, settings: {} }
  host = start(stored)
  first = host.windows[0]!
})

/**
 * Moves the page to the route and then reports it, with the first path segment as the host:
 * "/a.example/home" is sent for a.example. What is given as frame alters the sender, such as its
 * address or whether it is the top frame.
 */
const report = (win: FakeWindow, route: string, frame = {}) => {
  win.page.goTo(`kelm-studio://app${route}`)
  return host.ask(senderOf(win.page, frame), 'saveRoute', route.split('/')[1], route)
}

describe('one window per cluster', () => {
  test('the launch window is claimed by the cluster that it signs in to', async () => {
    // The host is reported as A.example and listed as a.example: case makes no difference to which
    // cluster is meant.
    await report(first, '/A.example/home')
    expect(host.manager.listOpen()).toEqual([{ host: 'a.example', title: 'a.example' }])
    // Opening a cluster that already has a window restores and focuses that one, so the count
    // stays at one.
    first.state.minimized = true
    expect(await host.ask(senderOf(first.page), 'openCluster', 'a.example')).toBe(true)
    expect([host.windows.length, first.minimized(), first.focused()]).toEqual([1, false, true])

    // A report cannot take a cluster from the window that holds it, and the second window keeps
    // b.example.
    const second = host.manager.openCluster('b.example') as FakeWindow
    await report(second, '/a.example/home')
    expect(host.manager.windowFor('a.example')).toBe(first)
    expect(host.manager.hostOf(second.page)).toBe('b.example')

    // The first window now moves on to c.example and gives up a.example. The second does not
    // inherit it, although its page stands there.
    await report(first, '/c.example/home')
    expect(host.manager.listOpen().map((entry) => entry.host)).toEqual(['b.example', 'c.example'])
    first.destroy()
    expect(host.manager.getMainWindow()).toBe(second)
  })

  test('a window that signs out is no longer the window of its cluster', async () => {
    await report(first, '/a.example/home')
    const second = host.manager.openCluster('b.example') as FakeWindow
    // The first window does not hold b.example, so this release changes nothing; the next one, in
    // other case, does take effect.
    host.manager.release('b.example', first.page)
    host.manager.release('A.example', first.page)
    // The stored list is already up to date after a release, without a quit.
    expect(stored.settings.windows).toEqual({ lastOpen: ['b.example'] })
    expect(host.manager.openCluster('b.example')).toBe(second)
    expect(host.manager.openCluster('a.example')).not.toBe(first)
  })

  test('a window that signs out leaves its cluster to another window there', async () => {
    await report(first, '/a.example/home')
    const second = host.manager.createWindow() as FakeWindow
    await report(second, '/a.example/usage')
    // The answer is true because the second window stands on the same cluster and takes it over.
    expect(host.manager.release('a.example', first.page)).toBe(true)
    expect(host.manager.openCluster('a.example')).toBe(second)
    // With the first window gone from a.example there is no other to take over, so the release
    // below answers false.
    first.page.goTo('kelm-studio://app/')
    expect(host.manager.release('a.example', second.page)).toBe(false)
  })

  test('a window that closes leaves its cluster to another window there', async () => {
    await report(first, '/a.example/home')
    const second = host.manager.createWindow() as FakeWindow
    await report(second, '/a.example/usage')
    first.destroy()
    expect(host.manager.windowFor('a.example')).toBe(second)
    // The cluster stays in the stored list, now by way of its second window.
    expect(stored.settings.windows).toEqual({ lastOpen: ['a.example'] })
  })

  test('a page opens known clusters only, and moves an open one in place', async () => {
    const open = (...args: unknown[]) => host.ask(senderOf(first.page), 'openCluster', ...args)
    // The registry of this host knows only names that end in .example.
    expect(await open('unknown.test')).toBe(false)
    // A token is refused both as a part of the path and in the query, and the count below shows
    // that no window opened for it.
    expect(await open('a.example', '/a.example/access_token/1-x')).toBe(false)
    expect(await open('a.example', '/a.example/home?access_token=1-x')).toBe(false)
    expect(host.windows).toHaveLength(1)

    // A foreign address given as the route does not stop the cluster from opening; it opens on its
    // home instead.
    expect(await open('A.example', 'https://evil.example/')).toBe(true)
    // The window is there but has not loaded, so this route is held back and causes no second
    // load.
    expect(await open('a.example', '/a.example/blueprints')).toBe(true)
    expect(host.windows).toHaveLength(2)
    const { page } = host.windows[1]!
    expect(page.loads).toEqual(['kelm-studio://app/a.example/home'])
    // In a web address backslashes count as slashes, so this one would resolve to "/evil.example".
    // The answer is true as the cluster is known, but the route held back remains the one before.
    expect(await open('a.example', '/a.example/x\\..\\..\\evil.example')).toBe(true)
    // The page hears nothing before it has loaded.
    expect(page.pushes('onWindowNavigate')).toEqual([])
    page.emit('loaded')
    expect(page.pushes('onWindowNavigate')).toEqual([{ route: '/a.example/blueprints' }])
    await open('a.example', '/a.example/home')
    // After this event the page counts as not loaded again. The usage route waits for the next
    // "loaded", and until then there are two pushes.
    page.emit('replaced')
    await open('a.example', '/a.example/usage')
    expect(page.pushes('onWindowNavigate')).toHaveLength(2)
    page.emit('loaded')
    expect(page.pushes('onWindowNavigate')[2]).toEqual({ route: '/a.example/usage' })

    // The first window holds no cluster, yet it hears of the list, since the broadcast goes to the
    // pages of all windows.
    host.broadcastOpenClusters()
    expect(first.page.pushes('onOpenClustersChanged')).toEqual([[{ host: 'a.example', title: 'a.example' }]])
  })
})

// Each case spoils one thing in a report that would otherwise count: the sender's address, its
// frame or the route.
describe('a route report', () => {
  test.each([
    ['of a login page', '/a.example/home', { url: 'https://a.example/login' }],
    ['of an embedded frame', '/a.example/home', { top: false }],
    ['of a page on another cluster', '/a.example/home', { url: 'kelm-studio://app/b.example/home' }],
    ['that carries a token', '/a.example/access_token/1-x', {}],
  ])('%s neither claims the window nor is kept', async (_, route, frame) => {
    await report(first, route, frame)
    expect(host.manager.listOpen()).toEqual([])
    expect(stored.windows).toEqual({})
  })

  test('must lie below its cluster, and come from a window of the studio', async () => {
    first.page.goTo('kelm-studio://app/a.example/home')
    // The page and the host agree here; only the route names another cluster.
    await host.ask(senderOf(first.page), 'saveRoute', 'a.example', '/b.example/home')
    // This window comes from the runtime and not from the manager, so its report is dropped
    // although host and route match.
    const hidden = host.runtime.windows.create({ hidden: true })
    await report(hidden, '/a.example/blueprints/view/canvas')
    expect(stored.windows).toEqual({})
  })
})

test('a restart brings the windows of the quit back, each on its route and place', async () => {
  await report(first, '/a.example/blueprints')
  const second = host.manager.openCluster('b.example') as FakeWindow
  await report(second, '/b.example/users?page=2')
  // Moved after the last report, so the place must be picked up by the time of the quit.
  first.state.bounds = { x: 20, y: 30, width: 1200, height: 800 }
  await host.runtime.app.quit()

  host = start(stored)
  expect(host.addresses()).toEqual([
    'kelm-studio://app/a.example/blueprints',
    'kelm-studio://app/b.example/users?page=2',
  ])
  expect(host.windows[0]!.options.bounds).toEqual({ x: 20, y: 30, width: 1200, height: 800 })

  // A console, say, stays open for a moment longer than the canvas that opened it.
  host.runtime.windows.create({})
  // Closed one after the other, not by a quit. Only the cluster whose window went last is
  // remembered, so b.example comes back and a.example doesn't.
  for (const win of host.runtime.windows.all()) await (win as FakeWindow).close()
  host = start(stored)
  expect(host.addresses()).toEqual(['kelm-studio://app/b.example/users?page=2'])

  // The last window to close is still remembered, else the next start would have nothing to bring
  // back.
  await host.windows[0]!.close()
  expect(start(stored).addresses()).toEqual(['kelm-studio://app/b.example/users?page=2'])
})

test('a cluster comes back into a window that can only say what went wrong', async () => {
  await report(first, '/a.example/blueprints/view/g1')
  // Does what a status page does: the data: scheme is all that it is recognised by.
  const crash = () => first.page.load('data:text/html,The studio stopped responding')
  await crash()
  host.manager.openCluster('a.example')
  // A status page could not act on a pushed route, so the window loads an address, here the last
  // one reported before the crash.
  expect(first.page.loads.at(-1)).toBe('kelm-studio://app/a.example/blueprints/view/g1')

  await crash()
  // A route asked for by name goes before the stored one, and it is loaded for the same reason.
  host.manager.showRoute('a.example', '/a.example/users')
  expect(first.page.loads.at(-1)).toBe('kelm-studio://app/a.example/users')
  expect(host.windows).toHaveLength(1)
})

test('hosts that someone wrote into the settings are checked', () => {
  // Only the last entry is a usable host. It has no stored route, so its window opens on the home
  // of the cluster.
  stored.settings.windows = { lastOpen: ['.', 'a/b', 7, 'a.example'] }
  expect(start(stored).addresses()).toEqual(['kelm-studio://app/a.example/home'])
})

test('a quit that the operator cancels leaves the rest running and remembered', async () => {
  await report(first, '/a.example/home')
  const route = '/b.example/blueprints/view/g1'
  const second = host.manager.openCluster('b.example', { route }) as FakeWindow
  // A page that holds work makes the close ask first, and the reason selects the words of the box.
  Object.assign(second.page, { holdsWork: true, reason: 'refused' })
  const willQuit = vi.fn()
  host.runtime.app.on('will-quit', willQuit)
  // No answer is queued, so the box keeps the window open and the quit ends there.
  await host.runtime.app.quit()
  expect(host.boxes[0]).toMatchObject({ message: 'Some changes on this canvas were not saved' })
  expect(willQuit).not.toHaveBeenCalled()
  expect(stored.settings.windows).toEqual({ lastOpen: ['a.example', 'b.example'] })

  // Shows that the list is written again after a cancelled quit; a host that still believed it was
  // quitting would leave c.example out.
  host.manager.openCluster('c.example')
  expect(stored.settings.windows).toEqual({ lastOpen: ['a.example', 'b.example', 'c.example'] })
  // The index of "Leave" among the buttons.
  host.answers.push(1)
  await host.runtime.app.quit()
  expect(willQuit).toHaveBeenCalledOnce()
})

// An empty reason gets the general words on a canvas as well as elsewhere, while the named ones
// bring words of their own.
test.each([
  ['/b.example/users/view/g1', '', 'Your changes on this page are not saved'],
  ['/b.example/blueprints/view/g1', '', 'Your changes on this page are not saved'],
  ['/b.example/blueprints/view/g1', 'live-run', 'A production run has not answered yet'],
  ['/b.example/blueprints/view/g1', 'unsent', 'Your last changes have not reached the cluster'],
])('closing %s, which holds something (%s), asks in words that are true', async (route, reason, message) => {
  const win = host.manager.openCluster('b.example', { route }) as FakeWindow
  Object.assign(win.page, { holdsWork: true, reason })
  // The box gets no answer that means leaving, so the window must still be there afterwards.
  await win.close()
  expect([host.boxes[0]!.message, win.destroyed]).toEqual([message, false])
})

/** A box that nobody answers. */
async function untilOver({ signal }: BoxOptions) {
  // Settles only when unload aborts the question. Button 0 is "Stay", so a window that closes
  // after this does so because nothing is held any more, not because of the answer.
  await new Promise((resolve) => signal!.addEventListener('abort', resolve))
  return { button: 0, checked: false as const }
}

// A page that is no canvas is asked again whatever its reason. A canvas is asked again only for
// "saving", so that is its one case here.
test.each([
  ['/b.example/templates', ''],
  ['/b.example/templates', 'kept'],
  ['/b.example/blueprints/view/g1', 'saving'],
])('the window of %s closes without an answer once its page has saved what it held (%s)', async (route, reason) => {
  const win = host.manager.openCluster('b.example', { route }) as FakeWindow
  Object.assign(win.page, { holdsWork: true, reason })
  vi.spyOn(host.runtime.dialogs, 'message').mockImplementation(untilOver)
  // Must not be awaited yet: the box ends only when the page's answer changes, and that happens on
  // the next line. The host then notices at its next look, a quarter of a second apart.
  const closed = win.close()
  win.page.holdsWork = false
  await closed
  expect(win.destroyed).toBe(true)
})

test('a save that fails while its window is to close leads to another question', async () => {
  const win = host.manager.openCluster('b.example', { route: '/b.example/blueprints/view/g1' }) as FakeWindow
  Object.assign(win.page, { holdsWork: true, reason: 'saving' })
  // Only the first box hangs; the second comes from the fake itself and keeps the window open.
  const asked = vi.spyOn(host.runtime.dialogs, 'message').mockImplementationOnce(untilOver)
  const closed = win.close()
  // The reason turns from "saving" into "refused". That aborts the first box, and unload starts
  // over with the new reason.
  win.page.reason = 'refused'
  await closed
  expect(asked.mock.lastCall![0].message).toBe('Some changes on this canvas were not saved')
  expect(win.destroyed).toBe(false)
})

test('a window that a canvas opened is asked about by what it holds itself', async () => {
  const canvas = host.manager.openCluster('b.example', { route: '/b.example/blueprints/view/g1' }) as FakeWindow
  const code = host.runtime.windows.create({}) as FakeWindow
  // The runtime hands on the rules of the page that opened it.
  code.page.policy({ unload: canvas.page.rules.unload })
  void code.page.load('kelm-studio://app/b.example/codeeditor/g2')
  code.page.holdsWork = true
  // The rule was made for the canvas but is handed the window that asks, so the address and the
  // work of the code editor count.
  await code.close()
  expect(host.boxes[0]!.message).toBe('Your changes on this page are not saved')
})

describe('where a page may send its window', () => {
  // The query marks this as a sign-in for the studio. The way back lies on another host, with the
  // cluster and its token in the path.
  const login = 'https://a.example/login?redirect=studio&studio=login'
  const back = 'https://web.example/a.example/access_token/1-x'

  test('a sign-in that the studio started comes back into the studio, once', () => {
    // True means that the navigation may go ahead. A further page of the same cluster belongs to
    // the same sign-in, so only one is reported.
    expect(first.page.goTo(login)).toBe(true)
    expect(first.page.goTo('https://a.example/consent')).toBe(true)
    expect(host.signIns).toEqual(['a.example'])
    // The navigation itself is stopped, and the host loads the same path under the studio's own
    // address.
    expect(first.page.goTo(back)).toBe(false)
    expect(first.page.url()).toBe('kelm-studio://app/a.example/access_token/1-x')
    // The sign-in is over by now, so the same address is refused and the token is loaded once
    // only.
    expect(first.page.goTo(back)).toBe(false)
    expect(first.page.loads.filter((url) => url.includes('1-x'))).toHaveLength(1)
  })

  test('leads back to the studio from a login page, also from one that does not load', () => {
    // Looked up anew at each call, because the key is bound only while a login page is shown.
    const back = () => first.page.rules.keys?.['Alt+ArrowLeft']
    first.page.goTo(login)
    back()!()
    expect([first.page.url(), back()]).toEqual(['kelm-studio://app/', undefined])
    first.page.goTo(login)
    // A failed load returns to the path of the cluster, whereas the key above led to the root.
    host.manager.signInFailed(first, login, 'ERR_CONNECTION_REFUSED (-102)')
    expect([first.page.url(), back()]).toEqual(['kelm-studio://app/a.example/', undefined])
  })

  test('tells of a sign-in that is given up, with its window too, and not of one that goes on', async () => {
    first.page.goTo(login)
    first.page.rules.keys!['Alt+ArrowLeft']!()
    // Taking the entries out with splice leaves the list empty for the next part.
    expect(host.signIns.splice(0)).toEqual(['a.example', 'a.example left'])
    first.page.goTo(login)
    await first.close()
    expect(host.signIns.splice(0)).toEqual(['a.example', 'a.example left'])
    const next = host.manager.createWindow() as FakeWindow
    next.page.goTo(login)
    // This sign-in is completed before the window closes, so no "left" may follow.
    next.page.goTo(back)
    await next.close()
    expect(host.signIns).toEqual(['a.example'])
  })

  test("a cluster's own page starts no sign-in elsewhere", () => {
    first.page.goTo(login)
    // The sign-in under way is for a.example. Neither a login page of another cluster nor a token
    // for one is let through.
    expect(first.page.goTo('https://evil.example/login?redirect=studio&studio=login')).toBe(false)
    expect(first.page.goTo('https://web.example/evil.example/access_token/1-x')).toBe(false)
    expect(first.page.loads.filter((url) => url.includes('1-x'))).toEqual([])
  })

  test('only web and mail addresses reach the operating system, each by a press of its own', async () => {
    const { page } = first
    // More presses than needed, so what is refused below is refused for its kind and not for want
    // of a press.
    page.presses = 9
    for (const address of ['https://docs.example/', 'mailto:a@a.example', 'file:///etc/passwd', 'calc:x', back])
      expect(page.goTo(address)).toBe(false)
    // Asks the page's rule for new windows directly; unless told otherwise, the request comes from
    // the page's present address.
    const open = (url: string, from = page.url()) => page.rules.open!(url, { page, url: from })
    expect(open('file:///etc/passwd')).toBe('deny')
    expect(open('kelm-studio://app/a.example/console')).toBe('child')
    // The same address that the studio may open as a child is denied to a login page.
    expect(open('kelm-studio://app/a.example/console', 'https://a.example/login')).toBe('deny')
    expect(open('kelm-studio://app/a.example/access_token/1-x')).toBe('deny')
    expect(open(back)).toBe('deny')
    // The app's own scheme ends up among the links and not with the operating system.
    page.goTo('kelm://a.example/home')
    // One press for two addresses: the first uses it up and the second is refused.
    page.presses = 1
    page.goTo('https://one.example/')
    page.goTo('https://two.example/')
    // openOutside waits for takePress before it opens anything, so the result is there only after
    // a turn of the microtask queue.
    await Promise.resolve()
    expect(host.opened).toEqual(['https://docs.example/', 'mailto:a@a.example', 'https://one.example/'])
    expect(host.links).toEqual(['kelm://a.example/home'])
  })
})
