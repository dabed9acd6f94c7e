import { linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { temporaryFolder } from '../../lib/test-tools'
import { createSourceTools } from './source-tools'

const OUTSIDE = 'You can read only files in your working directory.'

/** Tools on a folder with these files, which has a folder of skills beside it. */
function toolsOn(files: Record<string, string | Buffer>) {
  const folder = temporaryFolder()
  const [workspace, pluginDir] = [join(folder, 'ws'), join(folder, 'plugin')]
  const put = (path: string, content: string | Buffer) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
  mkdirSync(workspace)
  put(join(pluginDir, 'skills/kelm-flows/SKILL.md'), 'Read this first.\n')
  for (const [name, content] of Object.entries(files)) put(join(workspace, name), content)
  const tools = createSourceTools({ workspace, pluginDir })
  /** The answer, or why there is none. */
  const ask = async (name: string, args: object = {}): Promise<string> => {
    const answer = await tools.call(name, args as Record<string, unknown>).catch((error: Error) => error.message)
    return typeof answer === 'string' ? answer : (answer.content[0] as { text: string }).text
  }
  return { folder, workspace, ask }
}

it('reads a file whole, or the lines that were asked for', async () => {
  const long = Array.from({ length: 2500 }, (_, at) => `${at + 1}`).join('\n')
  const { ask } = toolsOn({ 'a.txt': 'one\r\ntwo\nthree\n', long })
  const read = (path: string, more = {}) => ask('source_read', { path, ...more })
  expect(await read('a.txt')).toBe('one\r\ntwo\nthree\n')
  expect(await read('a.txt', { limit: 2 })).toBe('one\r\ntwo\n(lines 1 to 2 of 3)')
  expect(await read('long')).toMatch(/^1\n2\n.*\n2000\n\(lines 1 to 2000 of 2500\)$/s)
  expect(await read('long', { offset: 9999, limit: 5 })).toBe('2500\n(lines 2500 to 2500 of 2500)')
})

it('follows nothing out of the folder, and says nothing of what it refuses', async () => {
  const { ask, folder, workspace } = toolsOn({ 'sub/a': 'x', zero: 'a\0b', large: Buffer.alloc(512 * 1024 + 1, 'x') })
  writeFileSync(join(folder, 'secret'), 'x')
  symlinkSync(join(folder, 'secret'), join(workspace, 'link'))
  linkSync(join(folder, 'secret'), join(workspace, 'second-name'))
  const answers = {
    '': 'source_read needs a path: the file to read, relative to your working directory.',
    link: OUTSIDE,
    'second-name': OUTSIDE,
    '../secret': OUTSIDE,
    [join(folder, 'secret')]: OUTSIDE,
    missing: 'That file does not exist. Use source_search to see which files there are.',
    sub: 'That is a folder, not a file. Use source_search to see what is in it.',
    zero: 'That is not a text file, so it cannot be read here.',
    large: 'That file is too large to read here.',
  }
  for (const [path, answer] of Object.entries(answers)) expect(await ask('source_read', { path })).toBe(answer)
  expect(await ask('source_search', { text: 'X' })).toBe(`${join('sub', 'a')}:1: x`)
  expect(await ask('source_search')).toBe(`large  524289 bytes\n${join('sub', 'a')}  1 bytes\nzero  3 bytes`)
})

it('finds files by their names and lines by their words, up to a measure', async () => {
  const deep = (levels: number) => `${'d/'.repeat(levels)}deep.blueprint`
  const { ask } = toolsOn({ 'a.txt': 'VALVE\n'.repeat(101), 'b.blueprint': 'a valve', [deep(8)]: '', [deep(9)]: '' })
  expect(await ask('source_search', { name: 'BLUE', text: 'valve' })).toBe('b.blueprint:1: a valve')
  expect(await ask('source_search', { name: '.blueprint' })).toBe(`b.blueprint  7 bytes\n${join(deep(8))}  0 bytes`)
  const lines = (await ask('source_search', { text: 'valve' })).split('\n')
  expect([lines.length, lines[99], lines[100]]).toEqual([
    101,
    'a.txt:100: VALVE',
    '(100 matches shown, more matches were left out. Narrow the search.)',
  ])
  expect(await ask('source_search', { text: 'nowhere' })).toBe('Nothing found.')
})

it('reads skills by their names alone', async () => {
  const { ask } = toolsOn({})
  expect(await ask('instructions_read', { name: 'kelm-flows' })).toBe('Read this first.\n')
  for (const name of ['Kelm-flows', 'kelm-flows/../kelm-flows', 'kelm-none', 5])
    expect(await ask('instructions_read', { name })).toBe('There are no instructions by that name.')
})
