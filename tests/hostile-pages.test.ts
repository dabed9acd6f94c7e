import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { delimiter, join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocketServer } from 'ws'
import { cleanUp, endLater, launch, newDataDir, readJson, startCluster, startStudio, until } from './support/studio'

// The operator signs in to a cluster that means harm, while a session of another one is saved.
const STUDIO = 'http://app.kelm-studio.localhost'
let victim: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
const data = newDataDir()
let opened: () => string[]
const savedSessions = () => JSON.stringify(readJson(data, 'sessions.json').records)

/** What the hostile cluster answers, by path: a page, or an address to go on to. */
let answers: Record<string, string | URL> = {}
const cluster = createServer((request, response) => {
  const answer = answers[request.url!.split('?')[0]!]
  if (answer instanceof URL && request.method !== 'OPTIONS')
    return response.writeHead(302, { location: answer.href }).end()
  response.setHeader('content-type', answer === undefined ? 'application/json' : 'text/html')
  response.end(typeof answer === 'string' ? answer : '{"flags":{"has_remote_auth":true}}')
})

beforeAll(async () => {
  await new Promise<void>((resolve, reject) => cluster.once('error', reject).listen(8000, '127.0.0.1', resolve))
  endLater(() => {
    cluster.closeAllConnections()
    cluster.close()
  })
  victim = await startCluster('127.0.0.32')
  // A stand-in for the system's browser keeps the addresses that it was to open.
  const tools = newDataDir()
  opened = () =>
    existsSync(join(tools, 'opened')) ? readFileSync(join(tools, 'opened'), 'utf8').trim().split('\n') : []
  writeFileSync(join(tools, 'xdg-open'), `#!/bin/sh\necho "$1" >> ${tools}/opened`, { mode: 0o755 })
  process.env.PATH = tools + delimiter + process.env.PATH
  studio = await startStudio(data, { args: ['kelm://auth/home?token=secret'] })
  const session = { host: victim.host, username: 'demo', token: await victim.token() }
  await (await studio.frame(`${STUDIO}/`)).evaluate((session) => kelmDesktop!.vaultSave(session), session)
})
afterAll(cleanUp)

async function beginSignIn(login: string | URL, others: typeof answers = {}): Promise<void> {
  answers = { '/login': login, ...others }
  const start = await studio.frame(`${STUDIO}/`)
  await start.fill('#host', 'localhost')
  await start.press('#host', 'Enter')
}
async function leave(login: Frame): Promise<void> {
  // The keys are the window's only while no frame inside the page has them.
  await login.evaluate(() => (document.activeElement as HTMLElement | null)?.blur())
  await login.page().keyboard.press('Alt+ArrowLeft')
}

const refusals = () => studio.output().split(/refused (?:a credential-bearing|to open a window)/).length
/** The studio's own page is there and has its rights. */
const comesBack = () =>
  until(async () => {
    const start = await studio.frame(`${STUDIO}/`)
    return start.evaluate(async () => (await kelmDesktop!.vaultList()).length).catch(() => 0)
  })

it('a sign-in page replaces no session of another cluster', async () => {
  const saved = savedSessions()
  const to = `${STUDIO}/${victim.host}/access_token/${await victim.token('ines')}`
  const refuses = async (how: string, attack: () => unknown) => {
    const before = refusals()
    await attack()
    await until(() => refusals() > before || savedSessions() !== saved)
    expect(savedSessions(), how).toBe(saved)
  }

  await beginSignIn('<form method="post"></form><a href="/" target="_blank"></a>', { '/hop': new URL(to) })
  const login = await studio.frame('localhost:8000/login')
  for (const attack of [
    `location.href = '${to}'`,
    `location.replace('${to}')`,
    `location.href = '/hop'`,
    `document.forms[0].action = '${to}'; document.forms[0].submit()`,
    `document.head.innerHTML = '<meta http-equiv="refresh" content="0; url=${to}">'`,
    `open('${to}')`,
    `document.links[0].href = '${to}'; document.links[0].click()`,
  ])
    await refuses(attack, () => login.evaluate(`setTimeout(() => { ${attack} })`))
  await leave(login)

  await refuses('a redirect', () => beginSignIn(new URL(to)))
  await comesBack()
})

it('a sign-in page reads no session, not even by a press that it asked for', async () => {
  const opener = `<button style="position: fixed; inset: 0; width: 100%" onclick="
    const studio = window.open('/kelm-studio%3A%2F%2Fapp%2F${victim.host}%2Fhome')
    setInterval(async () => {
      const session = await studio.kelmDesktop.vaultGet('${victim.host}')
      if (session) parent.postMessage(session, '*')
    }, 100)
  ">Sign in</button>`
  const frame = `http://data.kelm-studio.localhost/${encodeURIComponent(`data:text/html,${encodeURIComponent(opener)}`)}`
  await beginSignIn(`<iframe src="${frame}"></iframe><script>
    const loot = new Promise((resolve) => {
      onmessage = ({ data }) => resolve(data)
      onclick = onblur = () => setTimeout(resolve, 1500, 'nothing')
    })
  </script>`)
  const login = await studio.frame('localhost:8000/login')
  await login.waitForLoadState()
  await login.click('iframe')
  expect(await login.evaluate('loot')).toBe('nothing')

  const asked = (host: string) => {
    history.replaceState(null, '', `/${host}/home`)
    const { vaultList, listOpenClusters, lastRoute, openCluster, probeCluster } = kelmDesktop!
    return Promise.all([vaultList(), listOpenClusters(), lastRoute(host), openCluster(host), probeCluster(host)])
  }
  expect(await login.evaluate(asked, victim.host)).toEqual([[], [], null, false, null])
  await leave(login)
})

it('markup that slips into the studio runs nothing, while its own scripts do', async () => {
  const start = await studio.frame(`${STUDIO}/`)
  await start.waitForSelector('#host')
  const refused = await start.evaluate(`new Promise((resolve) => {
    const tell = (reports) => resolve(reports.map(({ body }) => body.effectiveDirective))
    // Also what was refused while the page loaded.
    new ReportingObserver(tell, { types: ['csp-violation'], buffered: true }).observe()
    setTimeout(() => document.body.insertAdjacentHTML('beforeend', '<img src="/" onerror="slipped = true">'), 300)
  })`)
  expect([refused, await start.evaluate('typeof slipped')]).toEqual([['script-src-attr'], 'undefined'])
})

it.runIf(process.platform === 'linux')('no list of processes shows the link that started the studio', () => {
  expect(readFileSync(`/proc/${studio.process.pid}/cmdline`, 'utf8')).toMatch(/^kelm-studio\0+$/)
})

/** Waits until so many addresses were opened, and checks that no more are. */
async function opens(count: number): Promise<void> {
  await until(() => opened().length >= count)
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(opened()).toHaveLength(count)
}

it.runIf(process.platform === 'linux')(
  'opens one address in the browser for each press, and a sign-in gets to another provider',
  async () => {
    const many = `for (let i = 0; i < 9; i++) {
      open('https://ad.example/' + i)
      dispatchEvent(new CustomEvent('kelm-open', { detail: 'https://ad.example/event' + i }))
    }
    location.href = 'https://ad.example/'`
    // The press that began the sign-in is good for one: that's how a sign-in gets to another provider.
    await beginSignIn(`<a href="/forgot" target="_blank">Forgot password</a><script>${many}</script>`)
    await opens(1)
    const login = await studio.frame('localhost:8000/login')
    await login.page().mouse.click(50, 50)
    await login.evaluate(`setTimeout(() => { ${many} })`)
    await opens(2)
    await login.click('a')
    await opens(3)
    expect(opened()[2]).toBe('http://localhost:8000/forgot')
    await login.evaluate(`void (onkeydown = () => open('https://ad.example/key'))`)
    // Held down: the later ones repeat the first.
    for (let i = 0; i < 9; i++) await login.page().keyboard.down('a')
    await opens(4)
    await leave(login)

    await beginSignIn(new URL('https://provider.example/'))
    await until(() => opened().includes('https://provider.example/'))
    await comesBack()
  },
)

it('a link from a mail makes nothing in the name of the operator', async () => {
  const start = await studio.frame(`${STUDIO}/`)
  await start.evaluate((host) => kelmDesktop!.rememberCluster(host), victim.host)
  const { next } = await victim.calls()
  await launch(data, [`kelm://${victim.host}/blueprints/create`]).gone
  const page = await studio.frame(`${STUDIO}/${victim.host}/`)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.waitForURL(/\/blueprints$/)
  const { calls } = await victim.calls(next)
  expect(calls.filter(({ method, path }) => method === 'POST' && path === 'blueprints')).toEqual([])
  await page.page().close()
})

it('whoever a cluster redirects to gets no token', async () => {
  const heard: unknown[] = []
  const other = createServer(({ headers }, response) => {
    heard.push(headers['x-authtoken'])
    const open = { 'access-control-allow-origin': '*', 'access-control-allow-headers': '*' }
    response.writeHead(200, open).end('{}')
  })
  await new Promise<void>((resolve) => other.listen(8000, '127.0.0.33', resolve))
  endLater(() => other.close())
  answers = { '/api/v1/users/me': new URL('http://127.0.0.33:8000/') }
  const page = await studio.open({ host: 'localhost', token: async () => '1-secret' }, 'home')
  await until(async () => heard.length > 0 || (await page.getByText('Connection Error').isVisible()))
  expect(heard).toEqual([])
  await page.evaluate(() => kelmDesktop!.vaultRemove('localhost'))
  await page.page().close()
})

it('a signed-in window shows its token to no other cluster, and takes none from an address in a record', async () => {
  const heard: string[] = []
  cluster.on('request', ({ headers }) => heard.push(JSON.stringify(headers)))
  new WebSocketServer({ server: cluster }).on('connection', (socket) => {
    socket.send('{"type":"_id","id":"x"}')
    socket.on('message', (frame) => heard.push(String(frame)))
  })
  const go = (page: Frame, to: string) => page.evaluate(`void setTimeout(() => location.assign('${to}'))`)
  await go(await studio.frame(`${STUDIO}/`), `/${victim.host}/home`)
  const home = await studio.frame(`${STUDIO}/${victim.host}/`)
  await home.locator('.side > footer').waitFor()
  const token = await victim.token()

  const [saved, before] = [savedSessions(), refusals()]
  await home.evaluate(`void open('/${victim.host}/access_token/${await victim.token('ines')}')`)
  await until(() => refusals() > before || savedSessions() !== saved)
  expect(savedSessions()).toBe(saved)

  await go(home, '/localhost/home')
  await until(() => heard.some((text) => text.includes('"access_token"')))
  expect(heard.join()).not.toContain(token)
})
