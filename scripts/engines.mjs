// npm run engines: the tests of coding agents on the makers' own programs, which are installed into build/engines. They
// run without an account and without a network: a scripted model answers them.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { buildStale, fail, installPackages, root } from './setup.mjs'

/** The oldest version that may run, and the newest that was tried. */
const VERSIONS = ['2.1.261', '2.1.358']

const sealed = (...command) =>
  spawnSync('sh', [join(root, 'scripts/sealed.sh'), ...command], { cwd: root, stdio: 'inherit' }).status

if (process.platform !== 'linux' || sealed('true') !== 0) {
  fail('Coding agents call their makers. They only run where the network can be taken away: on Linux, with "unshare".')
}
console.log(
  'Installs Claude Code into build/engines (0.4 GB) and tries the Assistant with it, without account and network.\n' +
    "Its maker's terms: https://www.anthropic.com/legal/commercial-terms",
)
installPackages()
await buildStale('scripted-claude')

function install(version) {
  const folder = join(root, 'build/engines', `claude-${version}`)
  const packages = join(folder, 'node_modules/@anthropic-ai')
  if (!existsSync(packages)) {
    const wanted = `@anthropic-ai/claude-code@${version}`
    spawnSync('npm', ['install', '--ignore-scripts', '--no-audit', '--prefix', folder, wanted], { stdio: 'inherit' })
  }
  // The program lies in a package of its own for each kind of computer.
  const own = existsSync(packages) && readdirSync(packages).find((name) => name.startsWith('claude-code-'))
  return own ? join(packages, own, 'claude') : fail(`Claude Code ${version} could not be installed.`)
}
const settings = ['NODE_ENV=test', `KELM_ENGINES=${VERSIONS.map(install).join(':')}`]
const tests = ['run', '--project=e2e', 'tests/engines.test.ts']
process.exit(sealed('env', ...settings, process.execPath, 'node_modules/vitest/vitest.mjs', ...tests) ?? 1)
