// npm test: every check and every test; "npm test -- <words>" runs the test files whose path holds them.
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildStale, findBrowser, installPackages, root } from './setup.mjs'

const wanted = process.argv.slice(2)
installPackages()
findBrowser()
if (wanted.length === 0) await import('./check.mjs')
await buildStale('page', 'host', 'cluster', 'dev-host', 'demo')

const results = join(root, 'build', 'tests.json')
const { status } = spawnSync(
  process.execPath,
  [
    join(root, 'node_modules/vitest/vitest.mjs'),
    'run',
    '--project=unit',
    '--project=e2e',
    '--project=e2e-localhost',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${results}`,
    ...wanted,
  ],
  // Building the pages has set NODE_ENV to "production", where Vite leaves Node's own modules out.
  { cwd: root, stdio: 'inherit', env: { ...process.env, NODE_ENV: 'test' } },
)
const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(results, 'utf8'))
console.log(`${numPassedTests} passed, ${numFailedTests} failed`)
process.exit(status ?? 1)
