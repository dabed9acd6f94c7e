import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { cleanUp, newDataDir, ownAddress, startCluster, startStudio, until } from './support/studio'

// The tools of a cluster run in a process of their own, which holds a token and may die at any moment.
let cluster: Awaited<ReturnType<typeof startCluster>>
let studio: Awaited<ReturnType<typeof startStudio>>
let page: Frame
let token: string
const data = newDataDir()

beforeAll(async () => {
  cluster = await startCluster(ownAddress())
  studio = await startStudio(data)
  token = await cluster.token()
  page = await studio.open(cluster, 'home')
  await page.locator('.side > footer').waitFor()
})
afterAll(cleanUp)

/** The processes whose command line matches. */
function running(pattern: string): number[] {
  try {
    return execFileSync('pgrep', ['-f', pattern]).toString().trim().split('\n').map(Number)
  } catch {
    return [] // pgrep fails when there are none.
  }
}
const agents = () => running(`^kelm-agent-${cluster.host} `)
/** What a tool answers to a page of the cluster, or why the call failed. */
const call = (name: string, args: object = {}): Promise<Record<string, unknown>> =>
  page.evaluate(
    async ([host, name, args]) => {
      try {
        const { content } = (await kelmDesktop!.agentCall(host, name, args)) as { content: { text: string }[] }
        return JSON.parse(content[0]!.text)
      } catch (error) {
        return { failed: (error as Error).message }
      }
    },
    [cluster.host, name, args] as const,
  )
/** Does `then` while the cluster has a call that it answers too late. */
async function whileItWaits(path: string, begin: () => Promise<unknown>, then: () => unknown) {
  const isAsked = await cluster.hold('POST', path)
  const answer = begin()
  await isAsked()
  await then()
  return answer
}
const search = () => call('search_blueprints', { query: 'Invoice mail' })

it('only its environment holds the token', async () => {
  expect(await search()).toMatchObject({ ok: true, total: 1 })
  const [pid, ...others] = agents()
  expect(others).toEqual([])
  const names = readFileSync(`/proc/${pid}/environ`, 'utf8')
    .split('\0')
    .map((line) => line.split('=')[0]!)
  expect(names.filter((name) => name.startsWith('NODE_')).toSorted()).toEqual([
    'NODE_CHANNEL_FD',
    'NODE_CHANNEL_SERIALIZATION_MODE',
  ])
  expect(readFileSync(`/proc/${pid}/environ`, 'utf8')).toContain(`KELM_TOKEN=${token}\0`)
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((file) => file.isFile())
  const own = files
    .map((file) => join(file.parentPath, file.name))
    .filter((path) => !path.startsWith(join(data, 'browser')))
  expect(own.length).toBeGreaterThan(0)
  expect(own.filter((path) => readFileSync(path).includes(token))).toEqual([])
  expect(readFileSync(`/proc/${pid}/cmdline`, 'utf8') + studio.output()).not.toContain(token)
})

it('killed in mid-publish it says so, and the next call has a new one', async () => {
  const blueprintGuid = await cluster.guidOf('Invoice mail')
  expect(await call('arrange_canvas', { blueprintGuid, mode: 'arrange' })).toMatchObject({ ok: true })
  await call('staged_status', { blueprintGuid })
  const publish = () => call('publish_staged', { blueprintGuid, confirm_prod: true })
  const kill = () => agents().forEach((pid) => process.kill(pid, 'SIGKILL'))
  const failed = 'agent crashed (exit code 137)'
  expect(await whileItWaits('blueprintactions/unsaved/', publish, kill)).toEqual({ failed })
  expect(await search()).toEqual({ failed })
  await until(async () => (await search()).ok)
  const status = await page.evaluate((host) => kelmDesktop!.agentStatus(host), cluster.host)
  expect(status).toEqual({ running: true, ready: true, restarts: 1, lastError: failed })
})

it('no failure of the cluster looks like an answer', async () => {
  const refusals = [
    { code: 'TOKEN_EXPIRED', status: 401 },
    { code: 'INSUFFICIENT_PERMISSIONS', status: 403 },
  ]
  for (const fault of [...refusals, { raw: '<h1>Gateway</h1>' }, { raw: '{}', status: 502 }]) {
    await cluster.control('fail', { path: 'blueprints/search', times: 1, ...fault })
    expect(await search(), JSON.stringify(fault)).toEqual({ ok: false, error: expect.stringMatching(/^[A-Z].+\.$/) })
  }
  await cluster.control('down', { ms: 60_000 })
  expect(await search()).toMatchObject({ ok: false })
  await cluster.control('drop') // It is back at once.
  await until(async () => (await search()).ok)
})

const NOT_FOR_THEM = 'agent is not available for this cluster'
it('a window of one user has no tools of another who has signed in since', async () => {
  const save = async (username: string) =>
    page.evaluate((session) => kelmDesktop!.vaultSave(session), {
      host: cluster.host,
      username,
      token: await cluster.token(username),
    })
  await save('ines')
  expect(await search()).toEqual({ failed: NOT_FOR_THEM })
  await save('demo')
  await until(async () => (await search()).ok)
})

it('a slow call holds up no other, and ends with the session', async () => {
  const signOut = async () => {
    expect(await call('get_doc', { path: 'none' })).toMatchObject({ ok: false })
    await page.evaluate((host) => kelmDesktop!.vaultRemove(host), cluster.host)
  }
  expect(await whileItWaits('blueprints/search', search, signOut)).toEqual({ failed: 'agent stopped' })
  await until(() => agents().length === 0)
  expect(await search()).toEqual({ failed: NOT_FOR_THEM })
})

it('ends with a studio that was killed, also in the middle of a call', async () => {
  await page.evaluate((session) => kelmDesktop!.vaultSave(session), { host: cluster.host, username: 'demo', token })
  const kill = () => {
    expect(agents()).toHaveLength(1)
    studio.process.kill('SIGKILL')
  }
  await whileItWaits('blueprints/search', () => search().catch(() => {}), kill)
  await until(() => agents().length === 0)
  // The browser still writes to its profile for a moment.
  await until(() => running(data).length === 0)
})
