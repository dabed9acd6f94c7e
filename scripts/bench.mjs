// npm run bench: figures of speed and memory; "npm run bench -- <words>" measures only the files whose path holds them.
import { buildStale, findBrowser, installPackages, tool } from './setup.mjs'

installPackages()
findBrowser()
await buildStale('page', 'host', 'cluster', 'dev-host')
tool('vitest/vitest.mjs', ['run', '--project=bench', ...process.argv.slice(2)])
