import { posix, win32 } from 'node:path'
import type { EngineInstall, ListFolder } from '../contract'
import { compareVersions } from '../versions'
import { windowsPlaces, wingetPlaces } from '../windows-places'

// Where Codex lies, and what makes it OpenAI's own.

/** A package install puts this script in its place, which starts the program for the computer at hand. */
const LAUNCHER = '@openai/codex/bin/codex.js'

/** The package that holds the program, and the folder in it. */
const MAC_PROGRAMS = new Map([
  ['arm64', ['codex-darwin-arm64', 'aarch64-apple-darwin']],
  ['x64', ['codex-darwin-x64', 'x86_64-apple-darwin']],
])
const WINDOWS_PROGRAMS = new Map([
  ['x64', ['codex-win32-x64', 'x86_64-pc-windows-msvc']],
  ['arm64', ['codex-win32-arm64', 'aarch64-pc-windows-msvc']],
])

/** Of the version manager nvm, the newest first. */
const versionsIn = (folder: string, list: ListFolder): string[] =>
  (list(folder) ?? [])
    .filter((name) => /^v\d+\.\d+\.\d+$/.test(name))
    .toSorted((a, b) => compareVersions(b.slice(1), a.slice(1)))

const candidates: EngineInstall['candidates'] = (home, { list, platform, env }) => {
  if (platform !== 'win32') {
    const nvm = posix.join(home, '.nvm/versions/node')
    return [
      posix.join(home, '.local/bin/codex'),
      posix.join(home, '.npm-global/bin/codex'),
      ...versionsIn(nvm, list).map((version) => posix.join(nvm, version, 'bin/codex')),
      '/opt/homebrew/bin/codex',
      '/usr/local/bin/codex',
    ]
  }
  const places = windowsPlaces(home, env)
  const files = [...WINDOWS_PROGRAMS.values()].map(([, triple]) => `codex-${triple}.exe`)
  return [
    `${places.localAppData}\\Programs\\OpenAI\\Codex\\bin\\codex.exe`,
    `${home}\\.codex\\packages\\standalone\\current\\bin\\codex.exe`,
    // Where earlier releases had it.
    `${home}\\.codex\\packages\\standalone\\current\\codex.exe`,
    `${places.appData}\\npm\\node_modules\\${LAUNCHER.replaceAll('/', '\\')}`,
    ...wingetPlaces(places, { id: 'OpenAI.Codex', link: 'codex.exe', files }, list),
  ]
}

const native: NonNullable<EngineInstall['native']> = (real, { exists, arch, platform }) => {
  const isWindows = platform === 'win32'
  const { join, dirname } = isWindows ? win32 : posix
  const ending = join('/', LAUNCHER)
  const isLauncher = isWindows ? real.toLowerCase().endsWith(ending.toLowerCase()) : real.endsWith(ending)
  if (!isLauncher) return null
  const own = (isWindows ? WINDOWS_PROGRAMS : MAC_PROGRAMS).get(arch)
  // Windows on ARM runs the other one too.
  const programs = new Set([...(own ? [own] : []), ...(isWindows ? WINDOWS_PROGRAMS.values() : [])])
  const root = dirname(dirname(real))
  const places = [...programs].flatMap(([name, triple]) =>
    [join(root, 'node_modules/@openai', name!), root].map((folder) =>
      join(folder, 'vendor', triple!, 'bin', isWindows ? 'codex.exe' : 'codex'),
    ),
  )
  return places.find(exists) ?? null
}

export const install: EngineInstall = {
  platforms: ['darwin', 'win32'],
  candidates,
  native,
  teamId: '2DC432GLL2',
  identifier: 'codex',
  authenticode: {
    subject: ['C=US', 'ST=California', 'L=San Francisco', 'O=OpenAI OpCo, LLC', 'CN=OpenAI OpCo, LLC'],
    // OpenAI gets a new certificate every few days. This usage stays, and names the organisation that was verified.
    eku: '1.3.6.1.4.1.311.97.34411380.685553541.718322805.135574919',
    // Microsoft Identity Verification Root Certificate Authority 2020.
    anchors: ['dedb13bcde2375995a1c37bd68a7c4a82af5cbb9c4df821b62d5733009028f07'],
  },
  helpers(real) {
    const own = win32.dirname(real)
    const release = win32.dirname(own)
    return [own, `${release}\\codex-path`, `${release}\\codex-resources`]
  },
  helperHashes: {
    // The search tool isn't signed: those of 0.167 and of 0.177.4, each for x64 and ARM.
    '..\\codex-path\\rg.exe': [
      '14231169855ec5205cf5a1b6f1db358ff4aed4247c86b69ce8aae647c77f6680',
      'd33a29a9ef03c9f4c03be9e8d88498e6e2d2e566d64cdbdef97f9afc8f13120c',
      'a140ac0ec5346e6aa59e13bdb09f001237632bafcede54c13b885e08efcecf64',
      'ce4647f65e8b7470eff4915df928d4a1760b5f6ed0a35e24d3b1e28b5db61eb9',
    ],
  },
  versions: { min: '0.155.1' },
  statusArgs: ['login', 'status'],
  signedIn({ code, stdout, stderr }) {
    const said = `${stdout}${stderr}`
    // The second is what newer versions say of a key in place of an account.
    return code === 0 && /logged in|api key configured/i.test(said) && !/not logged in/i.test(said)
  },
  signInArgs: ['login'],
  installUrl: 'https://developers.openai.com/codex/cli',
}
