import { execFileSync } from 'node:child_process'
import { readFileSync, readlinkSync } from 'node:fs'
import { createServer } from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { cardChannel } from '#libs/assistant/card'
import { channelOf } from '#libs/bridge'
import { startRuntime } from './testing'
import type { ClusterGrant, PagePolicy, Sender, Views, Win } from './types'
import { insideFrame } from './windows/free-place'

vi.setConfig({ testTimeout: 20_000, hookTimeout: 20_000 })

const STUDIO = 'kelm-studio://app'
let studio: Awaited<ReturnType<typeof startRuntime>>
let look: Awaited<ReturnType<typeof studio.inspect>>
/** What the studio's own addresses answer, by path. */
let pages: Record<string, string>

/** A cluster that knows nothing of the desktop studio: it grants no origin and refuses foreign sockets. */
const asked: string[] = []
const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => void> = {}
const cluster = createServer((request, response) => {
  asked.push(request.url!)
  const answer = answers[request.url!.split('?')[0]!]
  if (answer) answer(request, response)
  else response.end('{}')
})
const sockets = new WebSocketServer({
  server: cluster,
  verifyClient: ({ origin, req }: { origin: string; req: IncomingMessage }) => origin === `http://${req.headers.host}`,
})
sockets.on('connection', (socket) => socket.send('welcome'))
let port: number

beforeAll(async () => {
  await new Promise<void>((resolve) => cluster.listen(0, '127.0.0.1', resolve))
  port = (cluster.address() as AddressInfo).port
  studio = await startRuntime()
  look = await studio.inspect()
  studio.runtime.net.serve(async (url) => {
    const body = Buffer.from(pages[new URL(url).pathname] ?? `<title>${url}</title><p>${url}</p>`)
    return { status: 200, headers: { 'Content-Type': 'text/html' }, body }
  })
})
afterAll(async () => {
  await look?.close()
  await studio?.stop()
  sockets.close()
  cluster.closeAllConnections()
  cluster.close()
})
afterEach(async () => {
  studio.runtime.windows.all().forEach((window) => window.destroy())
  // The next test would find windows that still close in place of its own.
  await soon(() => expect(studio.runtime.windows.all()).toEqual([]))
  studio.runtime.net.grants(() => null)
  asked.length = 0
})

async function open(path: string, policy: PagePolicy = {}, content: Record<string, string> = {}): Promise<Win> {
  pages = content
  const window = studio.runtime.windows.create({ bounds: { width: 900, height: 600 } })
  window.page.policy(policy)
  await window.page.load(STUDIO + path)
  // The page has answered, and so knows by now which keys are not for it.
  await window.page.takePress()
  return window
}
const soon = <T>(check: () => T) => vi.waitFor(check, { timeout: 10_000, interval: 20 })
/** A page that fills the window. The frame that showed it first may still be going. */
const wholePage = (part: string) =>
  soon(async () => {
    const frame = await look.frame(part)
    expect(frame.parentFrame()).toBeNull()
    return frame
  })
const redirect = (to: string) => (_: IncomingMessage, response: ServerResponse) =>
  response.writeHead(302, { location: to }).end()

test('the host process knows which frame of a page speaks to it', async () => {
  const senders: Sender[] = []
  studio.runtime.bridge.handle(channelOf('getAppVersion'), (from) => {
    senders.push(from)
    return '1.2.3'
  })
  answers['/embedded'] = (_, response) =>
    response.setHeader('content-type', 'text/html').end('<script>kelmDesktop.getAppVersion()</script>')
  const call = '<script>kelmDesktop.getAppVersion().then((version) => (document.title = version))</script>'
  const window = await open(
    '/a/home',
    {},
    {
      '/a/home': `${call}<iframe src="/a/inner"></iframe><iframe src="http://127.0.0.1:${port}/embedded"></iframe>`,
      '/a/inner': call,
    },
  )

  await soon(() => expect(senders).toHaveLength(3))
  expect(senders.map(({ frame }) => frame).toSorted((a, b) => a!.url.localeCompare(b!.url))).toEqual([
    { url: `http://127.0.0.1:${port}/embedded`, top: false },
    { url: `${STUDIO}/a/home`, top: true },
    { url: `${STUDIO}/a/inner`, top: false },
  ])
  expect(senders.every(({ page }) => page === window.page)).toBe(true)
  await soon(async () => expect(await (await look.frame('/a/home')).title()).toBe('1.2.3'))
})

test('a view speaks for itself and not for its window, and a card only by a bridge of its own', async () => {
  const senders: [string, Sender][] = []
  for (const channel of [channelOf('getAppVersion'), cardChannel('load')])
    studio.runtime.bridge.handle(channel, (from) => void senders.push([channel, from]))
  const call = '<script>globalThis.kelmDesktop?.getAppVersion(); globalThis.kelmApproval?.load()</script>'
  const window = await open('/a/home', {}, { '/a/card': call, '/a/assistant': call })
  const show = async (options: Parameters<Views['create']>[0], path: string) => {
    const view = studio.runtime.views.create(options)
    view.attach(window)
    await view.page.load(STUDIO + path)
    return { page: view.page, frame: { url: STUDIO + path, top: true } }
  }
  const card = await show({ bridge: 'card' }, '/a/card')
  const assistant = await show({ bridge: 'studio', store: 'a' }, '/a/assistant')
  await soon(() =>
    expect(senders).toEqual([
      [cardChannel('load'), card],
      [channelOf('getAppVersion'), assistant],
    ]),
  )
  expect(studio.runtime.windows.of(assistant.page)).toBe(window)
})

test('views keep what they store apart, from each other and from windows, and find it again', async () => {
  const window = await open('/a/home', {}, { '/a/home': '', '/a/view': '' })
  const home = await look.frame('/a/home')
  const show = async (store: string) => {
    const view = studio.runtime.views.create({ bridge: 'studio', store })
    view.attach(window)
    await view.page.load(`${STUDIO}/a/view?${store}`)
    const frame = await look.frame(`/a/view?${store}`)
    /** What it finds, before it leaves its own. */
    const stored = await frame.evaluate((own) => {
      const found = localStorage.getItem('typed')
      localStorage.setItem('typed', own)
      return found
    }, store)
    return { view, frame, stored }
  }
  await home.evaluate(() => localStorage.setItem('typed', 'window'))
  const first = await show('one.example')
  expect([first.stored, (await show('two.example')).stored]).toEqual([null, null])
  expect(await home.evaluate(() => localStorage.getItem('typed'))).toBe('window')

  // It can't go where another page has its storage.
  const elsewhere = home.url()
  await first.frame.evaluate((url) => void location.assign(url), elsewhere)
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(first.frame.url()).toContain('/a/view?one.example')

  first.view.destroy()
  expect((await show('one.example')).stored).toBe('one.example')
})

test('a view stands where it was put, at any zoom, and gives the keyboard back when it goes', async () => {
  const window = await open('/a/home', {}, { '/a/home': '<input autofocus>', '/a/card': '<button>No</button>' })
  const below = await look.frame('/a/home')
  await below.focus('input')
  const view = studio.runtime.views.create({ bridge: 'card' })
  view.attach(window)
  view.page.setZoom(1.5)
  view.setBounds({ x: 90, y: 60, width: 300, height: 150 })
  await view.page.load(`${STUDIO}/a/card`)
  const card = await look.frame('/a/card')
  const frame = await card.frameElement()
  expect(await frame.boundingBox()).toMatchObject({ x: 90, width: 300, height: 150 })
  await soon(async () => expect(await card.evaluate('innerWidth')).toBe(200))
  await card.focus('button')
  await soon(async () => expect(await below.evaluate('document.hasFocus()')).toBe(false))
  // The next one comes while this one goes.
  studio.runtime.views.create({ bridge: 'card' }).attach(window)
  view.destroy()
  await soon(async () => expect(await below.evaluate('document.hasFocus()')).toBe(true))
})

test('a page goes nowhere that the host process refuses, not even by way of a redirect', async () => {
  answers['/hop'] = redirect('/elsewhere')
  const considered: string[] = []
  const window = await open(
    '/a/home',
    {
      navigate(url) {
        considered.push(url)
        return url.endsWith('/hop') ? 'allow' : 'deny'
      },
    },
    { '/a/home': `<a href="http://127.0.0.1:${port}/hop">go</a>` },
  )

  await (await look.frame('/a/home')).click('a')
  await soon(() => expect(considered).toHaveLength(2))
  expect(considered[1]).toBe(`http://127.0.0.1:${port}/elsewhere`)
  expect(asked).toEqual(['/hop'])
  expect(window.destroyed).toBe(false)
})

test('a service worker redirects in the name of its server, not of the page that was left', async () => {
  answers['/worker/script'] = (_, response) =>
    response
      .setHeader('content-type', 'text/javascript')
      .end(`onfetch = (event) => event.respondWith(Response.redirect('/elsewhere'))`)
  answers['/worker/login'] = (_, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end(`<script>const known = navigator.serviceWorker.register('script')</script>`)
  const login = `http://127.0.0.1:${port}/worker/login`
  const senders: string[] = []
  const signIn = async () => {
    const navigate: PagePolicy['navigate'] = (url, from) => {
      senders.push(from.url)
      return url === login ? 'allow' : 'deny'
    }
    await open('/a/home', { navigate }, { '/a/home': `<a href="${login}">sign in</a>` })
    await (await look.frame('/a/home')).click('a')
  }

  await signIn()
  await (await wholePage('/worker/login')).evaluate('known.then(() => navigator.serviceWorker.ready).then(() => {})')
  await signIn()
  await soon(() => expect(senders).toEqual([`${STUDIO}/a/home`, `${STUDIO}/a/home`, login]))
})

test('signing in takes the whole window and comes back without the token leaving the machine', async () => {
  answers['/login'] = (_, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html', 'x-frame-options': 'DENY' })
      .end('<form method="post" action="/in"><button>Sign in</button></form>')
  answers['/in'] = redirect(`http://127.0.0.2:${port}/127.0.0.1/access_token/T0K`)
  const window = await open(
    '/start',
    {
      navigate(url) {
        if (!url.includes('access_token')) return 'allow'
        void window.page.load(`${STUDIO}/127.0.0.1/access_token/T0K`)
        return 'deny'
      },
    },
    { '/start': `<a href="http://127.0.0.1:${port}/login">sign in</a>` },
  )

  await (await look.frame('/start')).click('a')
  await soon(() => expect(window.page.url()).toBe(`http://127.0.0.1:${port}/login`))
  const login = await wholePage('/login')
  await login.locator('button').dispatchEvent('click')
  await soon(() => expect(window.page.url()).toBe(`${STUDIO}/127.0.0.1/access_token/T0K`))
  expect(asked).not.toContainEqual(expect.stringContaining('T0K'))
})

test('a button leads back from a page that fills the window, but not for its scripts', async () => {
  answers['/lost'] = (_, response) =>
    response.setHeader('content-type', 'text/html').end(`<script>
      onload = () => document.elementFromPoint(40, innerHeight - 30).click()
    </script>`)
  const back = vi.fn()
  const policy: PagePolicy = {
    navigate: () => 'allow',
    keys: { 'Alt+ArrowLeft': back },
    button: { text: 'Back to the studio', keys: 'Alt+ArrowLeft' },
  }
  await open('/start', policy, { '/start': `<a href="http://127.0.0.1:${port}/lost">sign in</a>` })
  await (await look.frame('/start')).click('a')
  const page = (await look.frame('/lost')).page()
  await page.waitForLoadState()
  const height = await page.evaluate(() => innerHeight)
  await page.mouse.click(40, height - 30)
  await soon(() => expect(back).toHaveBeenCalled())
  expect(back).toHaveBeenCalledOnce()
})

test('a page reaches its own cluster and no other, from its first request on', async () => {
  studio.runtime.bridge.handle(channelOf('saveRoute'), () => undefined)
  studio.runtime.net.grants((url): ClusterGrant | null => {
    const host = new URL(url).pathname.split('/')[1]!
    return {
      host,
      addIfMissing: {
        'Access-Control-Allow-Origin': STUDIO,
        'Access-Control-Allow-Headers': 'x-authtoken',
      },
      sockets: [{ url: `ws://${host}:${port}/ws`, origin: `http://${host}:${port}` }],
    }
  })
  await open(
    '/127.0.0.1/home',
    {},
    {
      '/127.0.0.1/home': `<script>
      const reach = (host) => Promise.all([
        fetch('http://' + host + ':${port}/api', { headers: { 'x-authtoken': 'T' } }).then(() => true, () => false),
        new Promise((resolve) => {
          const socket = new WebSocket('ws://' + host + ':${port}/ws')
          socket.onmessage = () => resolve(true)
          socket.onerror = () => resolve(false)
        }),
      ])
      globalThis.tried = (async () => {
        const first = await Promise.all([reach('127.0.0.1'), reach('localhost')])
        history.pushState(null, '', '/localhost/home')
        await kelmDesktop.saveRoute('localhost', '/localhost/home')
        return [...first, ...(await Promise.all([reach('127.0.0.1'), reach('localhost')]))]
      })()
    </script>`,
    },
  )
  expect(await (await look.frame('/127.0.0.1/home')).evaluate('tried')).toEqual([
    [true, true],
    [false, false],
    [false, false],
    [true, true],
  ])
})

test('unsaved work keeps a window open, and a quit that it refuses stops nothing', async () => {
  const { runtime } = studio
  const reasons = new Set<string | null>()
  const window = await open(
    '/a/home',
    {
      async unload(_, reason, askAgain) {
        reasons.add(reason).add(await askAgain())
        const box = { kind: 'warning', message: 'Not saved', buttons: ['Stay', 'Leave'], cancelId: 0 } as const
        return (await runtime.dialogs.message({ ...box, buttons: [...box.buttons] }, window)).button ? 'leave' : 'stay'
      },
    },
    { '/a/home': `<input><script>addEventListener('beforeunload', (event) => (event.returnValue = 'typed'))</script>` },
  )
  const quits = vi.fn<() => void>()
  const off = runtime.app.on('will-quit', quits)
  const shell = await look.frame('//shell.')

  runtime.app.quit()
  await shell.waitForSelector('button:focus')
  const page = await look.frame('/a/home')
  const loseKeyboard = (input: HTMLElement) =>
    new Promise((resolve) => {
      input.addEventListener('blur', resolve)
      input.focus()
    })
  await page.locator('input').evaluate(loseKeyboard)
  await shell.click('text=Stay')
  window.close()
  window.close()
  await shell.click('text=Stay')
  expect(await shell.locator('dialog').count()).toBe(0)
  expect([window.destroyed, quits.mock.calls.length, [...reasons]]).toEqual([false, 0, ['typed']])

  const closed = new Promise<void>((resolve) => window.on('closed', resolve))
  window.close()
  await shell.click('text=Leave')
  await closed
  off()
})

test('a page that goes back in its history without a new title keeps the one that its window shows', async () => {
  await open('/a/list', {}, { '/a/list': '<title>List</title>' })
  const page = await look.frame('/a/list')
  const tab = await page.page().context().newCDPSession(page.page())
  const shown = async () => (await tab.send('Target.getTargetInfo')).targetInfo.title
  await soon(async () => expect(await shown()).toBe('List'))
  await page.evaluate(() => {
    history.pushState(null, '', '/a/flow')
    document.title = 'Flow'
  })
  await soon(async () => expect(await shown()).toBe('Flow'))
  await page.evaluate(() => {
    const gone = new Promise((resolve) => addEventListener('popstate', resolve))
    history.back()
    return gone
  })
  await soon(async () => expect(await shown()).toBe('Flow'))
})

test.each([
  ['by a link', "location.href = '/a/next'", '/a/next'],
  ['back to another document', 'history.back()', '/a/first'],
  [
    'back, while a script leads elsewhere',
    "history.back(); setTimeout(() => (location.href = '/a/next'), 50)",
    '/a/first',
  ],
])('whoever agrees to leave goes where they wanted to go: %s', async (_, go, there) => {
  const unload = () => new Promise<'leave'>((resolve) => setTimeout(() => resolve('leave'), 300))
  const unsaved = `<input><script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`
  const window = await open('/a/first', { unload }, { '/a/unsaved': unsaved })
  await (await look.frame('/a/first')).evaluate(() => void (location.href = '/a/unsaved'))
  const page = await look.frame('/a/unsaved')
  await page.click('input')
  await page.evaluate(`{ ${go} }`)
  await soon(() => expect([window.destroyed, window.page.url()]).toEqual([false, STUDIO + there]))
})

test('a window that was to go elsewhere, and stayed, closes when it is closed', async () => {
  const unload = vi.fn<NonNullable<PagePolicy['unload']>>(async () => 'leave').mockResolvedValueOnce('stay')
  const unsaved = `<input><script>addEventListener('beforeunload', (event) => event.preventDefault())</script>`
  const window = await open('/a/unsaved', { unload }, { '/a/unsaved': unsaved })
  const page = await look.frame('/a/unsaved')
  await page.click('input')
  await page.evaluate("{ location.href = '/a/next' }")
  await soon(() => expect(unload).toHaveBeenCalledOnce())
  // As by the button of the window's frame
  await page.page().close({ runBeforeUnload: true })
  await soon(() => expect(window.destroyed).toBe(true))
})

test('pages open studio windows of their own, and every other address outside', async () => {
  const outside: string[] = []
  const left: string[] = []
  const window = await open(
    '/a/home',
    {
      navigate: () => 'allow',
      async unload(asking) {
        left.push(asking.page.url())
        return 'leave'
      },
      open(url) {
        if (url.startsWith(STUDIO)) return 'child'
        outside.push(url)
        return 'deny'
      },
    },
    {
      '/a/home': `<a id="out" href="https://kelm.example/" target="_blank">out</a> <a id="in" href="/a/in">in</a>
      <button onclick="window.open('/a/console'); window.open('https://kelm.example/two')">open</button>`,
      '/a/console': `<script>
      document.title = String(!!opener && !!kelmDesktop)
      addEventListener('beforeunload', (event) => event.preventDefault())
    </script>`,
    },
  )
  const page = await look.frame('/a/home')
  await page.click('button')
  const child = await look.frame('/a/console')
  await soon(async () => expect(await child.title()).toBe('true'))
  const shown = studio.runtime.windows.all().map(({ page }) => page.url())
  expect(shown).toEqual([`${STUDIO}/a/home`, `${STUDIO}/a/console`])

  await page.click('#out')
  await soon(() => expect(outside).toEqual(['https://kelm.example/two', 'https://kelm.example/']))
  expect(window.page.url()).toBe(`${STUDIO}/a/home`)

  child.press('body', 'Control+w').catch(() => {})
  await soon(() => expect(studio.runtime.windows.all()).toEqual([window]))
  expect(left).toEqual([`${STUDIO}/a/console`])

  await page.click('#in', { modifiers: ['Control'] })
  const beside = await look.frame('/a/in')
  // A window of the browser's own would have tabs, an address bar, and a size that nobody asked for.
  await soon(async () => expect(await beside.evaluate(() => innerWidth)).toBe(1280))
})

test('a double click on a link opens one window', async () => {
  const links = '<a href="/a/one" target="_blank">one</a> <a href="/a/two" target="_blank">two</a>'
  await open('/a/home', { open: () => 'child' }, { '/a/home': links })
  const page = await look.frame('/a/home')
  await page.dblclick('text=one')
  await page.click('text=two')
  await look.frame('/a/two')
  const shown = () => studio.runtime.windows.all().map((window) => window.page.url())
  await soon(() => expect(shown()).toEqual(['home', 'one', 'two'].map((name) => `${STUDIO}/a/${name}`)))
})

test('a window leaves room for its frame on the screen, whoever opens it', async () => {
  const { windows } = studio.runtime
  pages = { '/a/home': `<button onclick="window.open('/a/code', '_blank', 'width=800,height=1200')">code</button>` }
  const { page } = windows.create({ bounds: { x: 0, y: 0, width: 900, height: 1200 } })
  page.policy({ open: () => 'child' })
  await page.load(`${STUDIO}/a/home`)
  await (await look.frame('/a/home')).click('button')
  const { height } = insideFrame(windows.workAreas()[0]!)
  await soon(() => expect(windows.all().map((window) => window.bounds().height)).toEqual([height, height]))
})

test('a window of the browser itself, as its key for a new one opens it, is closed', async () => {
  const window = await open('/a/home')
  const [port] = readFileSync(join(studio.dataDir, 'browser', 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = (what: string, method = 'GET') =>
    fetch(`http://127.0.0.1:${port}/json/${what}`, { method }).then((answer) => answer.json())
  const { id } = (await browser('new?chrome://newtab/', 'PUT')) as { id: string }
  const shown = async () => ((await browser('list')) as { id: string }[]).map((page) => page.id)
  await soon(async () => expect(await shown()).not.toContain(id))
  expect(window.destroyed).toBe(false)
})

test('a page may copy, gets the Edit menu as keys, and keeps dropped files out of the browser', async () => {
  studio.runtime.menus.setApplicationMenu([{ label: 'Edit', submenu: [{ role: 'selectAll' }] }])
  await open(
    '/a/home',
    {},
    {
      '/a/home': `<input type="file"><script>
      addEventListener('keydown', ({ key, ctrlKey, metaKey }) => (globalThis.heard = [key, ctrlKey || metaKey]))
    </script>`,
    },
  )
  const [page, shell] = [await look.frame('/a/home'), await look.frame('//shell.')]
  await shell.click('text=Edit')
  await shell.click('text=Select All')
  await soon(async () => expect(await page.evaluate('globalThis.heard')).toEqual(['a', true]))
  await page.evaluate(() => navigator.clipboard.writeText('a link'))

  const refused = await page.evaluate(() => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([], 'notes.txt'))
    const over = { bubbles: true, cancelable: true, dataTransfer }
    return [document.body, document.querySelector('input')!].map(
      (at) => !at.dispatchEvent(new DragEvent('dragover', over)),
    )
  })
  expect(refused).toEqual([true, false])
})

test('whoever has only the mouse in hand copies and pastes in a text field, where they see what they press', async () => {
  const policy = "default-src 'unsafe-inline'"
  const fields =
    '<input value="a word"><textarea></textarea><p>text</p><b popover="manual">Go on</b><style>b { width: 99%; height: 99%; pointer-events: none }</style>'
  await open('/a/home', {}, { '/a/home': `<meta http-equiv="Content-Security-Policy" content="${policy}">${fields}` })
  const page = await look.frame('/a/home')
  const drawOver = () => page.evaluate(() => document.querySelector('b')!.showPopover())
  // The menu counts as seen only a moment later.
  const aMoment = () => new Promise<void>((resolve) => setTimeout(resolve, 700))
  const uncover = () => page.evaluate(() => document.querySelector('b')!.hidePopover()).then(aMoment)
  async function choose(
    selector: string,
    item: number,
    before = async () => {},
    during = async () => {},
  ): Promise<void> {
    const { x, y } = (await page.locator(selector).boundingBox())!
    const { mouse } = page.page()
    await page.click(selector, { button: 'right', position: { x: 5, y: 5 } })
    await before()
    await aMoment()
    await mouse.move(x + 45, y + 20 + 30 * item)
    await mouse.down()
    await during()
    await mouse.up()
  }
  const [COPY, PASTE] = [1, 2]
  const isOpen = () => page.evaluate(() => document.querySelector('div:popover-open') !== null)
  /** On a busy machine the menu is seen later, and stays open at a press that came too soon. */
  const take = (selector: string, item: number) =>
    soon(async () => {
      await choose(selector, item)
      expect(await isOpen()).toBe(false)
    })
  await page.locator('input').selectText()
  await take('input', COPY)
  await take('textarea', PASTE)
  await soon(async () => expect(await page.inputValue('textarea')).toBe('a word'))

  await choose('p', PASTE)
  expect(await isOpen()).toBe(false)
  await choose('textarea', PASTE, drawOver, uncover)
  await choose('textarea', PASTE, drawOver)
  expect([await isOpen(), await page.inputValue('textarea')]).toEqual([true, 'a word'])
})

test('keys go to the host process, the page or the menu, in this order', async () => {
  const done: string[] = []
  const click = (label: string) => () => void done.push(label)
  const item = (label: string, accelerator: string) => ({ label, accelerator, click: click(label) })
  studio.runtime.menus.setApplicationMenu([{ label: 'File', submenu: [item('New', 'Mod+N'), item('Find', 'Mod+F')] }])
  const { page: studioPage } = await open(
    '/a/home',
    { keys: { 'Mod+Enter': click('card') } },
    {
      '/a/home': `<input autofocus><script>
      globalThis.seen = []
      addEventListener('keydown', (event) => {
        if (event.key.length > 1 && event.key !== 'Enter') return
        seen.push(event.key)
        if (event.key === 'f') event.preventDefault()
      })
    </script>`,
    },
  )
  const page = await look.frame('/a/home')
  for (const keys of ['Control+Enter', 'Control+f', 'Control+n']) await page.press('input:focus', keys)
  await soon(() => expect(done).toEqual(['card', 'New']))
  expect(await page.evaluate('seen')).toEqual(['f', 'n'])

  // Who claims keys for a while leaves those of others as they were.
  const giveBack = ['first', 'second'].map((name) => studioPage.claimKeys('Mod+Enter', click(name)))
  const claims = [
    ['second', () => {}],
    ['first', giveBack[1]!],
    ['card', giveBack[0]!],
  ] as const
  for (const [whose, off] of claims) {
    off()
    await page.press('input:focus', 'Control+Enter')
    // The key comes here some time after the press.
    await soon(() => expect(done.at(-1)).toBe(whose))
  }
  expect(done).toHaveLength(5)
})

test('the browser has its keys for going back and forth, and none that open something of its own', async () => {
  const page = `<input autofocus><script>
    globalThis.left = []
    onkeydown = (event) => setTimeout(() => event.defaultPrevented || left.push(event.key))
  </script>`
  await open('/a/home', {}, { '/a/home': page })
  const frame = await look.frame('/a/home')
  for (const keys of ['Control+t', 'Alt+ArrowLeft', 'Control+p', 'Alt+ArrowRight']) await frame.press('input', keys)
  const left = ['Control', 'Alt', 'ArrowLeft', 'Control', 'Alt', 'ArrowRight']
  await soon(async () => expect(await frame.evaluate('left')).toEqual(left))
})

test('the page of a new window hears the keyboard before anybody has pressed in it', async () => {
  await open('/a/home', {}, { '/a/home': `<script>onkeydown = ({ key }) => (document.title = key)</script>` })
  const page = await look.frame('/a/home')
  await soon(async () => {
    await page.page().keyboard.press('k')
    expect(await page.title()).toBe('k')
  })
})

test('a page that is still loading below a message has the keyboard once that is answered', async () => {
  const asked = new Promise<ServerResponse>((resolve) => (answers['/slow'] = (_, response) => resolve(response)))
  const content = `<img src="http://127.0.0.1:${port}/slow"><script>onkeydown = ({ key }) => (document.title = key)</script>`
  const opened = open('/a/home', {}, { '/a/home': content })
  const picture = await asked
  const [window] = studio.runtime.windows.all()
  const answered = studio.runtime.dialogs.message({ kind: 'info', message: 'Locked', buttons: ['OK'] }, window)
  const page = await look.frame('/a/home')
  await page.parentFrame()!.waitForSelector('button:focus')
  picture.end()
  await opened
  await page.page().keyboard.press('Escape')
  await answered
  await soon(async () => {
    await page.page().keyboard.press('k')
    expect(await page.title()).toBe('k')
  })
})

test('what shows no ring gets none when the keyboard comes back from a message', async () => {
  const window = await open('/a/home', {}, { '/a/home': '<input autofocus><p tabindex="0">chart</p>' })
  const [page, shell] = [await look.frame('/a/home'), await look.frame('//shell.')]
  await page.press('input:focus', 'k')
  await page.evaluate(() => document.querySelector('p')!.focus({ focusVisible: false }))
  const answered = studio.runtime.dialogs.message({ kind: 'info', message: 'Locked', buttons: ['OK'] }, window)
  await shell.click('text=OK')
  await answered
  await page.waitForSelector('p:focus')
  expect(await page.locator('p:focus-visible').count()).toBe(0)
})

test('the plus sign is one key to the menu, wherever the keyboard has it', async () => {
  const done: string[] = []
  const bigger = { label: 'Bigger', accelerator: 'Mod+Plus', click: () => void done.push('bigger') }
  studio.runtime.menus.setApplicationMenu([{ label: 'View', submenu: [bigger] }])
  await open('/a/home', {}, { '/a/home': '<input autofocus>' })
  const page = await look.frame('/a/home')
  for (const keys of ['Control+=', 'Control++', 'Control+Shift++', 'Control+NumpadAdd']) {
    done.length = 0
    await page.press('input:focus', keys)
    await soon(() => expect([keys, done]).toEqual([keys, ['bigger']]))
  }
})

test('the menu has its keys on every keyboard', async () => {
  const done: string[] = []
  const items = ['Mod+N', 'Mod+6', 'Mod+0', 'Mod+-'].map((keys) => ({
    label: keys,
    accelerator: keys,
    click: () => void done.push(keys),
  }))
  studio.runtime.menus.setApplicationMenu([{ label: 'File', submenu: items }])
  await open('/a/home', {}, { '/a/home': '<input autofocus>' })
  const page = await look.frame('/a/home')
  await page.focus('input')
  const session = await page.page().context().newCDPSession(page.page())
  // Russian, then French, where the digits need Shift and the sixth key is the minus sign.
  const keys = { т: 'KeyN', à: 'Digit0', '-': 'Digit6' }
  for (const [key, code] of Object.entries(keys))
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, code, modifiers: 2 })
  await soon(() => expect(done).toEqual(['Mod+N', 'Mod+0', 'Mod+-']))
})

test('the page lets go of elements that its console spoke of', async () => {
  const said: string[] = []
  const window = await open(
    '/a/home',
    {},
    { '/a/home': '<div><p>gone</p></div><script>console.log(document.querySelector("p"))</script>' },
  )
  window.page.on('console', ({ text }) => void said.push(text))
  const page = await look.frame('/a/home')
  await page.evaluate(() => {
    const part = document.querySelector('div')!
    // The browser itself warns of a password that stands outside a form.
    part.insertAdjacentHTML('beforeend', '<input type="password">')
    Object.assign(globalThis, { left: new WeakRef(part) })
  })
  await soon(() => expect(said.join()).toContain('Password field'))
  await page.evaluate(() => document.querySelector('div')!.remove())
  const session = await page.page().context().newCDPSession(page)
  await soon(async () => {
    await session.send('HeapProfiler.collectGarbage')
    expect(await page.evaluate('left.deref() === undefined')).toBe(true)
  })
})

test('the menu can be used by keys alone, and stays open while it says the same', async () => {
  const done: string[] = []
  const item = (label: string) => ({ label, click: () => void done.push(label) })
  const menu = [
    {
      label: 'File',
      submenu: [{ label: 'Not running', enabled: false }, { label: 'More', submenu: [item('Deep')] }, item('Share')],
    },
    { label: 'Help', submenu: [item('About')] },
  ]
  studio.runtime.menus.setApplicationMenu(menu)
  await open('/a/home', {}, { '/a/home': '<input autofocus>' })
  const [page, shell] = [await look.frame('/a/home'), await look.frame('//shell.')]
  await page.press('input:focus', 'F10')
  await shell.waitForSelector('.row:focus')
  studio.runtime.menus.setApplicationMenu(menu)
  for (const key of ['ArrowRight', 'ArrowLeft', 'ArrowDown', 'Enter']) await shell.press('.row:focus', key)
  await soon(() => expect(done).toEqual(['Share']))
  await page.press('input:focus', 'F10')
  await shell.press('.row:focus', 'F10')
  await page.waitForSelector('input:focus')
  await shell.press('text=Help', 'Enter')
  await shell.press('.row:focus', 'Enter')
  await soon(() => expect(done).toEqual(['Share', 'About']))
})

test('who came to the menu bar by Tab gets back to where they were by Escape', async () => {
  studio.runtime.menus.setApplicationMenu([{ label: 'File', submenu: [{ label: 'Share' }] }])
  await open('/a/home', {}, { '/a/home': '<input><input autofocus id="last">' })
  const [page, shell] = [await look.frame('/a/home'), await look.frame('//shell.')]
  for (const keys of [['Escape'], ['Enter', 'Escape']]) {
    await page.press('#last:focus', 'Tab')
    await shell.waitForSelector('.title:focus')
    for (const key of keys) await shell.press(':focus', key)
    await page.waitForSelector('#last:focus')
  }
})

test('a page that stands still holds up no other window', async () => {
  studio.runtime.net.grants(() => ({
    host: '127.0.0.1',
    addIfMissing: { 'Access-Control-Allow-Origin': STUDIO },
    sockets: [],
  }))
  const asked = new Promise<ServerResponse>((resolve) => (answers['/late'] = (_, response) => resolve(response)))
  for (const path of ['/still', '/other']) await open(path)
  const other = await look.frame('/other')
  const still = (await look.frame('/still')).evaluate((port) => {
    const request = new XMLHttpRequest()
    request.open('GET', `http://127.0.0.1:${port}/late`, false)
    request.send()
  }, port)

  const late = await asked
  expect(await other.title()).toContain('/other')
  late.end()
  await still
})

test('the version of the browser is known', async () => {
  await open('/a/home')
  const shown = await (await look.frame('/a/home')).evaluate(() => navigator.userAgent)
  expect(shown).toContain(`Chrome/${studio.runtime.app.webEngine()!.split('.')[0]}.`)
})

const processes: Record<string, () => unknown> = {
  // The browser's lock on its profile names its process.
  browser: () =>
    readlinkSync(join(studio.dataDir, 'browser', 'SingletonLock'))
      .split('-')
      .at(-1),
  extension: () => execFileSync('pgrep', ['-f', `${studio.dataDir}.*--extension-process`]),
}
test.each(Object.keys(processes))(
  'after the end of its %s process every window comes back where it was',
  async (name) => {
    const window = await open('/a/home', {}, { '/a/home': `<script>kelmDesktop.saveRoute('a', '/a/home')</script>` })
    const back = new Promise<string>((resolve) =>
      studio.runtime.bridge.handle(channelOf('saveRoute'), (from) => resolve(from.frame!.url)),
    )
    process.kill(Number(processes[name]!()), 'SIGKILL')
    expect(await back).toBe(`${STUDIO}/a/home`)
    expect(studio.runtime.windows.all()).toEqual([window])
  },
)
