// npm run dev: the pages with hot reload, the demo cluster, and the desktop studio where there is a display.
import { spawn } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startCluster } from './demo-cluster.mjs'
import { buildStale, findBrowser, hasDisplay, installPackages, root } from './setup.mjs'

installPackages()
await buildStale('dev-host', 'cluster')
await startCluster()

const { createServer } = await import('vite')
const server = await (await createServer({ root })).listen()
const url = server.resolvedUrls.local[0]
// The desktop studio finds the server's port here.
const published = join(root, 'node_modules', '.kelm-studio-dev.json')
writeFileSync(published, JSON.stringify({ url, pid: process.pid }))
console.log(`The pages are at ${url}`)

let studio = null
if (hasDisplay()) {
  findBrowser()
  const env = { ...process.env, NODE_ENV: 'development', KELM_STUDIO_DATA: join(root, '.demo', 'studio') }
  studio = spawn(process.execPath, ['--enable-source-maps', join(root, 'build/dev-host.js')], { env, stdio: 'inherit' })
  studio.on('exit', () => (studio = null))
}

let ending = false
async function end() {
  if (ending) return
  ending = true
  rmSync(published, { force: true })
  studio?.kill()
  await server.close()
  process.exit(0)
}
process.on('SIGINT', end)
process.on('SIGTERM', end)
