// Everything that a fresh clone needs before it can start or be tested. Runs on bare Node, without any package.
import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export const root = join(import.meta.dirname, '..')

const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
const run = (command, args, options = {}) =>
  spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32', ...options })

/** Says what is wrong in one sentence and ends the command. */
export function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}

export function installPackages() {
  const stamp = join(root, 'node_modules', '.kelm-installed')
  const lock = fingerprint(['package.json', 'package-lock.json'], 'content')
  if ((existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) || isInstalled()) return
  console.log('Installing packages...')
  // An older npm may refuse the lock file; a plain install then works all the same.
  const done = run(npm, ['ci']).status === 0 || run(npm, ['install', '--no-package-lock']).status === 0
  if (!done) fail('The packages could not be installed. Check the connection to the npm registry and try again.')
  writeFileSync(stamp, lock)
}

/** Whether npm itself, as by "npm ci", has put everything there that the lock file names. */
function isInstalled() {
  const there = join(root, 'node_modules', '.package-lock.json')
  if (!existsSync(there)) return false
  const [wanted, found] = [join(root, 'package-lock.json'), there].map(
    (path) => JSON.parse(readFileSync(path)).packages,
  )
  return Object.entries(wanted).every(
    // What is optional is for other systems.
    ([path, { version, optional }]) => path === '' || optional || found[path]?.version === version,
  )
}

const PRODUCTS = {
  page: {
    from: ['index.html', 'vite.config.ts', 'package-lock.json', 'libs', 'studio', 'static'],
    build: async () => (await import('vite')).build({ root, logLevel: 'warn' }),
  },
  // The host starts the agent process by its file.
  host: { ...bundle('host', 'host/main.ts', ['libs', 'runtime', 'host']), needs: ['agent'] },
  agent: bundle('agent', 'host/agents/process/entry.ts', ['libs', 'host/agents', 'packages/kelm-core-ai']),
  cluster: bundle('cluster', 'packages/dev-cluster/main.ts', ['libs', 'packages/dev-cluster']),
  // Stand-ins for coding agents, each a program of its own.
  'scripted-claude': bundle('scripted-claude', 'packages/scripted-engines/claude.ts', ['packages/scripted-engines']),
  'scripted-codex': bundle('scripted-codex', 'packages/scripted-engines/codex.ts', ['packages/scripted-engines']),
  'dev-host': {
    ...bundle('dev-host', 'scripts/dev-host.ts', ['libs', 'runtime', 'host', 'scripts/dev-host.ts']),
    needs: ['agent', 'scripted-claude', 'scripted-codex'],
  },
  demo: bundle('demo', 'scripts/demo-session.ts', ['libs', 'runtime', 'host', 'scripts/demo-session.ts']),
}

function bundle(name, input, from) {
  return {
    from: [...from, 'scripts/setup.mjs', 'package.json', 'package-lock.json'],
    build: async () => {
      const { build } = await import('rolldown')
      await build({
        cwd: root,
        input,
        platform: 'node',
        // The keyring holds native code, and is loaded only when it is needed.
        external: ['@napi-rs/keyring'],
        output: {
          dir: 'build',
          format: 'esm',
          entryFileNames: `${name}.js`,
          chunkFileNames: `${name}-[name].js`,
          sourcemap: true,
        },
      })
    },
  }
}

/** Builds each named product whose sources changed since it was built last, and what it needs. */
export async function buildStale(...names) {
  mkdirSync(join(root, 'build'), { recursive: true })
  const wanted = new Set(names.flatMap((name) => [name, ...(PRODUCTS[name].needs ?? [])]))
  await Promise.all(
    [...wanted].map(async (name) => {
      const { from, build } = PRODUCTS[name]
      const stamp = join(root, 'build', `${name}.stamp`)
      const now = fingerprint(from)
      if (existsSync(stamp) && readFileSync(stamp, 'utf8') === now) return
      console.log(`Building ${name}...`)
      await build()
      writeFileSync(stamp, now)
    }),
  )
}

function fingerprint(paths, by = 'time') {
  const hash = createHash('sha256')
  const add = (path) => {
    const full = join(root, path)
    const stat = statSync(full, { throwIfNoEntry: false })
    if (!stat) return
    if (stat.isDirectory())
      readdirSync(full)
        .toSorted()
        .forEach((entry) => add(join(path, entry)))
    else if (!path.endsWith('.test.ts')) hash.update(`${path} ${by === 'time' ? stat.mtimeMs : readFileSync(full)}\n`)
  }
  paths.forEach(add)
  return hash.digest('hex')
}

const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'brave-browser',
]

/** On Linux the browser may be missing altogether; elsewhere the runtime itself looks in the usual places. */
export function findBrowser() {
  if (process.env.KELM_STUDIO_BROWSER || process.platform !== 'linux') return
  const onPath = (name) => (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)))
  if (BROWSERS.some(onPath)) return
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log('Installing Chromium...')
    const quiet = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }, stdio: ['ignore', 'ignore', 'inherit'] }
    run('apt-get', ['update'], quiet)
    run('apt-get', ['install', '-y', '--no-install-recommends', 'chromium'], quiet)
    if (onPath('chromium')) return
  }
  fail(
    'Kelm Studio shows its windows with an installed browser: install Chromium, Chrome, Edge or Brave, then try again.',
  )
}

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Runs a local tool of node_modules and ends this command when it fails. */
export function tool(path, args) {
  try {
    execFileSync(process.execPath, [join(root, 'node_modules', path), ...args], { cwd: root, stdio: 'inherit' })
  } catch (error) {
    process.exit(error.status ?? 1)
  }
}
