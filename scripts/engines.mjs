// npm run engines: the tests of coding agents on the makers' own programs, which are installed into build/engines. They
// run without an account and without a network: a scripted model answers them. "npm run engines -- bench" measures them.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { buildStale, fail, installPackages, root } from './setup.mjs'

/** Of each, the oldest version that may run and the newest that was tried. */
const PROGRAMS = [
  {
    name: 'claude',
    scope: '@anthropic-ai',
    own: 'claude-code',
    file: /^claude-code-[^/]+\/claude$/,
    versions: ['2.1.261', '2.1.358'],
  },
  {
    name: 'codex',
    scope: '@openai',
    own: 'codex',
    file: /^codex-[^/]+\/vendor\/[^/]+\/bin\/codex$/,
    versions: ['0.155.1', '0.177.4'],
  },
]

const sealed = (...command) =>
  spawnSync('sh', [join(root, 'scripts/sealed.sh'), ...command], { cwd: root, stdio: 'inherit' }).status

if (process.platform !== 'linux' || sealed('true') !== 0) {
  fail('Coding agents call their makers. They only run where the network can be taken away: on Linux, with "unshare".')
}
console.log(
  'Installs Claude Code and Codex into build/engines (1.5 GB) and tries the Assistant with them, without account and\n' +
    "network. The terms of Claude Code's maker: https://www.anthropic.com/legal/commercial-terms",
)
installPackages()
await buildStale('page', 'host', 'dev-host')

function install({ name, scope, own, file }, version) {
  const folder = join(root, 'build/engines', `${name}-${version}`)
  const packages = join(folder, 'node_modules', scope)
  if (!existsSync(packages)) {
    const wanted = `${scope}/${own}@${version}`
    spawnSync('npm', ['install', '--ignore-scripts', '--no-audit', '--prefix', folder, wanted], { stdio: 'inherit' })
  }
  // The program lies in a package of its own for each kind of computer.
  const found = existsSync(packages) && readdirSync(packages, { recursive: true }).find((path) => file.test(path))
  return found ? join(packages, found) : fail(`${own} ${version} could not be installed.`)
}
const installed = PROGRAMS.flatMap((program) => program.versions.map((version) => install(program, version)))
const settings = ['NODE_ENV=test', `KELM_ENGINES=${installed.join(':')}`]
const tests = process.argv.includes('bench')
  ? ['--project=bench', 'tests/bench/coding-agents.ts']
  : ['--project=e2e', 'tests/engines.test.ts', 'tests/assistant-starters.test.ts']
process.exit(sealed('env', ...settings, process.execPath, 'node_modules/vitest/vitest.mjs', 'run', ...tests) ?? 1)
