/*
 * Drives the studio and its MCP endpoint from three sides: the operator's menus, MCP clients and
 * plain requests. The tests share state and run in order: the first accepts connections and shares
 * the cluster, and the later ones copy their connection details from there. `lookAt` sets `page`,
 * the frame that shows the cluster, and `shell`, the frame around it with the menus and dialogs. A
 * test that quits the studio, changes the token or ends the sharing midway leaves a state with
 * which the next one can go on.
 */
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client'
import { Client as OlderClient } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport as OlderTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { launchBrowser } from '../runtime/testing'
import type { ActionRecord } from '../studio/editor/model/records'
import { cleanUp, endLater, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// Agents of other programs come in by the door that the operator opens.
let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
let shell: Frame
let page: Frame
/**
 * One folder for the whole run: the restarted studio gets it again, and the activity log is read
 * from it.
 */
const data = newDataDir()

/**
 * Has to run again after a restart, because `page` and `shell` would otherwise still be frames of
 * the studio that was quit.
 */
async function lookAt(route: string): Promise<void> {
  page = await studio.frame(`/${cluster.host}/${route}`)
  await page.locator('main > *').first().waitFor()
  shell = page.parentFrame()!
}

beforeAll(async () => {
  // The agents' folders lie among the operator's documents.
  process.env.HOME = newDataDir()
  cluster = await startCluster(ownAddress())
  studio = await startStudio(data)
  const start = await studio.frame('//app.')
  await start.evaluate(
    async (session) => {
      await kelmDesktop!.vaultSave(session)
      await kelmDesktop!.rememberCluster(session.host)
      // The timeout lets this call answer first. Leaving the page at once could destroy the
      // context in which it is still being evaluated.
      setTimeout(() => location.assign(`/${session.host}/home`))
    },
    { host: cluster.host, username: 'demo', token: await cluster.token() },
  )
  await lookAt('home')
})
afterAll(cleanUp)

/** Chooses an item below "External Agent Access". A menu that is drawn anew meanwhile closes: then once more. */
async function choose(...path: string[]): Promise<void> {
  const menus = shell.locator('.menu')
  // Each attempt starts again from "File". A text that no row has is tried until the test itself
  // times out, so a wrong label shows up as a timeout and not as a missing row.
  for (;;) {
    try {
      await shell.getByText('File', { exact: true }).click()
      for (const text of ['External Agent Access', ...path])
        await menus.locator('.row', { hasText: text }).click({ timeout: 2000 })
      return
    } catch {
      // Gives the cover, where there is one, the press that a click outside the menu would make,
      // before the next attempt.
      await shell.evaluate(() => document.querySelector('#cover')?.dispatchEvent(new Event('pointerdown')))
    }
  }
}
const press = (button: string) => shell.locator('dialog').getByRole('button', { name: button }).click()

async function copyDetails(): Promise<{ url: string; headers: { Authorization: string } }> {
  await choose(cluster.host, 'Copy Connection Details')
  await press('OK')
  const copied = await page.evaluate(() => navigator.clipboard.readText())
  // The copied text is prose and a command followed by JSON. Everything from the first line that
  // starts with a brace must parse, so nothing may follow the object. The first server listed is
  // the one used.
  const [server] = Object.values<Awaited<ReturnType<typeof copyDetails>>>(
    JSON.parse(copied.slice(copied.indexOf('\n{'))).mcpServers,
  )
  // The command above the JSON must name the same address, with a backslash that continues it on
  // the next line.
  expect(copied).toContain(`${server!.url} \\\n`)
  return server!
}
/**
 * Copies the details anew for each client, so it also works after an earlier test has had the
 * token regenerated.
 */
async function connect(): Promise<Client> {
  const { url, headers } = await copyDetails()
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  return client
}
/**
 * One JSON object per line. Before the first call there may be no file, which counts as no
 * activity.
 */
const activity = () => {
  const path = join(data, 'mcp-activity.log')
  return existsSync(path)
    ? readFileSync(path, 'utf8')
        .trimEnd()
        .split('\n')
        .map((line) => JSON.parse(line))
    : []
}

it('from the menu to the first answer of both official clients', async () => {
  await choose('Accept connections')
  await until(() => studio.output().includes('MCP surface listening'))
  await choose(cluster.host, 'Share this cluster')
  await until(() => studio.output().includes('to external agents'))
  const { url, headers } = await copyDetails()

  const info = { name: 'test', version: '1' }
  // One pair of arguments for both transports, so the two clients differ in nothing but their
  // library.
  const to = [new URL(url), { requestInit: { headers } }] as const
  const client = new Client(info, { versionNegotiation: { mode: 'auto' } })
  await client.connect(new StreamableHTTPClientTransport(...to))
  const older = new OlderClient(info)
  await older.connect(new OlderTransport(...to))

  for (const each of [client, older]) {
    expect(each.getInstructions()).toContain(cluster.host)
    const { prompts } = await each.listPrompts()
    expect(prompts.map(({ name }) => name)).toEqual(expect.arrayContaining(['kelm-tour', 'kelm-flow-authoring']))
    const { messages } = await each.getPrompt({ name: 'kelm-build' })
    expect(JSON.stringify(messages)).toContain('publish_staged')
    // An agent that comes in this way already acts within the operator's session, so the login
    // prompt must answer with an error that says so.
    await expect(each.getPrompt({ name: 'kelm-login' })).rejects.toThrow('nothing to log into')
    const { resources } = await each.listResources()
    const { contents } = await each.readResource({ uri: resources[0]!.uri })
    expect(contents).toMatchObject([{ text: expect.stringContaining(`# ${resources[0]!.name}`) }])
    const { tools } = await each.listTools()
    expect(tools.map(({ name }) => name)).toContain('search_blueprints')
    const found = await each.callTool({ name: 'search_blueprints', arguments: { query: 'Invoice mail' } })
    expect(JSON.stringify(found.content)).toContain('Invoice mail')
    await each.close()
  }
  const call = { cluster: cluster.host, tool: 'search_blueprints', ok: true }
  // Exactly two entries, one per client: the array must match in length, so the prompts, resources
  // and lists asked for above have left no entry.
  expect(activity()).toMatchObject([call, call])
})

it('whoever is not meant is refused, and reaches nothing', async () => {
  const { url, headers } = await copyDetails()
  const { port } = new URL(url)
  const before = activity().length
  const body = '{"id":1,"method":"tools/call","params":{"name":"list_blueprints"}}'
  // The defaults are the details copied at the start of the test. A later call without arguments
  // therefore still sends the old token.
  const ask = async (to = url, Authorization = headers.Authorization) => {
    const answer = await fetch(to, {
      method: 'POST',
      headers: { Authorization, 'content-type': 'application/json' },
      body,
    })
    return [answer.status, (await answer.json()).error]
  }
  // The token is right here and only the cluster in the path is wrong.
  expect(await ask(`http://127.0.0.1:${port}/mcp/other.example`)).toEqual([
    404,
    expect.stringContaining('no such endpoint'),
  ])

  const browser = await launchBrowser()
  endLater(() => browser.close())
  const site = await browser.newPage()
  const answers: number[] = []
  // Collects the status of each answer, including those that the page's own script isn't allowed
  // to read.
  site.on('response', (response) => response.url().includes('/mcp/') && answers.push(response.status()))
  // A name of somebody else's that leads to this machine makes a page one of the endpoint's own.
  await site.goto(url.replace('127.0.0.1', 'evil.localhost'))
  // Posts twice from within the page. The first request carries the token and tells what the
  // script can read. The second is a "no-cors" request without the headers, which the browser
  // sends without asking the endpoint beforehand, so its status shows whether the endpoint itself
  // refuses.
  const tries = (to: string) =>
    site.evaluate(
      async ([to, headers, body]) => {
        const open = await fetch(to, { method: 'POST', headers, body }).then(
          (answer) => answer.text(),
          () => 'nothing',
        )
        await fetch(to, { method: 'POST', mode: 'no-cors', body })
        return open
      },
      [to, { ...headers, 'content-type': 'application/json' }, body] as const,
    )
  expect(await tries(site.url())).toBe('{"error":"forbidden"}')
  expect(await tries(url)).toBe('nothing')
  // As a set, so the number of requests doesn't matter, but a single status other than 403 fails.
  expect(new Set(answers)).toEqual(new Set([403]))

  await choose('Regenerate Access Token')
  await press('Regenerate')
  await until(() => studio.output().includes('token rotated'))
  expect(await ask()).toEqual([401, 'unauthorized'])
  // None of the refused calls may have got as far as the log of tool calls.
  expect(activity()).toHaveLength(before)
})

it('an agent lets the invoice mail wait a day while a person works on it', { timeout: 120_000 }, async () => {
  const client = await connect()
  const say = async (name: string, args: object): Promise<string> => {
    const { content } = await client.callTool({ name, arguments: { ...args } })
    return (content as { text: string }[])[0]!.text
  }
  const use = async (name: string, args: object) => JSON.parse(await say(name, args))
  const { blueprints } = await use('search_blueprints', { query: 'Invoice mail' })
  const blueprintGuid = blueprints[0].guid as string
  // The timeout lets the call answer before the page goes. The editor then has to be looked up as
  // a frame by its new address.
  await page.evaluate(
    (to) => void setTimeout(() => location.assign(to)),
    `/${cluster.host}/blueprints/view/${blueprintGuid}`,
  )
  const editor = await studio.frame(blueprintGuid)
  const subject = editor.locator('.item.value_default textarea')
  await subject.waitFor()

  const { path } = await use('bp_pull', { blueprintGuid })
  const source = readFileSync(path, 'utf8')
  // Finds the line that leads the flow into the mail block, with the names that the pulled source
  // happens to use. `before` is the block in front of the mail.
  const [, before, mail] = /^(\w+)\.flow -> (\w*mail\w*)\.flow$/m.exec(source)!
  // Puts a wait between the two: "a.flow -> mail.flow" becomes a to wait and wait to mail. 86400
  // seconds are 24 times 3600, one day.
  const waiting = `wait = function_wait()\n86400 -> wait.seconds\n${before}.flow -> wait.flow\nwait.flow -> ${mail}.flow`
  writeFileSync(path, source.replace(`${before}.flow -> ${mail}.flow`, waiting))
  // The person edits after the pull, so the file on disk knows nothing of this text. The push must
  // leave it alone, which is checked among the stored blocks at the end.
  await subject.fill('With kind regards')
  await subject.blur()

  // The file is fine, but the agent expects another cluster than the one it would write to, so
  // nothing may be pushed.
  expect(await use('bp_push', { path, expect_cluster: 'env:other.example' })).toMatchObject({ ok: false })
  const way = join(dirname(path), 'way.blueprint')
  // The link itself lies in the workspace and its target doesn't. Both ways to the same settings
  // file have to be refused, so the check can't go by the written path alone.
  symlinkSync(join(data, 'settings.json'), way)
  for (const outside of [join(data, 'settings.json'), way])
    expect(await say('bp_push', { path: outside })).toContain('has to be inside the workspace')
  expect(await use('bp_push', { path })).toMatchObject({ ok: true })
  await editor.locator('.item.function_wait').waitFor()
  const picture = await client.callTool({ name: 'studio_screenshot_blueprint', arguments: {} })
  expect(picture.content).toMatchObject([
    { type: 'text', text: expect.stringContaining(blueprintGuid) },
    { type: 'image', mimeType: 'image/png' },
  ])
  // What the operator talks about with the Assistant is not in the picture.
  await editor.page().keyboard.press('Control+j')
  const panel = editor.getByRole('complementary', { name: 'Assistant' })
  await panel.waitFor()
  // The width that is left beside the panel. In a window of 1280 with a panel of 360, the picture
  // has to be 920 wide.
  const edge = await panel.evaluate((panel) => innerWidth - panel.getBoundingClientRect().width)
  const beside = await client.callTool({ name: 'studio_screenshot_blueprint', arguments: {} })
  expect(beside.content[0]).toMatchObject({ text: expect.stringContaining(`captured at ${edge}x`) })
  await editor.page().keyboard.press('Control+j')
  // So are the studio's questions to the operator none of an agent's business.
  const asked = editor.evaluate(() => kelmDesktop!.agentsRotateToken())
  await shell.locator('dialog').waitFor()
  const covered = await client.callTool({ name: 'studio_screenshot_blueprint', arguments: { fit: false } })
  expect(covered).toMatchObject({ isError: true, content: [{ text: expect.stringContaining('a question') }] })
  await shell.page().keyboard.press('Escape')
  await asked

  expect(await use('simulate_flow', { blueprintGuid })).toMatchObject({ ok: true, runs: [{ error: null }] })
  // Without the confirmation nothing is published, and the answer names the gate as the reason.
  // The same call with `confirm_prod` goes through.
  expect(await use('publish_staged', { blueprintGuid })).toMatchObject({ ok: false, gate_blocked: true })
  const published = await use('publish_staged', { blueprintGuid, confirm_prod: true })
  expect(published).toMatchObject({ ok: true, committed: true, draft_checked: true })
  await editor.locator('.editor-head').getByRole('button', { name: 'Save', exact: true }).click()

  const all = { term: { blueprint_guid: blueprintGuid }, limit: 100 }
  const stored = () => cluster.asDemo('blueprintactions/search', all)
  // The save is done once no stored block has an `unsaved` part left. Reading the blocks earlier
  // could still find the state before it.
  const isSaved = async () => (await stored()).every(({ unsaved }: { unsaved?: object }) => !unsaved)
  await expect.poll(isSaved, { timeout: 20_000 }).toBe(true)
  const blocks: ActionRecord[] = await stored()
  const sender = blocks.find(({ type }) => type === 'function_email')!
  // The blocks from which the mail's flow comes. Only the wait may be among them: if the old
  // direct connection had survived beside the new one, a second type would appear.
  const earlier = sender.in_pins.filter(({ in_id }) => in_id === 'flow').map(({ action_guid }) => action_guid)
  expect(blocks.filter(({ _meta }) => earlier.includes(_meta.guid)).map(({ type }) => type)).toEqual(['function_wait'])
  expect(JSON.stringify(blocks)).toContain('With kind regards')
  await client.close()
})

it('with the studio the door closes, and opens for the same details again', async () => {
  const client = await connect()
  const { url, headers } = await copyDetails()
  const ask = () => fetch(url, { method: 'POST', headers })
  // The endpoint lives and dies with the studio, so the request fails to connect and gets no
  // status at all.
  await studio.quit()
  await expect(ask()).rejects.toThrow()
  studio = await startStudio(data)
  await lookAt('')
  await until(() => studio.output().includes('MCP surface listening'))
  // The client from before the restart is used on purpose: address and token must both be the same
  // again for it to get an answer.
  expect((await client.listTools()).tools).not.toEqual([])
  await client.close()
})

it('another cluster that comes to the address of a shared one is not shared', async () => {
  const { url, headers } = await copyDetails()
  // Signs in within the loaded page: the new address and a popstate event make the router act
  // without a reload. The answer is the status of a bare POST, which tells whether the cluster is
  // shared: 415 means the request got as far as its media type, 404 that there is no such
  // endpoint.
  const signIn = async () => {
    const token = await cluster.token()
    await page.evaluate((to) => {
      history.pushState(null, '', to)
      dispatchEvent(new PopStateEvent('popstate'))
    }, `/${cluster.host}/access_token/${token}`)
    await page.waitForURL((address) => !address.pathname.includes('access_token'))
    return (await fetch(url, { method: 'POST', headers })).status
  }
  const shared = await signIn()
  // Same username but another guid, so the name alone can't tell the two clusters apart.
  const stranger = { username: 'demo', _meta: { guid: 'of the other cluster' } }
  await cluster.control('fail', { method: 'GET', path: 'users/me', raw: JSON.stringify(stranger) })
  expect([shared, await signIn()]).toEqual([415, 404])
  await cluster.control('calm')
  // Back with the first cluster the sharing holds again, without another question to the operator.
  expect(await signIn()).toBe(415)
})

it('what an agent asked for before the door was shut is not published after it', async () => {
  const client = await connect()
  const blueprintGuid = await cluster.guidOf('Invoice mail')
  const use = (name: string, args: object) => client.callTool({ name, arguments: { blueprintGuid, ...args } })
  await use('arrange_canvas', { mode: 'arrange' })
  await use('staged_status', {})
  // Marks the place in the list of calls, so that the check at the end sees only what came after
  // it.
  const { next } = await cluster.calls()
  const isAsked = await cluster.hold('POST', 'blueprintactions/search')
  // Not awaited, since the search it needs is held back. `isAsked` waits until that request has
  // arrived, so the sharing ends while publishing is surely under way and not before it.
  const publishing = use('publish_staged', { confirm_prod: true })
  await isAsked()
  await page.evaluate((host) => kelmDesktop!.agentsSetShared(host, false), cluster.host)
  await cluster.control('release')
  expect(JSON.stringify(await publishing)).toContain('stopped')
  const { calls } = await cluster.calls(next)
  // The answer alone could claim a stop that came too late; the list of calls shows that no write
  // reached the cluster.
  expect(calls.filter(({ path }) => path.startsWith('blueprintactions/unsaved'))).toEqual([])

  // Shares the cluster again, because the next test copies its details from the menu.
  await choose(cluster.host, 'Share this cluster')
  await until(async () => (await page.evaluate(() => kelmDesktop!.agentsStatus())).clusters.length === 1)
  await client.close()
})

it('a page lets nobody in without the operator, and shuts the door by itself', async () => {
  const { url, headers } = await copyDetails()
  // Left pending while the dialog is open. A second request in that time must be turned down at
  // once with false, and must not put another dialog over the first.
  const asked = page.evaluate((host) => kelmDesktop!.agentsSetShared(host, true), cluster.host)
  await shell.locator('dialog').waitFor()
  expect(await page.evaluate(() => kelmDesktop!.agentsRotateToken())).toBe(false)
  expect(await shell.locator('dialog').count()).toBe(1)
  await shell.page().keyboard.press('Escape')
  await asked

  // Closing needs no consent: this settles without anybody answering a dialog.
  expect(await page.evaluate((host) => kelmDesktop!.agentsSetShared(host, false), cluster.host)).toMatchObject({
    clusters: [],
  })
  const ask = () => fetch(url, { method: 'POST', headers })
  // Two steps of shutting: without sharing the endpoint still answers, with 404; once it is
  // disabled, nothing listens and the request itself fails.
  expect((await ask()).status).toBe(404)
  await page.evaluate(() => kelmDesktop!.agentsSetEnabled(false))
  await expect(ask()).rejects.toThrow()
})
