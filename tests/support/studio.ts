import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createCluster } from '../../packages/dev-cluster/server'
import { inspect } from '../../runtime/testing'

const HOST = join(import.meta.dirname, '../../build/host.js')

export const newDataDir = () => mkdtempSync(join(tmpdir(), 'kelm-studio-'))
export const removeDataDir = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 9, retryDelay: 100 })

/** Waits for something that another process does; the test's own time limit ends it. */
export async function until<T>(look: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (;;) {
    const found = await look()
    if (found) return found
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

/** The built studio as an operator starts it, on a data folder of the test's own and without a screen. */
export async function startStudio(dataDir: string, { args = [] as string[] } = {}) {
  rmSync(join(dataDir, 'browser/DevToolsActivePort'), { force: true })
  const host = launch(dataDir, args)
  await until(() => host.ended() || existsSync(join(dataDir, 'browser/DevToolsActivePort')))
  if (host.ended()) throw new Error(`The studio ended at once:\n${host.output()}`)
  const inspector = await until(() => inspect(dataDir).catch(() => null))
  return {
    ...host,
    /** The page whose address holds the text, once it is there. */
    frame: inspector.frame,
    async quit() {
      await inspector.close()
      host.process.kill('SIGTERM')
      await host.gone
    },
  }
}

export function launch(dataDir: string, args: string[] = []) {
  const child = spawn(process.execPath, ['--enable-source-maps', HOST, ...args], {
    env: { ...process.env, KELM_STUDIO_DATA: dataDir, KELM_STUDIO_HEADLESS: '1', KELM_STUDIO_DEBUG_PORT: '0' },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  child.stdout.on('data', (text) => (output += text))
  child.stderr.on('data', (text) => (output += text))
  let ended = false
  const gone = once(child, 'exit').then(() => void (ended = true))
  return { process: child, output: () => output, ended: () => ended, gone }
}

/** A cluster under an address of its own, so that tests, a demo and other runs stand side by side on one port. */
export async function startCluster(host: string) {
  const cluster = createCluster({ address: host === 'localhost' ? '127.0.0.1' : host, port: 8000, quiet: true })
  await cluster.start()
  const url = `http://${host}:8000/dev`
  const control = async (name: string, body: object = {}) =>
    (await fetch(`${url}/${name}`, { method: 'POST', body: JSON.stringify(body) })).json()
  const token = async (user = 'demo') =>
    ((await (await fetch(`${url}/token?user=${user}`)).json()) as { token: string }).token
  return { host, control, token, stop: cluster.stop }
}

export const readJson = (dataDir: string, name: string) => JSON.parse(readFileSync(join(dataDir, name), 'utf8'))
