// npm run cluster: the development cluster alone, in the foreground.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { buildStale, installPackages, root } from './setup.mjs'

installPackages()
await buildStale('cluster')
const cluster = spawn(process.execPath, [join(root, 'build/cluster.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
})
process.on('SIGINT', () => {})
process.on('SIGTERM', () => cluster.kill())
cluster.on('exit', (code) => process.exit(code ?? 0))
