import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createCluster, type ClusterServerOptions } from '../../packages/dev-cluster/server'
import { inspect } from '../../runtime/testing'

const BUILD = join(import.meta.dirname, '../../build')

/** How to end what was started or made, newest last. A file that failed half-way leaves nothing behind either. */
const leftovers = new Map<object | string, () => unknown>()
/** Ends and removes everything that was started or made; for `afterAll`. */
export async function cleanUp() {
  for (const clean of [...leftovers.values()].toReversed()) await clean()
}

/** Has `cleanUp` end what else a test starts, before what was started earlier. */
export const endLater = (end: () => unknown) => void leftovers.set(end, end)

export function newDataDir() {
  const folder = mkdtempSync(join(tmpdir(), 'kelm-studio-'))
  leftovers.set(folder, () => removeDataDir(folder))
  return folder
}
export const removeDataDir = (folder: string) =>
  rmSync(folder, { recursive: true, force: true, maxRetries: 9, retryDelay: 100 })

/** Waits for something that another process does; the test's own time limit ends it. */
export async function until<T>(look: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (;;) {
    const found = await look()
    if (found) return found
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

/** The built studio as an operator starts it, on a data folder of the test's own and without a screen. */
export async function startStudio(dataDir: string, { args = [] as string[], program = 'host.js', env = {} } = {}) {
  rmSync(join(dataDir, 'browser/DevToolsActivePort'), { force: true })
  const host = launch(dataDir, args, program, env)
  await until(() => host.ended() || existsSync(join(dataDir, 'browser/DevToolsActivePort')))
  if (host.ended()) throw new Error(`The studio ended at once:\n${host.output()}`)
  const inspector = await until(() => inspect(dataDir).catch(() => null))
  return {
    ...host,
    /** The page whose address holds the text, once it is there. */
    frame: inspector.frame,
    /** Keeps a session of the user and opens a window on the cluster. Answers its page. */
    async open({ host, token }: Pick<Cluster, 'host' | 'token'>, route: string, user = 'demo') {
      const start = await inspector.frame('//app.')
      await start.evaluate(
        async ([session, address]) => {
          await kelmDesktop!.vaultSave(session)
          await kelmDesktop!.rememberCluster(session.host)
          await kelmDesktop!.openCluster(session.host, address)
        },
        [{ host, username: user, token: await token(user) }, `/${host}/${route}`] as const,
      )
      const [page] = route.split('?')
      return inspector.frame(`/${host}/${page}`)
    },
    async quit() {
      await inspector.close()
      host.process.kill('SIGTERM')
      await host.gone
    },
  }
}

export function launch(dataDir: string, args: string[] = [], program = 'host.js', env = {}) {
  const own = { KELM_STUDIO_DATA: dataDir, KELM_STUDIO_HEADLESS: '1', KELM_STUDIO_DEBUG_PORT: '0' }
  const child = spawn(process.execPath, ['--enable-source-maps', join(BUILD, program), ...args], {
    env: { ...process.env, ...own, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  child.stdout.on('data', (text) => (output += text))
  child.stderr.on('data', (text) => (output += text))
  let ended = false
  leftovers.set(child, () => {
    // The second signal ends the studio even when a page holds unsaved work.
    child.kill('SIGTERM')
    child.kill('SIGINT')
    return gone
  })
  const gone = once(child, 'exit').then(() => {
    ended = true
    leftovers.delete(child)
  })
  return { process: child, output: () => output, ended: () => ended, gone }
}

type Cluster = Awaited<ReturnType<typeof startCluster>>

export { ownAddress } from './own-address'

interface Call {
  method: string
  path: string
  body: unknown
}

/** A cluster under an address of its own, so that tests, a demo and other runs stand side by side on one port. */
export async function startCluster(host: string, options: ClusterServerOptions = {}) {
  const address = host === 'localhost' ? '127.0.0.1' : host
  const cluster = createCluster({ address, port: 8000, quiet: true, ...options })
  await cluster.start().catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error
    throw new Error(`Something listens on ${address}:8000 already: end the demo, then run this test again.`)
  })
  leftovers.set(cluster, stop)
  const url = `http://${host}:8000/dev`
  const control = async (name: string, body: object = {}) =>
    (await fetch(`${url}/${name}`, { method: 'POST', body: JSON.stringify(body) })).json()
  const token = async (user = 'demo') =>
    ((await (await fetch(`${url}/token?user=${user}`)).json()) as { token: string }).token
  const asDemo = (path: string, body: object, method = 'POST') => control('as', { user: 'demo', method, path, body })
  /** The calls that the cluster got after the one of that number, and the number of the last one. */
  const calls = async (since = 0): Promise<{ calls: Call[]; next: number }> =>
    (await fetch(`${url}/calls?since=${since}`)).json()
  /** Has the next such call wait until "release". Answers what waits until the cluster has got it. */
  async function hold(method: string, path: string) {
    const { next } = await calls()
    await control('fail', { method, path, delay: 60_000, times: 1 })
    const isThere = (call: Call) => call.method === method && call.path.startsWith(path)
    return () => until(async () => (await calls(next)).calls.some(isThere))
  }
  /** The guid of a blueprint, by its title. */
  const guidOf = async (title: string): Promise<string> =>
    (await asDemo('blueprints/search', { term: { title } }))[0]._meta.guid
  async function stop() {
    if (leftovers.delete(cluster)) await cluster.stop()
  }
  return { host, control, asDemo, calls, hold, guidOf, token, stop }
}

export const readJson = (dataDir: string, name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'))
