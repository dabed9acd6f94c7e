import { linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../../lib/test-tools'
import { ANSWERS, mayChange } from './requests'

/** With a link that leads out of it, and a file that has a second name outside. */
function newWorkspace(): string {
  const folder = temporaryFolder()
  const workspace = join(folder, 'ws')
  mkdirSync(workspace)
  for (const file of ['there', 'linked']) writeFileSync(join(workspace, `${file}.blueprint`), '')
  linkSync(join(workspace, 'linked.blueprint'), join(folder, 'other'))
  symlinkSync(folder, join(workspace, 'out'))
  return workspace
}
const add = { type: 'add' }
const update = { type: 'update', move_path: null }

it.each([
  ['there.blueprint', update, true],
  ['there.blueprint', { type: 'delete' }, false],
  ['there.blueprint', { type: 'update', move_path: '/b.blueprint' }, false],
  ['notes.txt', add, false],
  ['linked.blueprint', update, false],
  ['out/new.blueprint', add, false],
  ['../new.blueprint', add, false],
  ['a/../new.blueprint', add, false],
  ['/new.blueprint', add, false],
])('beside a new blueprint, %s with %j may change: %s', (file, kind, may) => {
  const workspace = newWorkspace()
  const changes = [
    { path: `${workspace}/new.blueprint`, kind: add },
    { path: `${workspace}/${file}`, kind },
  ]
  expect(mayChange(changes, { workspace, platform: 'linux' })).toBe(may)
})

it('takes no other spelling of a path on Windows', () => {
  const files = {
    realpath: (path: string) => path,
    lstat: () => ({ isFile: () => true, nlink: 1 }),
  }
  const place = { workspace: 'C:\\ws', files, platform: 'win32' } as const
  const may = (path: string) => mayChange([{ path, kind: add }], place)
  expect(['C:\\ws\\b.blueprint', 'C:/ws/b.blueprint', '\\\\?\\C:\\ws\\b.blueprint'].map(may)).toEqual([
    true,
    false,
    false,
  ])
})

it('allows no change that reaches beyond its files, or that it knows nothing of', () => {
  const { isAllowed } = ANSWERS.get('item/fileChange/requestApproval')!
  const workspace = newWorkspace()
  const named = new Map<unknown, object[]>([
    ['a', [{ path: `${workspace}/new.blueprint`, kind: add }]],
    ['empty', []],
  ])
  const changesOf = (id: unknown) => named.get(id) ?? null
  const asked = [{ itemId: 'a' }, { itemId: 'a', grantRoot: workspace }, { itemId: 'empty' }, { itemId: 'b' }]
  expect(asked.map((params) => isAllowed!(params, { workspace, changesOf }))).toEqual([true, false, false, false])
})
