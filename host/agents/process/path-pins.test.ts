import { linkSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { expect, it } from 'vitest'
import { buildTools, createKelmClient } from '../../../packages/kelm-core-ai'
import { temporaryFolder } from '../../lib/test-tools'
import { pinPaths } from './path-pins'
import type { PinFiles } from './path-pins'
import type { Surface } from './types'

const outside = (root: string) => `The file for bp_push has to be inside the workspace for this cluster: ${root}`

/** A workspace that is itself reached through a link, as temporary folders are on some systems. */
function workspace() {
  const folder = temporaryFolder()
  const real = join(folder, 'real')
  const root = join(folder, 'ws')
  mkdirSync(real)
  symlinkSync(real, root)
  const ask = (name: string, args?: unknown, roots: unknown = [root], surface: Surface = 'external') =>
    pinPaths({ name, args, surface, roots: roots as string[] })
  return { folder, real, root, ask }
}

it('replaces every path by the real one that it judged', () => {
  const { folder, real, root, ask } = workspace()
  expect(ask('bp_pull')).toEqual({ ok: true, args: { dir: root } })
  expect(ask('bp_pull', { dir: 'new/sub' })).toEqual({ ok: true, args: { dir: join(real, 'new/sub') } })
  expect(ask('bp_pull', { dir: root })).toEqual({ ok: true, args: { dir: real } })
  const path = join(real, 'a.blueprint')
  expect(ask('bp_push', { path: 'x/../a.blueprint', macros: path, cascade: true })).toEqual({
    ok: true,
    args: { path, macros: path, cascade: true },
  })
  expect(ask('bp_push', { path }, [folder + '/none', real])).toEqual({ ok: true, args: { path } })
})

it('lets no file outside the workspace be read or written, however it is named', () => {
  const { folder, root, ask } = workspace()
  writeFileSync(join(folder, 'secret.blueprint'), '')
  mkdirSync(join(folder, 'ws2'))
  symlinkSync(folder, join(root, 'out'))
  symlinkSync(join(folder, 'later.blueprint'), join(root, 'dead.blueprint'))
  const ways = [
    '../secret.blueprint',
    'out/secret.blueprint',
    'out/new.blueprint',
    'dead.blueprint',
    `${root}2/a.blueprint`,
  ]
  for (const path of [...ways, 'a\0.blueprint', '', 7, undefined])
    expect(ask('bp_push', { path }), String(path)).toEqual({ ok: false, error: outside(root) })
  for (const dir of ['..', 'out', 'dead.blueprint/x', null])
    expect(ask('bp_pull', { dir })).toEqual({
      ok: false,
      error: `The folder for bp_pull has to be inside the workspace for this cluster: ${root}`,
    })
  expect(ask('bp_pull', { macros: '../secret.blueprint' })).toEqual({
    ok: false,
    error: `The macros file has to be inside the workspace for this cluster: ${root}`,
  })

  const wrongKind = { ok: false, error: 'The file for bp_push has to be a .blueprint file.' }
  expect(ask('bp_push', { path: 'x.txt' })).toEqual(wrongKind)
  expect(ask('bp_push', { path: 'X.BLUEPRINT' })).toEqual(wrongKind)

  linkSync(join(folder, 'secret.blueprint'), join(root, 'twin.blueprint'))
  expect(ask('bp_push', { path: 'twin.blueprint' })).toMatchObject({ ok: false, error: /hard link/ })
  rmSync(join(folder, 'secret.blueprint'))
  expect(ask('bp_push', { path: 'twin.blueprint' }).ok).toBe(true)
})

it('takes exact argument names, and nothing from who has no folder', () => {
  const { ask } = workspace()
  expect(ask('bp_push', { path: 'a.blueprint', dir: '/' })).toEqual({
    ok: false,
    error:
      'bp_push does not take `dir`. It takes: path, blueprintGuid, macros, cascade, expect_cluster, accept_strays, layout, replace_draft.',
  })
  expect(ask('bp_pull', JSON.parse('{"__proto__": {"dir": "/"}}'))).toMatchObject({ ok: false })
  expect(ask('bp_pull', { __unparsedToolInput: {} })).toMatchObject({ ok: false, error: /plain JSON/ })
  const nested = (depth: number): unknown => JSON.parse(`${'{"a":'.repeat(depth)}1${'}'.repeat(depth)}`)
  expect(ask('get_flow', nested(100))).toMatchObject({ ok: true })
  expect(ask('get_flow', nested(100_000))).toMatchObject({ ok: false, error: /nested/ })
  expect(ask('bp_pull', [])).toMatchObject({ ok: false, error: 'Tool arguments have to be a JSON object.' })
  for (const roots of [[], ['ws'], [''], undefined, [7]])
    expect(ask('bp_pull', {}, roots === undefined ? null : roots)).toEqual({
      ok: false,
      error: 'bp_pull needs a workspace folder and this session has none.',
    })
  expect(ask('bp_pull', {}, undefined, 'renderer')).toMatchObject({
    ok: false,
    error: /not available from a studio page/,
  })
  const args = { dir: '/' }
  expect(ask('get_flow', args, [], 'renderer')).toEqual({ ok: true, args })
})

it('knows every argument of the tools whose paths it judges', () => {
  const tools = buildTools(createKelmClient({ baseUrl: 'http://a.example', token: '' }), {}, {})
  for (const name of ['bp_pull', 'bp_push']) {
    const answer = workspace().ask(name, { other: 1 }) as { error: string }
    const { properties } = tools.find((tool) => tool.name === name)!.inputSchema
    expect(
      answer.error
        .match(/It takes: (.+)\.$/)![1]!
        .split(', ')
        .toSorted(),
    ).toEqual(Object.keys(properties).toSorted())
  }
})

it('judges paths on Windows by their one form', () => {
  // Answers as NTFS does: without regard to case, through junctions, and with each name as it was asked for.
  const junctions = { 'c:\\ws\\out': 'C:\\Users\\op', 'c:\\ws\\device': '\\\\?\\GLOBALROOT\\Device\\x' }
  const there = ['c:\\', 'c:\\ws', 'c:\\users\\op', 'c:\\ws\\empty', 'c:\\ws\\a.blueprint', 'c:\\ws\\hard.blueprint']
  const files: PinFiles = {
    realpath(path) {
      const key = path.toLowerCase()
      const junction = Object.entries(junctions).find(([from]) => key === from || key.startsWith(`${from}\\`))
      if (junction) return junction[1] + path.slice(junction[0].length)
      if (there.includes(key)) return path
      throw new Error('ENOENT')
    },
    lstat(path) {
      if (!there.includes(path.toLowerCase())) throw new Error('ENOENT')
      return { isFile: () => path.endsWith('.blueprint'), nlink: path.includes('hard') ? 2 : 1 }
    },
  }
  const ask = (name: string, args: object, root = 'C:\\ws') =>
    pinPaths({ name, args, surface: 'external', roots: [root], files, platform: 'win32' })
  const push = (path: string, root?: string) => ask('bp_push', { path }, root)

  const path = 'C:\\ws\\a.blueprint'
  for (const named of [path, '/c/ws/a.blueprint', '\\\\?\\C:\\ws\\a.blueprint', 'a.blueprint'])
    for (const root of ['C:\\ws', 'c:/ws/', '/c/ws']) expect(push(named, root)).toEqual({ ok: true, args: { path } })
  expect(push('c:/WS/a.blueprint')).toEqual({ ok: true, args: { path: 'C:\\WS\\a.blueprint' } })
  expect(push('sub\\new.blueprint')).toEqual({ ok: true, args: { path: win32.join('C:\\ws', 'sub\\new.blueprint') } })
  expect(ask('bp_pull', { dir: 'C:\\ws\\empty' }).ok).toBe(true)

  const out = ['out\\x.blueprint', 'device\\x.blueprint', 'a.blueprint:x', 'CON.blueprint', 'a.blueprint.']
  const elsewhere = ['\\ws\\a.blueprint', 'C:ws\\a.blueprint', '\\\\.\\C:\\ws\\a.blueprint', '..\\a.blueprint']
  for (const named of [...out.map((name) => `C:\\ws\\${name}`), ...elsewhere])
    expect(push(named), named).toEqual({ ok: false, error: outside('C:\\ws') })
  expect(push('hard.blueprint')).toMatchObject({ ok: false, error: /hard link/ })
})

it.each([
  ['linux', '/ws', '../secret.blueprint', '/'],
  // To ask for a share is to sign in to its server.
  ['win32', 'C:\\ws', '\\\\server\\share\\a.blueprint', 'C:\\'],
] as const)('on %s nothing outside %s is looked at for %s', (platform, root, path, above) => {
  const asked = new Set<string>()
  const look = (place: string) => {
    asked.add(place)
    if (place !== root) throw new Error('ENOENT')
    return place
  }
  const files = { realpath: look, lstat: (place: string) => (look(place), { isFile: () => false, nlink: 1 }) }
  expect(pinPaths({ name: 'bp_push', args: { path }, surface: 'chat', roots: [root], files, platform }).ok).toBe(false)
  expect([...asked].filter((place) => place !== root && place !== above)).toEqual([])
})
