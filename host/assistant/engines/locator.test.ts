import { mkdtempSync, realpathSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { claudeEngine } from './claude/engine'
import { createLocator } from './locator'
import type { Exec, VersionPolicy } from './locator'

let folder: string
beforeEach(() => void (folder = realpathSync(mkdtempSync(join(tmpdir(), 'kelm-locator-')))))
afterEach(() => rmSync(folder, { recursive: true }))

/** A Mac on which each file says who has signed it and its version: "maker 2.1.300". */
function macWith(files: Record<string, string>, policy: VersionPolicy | null = null) {
  const put = (name: string, text: string) => {
    files[name] = text
    writeFileSync(join(folder, name), text)
  }
  for (const [name, text] of Object.entries(files)) put(name, text)
  const commands: string[] = []
  const exec: Exec = async (program, args) => {
    const [signer, version] = files[basename(args.at(-1)!)]?.split(' ') ?? files[basename(program)]!.split(' ')
    commands.push(`${basename(program)} ${args[0]}`)
    if (args[0] === '--version') return { code: version ? 0 : 1, stdout: `${version} (Claude Code)`, stderr: '' }
    if (args.includes('auth')) return { code: 0, stdout: '{"loggedIn":true,"email":"x"}', stderr: '' }
    const identifier = signer === 'other' ? 'com.example' : claudeEngine.install.identifier
    const said = `Identifier=${identifier}\nFormat=x\nTeamIdentifier=${claudeEngine.install.teamId}\n`
    return { code: signer === 'nobody' ? 1 : 0, stdout: '', stderr: said }
  }
  const names = Object.keys(files)
  const install = { ...claudeEngine.install, candidates: () => ['missing', ...names].map((name) => join(folder, name)) }
  const locator = createLocator({ install, home: folder, env: {}, exec, policy: () => policy, platform: 'darwin' })
  return { locator, commands, put }
}

const found = (name: string, version: string | null, reason?: string) => ({
  state: 'found',
  path: join(folder, name),
  version,
  checked: !reason,
  ...(reason && { reason }),
})

it.each<[string, Record<string, string>, () => object, VersionPolicy?]>([
  ['nothing is there', {}, () => ({ state: 'not-installed' })],
  [
    'nobody signed it',
    { a: 'nobody 2.1.300', b: 'other 2.1.300' },
    () => ({ state: 'untrusted', path: join(folder, 'a') }),
  ],
  ['the third is the one', { a: 'nobody 2.1.300', b: 'maker 2.1.0', c: 'maker 2.1.300' }, () => found('c', '2.1.300')],
  ['all are old', { a: 'maker 2.1.0', b: 'maker 2.0.0' }, () => found('a', '2.1.0', 'old')],
  ['it tells no version', { a: 'maker' }, () => found('a', null, 'old')],
  [
    'it was withdrawn',
    { a: 'maker 2.1.300' },
    () => found('a', '2.1.300', 'refused'),
    { min: '1.0.0', refused: ['2.1.300'] },
  ],
  [
    'a newer one is asked for',
    { a: 'maker 2.1.300' },
    () => found('a', '2.1.300', 'old'),
    { min: '2.2.0', refused: [] },
  ],
  ['an older one would do', { a: 'maker 2.1.0' }, () => found('a', '2.1.0', 'old'), { min: '1.0.0', refused: [] }],
])('when %s', async (_, files, answer, policy) => {
  expect(await macWith(files, policy).locator.locate()).toEqual(answer())
})

it('trusts a file until it changes, and goes by its real path', async () => {
  const { locator, commands, put } = macWith({ a: 'maker 2.1.300' })
  symlinkSync(join(folder, 'a'), join(folder, 'missing'))
  expect(await locator.locate()).toEqual(found('a', '2.1.300'))
  expect(commands).toEqual(['codesign --verify', 'codesign -dv', 'a --version'])
  await locator.locate()
  expect(commands).toHaveLength(3)
  put('a', 'nobody 2.1.30')
  utimesSync(join(folder, 'a'), 1, 1)
  expect(await locator.locate()).toMatchObject({ state: 'untrusted' })
})

it('believes for a minute that somebody is signed in', async () => {
  vi.useFakeTimers()
  const { locator, commands } = macWith({ a: 'maker 2.1.300' })
  const ask = () => locator.signedIn(join(folder, 'a'))
  expect([await ask(), await ask()]).toEqual([true, true])
  expect(commands).toHaveLength(1)
  vi.advanceTimersByTime(60_000)
  await ask()
  locator.forgetSignIn()
  await ask()
  expect(commands).toHaveLength(3)
  vi.useRealTimers()
})

it('looks at nothing on other platforms', async () => {
  const options = { install: claudeEngine.install, home: folder, env: {}, platform: 'linux' } as const
  const exec = vi.fn<Exec>()
  expect(await createLocator({ ...options, exec }).locate()).toEqual({ state: 'not-installed', unsupported: true })
  expect(exec).not.toHaveBeenCalled()
})

it('looks where installers on Windows put it', () => {
  const packages = ['Anthropic.ClaudeCode_b', 'Anthropic.ClaudeCodeNext_a', 'Anthropic.ClaudeCode_a']
  const list = (name: string) => (name.startsWith('D:') ? packages : null)
  const env = { localappdata: 'D:\\local', ProgramFiles: 'C:\\Programs' }
  expect(claudeEngine.install.candidates('C:\\op', { list, platform: 'win32', env })).toEqual([
    'C:\\op\\.local\\bin\\claude.exe',
    'D:\\local\\Microsoft\\WinGet\\Links\\claude.exe',
    'D:\\local\\Microsoft\\WinGet\\Packages\\Anthropic.ClaudeCode_a\\claude.exe',
    'D:\\local\\Microsoft\\WinGet\\Packages\\Anthropic.ClaudeCode_b\\claude.exe',
    'C:\\Programs\\WinGet\\Links\\claude.exe',
    'C:\\op\\AppData\\Roaming\\npm\\node_modules\\@anthropic-ai\\claude-code\\bin\\claude.exe',
  ])
})
