// npm start: the studio with its demo cluster beside it.
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { startCluster } from './demo-cluster.mjs'
import { buildStale, findBrowser, hasDisplay, installPackages, root } from './setup.mjs'

// A link among the arguments can hold tokens, and every user of the computer reads those.
process.title = 'kelm-studio (npm start)'
installPackages()
findBrowser()
await buildStale('page', 'host', 'cluster', 'demo')

const data = join(root, '.demo', 'studio')
await startCluster()
const env = { ...process.env, KELM_STUDIO_DATA: data }
if (!existsSync(data)) await finished(spawn(process.execPath, [join(root, 'build/demo.js')], { env, stdio: 'inherit' }))

if (!hasDisplay()) {
  await servePages()
  console.log('There is no display here, so the studio runs without windows.')
  console.log('Open it in an ordinary browser on this machine: http://localhost:5173')
}
console.log('The demo cluster is "localhost"; sign in as demo with any password.')

const args = [join(root, 'build/host.js'), ...process.argv.slice(2)]
const studio = spawn(process.execPath, args, { env, stdio: 'inherit' })
// Providers of accounts send the ordinary browser back to these pages. "npm run dev" may serve them already.
if (hasDisplay()) servePages().catch(() => {})
// Ctrl+C reaches the studio by itself; this process waits for it, so that everything ends together.
process.on('SIGINT', () => {})
process.on('SIGTERM', () => studio.kill())
process.on('exit', () => studio.kill())
process.exit(await finished(studio))

async function servePages() {
  const { preview } = await import('vite')
  await preview({ root, logLevel: 'warn', preview: { host: 'localhost', port: 5173 } })
}

function finished(child) {
  return new Promise((resolve) => child.on('exit', (code) => resolve(code ?? 0)))
}
